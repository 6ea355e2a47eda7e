/*
 * Offsets one piece of a body by a constant or a variable value, and keeps the resulting body, its
 * journal and the faces that could not be offset. A piece may be divided into children; then the
 * children are offset, and faces and errors are passed down to them or gathered from them. Faces
 * to remove, wires and medium curves must be in place before RunOffset, which first derives a
 * cleaned and rightly oriented body and then runs the operator on it. That derived state is cached
 * and dropped whenever more faces to remove arrive. An offset error is stored here together with
 * the faces at fault, expressed as faces of _BodyToOffset.
 */
#include "QORhvoSubBodyOffset.h"

#include "Base/Trace.h"
#include "Operators/Domains.h"
#include "Operators/Heal.h"
#include "Operators/Intersect.h"
#include "Operators/Offset.h"
#include "Operators/Primitives.h"
#include "QORHybridVariableOffsetMessages.h"
#include "QORhvoAreaSplitter.h"
#include "QORhvoConnectedConstantSubBodies.h"
#include "QORhvoInput.h"
#include "QORhvoSmoothZone.h"
#include "QORhvoUtil.h"
#include "QORhvoUtilOperator.h"
#include "Topology/Debug.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"

// The pointer iValue alone decides the kind: null means variable, while a pointer to 0 still means
// a constant offset of 0. The value is copied, so the pointer need not outlive the call.
QORhvoSubBodyOffset::QORhvoSubBodyOffset(QORhvoHybridVariableOffsetContext* iContext, QORBody* iBody,
                                         short iOrientation, const double* iValue)
    : QORhvoAlgoElt(iContext, iContext->GetChainMaster(QORhvoHybridVariableOffsetContext::SubBody)),
      _OffsetKind(iValue ? Constant : Variable),
      _ConstantOffsetValueVsSubBody(iValue ? *iValue : 0),
      _OriVsBase(iOrientation),
      _BodyToOffset(QORhvoNeeded(iBody)) {}

// The prepared bodies may be the same objects as the extrapolated or the input body.
// ForgetPreparation removes only those that differ from both, so nothing is removed twice.
QORhvoSubBodyOffset::~QORhvoSubBodyOffset() {
  QORhvoContext* const context = GetContext();
  context->RemoveObject(_Result);
  ForgetPreparation();
  context->RemoveObject(_ExtrapolatedBodyToOffset);
  // A body that came with the input data is not owned here and must survive.
  if (!_ComesFromInputData) context->RemoveObject(_BodyToOffset);
}

// ------------------------------------------------------------------ inputs

void QORhvoSubBodyOffset::DispatchFacesToRemoveToChildren(const QORListPtrQORFace& iFaces) {
  // Only a body cut by the area splitter has a child journal to look up. The face itself is added
  // as well, because a face that was not cut keeps its identity. The IsIn test then leaves each
  // child just the pieces that lie in it.
  for (QORhvoSubBodyOffset* child : _ChildrenList)
    for (QORFace* face : iFaces) {
      QORListPtrQORCell pieces;
      if (_SplitIntoResults) QORhvoUtilJournal::GetAfterCellsFromJournal(face, _ChildJournal.get(), pieces);
      pieces.AppendUnique(face);
      QORListPtrQORFace own;
      for (QORCell* piece : pieces)
        if (piece->CastToFace() && piece->IsIn(child->_BodyToOffset)) own.Append(piece->CastToFace());
      if (own.Size()) child->AppendFacesToRemove(own);
    }
}

// Once there are children nothing is stored here; the faces go straight down. Otherwise new faces
// make the prepared bodies, the finished offset and the state of the connected group stale, so all
// three are reset. An empty list returns before that and keeps a finished offset valid.
void QORhvoSubBodyOffset::AppendFacesToRemove(const QORListPtrQORFace& iFaces) {
  if (_ChildrenList.Size()) return DispatchFacesToRemoveToChildren(iFaces);
  if (!iFaces.Size()) return;
  _FacesToRemove.AppendUnique(iFaces);
  _OffsetDone = false;
  ForgetPreparation();
  if (_ConnectedConstantSubBodies) _ConnectedConstantSubBodies->Invalidate();
}

// Appends the wires that do not repeat one already held. Each kind has its own pilot switch, and
// with the switch off no wire of that kind counts as a repeat.
void QORhvoSubBodyOffset::AddWires(const std::vector<QORhvoWireLines>& iWires) {
  const QORhvoPilot& pilot = GetContext()->GetPilot();
  auto repeats = [&](const QORhvoWireLines& known, const QORhvoWireLines& added) {
    const bool isVariable = added.start != added.end;
    if (!(isVariable ? pilot.BetterConstraintWiresCreationLevel : pilot.TestBetterWireList)) return false;
    // Constant wires that carry different values are both kept even where they overlap.
    if (!isVariable && std::abs(known.start - added.start) > GetContext()->GetResolution()) return false;
    QORBody* const common = QORhvoUtil::RunOnce(
        QORCreateTopIntersect(GetContext()->GetFactory(), GetContext()->GetData(), known.body, added.body));
    // A single common domain of dimension 1 means the wires share a stretch of curve. Wires that
    // only touch at a point give dimension 0 and are both kept.
    const bool isSame = common && common->GetNbDomains() == 1 && QORhvoUtil::GetBodyDimension(common) == 1;
    GetContext()->RemoveObject(common);
    return isSame;
  };
  // The count is taken before the loop, so new wires are compared with the earlier ones only and
  // not with each other.
  const size_t known = _Wires.size();
  for (const QORhvoWireLines& wire : iWires)
    if (std::none_of(_Wires.begin(), _Wires.begin() + known,
                     [&](const QORhvoWireLines& old) { return repeats(old, wire); }))
      _Wires.push_back(wire);
}

// Dimension 2 selects faces. The number is remembered so that UpdateProgress later reports exactly
// what was added to the total here.
void QORhvoSubBodyOffset::CountInitialFaces() {
  QORListPtrQORCell faces;
  _BodyToOffset->GetCells(2, faces);
  _facesCounted = faces.Size();
  Main().facesToOffset += _facesCounted;
}

// The count is set to zero as it is reported, so a second call adds no progress.
void QORhvoSubBodyOffset::UpdateProgress() { Main().SetSubBodyProgress(std::exchange(_facesCounted, 0)); }

// ------------------------------------------------------------------ questions

QORBody* QORhvoSubBodyOffset::GetResult() const {
  // Only an undivided piece has a result of its own; callers must go to the children of a divided
  // one. A member of a connected group gets its share from the group, since the group is offset as
  // one.
  QORhvoRequire(!_ChildrenList.Size());
  return _ConnectedConstantSubBodies ? _ConnectedConstantSubBodies->GetResult(this) : _Result;
}

// Outside a connected group this is null after a failed offset, because KeepError drops the
// journal.
QORVUXJournalList* QORhvoSubBodyOffset::GetOffsetJournal() const {
  QORhvoRequire(!_ChildrenList.Size());
  return _ConnectedConstantSubBodies ? _ConnectedConstantSubBodies->GetOffsetJournal(this) : _OffsetJournal.get();
}

// Needs the cleaned body, so it is valid only between PrepareBeforeOffset and ForgetPreparation.
bool QORhvoSubBodyOffset::IsCleanedBodyEmpty() const {
  int vertices, edges, faces, volumes;
  QORhvoNeeded(_CleanedBodyToOffset)->GetNbCells(vertices, edges, faces, volumes);
  return !faces;
}

// With iAddUp the faces gathered over all runs are returned, otherwise those of the latest run.
// For a divided body the lists of the children count, not its own.
void QORhvoSubBodyOffset::GetTrickyFaces(QORListPtrQORFace& oFaces, bool iAddUp) const {
  oFaces.RemoveAll();
  if (!_ChildrenList.Size()) oFaces = iAddUp ? _AddUpTrickyFaces : _TrickyFaces;
  for (QORhvoSubBodyOffset* child : _ChildrenList) {
    QORListPtrQORFace faces;
    child->GetTrickyFaces(faces, iAddUp);
    for (QORFace* face : faces) {  // of a piece: the face that was cut
      QORListPtrQORCell origins;
      if (_SplitIntoResults) QORhvoUtilJournal::GetBeforeCellsFromJournal(face, _ChildJournal.get(), origins);
      // A face without an origin in the journal was not cut and stands for itself.
      if (!origins.Size()) origins.Append(face);
      for (QORCell* origin : origins)
        if (origin->IsIn(_BodyToOffset)) oFaces.AppendUnique(origin->CastToFace());
    }
  }
}

// Returns the first error found: that of the group, else of the children in list order, else its
// own. Ownership stays here.
QORError* QORhvoSubBodyOffset::GetOffsetError() const {
  if (_ConnectedConstantSubBodies) return _ConnectedConstantSubBodies->GetOffsetError();
  for (QORhvoSubBodyOffset* child : _ChildrenList)
    if (QORError* const error = child->GetOffsetError()) return error;
  return _OffsetError.get();
}

// ------------------------------------------------------------------ medium curves

void QORhvoSubBodyOffset::CheckMediumCurves(QORListPtrQORVUXDiagnosis& ioDiagnoses) {
  // Collects the medium curves assigned to this variable piece and checks them against the wires
  // and each other.
  if (_OffsetKind != Variable) return;
  // Start and end both take _FirstValue, so a curve passes the start != end test as a constant
  // wire. All curves are added before the checks begin, because the check recognises a curve by
  // its address in the vector.
  for (QORhvoInputWire* wire : Main().GetInputWires())
    if (wire->_InputWireType == MediumCurveInputWireConstraint && wire->_SubBodyOffsetForMediumCurve == this)
      _MediumCurves.push_back({wire->_WireBody, wire->_FirstValue, wire->_FirstValue, {}, {}});
  // Each pair of curves is checked once: three curves give 0-1, 0-2 and 1-2.
  for (size_t i = 0; i < _MediumCurves.size(); i++) {
    for (QORhvoWireLines& wire : _Wires) CheckMediumCurveAndWire(_MediumCurves[i], wire, ioDiagnoses);
    for (size_t j = i + 1; j < _MediumCurves.size(); j++)
      CheckMediumCurveAndWire(_MediumCurves[i], _MediumCurves[j], ioDiagnoses);
  }
}

// Curves with one value may continue each other, and end on a variable wire; then its value there is that of the curve.
void QORhvoSubBodyOffset::CheckMediumCurveAndWire(const QORhvoWireLines& iCurve, QORhvoWireLines& ioWire,
                                                  QORListPtrQORVUXDiagnosis& ioDiagnoses) {
  QORhvoContext* const context = GetContext();
  const bool isVariable = ioWire.start != ioWire.end;
  const bool isCurve = std::any_of(_MediumCurves.begin(), _MediumCurves.end(),
                                   [&](const QORhvoWireLines& curve) { return &curve == &ioWire; });
  const bool isSame = std::abs(iCurve.start - ioWire.start) <= context->GetResolution();
  // A constant wire with the same value as the curve cannot contradict it, so they may meet
  // anywhere and the intersection is skipped.
  if (!isVariable && !isCurve && isSame) return;
  QORBody* const common =
      QORhvoUtil::RunOnce(QORCreateTopIntersect(context->GetFactory(), context->GetData(), iCurve.body, ioWire.body));
  if (!common) return;
  auto refuse = [&](const char* iKey) {
    QORListPtrQORCell edges;
    iCurve.body->GetCells(1, edges), ioWire.body->GetCells(1, edges);
    ioDiagnoses.Append(QORCreateDiagnosis(iKey, context->GetFactory(), edges));
  };
  const double near = context->GetResolution();
  QORListPtrQORCell places;
  common->GetCells(0, places);
  auto endsAt = [&](QORCell* place, QORBody* wire) {
    return QORhvoUtil::IsEndOfWire(place->CastToVertex(), wire, near);
  };
  // Three cases remain. A constant wire or a curve with another value may not be touched at all: a
  // curve of 5 meeting a wire of 3 is refused. A variable wire may be met by the ends of the
  // curve. Two curves of equal value may continue each other smoothly.
  if (!isVariable && !isSame) {
    refuse(QORhvoMediumValuesDiffer);
  } else if (isVariable) {
    for (QORCell* place : places) {
      // The curve has two ends, so up to two common points are accepted, each of them an end of
      // the curve. An overlap along an edge has dimension 1 and is refused. The break keeps this
      // to one diagnosis.
      if (common->GetNbDomains() > 2 || QORhvoUtil::GetBodyDimension(common) != 0 || !endsAt(place, iCurve.body)) {
        refuse(QORhvoMediumNearBoundary);
        break;
      }
      QORMathPoint origin;
      place->CastToVertex()->GetMathPoint(origin);
      QORVertex *first, *last;
      QORMathVector start, end;
      iCurve.body->GetDomain(1)->CastToWire()->GetExtremities(first, last, &start, &end);
      // The tangents follow the direction of the wire. At the first vertex the start tangent
      // already leads into the curve; at the last one the end tangent leads out of it and is
      // reversed.
      const QORMathLine line(origin,
                             QORhvoUtil::AreVerticesConfused(first, place->CastToVertex(), near) ? start : -end);
      // Lines and values must grow in step, since they are handed to the operator as parallel
      // lists.
      ioWire.lines.Append(line), ioWire.values.Append(iCurve.start);
      // Another variable piece may hold the same wire, and it needs the same value at this point
      // to agree along it.
      for (QORhvoSubBodyOffset* other : Main().GetSubBodies())
        if (other != this && other->_OffsetKind == Variable)
          other->AddLineOnSameVariableWire(ioWire, line, iCurve.start);
    }
  } else {
    // The curves do not continue each other if they have more than two common domains, meet away
    // from an end of either, or turn by more than QORSmoothAngle where they meet.
    const bool areApart =
        common->GetNbDomains() > 2 || std::any_of(places.begin(), places.end(), [&](QORCell* place) {
          if (!endsAt(place, iCurve.body) || !endsAt(place, ioWire.body)) return true;
          QORVertex* ends[4];
          QORMathVector tangents[4];
          iCurve.body->GetDomain(1)->CastToWire()->GetExtremities(ends[0], ends[1], &tangents[0], &tangents[1]);
          ioWire.body->GetDomain(1)->CastToWire()->GetExtremities(ends[2], ends[3], &tangents[2], &tangents[3]);
          // Indices 0 and 1 are the start and end of the curve, 2 and 3 those of the other, so the
          // remainder by 2 tells start from end.
          const int one = QORhvoUtil::AreVerticesConfused(ends[0], place->CastToVertex(), near) ? 0 : 1,
                    other = QORhvoUtil::AreVerticesConfused(ends[2], place->CastToVertex(), near) ? 2 : 3;
          // If one curve ends where the other starts (1 and 2), the tangents are compared directly
          // and a straight continuation gives 0. If both start there (0 and 2), they run apart, so
          // one tangent is reversed first.
          const double turn = tangents[one].GetAngleTo(one % 2 == other % 2 ? -tangents[other] : tangents[other]);
          return turn > QORSmoothAngle;
        });
    if (areApart) refuse(QORhvoMediumKink);
  }
  context->RemoveObject(common);
}

// The same wire may rule another area too.
void QORhvoSubBodyOffset::AddLineOnSameVariableWire(const QORhvoWireLines& iWire, const QORMathLine& iLine,
                                                    double iValue) {
  // Looks for the wires of this piece that match the given one and gives them the same line and
  // value. The bodies may differ, so the match goes by geometry and not by pointer.
  QORVertex *ends[2], *own[2];
  QORhvoUtil::GetEnds(iWire.body, ends);
  // This is a hundred times the tolerance used when the curve met the wire, so ends that differ
  // slightly still match.
  const double near = 100 * GetContext()->GetResolution();
  QORBody* const place = QORhvoUtil::RunOnce(QORCreateTopVertex(
      GetContext()->GetFactory(), GetContext()->GetData(), GetContext()->GetFactory()->CreatePoint(iLine.GetOrigin())));
  QORListPtrQORCell vertices;
  place->GetCells(0, vertices);
  for (QORhvoWireLines& wire : _Wires) {
    // The ends may match in either order, because the same wire can run the other way here.
    QORhvoUtil::GetEnds(wire.body, own);
    const bool sameEnds = (QORhvoUtil::AreVerticesConfused(ends[0], own[0], near) &&
                           QORhvoUtil::AreVerticesConfused(ends[1], own[1], near)) ||
                          (QORhvoUtil::AreVerticesConfused(ends[0], own[1], near) &&
                           QORhvoUtil::AreVerticesConfused(ends[1], own[0], near));
    // Two wires can share both ends and still follow different paths, so the origin of the line
    // must also lie on the wire. These lists count from 1, hence vertices[1] for the single
    // vertex.
    if (sameEnds && QORhvoUtil::IsInsideWire(vertices[1]->CastToVertex(), wire.body, near))
      wire.lines.Append(iLine), wire.values.Append(iValue);
  }
  GetContext()->RemoveObject(place);
}

// ------------------------------------------------------------------ children

QORhvoSubBodyOffset* QORhvoSubBodyOffset::AddChild(QORBody* iBody) {
  // The child's kind follows from the kind held at this moment. SplitIntoChildren would yield
  // variable children, so callers must add them before switching to it, while SplitAlongContact
  // must be set first or may be, as it still yields constant ones.
  const bool isConstant = _OffsetKind == Constant || _OffsetKind == SplitAlongContact;
  auto* const child =
      new QORhvoSubBodyOffset(&Main(), iBody, _OriVsBase, isConstant ? &_ConstantOffsetValueVsSubBody : nullptr);
  child->_FatherSubBodyOffset = this;
  _ChildrenList.Append(child);
  return child;
}

namespace {

/// Sets of faces of a body that are joined by edges.
std::vector<QORListPtrQORFace> ConnectedFaces(QORBody* iBody) {
  // The groups arrive as allocated lists, which are copied into the result and deleted here.
  QORListPtrQORCell faces;
  iBody->GetCells(2, faces);
  QORListPtrListPOfQORFace groups;
  QORGMLumoShapeUtilities::GetGroupsOfConnexFaces(iBody, faces, groups);
  std::vector<QORListPtrQORFace> sets;
  for (QORListPtrQORFace* group : groups) {
    sets.push_back(*group);
    delete group;
  }
  return sets;
}

}  // namespace

// Gives each connected set of faces its own child. A body in one piece may instead be cut by the
// area splitter.
void QORhvoSubBodyOffset::CreateChildren(QORBody* iJoinBoundary, QORBody* iConstantBoundary) {
  const std::vector<QORListPtrQORFace> sets = ConnectedFaces(_BodyToOffset);
  if (sets.size() > 1) {
    for (const QORListPtrQORFace& set : sets)
      AddChild(QORhvoUtilOperator::ExtractFaces(*GetContext(), _BodyToOffset, set));
    _OffsetKind = SplitIntoChildren;
    // The list is emptied and sent through AppendFacesToRemove again, which now finds children and
    // distributes the faces among them.
    const QORListPtrQORFace toRemove = std::exchange(_FacesToRemove, {});
    AppendFacesToRemove(toRemove);
  }
  // Only an undivided top-level body goes on to the splitter; children are not cut again here.
  if (_FatherSubBodyOffset || _ChildrenList.Size()) return;
  if (GetContext()->GetPilot().WarningInternalLoop || Main().IsVariableAreasAutomaticSplitActive())
    SplitIntoResults(iJoinBoundary, iConstantBoundary);
}

// Divides a constant piece so that only the parts in smooth contact carry the flag. A connected
// body stays whole but is flagged itself.
void QORhvoSubBodyOffset::SplitAlongSmoothContact(const QORListPtrQORFace& iFaces) {
  if (!iFaces.Size()) return;
  _SmoothContactWithVariableSubBody = true;
  const std::vector<QORListPtrQORFace> sets = ConnectedFaces(_BodyToOffset);
  if (sets.size() < 2) return;
  _OffsetKind = SplitAlongContact;
  for (const QORListPtrQORFace& set : sets) {
    QORhvoSubBodyOffset* const child = AddChild(QORhvoUtilOperator::ExtractFaces(*GetContext(), _BodyToOffset, set));
    // A child touches the variable area only if its set holds one of the given faces. The
    // comparison uses the faces of the parent body, from which both lists come.
    child->_SmoothContactWithVariableSubBody =
        std::any_of(set.begin(), set.end(), [&](QORFace* face) { return iFaces.Locate(face) > 0; });
  }
  const QORListPtrQORFace toRemove = std::exchange(_FacesToRemove, {});
  AppendFacesToRemove(toRemove);
}

void QORhvoSubBodyOffset::SplitIntoResults(QORBody* iJoinBoundary, QORBody* iConstantBoundary) {
  // With faces to remove, the cleaned body must exist before the splitter is built, as it is
  // passed to it below.
  if (_FacesToRemove.Size()) PrepareBeforeOffset();
  auto journal = std::make_unique<QORVUXJournalList>(GetContext()->GetConfiguration());
  QORhvoAreaSplitter splitter(Main(), _BodyToOffset, _CleanedBodyToOffset ? _CleanedBodyToOffset : _BodyToOffset,
                              iJoinBoundary, iConstantBoundary, journal.get());
  const QORListPtrQORBody pieces = splitter.Run(_HighVariationWarning);
  // Fewer than two pieces means no division. The journal is discarded, and this body stays due for
  // an offset as a whole.
  if (pieces.Size() < 2) {
    _OffsetDone = false;
    return;
  }
  // The flag and the journal go together: they let faces be traced from this body to its pieces
  // and back.
  _SplitIntoResults = true;
  _ChildJournal = std::move(journal);
  for (QORBody* piece : pieces) AddChild(piece);
  _OffsetKind = SplitIntoChildren;
}

// ------------------------------------------------------------------ preparation

void QORhvoSubBodyOffset::ExtrapolateBody(QORBody* iZoneBody, QORVUXJournalList* iZoneJournal) {
  // Finds what became of each face in the zone body: its images in the journal, plus the face
  // itself if the zone still contains it. Images that are no longer in the zone are dropped, and
  // at least one must remain.
  QORListPtrQORCell faces;
  _BodyToOffset->GetCells(2, faces);
  QORListPtrQORFace images;
  for (QORCell* face : faces) {
    QORListPtrQORCell grown;
    QORhvoUtilJournal::GetAfterCellsFromJournal(face, iZoneJournal, grown);
    if (face->IsIn(iZoneBody)) grown.AppendUnique(face);
    for (QORCell* image : grown)
      if (image->CastToFace() && image->IsIn(iZoneBody)) images.AppendUnique(image->CastToFace());
  }
  QORhvoRequire(images.Size() > 0);
  _ExtrapolatedBodyToOffset = QORhvoUtilOperator::ExtractFaces(*GetContext(), iZoneBody, images);
  if (GetContext()->modelerMode > 0)
    QORhvoUtil::PutNameAndColor(_ExtrapolatedBodyToOffset, _OffsetKind == Constant ? "CstBodyExt" : "VarBodyExt",
                                GetNumber());
  _OriVsBase = 1;  // the zone looks like the base surface
}

void QORhvoSubBodyOffset::PrepareBeforeOffset() {
  // Does nothing while the prepared bodies are current; ForgetPreparation clears the flag when
  // they are not.
  if (_Prepared) return;
  _Prepared = true;
  const QORhvoTimer timer(*GetContext(), 2, "QORhvoSubBodyOffset::PrepareBeforeOffset", GetNumber());
  _TrickyFaces.RemoveAll();
  _OffsetError.reset();
  QORBody* const whole = _ExtrapolatedBodyToOffset ? _ExtrapolatedBodyToOffset : _BodyToOffset;
  _CleanedBodyToOffset = whole;
  if (_FacesToRemove.Size()) {
    QORListPtrQORCell gone;
    // Faces to remove are known on _BodyToOffset. When the extrapolated body is used instead, they
    // must first be traced to their images through the journal of the smooth zone.
    for (QORFace* face : _FacesToRemove)
      if (_ExtrapolatedBodyToOffset)
        QORhvoUtilJournal::GetAfterCellsFromJournal(face, QORhvoNeeded(_SmoothZone)->GetLocalBaseSurfaceJournal(),
                                                    gone);
      else
        gone.Append(face);
    _CleanedBodyToOffset = QORhvoNeeded(QORhvoUtil::RunOnce(
        QORCreateRemoveFacesInShell(GetContext()->GetFactory(), GetContext()->GetData(), whole, gone)));
  }
  // An inverted copy is made only for orientation -1 and a body with faces left. Otherwise both
  // pointers name the same body, which ForgetPreparation has to allow for.
  _CleanedRightOrientedBodyToOffset = _OriVsBase == -1 && !IsCleanedBodyEmpty()
                                          ? QORhvoUtil::CreateInverted(*GetContext(), _CleanedBodyToOffset)
                                          : _CleanedBodyToOffset;
}

// The pointers may coincide. With orientation 1 and no faces to remove, both are the input or
// extrapolated body and nothing is removed; with orientation -1 only the inverted copy goes.
void QORhvoSubBodyOffset::ForgetPreparation() {
  QORhvoContext* const context = GetContext();
  if (_CleanedRightOrientedBodyToOffset != _CleanedBodyToOffset)
    context->RemoveObject(_CleanedRightOrientedBodyToOffset);
  if (_CleanedBodyToOffset != _BodyToOffset && _CleanedBodyToOffset != _ExtrapolatedBodyToOffset)
    context->RemoveObject(_CleanedBodyToOffset);
  _CleanedBodyToOffset = _CleanedRightOrientedBodyToOffset = nullptr;
  _Prepared = false;
}

// ------------------------------------------------------------------ offset

bool QORhvoSubBodyOffset::RunOffset() {
  // The group offsets its members together, so whichever member is asked first starts the run for
  // the group's sub-body.
  if (_ConnectedConstantSubBodies) return _ConnectedConstantSubBodies->RunOffsetForSubBody(this), false;
  if (_OffsetDone) return false;
  if (_ChildrenList.Size()) {
    // The return value can be ignored, because a piece with a father never asks to be divided.
    for (QORhvoSubBodyOffset* child : _ChildrenList) child->RunOffset();
    return false;
  }
  PrepareBeforeOffset();
  bool isTooSteep = false;
  if (!IsCleanedBodyEmpty()) {
    // The former result is removed before the operator writes a new one.
    GetContext()->RemoveObject(std::exchange(_Result, nullptr));
    _OffsetJournal = std::make_unique<QORVUXJournalList>(GetContext()->GetConfiguration());
    if (_OffsetKind == Constant)
      RunConstantOffset();
    else
      isTooSteep = RunVariableOffset();
  }
  // Only a body that is too steep stays undone, so that it can be divided and run again. A stored
  // error counts as done and is not retried until faces to remove are added.
  _OffsetDone = !isTooSteep;
  return isTooSteep;
}

// Takes ownership of the error. If no faces are blamed, all faces that took part are. The journal
// is dropped because it no longer describes a usable result.
void QORhvoSubBodyOffset::KeepError(QORError* iError, const QORListPtrQORFace& iFaces) {
  QORhvoTrace() << "HybridVariableOffset Non Fatal Error -- " << iError->GetShortMessage() << "\n";
  if (iFaces.Size())
    UpdateTrickyFaces(iFaces);
  else
    SetAllFacesTricky();
  _OffsetJournal.reset();
  _OffsetError.reset(iError);
}

// Records a crossing of offsets for those of the given faces that lie in this piece, and tells
// whether there were any.
bool QORhvoSubBodyOffset::KeepCrossing(const QORListPtrQORFace& iFaces) {
  QORListPtrQORFace own;
  for (QORFace* face : iFaces)
    if (face->IsIn(_BodyToOffset)) own.Append(face);
  if (own.Size()) KeepError(QORCreateError(QORhvoOffsetsCross, GetContext()->GetFactory(), own), own);
  return own.Size() > 0;
}

void QORhvoSubBodyOffset::RunConstantOffset() {
  const QORhvoTimer timer(*GetContext(), 2, "QORhvoSubBodyOffset::RunConstantOffset", GetNumber());
  QORThickPlus offset(GetContext()->GetData(_OffsetJournal.get()), _CleanedRightOrientedBodyToOffset,
                      _ConstantOffsetValueVsSubBody);
  QORhvoUtilOperator::SetUpOffset(offset, Main());
  QORListPtrQORFace tricky;
  auto error = QORhvoUtilOperator::RunWithoutRoundings(Main(), _CleanedRightOrientedBodyToOffset, _OffsetJournal.get(),
                                                       QORhvoUtilOperator::RunOf(offset, _Result), tricky);
  // Whatever a failed run left behind must not be taken for a result.
  if (error) GetContext()->RemoveObject(std::exchange(_Result, nullptr));
  if (GetContext()->modelerMode > 0) QORhvoUtil::PutNameAndColor(_Result, "CstOffRlt", GetNumber());
  if (!error) return;
  // The faces at fault are narrowed down with the offset value of each face, which for a constant
  // piece is the same everywhere.
  KeepError(error.release(),
            QORhvoUtilOperator::GetFacesAtFault(Main(), _CleanedRightOrientedBodyToOffset, tricky,
                                                [&](QORFace*) { return _ConstantOffsetValueVsSubBody; }));
}

// Passes on the lines and values gathered by CheckMediumCurves, so that check has to come before
// the offset.
void QORhvoSubBodyOffset::SetUpVariableOffset(QORTopVarOffsetBridge& ioOffset) const {
  const QORhvoHybridVariableOffsetContext& context = Main();
  ioOffset.GetInternalOperator()->SetWarningMode(context.GetOperator()->GetWarningMode());
  // The G1 constraint is set only when both the composite options and the linear deformation mode
  // are off.
  ioOffset.SetG1Constraint(!context.compositeOptionsMode && !context.linearDeformationMode);
  for (const QORhvoWireLines& curve : _MediumCurves) ioOffset.AppendMediumCurve(curve.body, curve.start);
  for (const QORhvoWireLines& wire : _Wires)
    ioOffset.AppendVariableWire(wire.body, wire.start, wire.end, wire.lines, wire.values);
}

bool QORhvoSubBodyOffset::RunVariableOffset() {
  const QORhvoTimer timer(*GetContext(), 2, "QORhvoSubBodyOffset::RunVariableOffset", GetNumber());
  QORhvoHybridVariableOffsetContext& context = Main();
  const std::unique_ptr<QORTopVarOffsetBridge> offset(
      QORTopVarOffsetBridge::Create(context.GetFactory(), context.GetData(_OffsetJournal.get()),
                                    _CleanedRightOrientedBodyToOffset, QORListPtrQORBody(), QORRawColldouble()));
  SetUpVariableOffset(*offset);
  // With this switch on, a smooth zone and its sewn surface are required.
  if (context.GetPilot().DevR15Healing) {
    offset->SetSewnSurface(QORhvoNeeded(QORhvoNeeded(_SmoothZone)->GetSewnSurfaceBody()));
    offset->SetConstraintFaces(_SmoothZone->GetConstraintFaces());
  }

  double slope, places[2][3];
  if (!offset->CheckVariation(slope, places[0], places[1])) {
    // Instead of warning, a too steep variation can ask for a division, but only in split mode 2
    // and for a top-level body that is not extrapolated, has no medium curves and has had no such
    // warning. A child, for instance, is warned about and offset all the same.
    const bool mayBeDivided = context.IsVariableAreasAutomaticSplitActive() == 2 &&
                              context.GetPilot().DevR18TrimExtrapol && !_FatherSubBodyOffset &&
                              !_ExtrapolatedBodyToOffset && _MediumCurves.empty() && !_HighVariationWarning;
    // Returns before the operator runs, so there is no result and the fresh journal is dropped.
    if (mayBeDivided) return _OffsetJournal.reset(), true;
    QORListPtrQORCell faces;
    _BodyToOffset->GetCells(2, faces);
    auto* const warning = new QORVUXDiagnosis(QORhvoHighVariation, "QORTopologicalOperators");
    QORListPtrQORBody location;
    location.Append(QORCreatePlace(context.GetFactory(), faces));
    // The check yields two points, and each becomes a vertex shown with the faces in the warning.
    for (const double* place : places)
      location.Append(QORCreateVertex(context.GetFactory(), QORTopData(), QORMathPoint(place[0], place[1], place[2])));
    QORShowPlaces(*warning, location, {});
    context.GetOperator()->AppendWarning(warning);
    warning->Release();
  }

  QORListPtrQORFace twisted, tricky;
  auto error = QORhvoUtilOperator::RunWithoutRoundings(
      context, _CleanedRightOrientedBodyToOffset, _OffsetJournal.get(),
      {[&](bool iWithout) { offset->SetLocalRegularization(iWithout); },
       [&] {
         // Cleared at each start so that a repeated run does not blame faces found twisted by the
         // one before.
         twisted.RemoveAll();
         offset->Run();
         _Result = offset->GetResult();
         if (_Result) CheckVariableResult(twisted);
         // Twisted faces count as a failure even though a body came out, so they take the same
         // path as a missing result.
         if (!_Result || twisted.Size()) QORFail(QORhvoInvalidOffset, context.GetFactory(), twisted);
       },
       [&](QORListPtrQORFace& oFaces) { oFaces = twisted, offset->GetTrickyFaces(oFaces); }},
      tricky);
  // The error is kept and false returned, because dividing the body is the answer to steepness
  // only.
  if (error) {
    context.RemoveObject(std::exchange(_Result, nullptr));
    KeepError(error.release(), tricky);
    return false;
  }
  if (context.GetPilot().TopoHealing && context.compositeOptionsMode) {
    QORBody* const healed = QORhvoUtil::RunOnce(
        QORCreateTopHealOperator(context.GetFactory(), context.GetData(_OffsetJournal.get()), _Result));
    // Healing may hand back the same body, which must then not be removed. Only a different body
    // replaces the old result.
    if (healed && healed != _Result) context.RemoveObject(std::exchange(_Result, healed));
  }
  context.TransferWarnings(offset->GetInternalOperator());
  if (context.modelerMode > 0) QORhvoUtil::PutNameAndColor(_Result, "VarOffRlt", GetNumber());
  return false;
}

// Partial results go without faces that came out twisted: these are what they were made from.
void QORhvoSubBodyOffset::CheckVariableResult(QORListPtrQORFace& oTwisted) {
  // The check runs only for partial results at robustness 2 or more, where leaving single faces
  // out is possible.
  if (GetContext()->GetPilot().SubBodyRobustness < 2 || !Main().partialResultMode) return;
  QORListPtrQORCell faces;
  _Result->GetCells(2, faces);
  for (QORCell* face : faces) {
    if (!IsTwistedFace(face->CastToFace(), 0, GetContext()->GetConfiguration(), 0)) continue;
    QORListPtrQORCell origins;
    QORhvoUtilJournal::GetBeforeCellsFromJournal(face, _OffsetJournal.get(), origins);
    for (QORCell* origin : origins)
      if (origin->CastToFace()) oTwisted.AppendUnique(origin->CastToFace());
  }
}

// Faces of the extrapolated body are traced back to _BodyToOffset, and what does not lie in it is
// dropped. _TrickyFaces holds the latest failure only, while _AddUpTrickyFaces keeps growing.
void QORhvoSubBodyOffset::UpdateTrickyFaces(const QORListPtrQORFace& iFaces) {
  _TrickyFaces.RemoveAll();
  for (QORFace* face : iFaces) {
    QORListPtrQORCell origins;
    if (_ExtrapolatedBodyToOffset)
      QORhvoUtilJournal::GetBeforeCellsFromJournal(face, _SmoothZone->GetLocalBaseSurfaceJournal(), origins);
    origins.AppendUnique(face);
    for (QORCell* origin : origins)
      if (origin->CastToFace() && origin->IsIn(_BodyToOffset)) _TrickyFaces.AppendUnique(origin->CastToFace());
  }
  _AddUpTrickyFaces.AppendUnique(_TrickyFaces);
}

void QORhvoSubBodyOffset::SetAllFacesTricky() {
  QORListPtrQORCell faces;
  _BodyToOffset->GetCells(2, faces);
  _TrickyFaces.RemoveAll();
  // Faces to remove are left out, since they took no part in the offset and cannot have made it
  // fail.
  for (QORCell* face : faces)
    if (!_FacesToRemove.Locate(face)) _TrickyFaces.Append(face->CastToFace());
  _AddUpTrickyFaces.AppendUnique(_TrickyFaces);
}

void QORhvoSubBodyOffset::Dump(QORVUXOutput& ioOut, short iLevel) const {
  QORhvoAlgoElt::Dump(ioOut, iLevel);
  ioOut << "  _ConstantOffsetValueVsSubBody = " << _ConstantOffsetValueVsSubBody
        << "\n  _OriVsBase                    = " << _OriVsBase
        << "\n  _ComesFromInputData           = " << _ComesFromInputData << "\n  _BodyToOffset = tag"
        << _BodyToOffset->GetPersistentTag()
        << "\n  _SmoothContactWithVariableSubBody = " << _SmoothContactWithVariableSubBody
        << "\n  _HighVariationWarning = " << _HighVariationWarning
        << "\n  _FatherSubBodyOffset = " << QORhvoAlgoEltRef{_FatherSubBodyOffset} << "\n";
  // Children are written as references and not dumped in full.
  for (QORhvoSubBodyOffset* child : _ChildrenList) ioOut << "_ChildrenList = " << QORhvoAlgoEltRef{child} << "\n";
  QORkyvUtilDebug::DumpList(_TrickyFaces, "_TrickyFaces", ioOut);
  QORkyvUtilDebug::DumpList(_AddUpTrickyFaces, "_AddUpTrickyFaces", ioOut);
}
