/*
 * Keeps the points of a transition zone, checks them against the edges they refer to, compares a
 * zone with a recorded one, and dumps, writes or reads it. A zone owns its limit points, inside
 * vertices and additional points and hands out raw pointers, through which callers then set edges,
 * faces and targets. The checks and the comparison send what differs to an output and sum it up in
 * their result. One description serves for writing and reading, so the order of its calls is the
 * layout of the record, and a change there needs a new version number.
 */
#include <algorithm>
#include <cmath>
#include <sstream>

#include "Base/Stream.h"
#include "Base/Trace.h"
#include "Maths/Tolerance.h"
#include "MultiLayer/TransitionZone.h"
#include "Operators/Compare.h"
#include "Topology/Debug.h"
#include "Topology/Objects.h"
#include "Topology/RecordFields.h"

// ------------------------------------------------------------------ points

void QORTrZoneEdgePoint::AddUVParam(const QORSurParam& iParam, QORFace* iFace) {
  // Parameter and face are added together or not at all, which keeps the two lists in step. The
  // vector counts from 0 and the face list from 1, so _uvParams[0] belongs to _uvFaces[1].
  if (iFace) _uvParams.push_back(iParam), _uvFaces.Append(iFace);
}

// A null edge changes nothing: an edge set earlier stays, along with its parameter and faces.
// Otherwise the three are replaced together, as the parameter has a meaning only on its own edge.
void QORTrZoneEdgePoint::SetEdge(QOREdge* iEdge, const QORCrvParam& iParam, const QORListPtrQORFace& iFaces) {
  if (iEdge) _edge = iEdge, _edgeParam = iParam, _boundedFaces = iFaces;
}

// Without an edge the result is null and both arguments stay as they were, so oParam may be used
// only after testing the result. The faces are appended to what the caller's list already holds.
QOREdge* QORTrZoneLimitPoint::GetCutEdge(QORCrvParam& oParam, QORListPtrQORFace& ioFaces) const {
  if (_edge) oParam = _edgeParam, ioFaces.Append(_boundedFaces);
  return _edge;
}

QOREdge* QORTrZoneAdditionalPoint::GetHVEdge(QORCrvParam& oParam, QORListPtrQORFace& ioFaces) const {
  if (_edge) oParam = _edgeParam, ioFaces.Append(_boundedFaces);
  return _edge;
}

// A target needs both its edge and its face. If one is missing, the call fails and the former
// target stays in place.
long QORTrZoneAdditionalPoint::SetTargetEdge(const QORTrZoneTarget& iTarget) {
  if (!iTarget.edge || !iTarget.face) return E_FAIL;
  _target = iTarget;
  return S_OK;
}

QORVertex* QORTrZoneInsideVertex::GetVertex(QORListPtrQORFace* ioFaces) const {
  if (_vertex && ioFaces) ioFaces->Append(_boundedFaces);
  return _vertex;
}

// Besides the edge and face of the target, this asks for the vertex itself, since a default-made
// object, as used when reading, has none until its fields are filled.
long QORTrZoneInsideVertex::SetTargetEdge(const QORTrZoneTarget& iTarget) {
  if (!_vertex || !iTarget.edge || !iTarget.face) return E_FAIL;
  _target = iTarget;
  return S_OK;
}

// ------------------------------------------------------------------ a zone and its points

QORMultiLayerTransitionZone::QORMultiLayerTransitionZone(unsigned iNumber, unsigned iInputDataNumber,
                                                         const QORListPtrQOREdge& iEdges, double iSize,
                                                         QORMLTransitionZoneType iType)
    : _size(iSize), _inputEdges(iEdges), _number(iNumber), _inputDataNumber(iInputDataNumber) {
  SetType(iType);
}

// The points are held by unique pointers, so they are cloned one by one and the copy owns its own
// set. Changing or removing points of one zone leaves those of the other alone.
QORMultiLayerTransitionZone::QORMultiLayerTransitionZone(const QORMultiLayerTransitionZone& iOther)
    : _type(iOther._type),
      _size(iOther._size),
      _parallelWires(iOther._parallelWires),
      _inputEdges(iOther._inputEdges),
      _number(iOther._number),
      _inputDataNumber(iOther._inputDataNumber) {
  // The element type is taken from the pointer, so that one lambda clones the three kinds of
  // points, each as its own class.
  auto copy = [](auto& points, auto& to) {
    for (auto& point : points)
      to.push_back(std::make_unique<typename std::decay_t<decltype(point)>::element_type>(*point));
  };
  copy(iOther._limitPoints, _limitPoints), copy(iOther._insideVertices, _insideVertices);
  copy(iOther._additionalPoints, _additionalPoints);
}

// The zone keeps ownership. The returned pointer stays valid when more points are added, because
// the vector moves only the unique pointers, and it ends when the point is removed or the zone
// destroyed.
QORTrZoneLimitPoint* QORMultiLayerTransitionZone::AddLimitPoint(const QORMathPoint& iPoint) {
  _limitPoints.push_back(std::make_unique<QORTrZoneLimitPoint>(iPoint));
  _limitPoints.back()->_zone = _number;
  return _limitPoints.back().get();
}

QORTrZoneInsideVertex* QORMultiLayerTransitionZone::AddInsideVertex(QORVertex* iVertex,
                                                                    const QORListPtrQORFace* iFaces) {
  // No entry is made for a null vertex, because PointOf, the dump and the comparison use the
  // vertex without testing it.
  if (!iVertex) return nullptr;
  _insideVertices.push_back(std::make_unique<QORTrZoneInsideVertex>(iVertex));
  _insideVertices.back()->_zone = _number;
  if (iFaces) _insideVertices.back()->AddBoundedFaces(*iFaces);
  return _insideVertices.back().get();
}

QORTrZoneAdditionalPoint* QORMultiLayerTransitionZone::AddAdditionalPoint(const QORMathPoint& iPoint) {
  _additionalPoints.push_back(std::make_unique<QORTrZoneAdditionalPoint>(iPoint));
  _additionalPoints.back()->_zone = _number;
  return _additionalPoints.back().get();
}

namespace {

// Gives the position counted from 1, with 0 for not found, so the result also serves as a yes or
// no. A match on the third element is at offset 2 and gives 3.
template <class Points, class Test>
int RankOf(const Points& iPoints, Test iTest) {
  const auto found = std::find_if(iPoints.begin(), iPoints.end(), [&](auto& point) { return iTest(*point); });
  return found == iPoints.end() ? 0 : int(found - iPoints.begin()) + 1;
}

QORMathPoint PointOf(QORVertex* iVertex) {
  QORMathPoint point;
  iVertex->GetMathPoint(point);
  return point;
}

const char* NameOf(QORMLTransitionZoneType iType) {
  return iType == QORMLVerticalZone ? "Vertical" : iType == QORMLHorizontalZone ? "Horizontal" : "Unknown";
}

bool AreEqual(double iOne, double iOther, double iTolerance) {
  return std::abs(iOne - iOther) <=
         std::max(std::abs(iOne), std::abs(iOther)) * QORGetDefaultTolerance().GetRelativeFactor() + iTolerance;
}

}  // namespace

int QORMultiLayerTransitionZone::FindLimitPointOnEdge(QOREdge* iEdge) const {
  // A null edge is turned away first, as it would otherwise match the first point that has no edge
  // yet.
  return iEdge ? RankOf(_limitPoints, [&](auto& point) { return point._edge == iEdge; }) : 0;
}
int QORMultiLayerTransitionZone::FindInsideVertex(QORVertex* iVertex) const {
  return iVertex ? RankOf(_insideVertices, [&](auto& inside) { return inside._vertex == iVertex; }) : 0;
}
int QORMultiLayerTransitionZone::FindAdditionalPointOnEdge(QOREdge* iEdge) const {
  return iEdge ? RankOf(_additionalPoints, [&](auto& point) { return point._edge == iEdge; }) : 0;
}

// A distance of exactly iTolerance still counts as there. Limit and additional points are tested
// by their stored place, inside vertices by the place their vertex gives at the time of the call.
bool QORMultiLayerTransitionZone::HasPointAt(const QORMathPoint& iPoint, double iTolerance) const {
  auto isThere = [&](const QORMathPoint& point) { return point.DistanceTo(iPoint) <= iTolerance; };
  return RankOf(_additionalPoints, [&](auto& point) { return isThere(point._point); }) ||
         RankOf(_limitPoints, [&](auto& point) { return isThere(point._point); }) ||
         RankOf(_insideVertices, [&](auto& inside) { return isThere(PointOf(inside._vertex)); });
}

// Points are picked out by address, not by place. Erasing destroys them, so the pointers in
// iPoints that belonged to this zone dangle afterwards, and the ranks given earlier by
// FindLimitPointOnEdge may have shifted.
void QORMultiLayerTransitionZone::RemoveLimitPoints(const std::set<const QORTrZoneLimitPoint*>& iPoints) {
  std::erase_if(_limitPoints, [&](const auto& point) { return iPoints.count(point.get()); });
}
void QORMultiLayerTransitionZone::RemoveInsideVertices(const std::set<const QORTrZoneInsideVertex*>& iVertices) {
  std::erase_if(_insideVertices, [&](const auto& inside) { return iVertices.count(inside.get()); });
}

void QORMultiLayerTransitionZone::GetNbPoints(const QORListPtrQORMultiLayerTransitionZone& iZones, int& oLimitPoints,
                                              int& oInsideVertices, int* oAdditionalPoints) {
  // The totals start from zero here, so what the caller's variables held before is lost, and an
  // empty list of zones gives zeros. The additional points are counted only if a place for them is
  // passed.
  oLimitPoints = oInsideVertices = 0;
  if (oAdditionalPoints) *oAdditionalPoints = 0;
  for (const QORMultiLayerTransitionZone* zone : iZones) {
    oLimitPoints += zone->GetNbLimitPoints(), oInsideVertices += zone->GetNbInsideVertices();
    if (oAdditionalPoints) *oAdditionalPoints += zone->GetNbAdditionalPoints();
  }
}

// ------------------------------------------------------------------ checks

namespace {

/// Whether a parameter lies on its edge and gives the place that it is said to give.
bool Lies(QOREdge* iEdge, const QORCrvParam& iParam, const QORMathPoint& iPoint, double iTolerance,
          const QORUnicodeString& iWhat, QORVUXOutput& ioOut) {
  // A missing edge or curve fails without a message; the caller learns of it from the result
  // alone.
  if (!iEdge || !iEdge->GetCurve()) return false;
  QORCrvLimits limits;
  iEdge->GetLimits(limits);
  const double from = limits.GetLow().GetParam(), to = limits.GetHigh().GetParam(), at = iParam.GetParam();
  // The range is widened by the tolerance at both ends. With limits 0 to 10 and a tolerance of
  // 0.01, a parameter of 10.005 passes and 10.02 is told as an error. The curve is evaluated only
  // after this test.
  if (at < from - iTolerance || at > to + iTolerance) {
    ioOut << "ERROR " << iWhat << " curve param : " << at << " is not between " << from << " and " << to << "\n";
    return false;
  }
  QORMathPoint place;
  iEdge->GetCurve()->EvalPoint(iParam, place);
  if (place.DistanceTo(iPoint) <= iTolerance) return true;
  ioOut << "ERROR " << iWhat << " location is not consistent with its curve param.\n";
  return false;
}

}  // namespace

// Goes on after a failure, so that one call tells about the unsound points of the three kinds
// together. Only the final result is reduced to S_OK or E_FAIL.
long QORMultiLayerTransitionZone::CheckPoints(QORVUXOutput& ioOut, double iTolerance) const {
  bool isSound = true;
  auto name = [&](const char* kind, size_t i) {
    return QORUnicodeString(kind) + QORUnicodeString::BuildFromNum(int(i) + 1) + " (Zone #" +
           QORUnicodeString::BuildFromNum(int(_number)) + ")";
  };
  // A target without a face makes the zone unsound with no message, because Lies is then not
  // reached. The same holds below for a point without a support face.
  auto check = [&](const QORTrZoneTarget& target, const QORUnicodeString& what) {
    isSound &= target.face && Lies(target.edge, target.param, target.point, iTolerance, what + " projection", ioOut);
  };
  for (size_t i = 0; i < _limitPoints.size(); i++) {
    const QORTrZoneLimitPoint& point = *_limitPoints[i];
    isSound &= point.GetSupportFace() &&
               Lies(point._edge, point._edgeParam, point._point, iTolerance, name("limit point #", i), ioOut);
  }
  for (size_t i = 0; i < _insideVertices.size(); i++) check(_insideVertices[i]->_target, name("inside vertex #", i));
  for (size_t i = 0; i < _additionalPoints.size(); i++) {
    const QORTrZoneAdditionalPoint& point = *_additionalPoints[i];
    isSound &= point.GetSupportFace() &&
               Lies(point._edge, point._edgeParam, point._point, iTolerance, name("additional point #", i), ioOut);
    // An additional point is tested twice: its own place on its edge above, and here the projected
    // place on the target edge. Limit points have no target and inside vertices no edge parameter
    // of their own, so they get one test each.
    check(point._target, name("additional point #", i));
  }
  return isSound ? S_OK : E_FAIL;
}

namespace {

// Builds a message as a string rather than sending it out, because a difference found against one
// reference may be dropped when another one fits.
template <class... Parts>
std::string Told(const Parts&... iParts) {
  std::ostringstream text;
  (text << ... << iParts) << "\n";
  return text.str();
}

// Takes both points and vectors, as it needs no more than indices 0 to 2.
template <class Place>
std::string Coordinates(const Place& iPlace) {
  std::ostringstream text;
  text << iPlace[0] << " " << iPlace[1] << " " << iPlace[2];
  return text.str();
}

}  // namespace

/// Finds the points of a recorded zone again. Their cells are others than those of the model: places tell which is
/// which. What else differs there is told when no other point fits.
struct QORMultiLayerTransitionZone::Comparison {
  double tolerance;
  QORVUXOutput& out;

  bool IsSame(const QORMathPoint& iOne, const QORMathPoint& iOther) const {
    return iOne.DistanceTo(iOther) <= tolerance;
  }
  // Compares distance and projected place but not edge or face, whose pointers differ between a
  // model and its record.
  bool IsSameTarget(const QORTrZoneTarget& iOne, const QORTrZoneTarget& iOther) const {
    return AreEqual(iOne.distance, iOther.distance, tolerance) && IsSame(iOne.point, iOther.point);
  }
  // The two overloads let FindAgain ask any kind of point for its place: edge points store it,
  // inside vertices take it from their vertex.
  static QORMathPoint PlaceOf(const QORTrZoneEdgePoint& iPoint) { return iPoint._point; }
  static QORMathPoint PlaceOf(const QORTrZoneInsideVertex& iInside) { return PointOf(iInside._vertex); }

  bool Deforms(const char* iKind, const QORTrZonePoint& iPoint, const QORTrZonePoint& iReference,
               std::string& oDifference) const {
    // True means that the vectors agree: the length of their difference is within the tolerance.
    // oDifference is written only when they do not.
    if ((iPoint._deformVector - iReference._deformVector).Norm() <= tolerance) return true;
    oDifference =
        Told("ERROR Mapping same ", iKind, " : Deformation Vector : DeformVect_res=", Coordinates(iPoint._deformVector),
             " vs. DeformVect_ref=", Coordinates(iReference._deformVector));
    return false;
  }
  bool IsAlike(const QORTrZoneLimitPoint& iPoint, const QORTrZoneLimitPoint& iReference,
               std::string& oDifference) const {
    // The number of faces is compared first, and the deformation only if it is equal, so at most
    // one difference is told for a pair.
    const int faces = iPoint._uvFaces.Size(), recorded = iReference._uvFaces.Size();
    if (faces == recorded) return Deforms("LimitPoint", iPoint, iReference, oDifference);
    oDifference = Told("ERROR Mapping same LimitPoint : UV Face size : Res_Size=", faces, " vs Ref_Size=", recorded);
    return false;
  }
  bool IsAlike(const QORTrZoneInsideVertex& iInside, const QORTrZoneInsideVertex& iReference,
               std::string& oDifference) const {
    const QORTrZoneTarget &target = iInside._target, &recorded = iReference._target;
    // The tests form a chain and the first that fails gives the message: distance, projected
    // place, fillet status, then deformation. A later difference stays untold until the earlier
    // ones are gone.
    if (!AreEqual(target.distance, recorded.distance, tolerance))
      oDifference =
          Told("ERROR Mapping same InsideVertex : Distance : d_res=", target.distance, " vs d_ref=", recorded.distance);
    else if (!IsSame(target.point, recorded.point))
      oDifference = Told("ERROR Mapping same InsideVertex : Project coords : ProjPt_res=", Coordinates(target.point),
                         " vs ProjPt_ref=", Coordinates(recorded.point));
    else if (iInside._isOnConceptFillet != iReference._isOnConceptFillet)
      oDifference = Told("ERROR Mapping same InsideVertex : not same OnConceptFillet status.");
    else
      return Deforms("InsideVertex", iInside, iReference, oDifference);
    return false;
  }
  bool IsAlike(const QORTrZoneAdditionalPoint& iPoint, const QORTrZoneAdditionalPoint& iReference,
               std::string& oDifference) const {
    // Only a differing deformation vector leaves a text here. Differing face counts or targets
    // just make the pair fail, and FindAgain then prints its general line.
    return iPoint._uvFaces.Size() == iReference._uvFaces.Size() && IsSameTarget(iPoint._target, iReference._target) &&
           Deforms("AdditionalPoint", iPoint, iReference, oDifference);
  }

  template <class Points>
  bool FindAgain(const Points& iPoints, const Points& iReferences, unsigned iZone, const char* iKind,
                 const char* iKinds) const {
    // With unequal counts no pairing is tried, and only the two counts are told.
    if (iPoints.size() != iReferences.size()) {
      out << "Mapping " << iKinds << " size FAILED between ResultTrZone# " << int(iPoints.size()) << " and TrZoneRef#"
          << int(iReferences.size()) << "\n";
      return false;
    }
    bool isMapped = true;
    for (size_t i = 0; i < iPoints.size(); i++) {
      // Collects the last difference from a reference that lies at the same place but is not
      // alike. It stays empty when no reference lies there, and is thrown away as soon as a
      // reference fits.
      std::string difference;
      if (RankOf(iReferences, [&](auto& reference) {
            return IsSame(PlaceOf(*iPoints[i]), PlaceOf(reference)) && IsAlike(*iPoints[i], reference, difference);
          }))
        continue;
      out << difference << "Mapping ResultTrZone# " << iZone << " " << iKind << "[" << int(i) + 1
          << "] cound not find any match among reference.\n";
      isMapped = false;
    }
    return isMapped;
  }
};

bool QORMultiLayerTransitionZone::IsMappedOn(const QORMultiLayerTransitionZone& iReference, double iTolerance,
                                             QORVUXOutput& ioOut) const {
  // Zones with a different number of input edges are not compared further. This return comes
  // before the heading and so writes nothing.
  if (_inputEdges.Size() != iReference._inputEdges.Size()) return false;
  ioOut << "-------------------------------------------------\nMapping between ResultTrZone# " << _number
        << " and RefTrZone# " << iReference._number << "\n";
  const Comparison comparison{iTolerance, ioOut};
  bool isMapped = _type == iReference._type;
  if (!isMapped)
    ioOut << "ERROR Mapping TransitionZone Type resType=" << NameOf(_type)
          << " and refType=" << NameOf(iReference._type) << "\n";
  // The calls stand on the right of &=, which does not short-circuit, so the three kinds of points
  // are compared and told even after an earlier mismatch.
  isMapped &= comparison.FindAgain(_limitPoints, iReference._limitPoints, _number, "LimitPoint", "LimitPoints");
  isMapped &=
      comparison.FindAgain(_insideVertices, iReference._insideVertices, _number, "InsideVertex", "InsideVertex");
  isMapped &= comparison.FindAgain(_additionalPoints, iReference._additionalPoints, _number, "AdditionalPoint",
                                   "AdditionalPoint");
  if (!AreEqual(_size, iReference._size, iTolerance)) {
    ioOut << "ERROR Mapping TransitionZone Size, res = " << _size << ", ref = " << iReference._size << "\n";
    isMapped = false;
  }
  const int wires = _parallelWires.Size(), recorded = iReference._parallelWires.Size();
  // The loop below reads both lists by the same index, so their sizes must agree before it starts.
  if (wires != recorded) {
    ioOut << "Mapping Parallel Wire Bodies size FAILED between ResultTrZone# " << wires << " and TrZoneRef# "
          << recorded << "\nThis means the number of shells is different between the reference (" << recorded
          << ") and the result (" << wires << ")\n";
    return false;
  }
  // Bodies are mapped only if nothing has failed so far, and the loop ends at the first pair that
  // does not map.
  for (int i = 1; isMapped && i <= wires; i++) {
    const std::unique_ptr<QORBodiesMapping> mapping(
        CreateBodiesMapping(iReference._parallelWires[i], _parallelWires[i]));
    // The tolerance is set before the run and the unmapped cells are asked for after it. If no
    // mapping could be created, that counts as a failure like unmapped cells do.
    if (mapping) mapping->SetTolerance(iTolerance), mapping->Run();
    if (mapping && !mapping->HasUnmappedCells()) continue;
    ioOut << "Could not map bodies at index " << i << "\n";
    isMapped = false;
  }
  if (isMapped) ioOut << "--> OK\n";
  return isMapped;
}

// ------------------------------------------------------------------ dump and record

void QORMultiLayerTransitionZone::Dump(QORVUXOutput& ioOut) const {
  ioOut << "Type:" << NameOf(_type) << "\n";
  QORkyvUtilDebug::DumpList(_inputEdges, "InputEdges", ioOut);
  // The number of the input data goes first, and 0 stands for none: with input number 0 and zone
  // number 3 the headings read TrZone#3.
  const unsigned label = _inputDataNumber ? _inputDataNumber : _number;
  // Returns the output so that a caller can go on writing after the heading.
  auto head = [&](const char* kind, size_t i) -> QORVUXOutput& {
    return ioOut << "\n TrZone#" << label << kind << int(i) + 1 << "\n";
  };
  auto place = [&](const char* what, const auto& point) {
    ioOut << "   " << what << point[0] << " " << point[1] << " " << point[2] << "\n";
  };
  // The loop runs over the faces and takes the parameter one index lower, relying on AddUVParam
  // and the reader to keep both lists equally long. A point without an edge ends after its faces.
  auto onEdge = [&](const QORTrZoneEdgePoint& point, const char* edge) {
    place("Coordinates = ", point._point);
    for (int i = 1; i <= point._uvFaces.Size(); i++) {
      const QORSurParam& param = point._uvParams[size_t(i) - 1];
      ioOut << "   UVParams : U=" << param.GetU() << ", V=" << param.GetV() << "  Face=tag"
            << point._uvFaces[i]->GetPersistentTag() << "\n";
    }
    if (!point._edge) return;
    ioOut << "   " << edge << point._edge->GetPersistentTag() << "\n   Param   = " << point._edgeParam.GetParam()
          << "\n";
    QORkyvUtilDebug::DumpList(point._boundedFaces, "   BnddFaceList", ioOut);
  };
  // Without a target edge the distance, face and place are left out, but the type is still
  // written. A deformation vector is shown here only for a constrained point.
  auto target = [&](const QORTrZoneTarget& target, const QORTrZonePoint& point) {
    if (target.edge) {
      ioOut << "   TargetEdge = tag" << target.edge->GetPersistentTag()
            << "\n   EdgeParam  = " << target.param.GetParam() << "\n";
      if (target.face) ioOut << "   AdjFace    = tag" << target.face->GetPersistentTag() << "\n";
      ioOut << "   Distance   = " << target.distance << "\n";
      place("TargetPoint= ", target.point);
    }
    ioOut << "   Type=" << (point._type == QORTrZonePoint::Free ? "FREE\n" : "CONSTRAINT\n");
    if (point._type != QORTrZonePoint::Free) place("DeformationVector = ", point._deformVector);
  };
  for (size_t i = 0; i < _limitPoints.size(); i++) {
    const QORTrZoneLimitPoint& point = *_limitPoints[i];
    head("_LimitPoint#", i), onEdge(point, "CutEdge = tag ");
    ioOut << "   LPType = " << (point._type == QORTrZonePoint::Free ? "FREE\n" : "CONSTRAINT\n");
    place("DeformVector =", point._deformVector);
  }
  for (size_t i = 0; i < _insideVertices.size(); i++) {
    const QORTrZoneInsideVertex& inside = *_insideVertices[i];
    head("_InsideVertex#", i) << "   TrZInsideVertex : tag" << inside._vertex->GetPersistentTag() << "\n";
    QORkyvUtilDebug::DumpList(inside._boundedFaces, "BnddFaceList", ioOut);
    target(inside._target, inside);
    if (inside._isOnConceptFillet) ioOut << "On concept fillet face\n";
  }
  for (size_t i = 0; i < _additionalPoints.size(); i++) {
    const QORTrZoneAdditionalPoint& point = *_additionalPoints[i];
    head("_AdditionalPoint#", i), onEdge(point, "HVEdge = tag"), target(point._target, point);
  }
  ioOut << "\n TrZone#" << label << " Size : " << _size << "\n";
}

/// One description of all fields, for writing and reading. Older versions lack the later ones.
struct QORMultiLayerTransitionZone::Writer {
  QORVUXStream& stream;
  // Factor applied to lengths read from a record; the default of 1 leaves them unchanged.
  double size = 1;  // of the model, against that of the record
  // Must stay below stream and size, because members are initialized in the order of their
  // declaration and this one is built from both.
  QORRecordFields fields{stream, 1, false, nullptr, size};

  // Writing puts down iNewest, while reading replaces it by the number found and returns that, so
  // callers can skip fields the record lacks. Version(4) takes 1 to 4 and refuses 0 and 5.
  short Version(short iNewest) {
    short version = iNewest;
    fields("iVersion", version);
    if (version < 1 || version > iNewest) stream.Refuse("zones of this version cannot be read");
    return version;
  }
  // Only reading scales, and it does so about the default point. With a size of 2 and that point
  // at the origin, a stored (1, 2, 3) becomes (2, 4, 6).
  void Point(const char* iLabel, QORMathPoint& ioPoint) {
    if (!fields.IsReading()) return stream.WritePoint(ioPoint, iLabel);
    stream.ReadPoint(ioPoint, iLabel);
    ioPoint = QORMathPoint() + size * (ioPoint - QORMathPoint());
  }
  // The vector is stored as the end point it reaches from the default point, so Point scales it
  // too: (0, 0, 5) read with a size of 2 gives (0, 0, 10). Subtracting the same point brings the
  // vector back.
  void DeformVector(QORTrZonePoint& ioPoint) {
    QORMathPoint end = QORMathPoint() + ioPoint._deformVector;
    Point("DeformVect", end);
    ioPoint._deformVector = end - QORMathPoint();
  }
  void Type(const char* iLabel, QORTrZonePoint& ioPoint) {
    short type = ioPoint._type;
    fields(iLabel, type);
    // Any value other than 0 is read as a constraint, so no number outside the enumeration gets
    // into the point.
    ioPoint._type = type ? QORTrZonePoint::Constraint : QORTrZonePoint::Free;
  }
  void Param(const char* iLabel, QORCrvParam& ioParam, QOREdge* iEdge, bool iHasCurve) {
    QORCurve* other = nullptr;  // than that of the edge
    // On writing, other is still null, so a null curve goes into the record. On reading, a curve
    // found there takes precedence over that of the edge, and with neither the stream gets null.
    if (iHasCurve) fields("", other);
    if (fields.IsReading())
      stream.ReadCrvParam(ioParam, other ? other : iEdge ? iEdge->GetCurve() : nullptr, iLabel);
    else
      stream.WriteCrvParam(ioParam, iLabel);
  }
  void OnEdge(QORTrZoneEdgePoint& ioPoint, short iVersion) {
    Point("Point", ioPoint._point), fields("", ioPoint._uvFaces);
    int count = int(ioPoint._uvParams.size());
    fields("NbSurParam", count);
    // Each face needs its own parameter: three faces with a count of 2 are refused. Testing before
    // the resize also keeps a wrong count from setting the length of the vector.
    if (count != ioPoint._uvFaces.Size()) stream.Refuse("a point of a zone has no place on one of its faces");
    ioPoint._uvParams.resize(size_t(count));
    for (int i = 1; i <= count; i++) {
      QORSurParam& param = ioPoint._uvParams[size_t(i) - 1];
      // The surface of the face is needed to read the parameter, so a null face has to be refused
      // before it is used.
      if (!ioPoint._uvFaces[i]) stream.Refuse("a point of a zone lies on no face");
      if (fields.IsReading())
        stream.ReadSurParam(param, ioPoint._uvFaces[i]->GetSurface(), "UVParam");
      else
        stream.WriteSurParam(param, "UVParam");
    }
    // The edge comes before its parameter, because reading the parameter may need the curve of
    // that edge. Target keeps the same order.
    fields("", ioPoint._edge), Param("edgeParam", ioPoint._edgeParam, ioPoint._edge, iVersion >= 2);
    fields("", ioPoint._boundedFaces);
  }
  void Target(QORTrZoneTarget& ioTarget, short iVersion) {
    fields("", ioTarget.edge), Param("crvParam", ioTarget.param, ioTarget.edge, iVersion >= 2);
    fields("", ioTarget.face);
    fields.Length("OffsetDist", ioTarget.distance), Point("ProjectPoint", ioTarget.point);
  }
  template <class Points, class Describe>
  void Each(const char* iLabel, Points& ioPoints, unsigned iZone, Describe iDescribe) {
    int count = int(ioPoints.size());
    if (fields.IsReading())
      stream.ReadCount(count, iLabel);
    else
      stream.WriteLong(count, iLabel);
    // On writing this changes nothing, as the count came from the vector. On reading it drops
    // surplus points or adds null entries, which are filled with new objects in the loop.
    ioPoints.resize(size_t(count));
    for (auto& point : ioPoints) {
      if (!point) point = std::make_unique<typename Points::value_type::element_type>();
      // The zone number is not part of a point's record, so it is set again from the zone.
      point->_zone = iZone;
      iDescribe(*point);
    }
  }

  void Describe(QORTrZoneLimitPoint& ioPoint) {
    const short version = Version(4);
    OnEdge(ioPoint, version);
    if (version >= 3) DeformVector(ioPoint);
    // Version 3 stored a deformation vector but no type, so its points count as constrained. Below
    // version 3 neither is read, and the point keeps the values it had.
    if (version == 3) ioPoint._type = QORTrZonePoint::Constraint;
    if (version >= 4) Type("LPType", ioPoint);
  }
  void Describe(QORTrZoneInsideVertex& ioInside) {
    const short version = Version(4);
    fields("", ioInside._vertex), fields("", ioInside._boundedFaces), Target(ioInside._target, version);
    // Refused here because the dump and the comparison use the vertex without testing it.
    if (!ioInside._vertex) stream.Refuse("a vertex of a zone is missing");
    if (version >= 3) Type("IVType", ioInside);
    // The type has to be known first, since the vector is in the record only for constrained
    // vertices. The same order holds for additional points.
    if (ioInside._type == QORTrZonePoint::Constraint) DeformVector(ioInside);
    if (version >= 4) fields("", ioInside._isOnConceptFillet);
  }
  void Describe(QORTrZoneAdditionalPoint& ioPoint) {
    const short version = Version(3);
    OnEdge(ioPoint, version), Target(ioPoint._target, version);
    if (version >= 3) Type("APType", ioPoint);
    if (ioPoint._type == QORTrZonePoint::Constraint) DeformVector(ioPoint);
  }
  void Describe(QORMultiLayerTransitionZone& ioZone) {
    const short version = Version(6);
    short type = ioZone._type;
    // The numbers and the type pass through signed locals, which take what is read and are put
    // back into the zone afterwards. Where an older version lacks a field, the local gives the
    // former value back.
    int number = int(ioZone._number), input = int(ioZone._inputDataNumber);
    auto describe = [&](auto& point) { Describe(point); };
    fields("ID", number), fields("", ioZone._inputEdges);
    // Set before the points are described, because Each passes this number on to them.
    ioZone._number = unsigned(number);
    Each("NbLimitPoints", ioZone._limitPoints, ioZone._number, describe);
    Each("NbInsideVertices", ioZone._insideVertices, ioZone._number, describe);
    if (version >= 2) fields("InputDataID", input);
    if (version >= 3) Each("NbAdditionalPoints", ioZone._additionalPoints, ioZone._number, describe);
    if (version >= 4) fields("TrZoneType", type);
    if (version >= 5) fields.Length("TrZoneSize", ioZone._size);
    if (version >= 6) fields("ParallelWireBodies", ioZone._parallelWires);
    // The range is tested before the cast below, so that a value outside the enumeration is not
    // taken for a zone type. Versions before 4 hold no type, and the present one is tested
    // instead.
    if (type < 0 || type > QORMLHorizontalZone) stream.Refuse("there is no zone of this type");
    ioZone._inputDataNumber = unsigned(input), ioZone._type = QORMLTransitionZoneType(type);
  }
};

void QORMultiLayerTransitionZone::Stream(QORVUXStream& ioStream) const {
  // Describe needs a zone it may change, as it assigns fields even while writing. A copy takes
  // these assignments and keeps this method const.
  QORMultiLayerTransitionZone copy(*this);
  Writer{ioStream}.Describe(copy);
}
void QORMultiLayerTransitionZone::Unstream(QORVUXStream& ioStream, double iModelSize) {
  // Reads into this zone itself, so fields that the version of the record lacks keep their present
  // values. iModelSize is the factor that brings recorded lengths to the size of the model.
  Writer{ioStream, iModelSize}.Describe(*this);
}
