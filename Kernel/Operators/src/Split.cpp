#include "Operators/Split.h"

#include "ComputedOperator.h"
#include "Cut/ShapeSplit.h"
#include "Geometry/Factory.h"
#include "Ground/ShapeGroups.h"

QORVUXImplementMetaClass(QORHybBoolean, QORTopOperator);
QORVUXImplementMetaClass(QORHybSplit, QORHybBoolean);
QORVUXImplementMetaClass(QORSplitShellByWires, QORTopOperator);
QORVUXImplementMetaClass(QORSplitBySkin, QORTopOperator);
QORVUXImplementMetaClass(QORTopRelimitByVolume, QORTopOperator);

namespace {

int DimensionOf(QORBody* iBody) {
  short dimension = -1;
  unsigned char alike = 0;
  iBody->GetDimension(dimension, alike);
  return dimension;
}

// The faces of a solid are cut as the skin that they are.
TopoDS_Shape SkinShape(QORShapeRun& ioRun, QORBody* iBody) {
  TopoDS_Shape shape = ioRun.GetShape(iBody);
  return cutting::CellsOf(shape, TopAbs_SOLID).empty() ? shape : cutting::Assembled(cutting::SkinOf(shape));
}

}  // namespace

// ---------------------------------------------------------------- root

QORHybBoolean::QORHybBoolean(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORBody* iCutter,
                             int iSelection, int iExtrapolation)
    : QORTopOperator(iFactory, iData),
      _body(iBody),
      _cutter(iCutter),
      _selection(iSelection),
      _extrapolation(iExtrapolation) {}

void QORHybBoolean::SetSelectedCells(const QORListPtrQORCell& iToRemove, const QORListPtrQORCell& iToKeep) {
  _toRemove = iToRemove;
  _toKeep = iToKeep;
}

int QORHybBoolean::Side(int iBody) const {
  if (_selection == QORHybKeepAll) return 0;
  if (iBody == 1) return _selection == QORHybKeepPlusPlus || _selection == QORHybKeepPlusMinus ? 1 : -1;
  return _selection == QORHybKeepPlusPlus || _selection == QORHybKeepMinusPlus ? 1 : -1;
}

double QORHybBoolean::GapTolerance() const {
  if (_exact) return 0;
  return _tolerance > 0 ? _tolerance : GetFactory()->GetResolution();
}

// ---------------------------------------------------------------- split

QORHybSplit::QORHybSplit(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORBody* iCutter,
                         int iSelection, int iExtrapolation, double iTolerance)
    : QORHybBoolean(iFactory, iData, iBody, iCutter, iSelection, iExtrapolation) {
  _tolerance = iTolerance;
  AddInputBody(iBody, QORTopMainInput);
  AddInputBody(iCutter, QORTopOtherInput);
}

int QORHybSplit::RunOperator() {
  return QORRunAlgorithm(
      *this,
      [this](QORShapeRun& run) {
        cutting::Choice choice{Side(1), run.GetShapes(_toRemove), run.GetShapes(_toKeep)};
        TopoDS_Shape cutter = run.GetShape(_cutter);
        if (DimensionOf(_body) < 2)
          return cutting::SplitWire(run.GetShape(_body), cutter, choice, GapTolerance(), run.GetProgress());
        auto split = _extrapolation == QORHybTangentExtrapolation ? &cutting::SplitByProlonged : &cutting::SplitShell;
        return split(SkinShape(run, _body), cutter, choice, GapTolerance(), run.GetProgress());
      },
      QORShapeRun::Bare);
}

QORHybSplit* QORCreateTopSplitShell(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iShell, QORBody* iCutter,
                                    int iSelection, int iExtrapolation, double iTolerance) {
  if (!iFactory || !iShell || !iCutter) return nullptr;
  return new QORHybSplit(iFactory, iData, iShell, iCutter, iSelection, iExtrapolation, iTolerance);
}

QORHybSplit* QORCreateTopSplitShellWithKeepRemove(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iShell,
                                                  QORBody* iCutter, int iExtrapolation) {
  return QORCreateTopSplitShell(iFactory, iData, iShell, iCutter, QORHybKeepAll, iExtrapolation);
}

QORHybSplit* QORCreateTopSplitWire(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire, QORBody* iCutter,
                                   int iSelection) {
  return QORCreateTopSplitShell(iFactory, iData, iWire, iCutter, iSelection);
}

QORHybSplit* QORCreateTopSplitWireWithKeepRemove(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire,
                                                 QORBody* iCutter) {
  return QORCreateTopSplitShell(iFactory, iData, iWire, iCutter, QORHybKeepAll);
}

QORHybSplit* QORCreateTopSplit(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, int iSide,
                               QORBody* iWire, QORBody* iLaidWire) {
  return QORCreateTopSplitShell(iFactory, iData, iBody, iLaidWire ? iLaidWire : iWire,
                                iSide < 0 ? QORHybKeepMinusMinus : QORHybKeepPlusPlus);
}

// ---------------------------------------------------------------- all pieces

QORSplitShellByWires::QORSplitShellByWires(QORGeoFactory* iFactory, const QORTopData& iData,
                                           const QORListPtrQORBody& iShells, QORBody* iWire, bool iProlong)
    : QORTopOperator(iFactory, iData), _shells(iShells), _wire(iWire), _prolong(iProlong) {
  for (QORBody* shell : _shells) AddInputBody(shell, QORTopMainInput);
  AddInputBody(iWire, QORTopOtherInput);
}

QORSplitShellByWires::~QORSplitShellByWires() {
  for (QORVUXJournalList* journal : _journals) delete journal;
}

int QORSplitShellByWires::RunOperator() {
  QORShapeRun run(*this, QORShapeRun::Bare);
  for (QORBody* shell : _shells) {
    std::vector<QORShapeOutcome> pieces;
    run.Compute([&]() -> QORShapeOutcome {
      TopoDS_Shape shape = run.GetShape(shell), wires = run.GetShape(_wire);
      QORShapeOutcome longer = _prolong ? cutting::Prolonged(wires, shape) : QORShapeOutcome();
      pieces = cutting::Pieces(shape, longer.shape.IsNull() ? wires : longer.shape, GetFactory()->GetResolution(),
                               run.GetProgress());
      return {};
    });
    for (const QORShapeOutcome& piece : pieces) {
      _journals.push_back(new QORVUXJournalList(GetSoftwareConfiguration()));
      QORBody* body = run.Deliver(piece, _journals.back());
      if (GetFreezeMode() != QORBodyFreezeOff) FreezeQORBody(body);
      _pieces.Append(body);
      if (QORVUXJournalList* journal = _journal ? _journal : GetJournal()) _journals.back()->Duplicate(journal);
    }
  }
  for (QORBody* piece : _pieces) {
    QORListPtrQORCell edges;
    piece->GetCells(1, edges);
    for (QORCell* edge : edges) {
      QORListPtrQORCell faces;
      edge->GetBoundedCells(piece, faces);
      for (QORCell* face : faces)
        if (edge->CastToEdge()->GetSide(face->CastToFace()) == 2) _slit.AppendUnique(face->CastToFace());
    }
  }
  return 0;
}

void QORSplitShellByWires::GetJournalOfPiece(int iPiece, QORVUXJournalList* ioJournal) const {
  if (ioJournal && iPiece > 0 && size_t(iPiece) <= _journals.size()) _journals[iPiece - 1]->Duplicate(ioJournal);
}

QORSplitShellByWires* QORCreateSplitShellByWires(QORGeoFactory* iFactory, const QORTopData& iData,
                                                 const QORListPtrQORBody& iShells, QORBody* iWire) {
  if (!iFactory || !iShells.Size() || !iWire) return nullptr;
  return new QORSplitShellByWires(iFactory, iData, iShells, iWire, false);
}

QORSplitShellByWires* QORCreateSplitShellByWiresBasicExtrapol(QORGeoFactory* iFactory, const QORTopData& iData,
                                                              const QORListPtrQORBody& iShells, QORBody* iWire) {
  if (!iFactory || !iShells.Size() || !iWire) return nullptr;
  return new QORSplitShellByWires(iFactory, iData, iShells, iWire, true);
}

// ---------------------------------------------------------------- solids

QORSplitBySkin::QORSplitBySkin(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, QORBody* iSkin)
    : QORTopOperator(iFactory, iData), _solid(iSolid), _skin(iSkin) {
  AddInputBody(iSolid, QORTopMainInput);
  AddInputBody(iSkin, QORTopOtherInput);
}

int QORSplitBySkin::RunOperator() {
  return QORRunAlgorithm(
      *this,
      [this](QORShapeRun& run) {
        int side = _all ? 0 : _behind ? -1 : 1;
        return cutting::SplitSolid(run.GetShape(_solid), SkinShape(run, _skin), side, run.GetProgress());
      },
      QORShapeRun::Bare);
}

QORSplitBySkin* QORCreateSplitBySkin(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid,
                                     QORBody* iSkin) {
  return iFactory && iSolid && iSkin ? new QORSplitBySkin(iFactory, iData, iSolid, iSkin) : nullptr;
}

QORTopRelimitByVolume::QORTopRelimitByVolume(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                             QORBody* iSolid)
    : QORTopOperator(iFactory, iData), _body(iBody), _solid(iSolid) {
  AddInputBody(iBody, QORTopMainInput);
  AddInputBody(iSolid, QORTopOtherInput);
}

int QORTopRelimitByVolume::RunOperator() {
  return QORRunAlgorithm(
      *this,
      [this](QORShapeRun& run) {
        return cutting::Relimit(SkinShape(run, _body), run.GetShape(_solid), _side != 6, run.GetProgress());
      },
      QORShapeRun::Bare);
}

QORTopRelimitByVolume* QORCreateRelimitByVolume(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                QORBody* iSolid) {
  return iFactory && iBody && iSolid ? new QORTopRelimitByVolume(iFactory, iData, iBody, iSolid) : nullptr;
}

// ---------------------------------------------------------------- closed wires

int QORTopInsertClosureVertex(QORGeoFactory* iFactory, QORBody* iWire, QORBody* iVertex, QORBody*& oResult,
                              const QORTopData& iData) {
  oResult = nullptr;
  if (!iFactory || !iWire || !iVertex) return E_FAIL;
  oResult = QORRunOnce(new QORComputedOperator(iFactory, iData, {iWire}, [=](QORShapeRun& run) {
    return cutting::StartedAt(run.GetShape(iWire), run.GetShape(iVertex), iFactory->GetResolution());
  }));
  return oResult ? 0 : E_FAIL;
}
