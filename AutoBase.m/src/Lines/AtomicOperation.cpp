/*
 * Holds the skin of one operation and turns its frontiers into polylines. SetSkin comes first,
 * then CreatePolyLines asks the extractor for frontiers, builds a polyline from each and keeps
 * those with enough points. The operation owns its polylines and its connexion and deletes them in
 * its destructor, where it also removes its skins from their factories. The attribute for faces is
 * registered here too, while the program's statics are initialised.
 */
#include "AutoBase/AtomicOperation.h"

#include "AutoBase/Debug.h"
#include "AutoBase/Frontiers.h"
#include "AutoBase/Levels.h"
#include "AutoBase/PolyLine.h"
#include "AutoBase/Support.h"
#include "AutoBase/SupportConnexion.h"
#include "AutoBase/Tool.h"
#include "Base/AtEnd.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Persistence/PersistentBody.h"

QORVUXImplementMetaClass(QORAutoBaseFrontierSet, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseAtomicOperation, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseShellObject, QOROracleObject);
QORVUXImplementMetaClass(QORFaceAutoBaseAttr, QORVUXAttribute);

/// Polylines of a single point, and loops of two, are no frontiers.
static constexpr short QORVUXVersionLevel_Fillet_R18SP6 = 4003;

// ------------------------------------------------------------------ supports of faces

QORVUXAttrId QORFaceAutoBaseAttr::_UAID(&QORVUXAttribute::_UAID);
short QORFaceAutoBaseAttr::QORVUXAttrIdSecureInit() {
  return QORVUXAttrId::SecureInit("QORFaceAutoBaseAttr", "NoAppDef", QORVUXAttribute::_UAID, 1,
                                  []() -> QORVUXAttribute* { return new QORFaceAutoBaseAttr; }) != nullptr;
}
// The variable exists for its initialiser, which registers the attribute without an explicit call.
// It stands after _UAID because statics of one source file are initialised in the order they are
// written.
static const short registered = QORFaceAutoBaseAttr::QORVUXAttrIdSecureInit();

// Supports are deleted only if the set owns them, but the list is emptied in both cases.
void QORAutoBaseFrontierSet::Clear() {
  for (QORAutoBasePolyLineSupport* support : _supports)
    if (_owns) delete support;
  _supports.RemoveAll();
}
void QORAutoBaseFrontierSet::Append(QORAutoBasePolyLineSupport* iSupport) {
  _supports.Append(QORVUXCheck(iSupport));
  // The size after appending serves as the number, so supports count from 1 in the order they were
  // added.
  iSupport->SetNumber(_supports.Size());
}

// ------------------------------------------------------------------ the shell

QORAutoBaseAtomicOperation::QORAutoBaseAtomicOperation(QORTopOracle* iOracle)
    : QOROracleObject(iOracle), _attributes(&QORFaceAutoBaseAttr::_UAID) {}

QORAutoBaseAtomicOperation::~QORAutoBaseAtomicOperation() {
  delete _connexion;
  for (QORAutoBasePolyLine* polyLine : _polyLines) delete polyLine;
  _supports.Clear();
  // Skin removal has to stay last: with this debug option on, the return leaves the skins in their
  // factories while the rest has already been freed.
  if (QORAUTOOPDEBUG::IsConstructionBodyDebugEnabled()) return;
  for (QORPersistentBody* skin : _skins) skin->GetPersistentCellFactory()->RemoveBody(skin);
}

// Accepts one skin in the life of the operation. OnSkinSet runs once the skin is in the list, so
// it can already use GetSkinRepresentation.
void QORAutoBaseAtomicOperation::SetSkin(QORPersistentSkin* iSkin) {
  if (!_skins.empty()) AutoFilletInternalError();
  AppendSkinToList(iSkin);
  OnSkinSet();
}
void QORAutoBaseAtomicOperation::AppendSkinToList(QORPersistentSkin* iSkin) { _skins.push_back(QORVUXCheck(iSkin)); }

// Requires exactly one skin; none, or a second one added through AppendSkinToList, is an internal
// error.
QORPersistentSkin* QORAutoBaseAtomicOperation::GetSkinRepresentation() const {
  if (_skins.size() != 1) AutoFilletInternalError();
  return _skins[0];
}
QORShell* QORAutoBaseAtomicOperation::GetShell(QORAutoBaseThreadContext* iContext) const {
  return GetSkinRepresentation()->GetShell(iContext);
}

void QORAutoBaseAtomicOperation::SetPolyLineSupportConnexion(QORAutoBasePolyLineSupportConnexion* iConnexion) {
  // Takes ownership. Setting the same connexion again must not delete it, hence the test; the
  // exchange stores the new pointer before the old object is destroyed.
  if (iConnexion != _connexion) delete std::exchange(_connexion, iConnexion);
}

// ------------------------------------------------------------------ polylines

double QORAutoBaseAtomicOperation::GetPolyLineBound(QORAutoBasePolyLine*) { return QORMathInfinite; }

// The list is emptied first, so false, meaning that no extractor was prepared, leaves it empty.
bool QORAutoBaseAtomicOperation::RunFrontiersExtractor(QORAutoBaseProgressBar* iBar,
                                                       QORListPtrQORAutoBaseFrontier& oFrontiers) {
  oFrontiers.RemoveAll(QORCollec::ReleaseMemory);
  const std::unique_ptr<QORAutoBaseFrontiersExtractor> extractor(
      QORVUXCheck(_extractors)->PrepareAtomicOperation(this));
  if (!extractor) return false;
  const QORAutoBaseCpuScope time("FrontiersExtractor");
  extractor->ExtractFrontiers(iBar, oFrontiers);
  return true;
}

std::unique_ptr<QORAutoBasePolyLine> QORAutoBaseAtomicOperation::CreatePolyLineFromFrontier(
    QORAutoBaseFrontier* iFrontier) {
  auto polyLine = std::make_unique<QORAutoBasePolyLine>(GetOracle(), this);
  const auto error = QORTry([&] {
    polyLine->InitFromFrontier(iFrontier);
    polyLine->SetBound(GetPolyLineBound(polyLine.get()));
  });
  // A throw while building becomes a null result, which CreatePolyLines skips, so one bad frontier
  // does not stop the others.
  if (error) polyLine.reset();
  return polyLine;
}

bool QORAutoBaseAtomicOperation::CreatePolyLines(QORAutoBaseProgressBar* iBar, int iStep) {
  if (iBar) iBar->StartStep(iStep, int(GetWeight()));
  QORListPtrQORAutoBaseFrontier found;
  std::vector<std::unique_ptr<QORAutoBaseFrontier>> frontiers;  // deleted whatever happens
  {
    // Runs on leaving the block, also by the early return or a throw, so frontiers already found
    // get an owner.
    const QORAtEnd keep([&] {
      for (QORAutoBaseFrontier* frontier : found) frontiers.emplace_back(frontier);
    });
    if (!RunFrontiersExtractor(iBar, found)) return false;
  }

  const bool dropsPoints = QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_Fillet_R18SP6);
  bool dropped = false;
  // A polyline of 10 points adds 24 * 10 + 232 = 472. The sum is only written out.
  int weight = 0;  // in bytes, about
  QORTimer timer;
  timer.Start();
  for (auto& frontier : frontiers) {
    auto polyLine = CreatePolyLineFromFrontier(QORVUXCheck(frontier.get()));
    // Freed as soon as its polyline exists, so the frontiers and polylines are not all held in
    // memory together.
    frontier.reset();
    if (!polyLine) continue;
    // An open polyline needs at least 2 points and a closed one at least 3. Polylines that failed
    // to build were skipped above and do not count as dropped.
    if (dropsPoints && polyLine->GetNumberOfPoints() <= (polyLine->IsClosed() ? 2 : 1))
      dropped = true;
    else
      weight += 24 * polyLine->GetNumberOfPoints() + 232, _polyLines.Append(polyLine.release());
  }
  timer.Stop();
  QORVUXOutput::GetOut() << "Time spend in polyline creation : " << timer.GetCPU()
                         << " ms\nPoids des frontieres : " << weight << "\n";
  // False only if something was dropped and the operation holds no polyline at all. Finding no
  // frontiers is a success.
  return !dropped || _polyLines.Size();
}
