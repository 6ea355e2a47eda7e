/*
 * Offsets a group of constant areas as one joined skin, each face by the value of its area. After
 * AddSubBody has collected the areas, AssembleBodiesToOffset prepares and joins their bodies and
 * fills _faces, which ties joined faces to areas. CheckInput looks for edges where different
 * values cannot meet well, and RunOffsetForSubBody runs the offset. _OffsetJournal spans both
 * joining and offset, so that a failing face can be traced back to its area; the error of a failed
 * offset is kept here instead of raised.
 */
#include "QORhvoConnectedConstantSubBodies.h"

#include "Base/System.h"
#include "Base/Trace.h"
#include "Operators/Offset.h"
#include "QORHybridVariableOffsetMessages.h"
#include "QORhvoUtil.h"
#include "QORhvoUtilOperator.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"
#include "Topology/Smoothness.h"

QORhvoConnectedConstantSubBodies::QORhvoConnectedConstantSubBodies(QORhvoHybridVariableOffsetContext* iContext)
    : QORhvoAlgoElt(iContext, iContext->GetChainMaster(QORhvoHybridVariableOffsetContext::Connect)) {}

QORhvoConnectedConstantSubBodies::~QORhvoConnectedConstantSubBodies() {
  GetContext()->RemoveObject(_Result);
  GetContext()->RemoveObject(_AssembleBodyToOffset);
}

// The area must be constant and in no group yet, since its back pointer can name just one.
void QORhvoConnectedConstantSubBodies::AddSubBody(QORhvoSubBodyOffset* iArea) {
  QORhvoRequire(QORhvoNeeded(iArea)->_OffsetKind == QORhvoSubBodyOffset::Constant);
  QORhvoRequire(!iArea->_ConnectedConstantSubBodies);
  _SubBodyOffsetList.Append(iArea);
  iArea->_ConnectedConstantSubBodies = this;
}

// The bodies of all areas in one, and which face belongs to which.
void QORhvoConnectedConstantSubBodies::AssembleBodiesToOffset() {
  // While _Prepared stands, a further call keeps the body, the faces and the result. A new
  // preparation first drops everything that refers to the old joined body.
  if (_Prepared) return;
  _Prepared = true;
  _faces.clear();
  _OffsetError.reset();
  GetContext()->RemoveObject(std::exchange(_Result, nullptr));
  GetContext()->RemoveObject(std::exchange(_AssembleBodyToOffset, nullptr));
  _OffsetJournal = std::make_unique<QORVUXJournalList>(GetContext()->GetConfiguration());
  QORListPtrQORBody bodies;
  for (QORhvoSubBodyOffset* area : _SubBodyOffsetList) {
    area->PrepareBeforeOffset();
    // Areas that have lost all their faces add nothing. If that leaves no body,
    // _AssembleBodyToOffset stays null, and the callers test for it.
    if (!area->IsCleanedBodyEmpty()) bodies.Append(area->_CleanedRightOrientedBodyToOffset);
  }
  if (!bodies.Size()) return;
  // A single body is copied because this element removes _AssembleBodyToOffset later, while the
  // area keeps its own body. The copy has the same cells, so its faces are found without a journal
  // entry.
  _AssembleBodyToOffset =
      bodies.Size() == 1
          ? QORhvoUtil::CreateCopy(*GetContext(), bodies[1])
          : QORhvoUtilOperator::RunAssemble(*GetContext(), bodies, GetContext()->GetResolution(), _OffsetJournal.get());
  ComputeFacesToOffsetBySubBody();
}

void QORhvoConnectedConstantSubBodies::ComputeFacesToOffsetBySubBody() {
  for (QORhvoSubBodyOffset* area : _SubBodyOffsetList) {
    if (area->IsCleanedBodyEmpty()) continue;
    QORListPtrQORFace faces, images;
    area->GetFacesToOffset(faces);
    // Joining may cut a face into several. Each image gets its own entry with the same area, and
    // so the same value.
    for (QORFace* face : faces) QORhvoUtil::GetImageFaces(face, _OffsetJournal.get(), _AssembleBodyToOffset, images);
    for (QORFace* image : images) _faces.push_back({image, area});
  }
}

// The pointer leads into the area, so it shows the area's present value. Null means that the face
// belongs to no area of the group.
const double* QORhvoConnectedConstantSubBodies::GetValue(QORFace* iFace) const {
  for (const Valued& face : _faces)
    if (face.face == iFace) return &face.area->_ConstantOffsetValueVsSubBody;
  return nullptr;
}

// Also when one of them has none.
bool QORhvoConnectedConstantSubBodies::HaveSameOffsetValue(QORFace* iOne, QORFace* iOther) const {
  const double *const one = GetValue(iOne), *const other = GetValue(iOther);
  // The added 1 keeps the limit from shrinking to nothing near zero. With a value tolerance of
  // 0.001, 10 and 10.01 are the same, as the limit is 0.01101, but 10 and 10.02 are not.
  return !one || !other ||
         std::abs(*one - *other) <=
             (std::max(std::abs(*one), std::abs(*other)) + 1) * GetContext()->GetValueTolerance();
}

void QORhvoConnectedConstantSubBodies::CheckInput(QORListPtrQORVUXDiagnosis& ioDiagnoses) {
  const QORhvoTimer timer(*GetContext(), 2, "QORhvoConnectedConstantSubBodies::CheckInput", GetNumber());
  AssembleBodiesToOffset();
  // The variable is read at the first call; later changes to it have no effect.
  static const int isAllowed = QORMathDebug::integerGetEnv("QORVariableOffset_MultiConstantG1Allowed");
  if (!isAllowed && !Main().tangentMultiConstantAllowedMode && _AssembleBodyToOffset) CheckSmoothContacts(ioDiagnoses);
}

// Sorts edges between two different values into smooth, almost smooth, and sharp at one end only,
// and makes one diagnosis for each kind found. Where two faces go on smoothly, offsets by 2 and 5
// lie 3 apart and have no line in which to meet.
void QORhvoConnectedConstantSubBodies::CheckSmoothContacts(QORListPtrQORVUXDiagnosis& ioDiagnoses) const {
  QORListPtrQORCell edges, smooth, weaklySharp, fading, fadingEnds;
  _AssembleBodyToOffset->GetCells(1, edges);
  for (QORCell* cell : edges) {
    QOREdge* const edge = cell->CastToEdge();
    QORListPtrQORFace faces;
    TopologicalBasic::GetBnddFaces(edge, _AssembleBodyToOffset, faces);
    // A free border has one face, so there is no second value to compare.
    if (faces.Size() != 2) continue;
    if (HaveSameOffsetValue(faces[1], faces[2])) continue;
    QORShell* const shell = QORTopTools::GetShell(_AssembleBodyToOffset, faces[1]);
    auto isSmooth = [&](double iAngle) { return !QORIsSharp(edge, faces[1], faces[2], iAngle, shell); };
    auto isOpenAt = [&](short iEnd) {
      QORCrvParam place;
      edge->GetParam(iEnd, place);
      const double angle = std::abs(edge->GetAngle(place, GetContext()->GetData(), faces[1], faces[2]));
      // The angle counts from the nearer of 0 and a half turn: 3.13 gives about 0.012 and is flat,
      // 1.5 is open.
      return std::min(angle, QORPI - angle) >= QORhvoUtil::weaklySharpAngle;
    };
    if (isSmooth(QORSmoothAngle)) {
      smooth.Append(edge);
    } else if (GetContext()->GetPilot().WeaklySharpEdgeError && isSmooth(QORhvoUtil::weaklySharpAngle)) {
      weaklySharp.Append(edge);
    } else if (const bool start = isOpenAt(1); start != isOpenAt(-1)) {
      fading.Append(edge);
      // The place to show is the flat end, opposite the open one.
      fadingEnds.Append(start ? edge->GetEndVertex() : edge->GetStartVertex());
    }
  }
  auto tell = [&](const char* iKey, const QORListPtrQORCell& iPlaces, const QORListPtrQORCell& iAround) {
    if (!iPlaces.Size()) return;
    auto* const diagnosis = new QORVUXDiagnosis(iKey, "QORTopologicalOperators");
    QORShowPlaces(*diagnosis, QORCreatePlace(GetContext()->GetFactory(), iPlaces),
                  QORCreatePlace(GetContext()->GetFactory(), iAround));
    ioDiagnoses.Append(diagnosis);
  };
  tell(QORhvoSmoothBetweenConstants, smooth, {});
  tell(QORhvoWeaklySharpBetweenConstants, weaklySharp, {});
  tell(QORhvoFadingBetweenConstants, fadingEnds, fading);
}

// The first area runs the offset for the whole group, and calls for the others return at once. A
// result that is already there is kept.
void QORhvoConnectedConstantSubBodies::RunOffsetForSubBody(const QORhvoSubBodyOffset* iArea) {
  if (!IsFirst(iArea)) return;
  AssembleBodiesToOffset();
  if (_AssembleBodyToOffset && !_Result) RunOffset();
}

void QORhvoConnectedConstantSubBodies::RunOffset() {
  const QORhvoTimer timer(*GetContext(), 2, "QORhvoConnectedConstantSubBodies::RunOffset", GetNumber());
  QORThickPlus offset(GetContext()->GetData(_OffsetJournal.get()), _AssembleBodyToOffset);
  QORhvoUtilOperator::SetUpOffset(offset, Main());
  for (const Valued& face : _faces) offset.Append(face.face, face.area->_ConstantOffsetValueVsSubBody);
  QORListPtrQORFace tricky;
  auto error = QORhvoUtilOperator::RunWithoutRoundings(Main(), _AssembleBodyToOffset, _OffsetJournal.get(),
                                                       QORhvoUtilOperator::RunOf(offset, _Result), tricky);
  if (!error) return;
  // Whatever a failed run left is removed first, so that a result and an error do not stand side
  // by side.
  GetContext()->RemoveObject(std::exchange(_Result, nullptr));
  QORhvoTrace() << "HybridVariableOffset Non Fatal Error -- " << error->GetShortMessage() << "\n";
  tricky = QORhvoUtilOperator::GetFacesAtFault(Main(), _AssembleBodyToOffset, tricky, [&](QORFace* face) {
    const double* const value = GetValue(face);
    return value ? *value : 0;
  });
  MapTrickyFacesToSubBodies(tricky);
  _OffsetError = std::move(error);
}

// Leads faces of the joined body back to the prepared body of each area. An area without a tricky
// face is left alone; when no face is named at all, every area is marked as a whole.
void QORhvoConnectedConstantSubBodies::MapTrickyFacesToSubBodies(const QORListPtrQORFace& iTricky) {
  for (QORhvoSubBodyOffset* area : _SubBodyOffsetList) {
    QORListPtrQORFace own;
    for (const Valued& face : _faces) {
      if (face.area != area || !iTricky.Locate(face.face)) continue;
      QORListPtrQORCell origins;
      QORhvoUtilJournal::GetBeforeCellsFromJournal(face.face, _OffsetJournal.get(), origins);
      // A face that joining left as it was may have no earlier cell in the journal, so it also
      // counts as its own origin. The test against the area's body then drops cells from
      // elsewhere.
      origins.AppendUnique(face.face);
      for (QORCell* origin : origins)
        if (origin->IsIn(area->_CleanedRightOrientedBodyToOffset)) own.AppendUnique(origin->CastToFace());
    }
    if (!iTricky.Size())
      area->SetAllFacesTricky();
    else if (own.Size())
      area->UpdateTrickyFaces(own);
  }
}

void QORhvoConnectedConstantSubBodies::Dump(QORVUXOutput& ioOut, short iLevel) const {
  QORhvoAlgoElt::Dump(ioOut, iLevel);
  QORhvoDumpElements(ioOut, "_SubBodyOffsetList", {_SubBodyOffsetList.begin(), _SubBodyOffsetList.end()});
}
