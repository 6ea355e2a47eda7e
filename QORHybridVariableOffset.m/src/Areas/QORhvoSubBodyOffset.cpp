/*
 * Offsets one part of a body, by a single value or by values given along wires. Wires, medium
 * curves and faces to remove come in first; the part may then be divided into children, which do
 * the offset in its place. Preparation extends the body, takes out the removed faces and orients
 * it, and RunOffset works on that copy. Result, journal, error and tricky faces are kept until
 * more faces are removed, which discards the preparation and allows another run. A part in a
 * connected constant group leaves the run and its answers to the group.
 */
#include "QORhvoSubBodyOffset.h"

#include "Base/Trace.h"
#include "Operators/Domains.h"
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

// The value decides the kind: a null pointer makes a variable part with value 0, any other a
// constant one. The value is copied, so the pointer need not outlive the call.
QORhvoSubBodyOffset::QORhvoSubBodyOffset(QORhvoHybridVariableOffsetContext* iContext, QORBody* iBody,
                                         short iOrientation, const double* iValue)
    : QORhvoAlgoElt(iContext, iContext->GetChainMaster(QORhvoHybridVariableOffsetContext::SubBody)),
      _Given{iOrientation, iValue != nullptr, {}},
      _OffsetKind(iValue ? Constant : Variable),
      _ConstantOffsetValueVsSubBody(iValue ? *iValue : 0),
      _OriVsBase(iOrientation),
      _BodyToOffset(QORhvoNeeded(iBody)) {}

// ForgetPreparation spares the extrapolated and the original body, which it may share, so each is
// removed once by its own line. A body that came with the input data is not ours to remove.
QORhvoSubBodyOffset::~QORhvoSubBodyOffset() {
  QORhvoContext* const context = GetContext();
  context->RemoveObject(_Result);
  ForgetPreparation();
  context->RemoveObject(_ExtrapolatedBodyToOffset);
  if (!_ComesFromInputData) context->RemoveObject(_BodyToOffset);
}

// ------------------------------------------------------------------ inputs

void QORhvoSubBodyOffset::DispatchFacesToRemoveToChildren(const QORListPtrQORFace& iFaces) {
  for (QORhvoSubBodyOffset* child : _ChildrenList)
    for (QORFace* face : iFaces) {
      QORListPtrQORFace own;
      // Only pieces made by the area splitter have a journal that leads from old faces to new
      // ones. For the other children the lookup goes without one.
      QORhvoUtil::GetImageFaces(face, _SplitIntoResults ? _ChildJournal.get() : nullptr, child->_BodyToOffset, own);
      // A face that was cut can have images in several children, so the search goes on after the
      // first hit.
      if (own.Size()) child->AppendFacesToRemove(own);
    }
}

void QORhvoSubBodyOffset::AppendFacesToRemove(const QORListPtrQORFace& iFaces) {
  if (_ChildrenList.Size()) return DispatchFacesToRemoveToChildren(iFaces);
  if (!iFaces.Size()) return;
  _FacesToRemove.AppendUnique(iFaces);
  // The result, the cleaned body and the group's offset all depend on the removed faces, so the
  // three are invalidated together. An empty list has returned before and costs no new run.
  _OffsetDone = false;
  ForgetPreparation();
  if (_ConnectedConstantSubBodies) _ConnectedConstantSubBodies->Invalidate();
}

// What runs along a wire that is there already counts once.
void QORhvoSubBodyOffset::AddConstantWires(const std::vector<QORhvoWireLines>& iWires) {
  const bool isCompared = GetContext()->GetPilot().TestBetterWireList;
  // The copy is taken before the loop, so new wires are compared with earlier ones but not with
  // each other. With the option off it is empty and all are added.
  const std::vector<QORhvoWireLines> known = isCompared ? _ConstantWires : std::vector<QORhvoWireLines>();
  for (const QORhvoWireLines& wire : iWires)
    if (std::none_of(known.begin(), known.end(), [&](const QORhvoWireLines& old) {
          // The value must agree too: the same wire with another value is kept as a second entry.
          return std::abs(old.start - wire.start) <= GetContext()->GetResolution() && RunsAlong(old.body, wire.body);
        }))
      _ConstantWires.push_back(wire);
}

void QORhvoSubBodyOffset::AddVariableWires(const std::vector<QORhvoWireLines>& iWires) {
  const bool isCompared = GetContext()->GetPilot().BetterConstraintWiresCreationLevel;
  // Unlike for constant wires, only the geometry is compared: a wire that runs along a known one
  // is dropped even if its values differ.
  const std::vector<QORhvoWireLines> known = isCompared ? _VariableWires : std::vector<QORhvoWireLines>();
  for (const QORhvoWireLines& wire : iWires)
    if (std::none_of(known.begin(), known.end(),
                     [&](const QORhvoWireLines& old) { return RunsAlong(old.body, wire.body); }))
      _VariableWires.push_back(wire);
}

bool QORhvoSubBodyOffset::RunsAlong(QORBody* iWire, QORBody* iOther) const {
  QORBody* const common = QORhvoUtil::Intersect(*GetContext(), iWire, iOther);
  // One common stretch is enough, even if the wires overlap only in part. Wires that cross at a
  // point (dimension 0) or share two separate pieces do not count as the same.
  const bool isSame = common && common->GetNbDomains() == 1 && QORhvoUtil::GetBodyDimension(common) == 1;
  GetContext()->RemoveObject(common);
  return isSame;
}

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
  // A divided part has no result of its own; the caller must ask the children.
  QORhvoRequire(!_ChildrenList.Size());
  return _ConnectedConstantSubBodies ? _ConnectedConstantSubBodies->GetResult(this) : _Result;
}

QORVUXJournalList* QORhvoSubBodyOffset::GetOffsetJournal() const {
  QORhvoRequire(!_ChildrenList.Size());
  return _ConnectedConstantSubBodies ? _ConnectedConstantSubBodies->GetOffsetJournal(this) : _OffsetJournal.get();
}

bool QORhvoSubBodyOffset::IsCleanedBodyEmpty() const {
  int vertices, edges, faces, volumes;
  // Valid only after PrepareBeforeOffset, which sets the cleaned body. Leftover edges or vertices
  // do not count, since only faces can be offset.
  QORhvoNeeded(_CleanedBodyToOffset)->GetNbCells(vertices, edges, faces, volumes);
  return !faces;
}

void QORhvoSubBodyOffset::GetTrickyFaces(QORListPtrQORFace& oFaces, bool iAddUp) const {
  if (_ChildrenList.Size()) return GetTrickyFacesFromChildren(oFaces, iAddUp);
  // The added-up list holds the faces of all attempts so far, the other one those of the last
  // attempt.
  oFaces = iAddUp ? _AddUpTrickyFaces : _TrickyFaces;
}

// Of a piece: the face that was cut.
void QORhvoSubBodyOffset::GetTrickyFacesFromChildren(QORListPtrQORFace& oFaces, bool iAddUp) const {
  oFaces.RemoveAll();
  for (QORhvoSubBodyOffset* child : _ChildrenList) {
    QORListPtrQORFace faces;
    child->GetTrickyFaces(faces, iAddUp);
    for (QORFace* face : faces) {
      QORListPtrQORCell origins;
      if (_SplitIntoResults) QORhvoUtilJournal::GetBeforeCellsFromJournal(face, _ChildJournal.get(), origins);
      // Without a recorded origin the face stands for itself. The test below then keeps only faces
      // of the undivided body, so that callers get no faces of pieces.
      if (!origins.Size()) origins.Append(face);
      for (QORCell* origin : origins)
        if (origin->IsIn(_BodyToOffset)) oFaces.AppendUnique(origin->CastToFace());
    }
  }
}

// The error stays owned by this part or its group; the caller gets a plain pointer that the next
// preparation may invalidate.
QORError* QORhvoSubBodyOffset::GetOffsetError() const {
  if (_ConnectedConstantSubBodies) return _ConnectedConstantSubBodies->GetOffsetError();
  return _ChildrenList.Size() ? GetOffsetErrorFromChildren() : _OffsetError.get();
}

QORError* QORhvoSubBodyOffset::GetOffsetErrorFromChildren() const {
  // The first child in list order that has an error speaks for all; the part's own error counts
  // only if no child has one.
  for (QORhvoSubBodyOffset* child : _ChildrenList)
    if (QORError* const error = child->GetOffsetError()) return error;
  return _OffsetError.get();
}

void QORhvoSubBodyOffset::GetFacesToOffset(QORListPtrQORFace& oFaces) const {
  // These are faces of the prepared body, which may be extrapolated or inverted, and not
  // necessarily those of _BodyToOffset. Preparation must have run.
  oFaces = QORhvoNeeded(_CleanedRightOrientedBodyToOffset)->GetFaces();
}

// ------------------------------------------------------------------ medium curves

void QORhvoSubBodyOffset::CheckMediumCurves(QORListPtrQORVUXDiagnosis& ioDiagnoses) {
  if (_OffsetKind != Variable) return;
  // A medium curve has one value along its length, so start and end get the same number, and the
  // checks below compare start alone.
  for (QORhvoInputWire* wire : Main().GetInputWires())
    if (wire->_InputWireType == MediumCurveInputWireConstraint && wire->_SubBodyOffsetForMediumCurve == this)
      _MediumCurves.push_back({wire->_WireBody, wire->_FirstValue, wire->_FirstValue, {}, {}});
  CheckMediumCurvesWithConstantWires(ioDiagnoses);
  CheckMediumCurvesTogether(ioDiagnoses);
  CheckMediumCurvesWithVariableWires(ioDiagnoses);
}

void QORhvoSubBodyOffset::AddWireError(const QORhvoWireLines& iFirst, const QORhvoWireLines& iSecond, const char* iKey,
                                       QORListPtrQORVUXDiagnosis& ioDiagnoses) const {
  QORListPtrQORCell edges;
  iFirst.body->GetCells(1, edges), iSecond.body->GetCells(1, edges);
  ioDiagnoses.Append(QORCreateDiagnosis(iKey, GetContext()->GetFactory(), edges));
}

void QORhvoSubBodyOffset::CheckMediumCurvesWithConstantWires(QORListPtrQORVUXDiagnosis& ioDiagnoses) const {
  for (const QORhvoWireLines& curve : _MediumCurves)
    for (const QORhvoWireLines& wire : _ConstantWires) {
      // Equal values cannot contradict each other. With different ones a single common point is
      // already an error, since the offset would need two values there.
      if (std::abs(curve.start - wire.start) <= GetContext()->GetResolution()) continue;
      QORBody* const common = QORhvoUtil::Intersect(*GetContext(), curve.body, wire.body);
      if (common) AddWireError(curve, wire, QORhvoMediumValuesDiffer, ioDiagnoses);
      GetContext()->RemoveObject(common);
    }
}

// Those with one value may continue each other, smoothly, or share a stretch up to their ends.
void QORhvoSubBodyOffset::CheckMediumCurvesTogether(QORListPtrQORVUXDiagnosis& ioDiagnoses) const {
  const double near = GetContext()->GetResolution();
  struct End {
    End(QORBody* iWire, QORVertex* iVertex, double iNear) {
      QORVertex* ends[2];
      QORMathVector tangents[2];
      iWire->GetDomain(1)->CastToWire()->GetExtremities(ends[0], ends[1], &tangents[0], &tangents[1]);
      // A vertex that does not coincide with the start is taken as the end, so callers must first
      // make sure that it is one of the two.
      isLast = !QORhvoUtil::AreVerticesConfused(ends[0], iVertex, iNear);
      tangent = tangents[isLast];
    }
    bool isLast;
    QORMathVector tangent;
  };
  // Judges one common domain of two curves: true if they may share it.
  auto goesOn = [&](QORDomain* common, QORBody* one, QORBody* other) {
    QORWire* const stretch = common->CastToWire();
    if (stretch && stretch->IsClosed()) return true;
    if (QORhvoUtil::IsClosed(one) || QORhvoUtil::IsClosed(other)) return false;
    auto endsAt = [&](QORBody* wire, QORVertex* vertex) { return QORhvoUtil::IsEndOfWire(vertex, wire, near); };
    if (stretch) {
      QORVertex* const ends[2] = {stretch->GetVertex(0), stretch->GetVertex(stretch->GetNbEdges())};
      // A curve from 0 to 10 and one from 6 to 15 along the same path share 6 to 10: 6 ends the
      // second and 10 the first, so they pass. A stretch that stops where neither curve ends means
      // that they part midway, which is refused.
      return std::all_of(ends, ends + 2, [&](QORVertex* end) { return endsAt(one, end) || endsAt(other, end); });
    }
    QORListPtrQORCell places;
    common->GetCells(0, places);
    return std::all_of(places.begin(), places.end(), [&](QORCell* place) {
      QORVertex* const vertex = place->CastToVertex();
      if (!endsAt(one, vertex) || !endsAt(other, vertex)) return false;
      const End first(one, vertex, near), second(other, vertex, near);
      // Tangents follow their own curve. If one ends where the other starts, they compare
      // directly; if both end or both start there, the second is turned. Two curves that meet
      // head-on along X have tangents +X and -X, and the turn gives an angle of 0.
      const QORMathVector next = first.isLast == second.isLast ? -second.tangent : second.tangent;
      return first.tangent.GetAngleTo(next) <= QORSmoothAngle;
    });
  };
  for (size_t i = 0; i < _MediumCurves.size(); i++)
    for (size_t j = i + 1; j < _MediumCurves.size(); j++) {
      const QORhvoWireLines &one = _MediumCurves[i], &other = _MediumCurves[j];
      QORBody* const common = QORhvoUtil::Intersect(*GetContext(), one.body, other.body);
      if (!common) continue;
      // Two open curves can meet at their ends in two places at most, so more common domains are
      // refused without a closer look.
      bool isSmooth = common->GetNbDomains() <= 2;
      for (int k = 1; isSmooth && k <= common->GetNbDomains(); k++)
        isSmooth = goesOn(common->GetDomain(k), one.body, other.body);
      // Values come first: curves that differ in value are reported for that, even if they also
      // meet at a kink.
      if (std::abs(one.start - other.start) > near)
        AddWireError(one, other, QORhvoMediumValuesDiffer, ioDiagnoses);
      else if (!isSmooth)
        AddWireError(one, other, QORhvoMediumKink, ioDiagnoses);
      GetContext()->RemoveObject(common);
    }
}

// They may end on one; then its value there is that of the curve, also where it rules another area.
void QORhvoSubBodyOffset::CheckMediumCurvesWithVariableWires(QORListPtrQORVUXDiagnosis& ioDiagnoses) {
  const double near = GetContext()->GetResolution();
  for (const QORhvoWireLines& curve : _MediumCurves)
    for (QORhvoWireLines& wire : _VariableWires) {
      QORBody* const common = QORhvoUtil::Intersect(*GetContext(), curve.body, wire.body);
      if (!common) continue;
      QORListPtrQORCell places;
      common->GetCells(0, places);
      // Allowed are one or two separate points. A shared stretch has dimension 1 and is too close.
      bool isTooClose = common->GetNbDomains() > 2 || QORhvoUtil::GetBodyDimension(common) != 0;
      for (QORCell* place : places) {
        // The first place inside the curve, rather than at its end, stops the loop, and no further
        // lines are added.
        if (isTooClose |= !QORhvoUtil::IsEndOfWire(place->CastToVertex(), curve.body, near)) break;
        QORMathPoint origin;
        place->CastToVertex()->GetMathPoint(origin);
        QORVertex *first, *last;
        QORMathVector start, end;
        curve.body->GetDomain(1)->CastToWire()->GetExtremities(first, last, &start, &end);
        // The line points from the meeting place into the curve: the start tangent at the first
        // vertex, the reversed end tangent at the last.
        const QORMathLine line(origin,
                               QORhvoUtil::AreVerticesConfused(first, place->CastToVertex(), near) ? start : -end);
        AddLineOnVariableWire(wire, line, curve.start);
        // A wire between two variable areas is held by both. Without the same line on the
        // neighbour's wire the two offsets would take different values along their common border.
        for (QORhvoSubBodyOffset* other : Main().GetSubBodies())
          if (other != this && other->_OffsetKind == Variable)
            other->AddLineOnSameVariableWire(wire, line, curve.start);
      }
      if (isTooClose) AddWireError(curve, wire, QORhvoMediumNearBoundary, ioDiagnoses);
      GetContext()->RemoveObject(common);
    }
}

void QORhvoSubBodyOffset::AddLineOnVariableWire(QORhvoWireLines& ioWire, const QORMathLine& iLine, double iValue) {
  // Lines and values are parallel lists handed to the offset together, so they must grow in step.
  ioWire.lines.Append(iLine);
  ioWire.values.Append(iValue);
}

// The same wire may rule another area too.
void QORhvoSubBodyOffset::AddLineOnSameVariableWire(const QORhvoWireLines& iWire, const QORMathLine& iLine,
                                                    double iValue) {
  QORVertex *ends[2], *own[2];
  QORhvoUtil::GetEnds(iWire.body, ends);
  // Wider than elsewhere, since the wires belong to different parts: with a resolution of 0.001,
  // ends up to 0.1 apart still match.
  const double near = 100 * GetContext()->GetResolution();
  QORBody* const place = QORhvoUtil::RunOnce(QORCreateTopVertex(
      GetContext()->GetFactory(), GetContext()->GetData(), GetContext()->GetFactory()->CreatePoint(iLine.GetOrigin())));
  QORListPtrQORCell vertices;
  place->GetCells(0, vertices);
  for (QORhvoWireLines& wire : _VariableWires) {
    // The two wires may run in opposite directions, so the ends are compared both ways round.
    QORhvoUtil::GetEnds(wire.body, own);
    const bool sameEnds = (QORhvoUtil::AreVerticesConfused(ends[0], own[0], near) &&
                           QORhvoUtil::AreVerticesConfused(ends[1], own[1], near)) ||
                          (QORhvoUtil::AreVerticesConfused(ends[0], own[1], near) &&
                           QORhvoUtil::AreVerticesConfused(ends[1], own[0], near));
    // Equal ends alone do not prove the same wire, as two paths can join the same vertices; the
    // origin of the line must lie on this one as well.
    if (sameEnds && QORhvoUtil::IsInsideWire(vertices[1]->CastToVertex(), wire.body, near))
      AddLineOnVariableWire(wire, iLine, iValue);
  }
  GetContext()->RemoveObject(place);
}

// ------------------------------------------------------------------ children

QORhvoSubBodyOffset* QORhvoSubBodyOffset::AddChild(QORBody* iBody) {
  // Reads the present kind, so callers must take care when they change it. SplitAlongContact still
  // passes the value on, whereas children added under SplitIntoChildren would become variable.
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
  QORListPtrQORCell faces;
  iBody->GetCells(2, faces);
  QORListPtrListPOfQORFace groups;
  QORGMLumoShapeUtilities::GetGroupsOfConnexFaces(iBody, faces, groups);
  std::vector<QORListPtrQORFace> sets;
  for (QORListPtrQORFace* group : groups) {
    // The groups come as allocated lists that the caller owns, hence the copy and the delete.
    sets.push_back(*group);
    delete group;
  }
  return sets;
}

}  // namespace

void QORhvoSubBodyOffset::CreateChildren(QORBody* iJoinBoundary, QORBody* iConstantBoundary) {
  const std::vector<QORListPtrQORFace> sets = ConnectedFaces(_BodyToOffset);
  if (sets.size() > 1) {
    for (const QORListPtrQORFace& set : sets)
      AddChild(QORhvoUtilOperator::RunExtractCells(*GetContext(), _BodyToOffset, set));
    // Set after the children were added: set earlier, it would make the children of a constant
    // part variable.
    _OffsetKind = SplitIntoChildren;
    // The list is emptied first and handed in again. Now that there are children,
    // AppendFacesToRemove passes the faces on to them instead of storing them here.
    const QORListPtrQORFace toRemove = std::exchange(_FacesToRemove, {});
    AppendFacesToRemove(toRemove);
  }
  // Division by the area splitter is for parts without a father that were not just divided into
  // connected sets.
  if (_FatherSubBodyOffset || _ChildrenList.Size()) return;
  if (GetContext()->GetPilot().WarningInternalLoop || Main().IsVariableAreasAutomaticSplitActive())
    SplitIntoResults(iJoinBoundary, iConstantBoundary);
}

void QORhvoSubBodyOffset::SplitAlongSmoothContact(const QORListPtrQORFace& iFaces) {
  if (!iFaces.Size()) return;
  // Stays on this part if its faces form one connected set. Otherwise each child gets its own
  // flag, set only if it holds one of the contact faces.
  _SmoothContactWithVariableSubBody = true;
  const std::vector<QORListPtrQORFace> sets = ConnectedFaces(_BodyToOffset);
  if (sets.size() < 2) return;
  // Set before the children are added, which is possible here because AddChild treats this kind as
  // constant.
  _OffsetKind = SplitAlongContact;
  for (const QORListPtrQORFace& set : sets) {
    QORhvoSubBodyOffset* const child = AddChild(QORhvoUtilOperator::RunExtractCells(*GetContext(), _BodyToOffset, set));
    child->_SmoothContactWithVariableSubBody =
        std::any_of(set.begin(), set.end(), [&](QORFace* face) { return iFaces.Locate(face) > 0; });
  }
  const QORListPtrQORFace toRemove = std::exchange(_FacesToRemove, {});
  AppendFacesToRemove(toRemove);
}

void QORhvoSubBodyOffset::SplitIntoResults(QORBody* iJoinBoundary, QORBody* iConstantBoundary) {
  // The splitter is given the cleaned body besides the original one, so faces that are already
  // removed must be taken out first.
  if (_FacesToRemove.Size()) PrepareBeforeOffset();
  auto journal = std::make_unique<QORVUXJournalList>(GetContext()->GetConfiguration());
  QORhvoAreaSplitter splitter(Main(), _BodyToOffset, _CleanedBodyToOffset ? _CleanedBodyToOffset : _BodyToOffset,
                              iJoinBoundary, iConstantBoundary, journal.get());
  const QORListPtrQORBody pieces = splitter.Run();
  // Fewer than two pieces mean no division: the part stays whole, the journal is dropped, and the
  // next RunOffset does the work.
  if (pieces.Size() < 2) {
    _OffsetDone = false;
    return;
  }
  // The flag and the journal belong together: the lookups of faces in children use the journal
  // only when the flag is set.
  _SplitIntoResults = true;
  _ChildJournal = std::move(journal);
  for (QORBody* piece : pieces) AddChild(piece);
  _OffsetKind = SplitIntoChildren;
}

// ------------------------------------------------------------------ preparation

void QORhvoSubBodyOffset::ExtrapolateBody(QORBody* iZoneBody, QORVUXJournalList* iZoneJournal) {
  QORListPtrQORFace images;
  for (QORFace* face : _BodyToOffset->GetFaces()) QORhvoUtil::GetImageFaces(face, iZoneJournal, iZoneBody, images);
  // At least one face must have an image in the zone; without one there is nothing to extract.
  QORhvoRequire(images.Size() > 0);
  _ExtrapolatedBodyToOffset = QORhvoUtilOperator::RunExtractCells(*GetContext(), iZoneBody, images);
  if (GetContext()->modelerMode > 0)
    QORhvoUtil::PutNameAndColor(_ExtrapolatedBodyToOffset, _OffsetKind == Constant ? "CstBodyExt" : "VarBodyExt",
                                GetNumber());
  _OriVsBase = 1;  // the zone looks like the base surface
}

void QORhvoSubBodyOffset::PrepareBeforeOffset() {
  // Later calls do nothing until ForgetPreparation clears the flag.
  if (_Prepared) return;
  _Prepared = true;
  const QORhvoTimer timer(*GetContext(), 2, "QORhvoSubBodyOffset::PrepareBeforeOffset", GetNumber());
  // The faces and the error of the last attempt are dropped, while the added-up tricky faces stay
  // for callers that want the whole history.
  _TrickyFaces.RemoveAll();
  _OffsetError.reset();
  QORBody* const whole = _ExtrapolatedBodyToOffset ? _ExtrapolatedBodyToOffset : _BodyToOffset;
  _CleanedBodyToOffset = whole;
  if (_FacesToRemove.Size()) {
    QORListPtrQORCell gone;
    // The faces to remove belong to _BodyToOffset. If the extrapolated body is used, they must
    // first be followed through the journal of the zone's base surface, since that body is made of
    // the zone's faces.
    for (QORFace* face : _FacesToRemove)
      if (_ExtrapolatedBodyToOffset)
        QORhvoUtilJournal::GetAfterCellsFromJournal(face, QORhvoNeeded(_SmoothZone)->GetLocalBaseSurfaceJournal(),
                                                    gone);
      else
        gone.Append(face);
    _CleanedBodyToOffset = QORhvoNeeded(QORhvoUtil::RunOnce(
        QORCreateRemoveFacesInShell(GetContext()->GetFactory(), GetContext()->GetData(), whole, gone)));
  }
  OrientCleanedBody();
}

void QORhvoSubBodyOffset::OrientCleanedBody() {
  // If nothing is inverted, both pointers name the same body, which ForgetPreparation has to
  // notice. An empty body is not inverted.
  _CleanedRightOrientedBodyToOffset = _OriVsBase == -1 && !IsCleanedBodyEmpty()
                                          ? QORhvoUtil::CreateInverted(*GetContext(), _CleanedBodyToOffset)
                                          : _CleanedBodyToOffset;
}

void QORhvoSubBodyOffset::ForgetPreparation() {
  QORhvoContext* const context = GetContext();
  // The prepared bodies may be the same object as each other, as the original or as the
  // extrapolated one. The comparisons remove only what preparation made, and not twice; they must
  // come before the pointers are cleared.
  if (_CleanedRightOrientedBodyToOffset != _CleanedBodyToOffset)
    context->RemoveObject(_CleanedRightOrientedBodyToOffset);
  if (_CleanedBodyToOffset != _BodyToOffset && _CleanedBodyToOffset != _ExtrapolatedBodyToOffset)
    context->RemoveObject(_CleanedBodyToOffset);
  _CleanedBodyToOffset = _CleanedRightOrientedBodyToOffset = nullptr;
  _Prepared = false;
}

// ------------------------------------------------------------------ offset

void QORhvoSubBodyOffset::RunOffset() {
  if (_ConnectedConstantSubBodies) return _ConnectedConstantSubBodies->RunOffsetForSubBody(this);
  for (QORhvoSubBodyOffset* child : _ChildrenList) child->RunOffset();  // those that lost faces go again
  // Marked as done before the work starts, so a failed offset is not repeated with the same faces.
  // Removing faces clears the mark.
  if (_ChildrenList.Size() || std::exchange(_OffsetDone, true)) return;
  PrepareBeforeOffset();
  if (IsCleanedBodyEmpty()) return;
  // The result of an earlier run is removed only now that a new one is sure to be tried.
  GetContext()->RemoveObject(std::exchange(_Result, nullptr));
  _OffsetJournal = std::make_unique<QORVUXJournalList>(GetContext()->GetConfiguration());
  _OffsetKind == Constant ? RunConstantOffset() : RunVariableOffset();
}

// Takes ownership of the error and records the failure without throwing, so that the other parts
// can go on. If no faces are named, all that remain are marked tricky.
void QORhvoSubBodyOffset::KeepError(QORError* iError, const QORListPtrQORFace& iFaces) {
  QORhvoTrace() << "HybridVariableOffset Non Fatal Error -- " << iError->GetShortMessage() << "\n";
  if (iFaces.Size())
    UpdateTrickyFaces(iFaces);
  else
    SetAllFacesTricky();
  // The journal of a failed offset must not be used to follow faces.
  _OffsetJournal.reset();
  _OffsetError.reset(iError);
}

bool QORhvoSubBodyOffset::KeepCrossing(const QORListPtrQORFace& iFaces) {
  QORListPtrQORFace own;
  // The crossing faces may lie in several parts; each keeps its own. The answer tells whether this
  // part was concerned.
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
  // On failure a body may still have been left in _Result; it is removed so that GetResult gives
  // null.
  if (error) GetContext()->RemoveObject(std::exchange(_Result, nullptr));
  if (GetContext()->modelerMode > 0) QORhvoUtil::PutNameAndColor(_Result, "CstOffRlt", GetNumber());
  if (!error) return;
  // The function given here answers the same distance for any face, as the value is constant over
  // the part.
  KeepError(error.release(),
            QORhvoUtilOperator::GetFacesAtFault(Main(), _CleanedRightOrientedBodyToOffset, tricky,
                                                [&](QORFace*) { return _ConstantOffsetValueVsSubBody; }));
}

void QORhvoSubBodyOffset::SetUpVariableOffset(QORTopVarOffsetBridge& ioOffset) const {
  const QORhvoHybridVariableOffsetContext& context = Main();
  ioOffset.GetInternalOperator()->SetWarningMode(context.GetOperator()->GetWarningMode());
  // Read from the environment once per process. The constraint is on only if this switch and both
  // modes below are off.
  static const bool isFree =
      QORMathDebug::integerGetEnv("QORVariableOffset_G1ConstraintDeactivateForVariableArea") != 0;
  ioOffset.SetG1Constraint(!isFree && !context.compositeOptionsMode && !context.linearDeformationMode);
  for (const QORhvoWireLines& curve : _MediumCurves) ioOffset.AppendMediumCurve(curve.body, curve.start);
  // Constant wires enter in the same way as variable ones, with their stored start and end values,
  // so that the variable area meets its constant neighbours at the right distance.
  for (const auto* wires : {&_VariableWires, &_ConstantWires})
    for (const QORhvoWireLines& wire : *wires)
      ioOffset.AppendVariableWire(wire.body, wire.start, wire.end, wire.lines, wire.values);
}

// By its own wires: those of another area may well lie close by.
void QORhvoSubBodyOffset::WarnOfHighVariation() const {
  // This operator only measures the variation: it has no journal, is not run, and works on the
  // original body, so no preparation is needed.
  const std::unique_ptr<QORTopVarOffsetBridge> offset(QORTopVarOffsetBridge::Create(
      GetContext()->GetFactory(), GetContext()->GetData(), _BodyToOffset, QORListPtrQORBody(), QORRawColldouble()));
  SetUpVariableOffset(*offset);
  double slope, places[2][3];
  if (offset->CheckVariation(slope, places[0], places[1])) return;
  QORListPtrQORCell faces;
  _BodyToOffset->GetCells(2, faces);
  auto* const warning = new QORVUXDiagnosis(QORhvoHighVariation, "QORTopologicalOperators");
  QORListPtrQORBody location;
  location.Append(QORCreatePlace(GetContext()->GetFactory(), faces));
  for (const double* place : places)
    location.Append(
        QORCreateVertex(GetContext()->GetFactory(), QORTopData(), QORMathPoint(place[0], place[1], place[2])));
  QORShowPlaces(*warning, location, {});
  GetContext()->GetOperator()->AppendWarning(warning);
  // The operator has been given the warning, so the reference from its creation is released here.
  warning->Release();
}

void QORhvoSubBodyOffset::RunVariableOffset() {
  const QORhvoTimer timer(*GetContext(), 2, "QORhvoSubBodyOffset::RunVariableOffset", GetNumber());
  QORhvoHybridVariableOffsetContext& context = Main();
  const std::unique_ptr<QORTopVarOffsetBridge> offset(
      QORTopVarOffsetBridge::Create(context.GetFactory(), context.GetData(_OffsetJournal.get()),
                                    _CleanedRightOrientedBodyToOffset, QORListPtrQORBody(), QORRawColldouble()));
  SetUpVariableOffset(*offset);
  // This option needs a smooth zone with a sewn surface; a missing one is an error at once.
  if (context.GetPilot().DevR15Healing) {
    offset->SetSewnSurface(QORhvoNeeded(QORhvoNeeded(_SmoothZone)->GetSewnSurfaceBody()));
    offset->SetConstraintFaces(_SmoothZone->GetConstraintFaces());
  }

  QORListPtrQORFace twisted, tricky;
  // The three functions switch the local regularization, run the offset and name the faces at
  // fault. The helper decides when to call them, so they share their state through the locals
  // above.
  auto error = QORhvoUtilOperator::RunWithoutRoundings(
      context, _CleanedRightOrientedBodyToOffset, _OffsetJournal.get(),
      {[&](bool iWithout) { offset->SetLocalRegularization(iWithout); },
       [&] {
         // The run can be repeated with another setting, so faces found in an earlier try must not
         // remain.
         twisted.RemoveAll();
         offset->Run();
         _Result = offset->GetResult();
         if (_Result) CheckVariableResult(twisted);
         // A missing result and twisted faces are turned into an error, so that they take the same
         // path as a failure thrown by the offset itself.
         if (!_Result || twisted.Size()) QORFail(QORhvoInvalidOffset, context.GetFactory(), twisted);
       },
       [&](QORListPtrQORFace& oFaces) { oFaces = twisted, offset->GetTrickyFaces(oFaces); }},
      tricky);
  if (error) {
    context.RemoveObject(std::exchange(_Result, nullptr));
    return KeepError(error.release(), tricky);
  }
  // Healing may return null or the same body; only a new body replaces the result, and the old one
  // is then removed.
  if (context.GetPilot().TopoHealing && context.compositeOptionsMode)
    if (QORBody* const healed = QORhvoUtilOperator::RunHeal(context, _Result, _OffsetJournal.get());
        healed && healed != _Result)
      context.RemoveObject(std::exchange(_Result, healed));
  context.TransferWarnings(offset->GetInternalOperator());
  if (context.modelerMode > 0) QORhvoUtil::PutNameAndColor(_Result, "VarOffRlt", GetNumber());
}

// Partial results go without faces that came out twisted: these are what they were made from.
void QORhvoSubBodyOffset::CheckVariableResult(QORListPtrQORFace& oTwisted) {
  if (GetContext()->GetPilot().SubBodyRobustness < 2 || !Main().partialResultMode) return;
  QORListPtrQORCell faces;
  _Result->GetCells(2, faces);
  for (QORCell* face : faces) {
    if (!IsTwistedFace(face->CastToFace(), 0, GetContext()->GetConfiguration(), 0)) continue;
    QORListPtrQORCell origins;
    // The twisted faces belong to the result, which is about to be discarded. The journal leads
    // back to the faces they came from, and those can be reported and removed.
    QORhvoUtilJournal::GetBeforeCellsFromJournal(face, _OffsetJournal.get(), origins);
    for (QORCell* origin : origins)
      if (origin->CastToFace()) oTwisted.AppendUnique(origin->CastToFace());
  }
}

void QORhvoSubBodyOffset::UpdateTrickyFaces(const QORListPtrQORFace& iFaces) {
  _TrickyFaces.RemoveAll();
  for (QORFace* face : iFaces) {
    QORListPtrQORCell origins;
    // Faces of the extrapolated body are followed back to those they came from. The face itself is
    // added too, as it may already be one of ours, and what is not in _BodyToOffset is dropped.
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
  // Faces that were already removed took no part in the failed offset, so they are not blamed
  // again.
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
        << "\n  _FatherSubBodyOffset = " << QORhvoAlgoEltRef{_FatherSubBodyOffset} << "\n";
  QORhvoDumpElements(ioOut, "_ChildrenList", {_ChildrenList.begin(), _ChildrenList.end()});
  QORkyvUtilDebug::DumpList(_TrickyFaces, "_TrickyFaces", ioOut);
  QORkyvUtilDebug::DumpList(_AddUpTrickyFaces, "_AddUpTrickyFaces", ioOut);
}
