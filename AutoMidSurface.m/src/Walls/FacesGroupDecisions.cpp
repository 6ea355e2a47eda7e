// What is decided about a wall: how its middle is built, from which side, and whether it is one.
#include <algorithm>
#include <cmath>

#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Ground/Context.h"
#include "Ground/Run.h"
#include "Ground/SortUtil.h"
#include "Persistence/PersistentCellInfra.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"
#include "Walls/FacesGroup.h"

using Group = QORAutoMidSurfaceFacesGroup;

long Group::CreateFacesGroup(QORkyvAutoMidSurfaceContext* iContext, const Pairings& iPairings,
                             const Pairings& iWorkPairings, QORAutoMidSurfaceFacesGroup*& oGroup) {
  // Work pairings alone do not make a group, since they take their thickness from the others. On
  // this failure oGroup is left as it was.
  if (!iContext || !iPairings.Size()) return E_FAIL;
  oGroup = new QORAutoMidSurfaceFacesGroup(iContext);
  // A failure here is only returned at the end: oGroup is set all the same, and the caller has to
  // take care of it.
  const long result = oGroup->AddPairing(iPairings);
  // Has to come between the two additions: it fixes the least distance of the regular pairings,
  // which the work pairings are given before they join.
  oGroup->ComputeDistances();
  for (QORAutoMidSurfacePairing* pairing : iWorkPairings)
    if (pairing) pairing->_MinDistance = oGroup->_MinDist;
  oGroup->AddPairing(iWorkPairings);
  return result;
}

// ------------------------------------------------------------------ where the middle lies

long Group::ComputeDistances() {
  double sum = 0, exact = 0;
  int count = 0, exacts = 0;
  for (QORAutoMidSurfacePairing* pairing : _ListOfPairingFaces) {
    if (pairing->GetAsWork()) continue;
    // The first regular pairing replaces the old range instead of widening it, so the range can
    // also shrink when this is called again.
    _MinDist = count ? std::min(_MinDist, pairing->GetMinDistance()) : pairing->GetMinDistance();
    _MaxDist = count ? std::max(_MaxDist, pairing->GetMaxDistance()) : pairing->GetMaxDistance();
    sum += pairing->GetAverageDistance(), count++;
    if (pairing->GetAsExact()) exact += pairing->GetAverageDistance(), exacts++;
  }
  // With work pairings only, the earlier values stay as they are.
  if (!count) return E_FAIL;
  _AverageDist = sum / count;
  // Exact pairings alone set the offset where there are any. With averages of 2 and 4 from exact
  // pairings, 9 from another and a ratio of 0.5, the mean is 15 / 3 = 5 but the offset 0.5 * 3 =
  // 1.5. Without exact ones the least distance is used. A ratio set later takes effect only at the
  // next call.
  _OffsetDist = _OffsetRatio * (exacts ? exact / exacts : _MinDist);
  return S_OK;
}

long Group::ComputeBuildableType(int& oType) {
  oType = QORVUXCheck(_Context) ? _BuildableType : 0;
  // A type once found is given back without another look at the pairings, so ask for it when the
  // wall has its final ones.
  if (oType) return S_OK;
  int exact, variable, quasi, mirror;
  CountPairingsByType(exact, variable, quasi, mirror);
  // The spread of thickness that still counts as even: a length tolerance of 0.001 allows 0.1.
  const double play = 100 * _Context->GetLengthTolerance();
  // Called even when the type is replaced below, because it also sets the thickness mode of each
  // fillet or quasi pairing.
  oType = ComputeThicknessModes();
  // Mirror pairings rule only where no exact or variable one is present. In a mix, the spread
  // decides: with a play of 0.1, a wall from 2 to 5 thick becomes a variable offset, while one
  // from 2 to 2.05 keeps the type found above.
  if (mirror && !exact && !variable)
    oType = Pairing::MirrorPlane;
  else if ((mirror || variable) && _MaxDist - _MinDist > play)
    oType = Pairing::VariableOffset;
  // Mirror pairings may each have a plane of their own, so the geometry has to confirm a common
  // one. Failing that, a sweep along the rim is the next choice and a variable offset the last.
  if (oType == Pairing::MirrorPlane) {
    short isPlane = 0, isExtrusion = 0;
    AnalyzeMirrorPlane(isPlane, isExtrusion);
    if (!isPlane) oType = isExtrusion ? Pairing::MiddleWireExtrusion : Pairing::VariableOffset;
  }
  _BuildableType = oType;
  if (_Context->_Debug.IsDebugFacesGroupsActive())
    QORVUXOutput::GetOut() << "\n GroupFaces #" << GetNumber() << "\n - BuildableType_"
                           << (oType == Pairing::MirrorPlane      ? "MirrorPlane"
                               : oType == Pairing::VariableOffset ? "VariableOffset"
                               : oType == Pairing::Constant       ? "ConstantOffset"
                                                                  : "NotComputed")
                           << "\n"
                           << std::string(56, '-') << "\n\n";
  return S_OK;
}

Group::Pairings Group::GetQuasiPairingNeighbours(QORAutoMidSurfacePairing* iPairing) const {
  Pairings beside;
  for (QORAutoMidSurfacePairing* other : _ListOfPairingFaces)
    if (other->GetAsExact() && other->HaveCommonBorders(iPairing)) beside.Append(other);
  return beside;
}

// What is nearly even is as thick as the exact pairings beside it.
int Group::ComputeThicknessModes() {
  int type = Pairing::Constant;
  // The loop goes on after the first variable one, so that none of the later pairings is left
  // without its mode.
  for (QORAutoMidSurfacePairing* pairing : _ListOfPairingFaces) {
    QORAutoMidSurfacePairingFromNeighbours* const uneven = pairing->GetAsFilletOrQuasi();
    if (!uneven) continue;
    uneven->ComputeThicknessMode(GetQuasiPairingNeighbours(pairing));
    if (uneven->GetBuildableType(this) == Pairing::VariableOffset) type = Pairing::VariableOffset;
  }
  return type;
}

long Group::AnalyzeMirrorPlane(short& oIsMirrorPlane, short& oIsMiddleWireExtrusion) const {
  // Both answers start as no, so each early return below leaves a valid result.
  oIsMirrorPlane = oIsMiddleWireExtrusion = 0;
  if (!_Context) return E_POINTER;
  Pairings exact, variable, quasi, mirror;
  GetPairingsByType(exact, variable, quasi, mirror);
  if (!mirror.Size()) return S_OK;
  // The plane of the first mirror pairing is the reference for all the others.
  const QORMathPlane& plane = mirror[1]->GetAsMirror()->_MirrorPlane;
  const auto isOn = [&](const QORMathPoint& iPoint) {
    // The product with the normal gives the distance from the plane, provided that the normal has
    // length 1.
    return std::abs((iPoint - plane.GetOrigin()) * plane.GetNormal()) < 100 * _Context->GetLengthTolerance();
  };
  const auto isSame = [&](QORAutoMidSurfacePairing* iPairing) {
    const QORMathPlane& other = iPairing->GetAsMirror()->_MirrorPlane;
    // The length of the cross product is the sine of the angle between the normals, so planes with
    // opposite normals also count as the same.
    return isOn(other.GetOrigin()) && (plane.GetNormal() ^ other.GetNormal()).Norm() < _Context->GetAngularTolerance();
  };
  oIsMirrorPlane = std::all_of(mirror.begin(), mirror.end(), isSame);
  // The other pairings must lie about the plane too. With a largest thickness of 4 the limit is 3:
  // a face 2 away, half the thickness, passes, and one 4 away rules the plane out.
  for (QORAutoMidSurfacePairing* pairing : _ListOfPairingFaces) {
    QORMathPoint one, other;
    if (pairing->GetAsMirror() || pairing->GetAsWork()) continue;
    pairing->_Face1->GetReferencePoint(one), pairing->_Face2->GetReferencePoint(other);
    for (const QORMathPoint& point : {one, other})
      if (std::abs((point - plane.GetOrigin()) * plane.GetNormal()) > 0.75 * _MaxDist) oIsMirrorPlane = 0;
  }
  // The search for a wire is made only when the plane has failed, and it needs the operator for
  // its lateral faces.
  if (oIsMirrorPlane || !_Context->GetOperator()) return S_OK;

  // One row of rim faces that touches both sides all along can guide a wire between them.
  QORListPtrQORFace rims;
  for (QORAutoMidSurfacePairing* pairing : _ListOfPairingFaces) {
    QORListPtrQORFace one, other;
    one.Append(pairing->_Face1), other.Append(pairing->_Face2);
    const int before = rims.Size();
    QORAutoMidSurfaceTopoUtil::GetCommonAdjacentFaces(_Context->GetOperator()->GetListOfLateralFaces(), one, other,
                                                      rims);
    // A pairing that adds no rim face breaks the row, so the wall is not taken as an extrusion.
    if (rims.Size() == before) return S_OK;
  }
  QORListPtrListPOfQORFace groups;
  QORGMLumoShapeUtilities::GetGroupsOfConnexFaces(GetInputBody(), rims, groups);
  // Rim faces in two or more separate groups would need several wires.
  oIsMiddleWireExtrusion = groups.Size() == 1;
  // The groups come back as allocated lists, which have to be freed here.
  for (QORListPtrQORFace* group : groups) delete group;
  return S_OK;
}

// ------------------------------------------------------------------ from which side

long Group::ComputeSidePreference(int, int& oSide) {
  if (!_Context) return E_FAIL;
  // The answer is kept until AddPairing resets it to NoSide.
  if (_SidePreference == Pairing::NoSide) {
    int votes[2] = {0, 0};
    for (QORAutoMidSurfacePairing* pairing : _ListOfPairingFaces)
      for (const int side : {1, 2}) votes[side - 1] += pairing->_SidePreference == side;
    // A tie includes 0 to 0, where no pairing has a preference.
    _SidePreferenceImposed = votes[0] == votes[1];
    if (_SidePreferenceImposed) {
      // The side in fewer pieces is easier to move; of two alike the larger one reaches farther.
      UpdateSmoothFaces(false);
      // Copies, because removing duplicates from _Sides itself would break the match of positions
      // between the two sides.
      QORListPtrQORFace sides[] = {_Sides[0], _Sides[1]};
      // Counts are negated so that fewer faces win: 3 against 5 becomes -3 against -5, and side 1
      // is chosen.
      for (const int side : {0, 1}) sides[side].RemoveDuplicates(), votes[side] = -sides[side].Size();
      if (votes[0] == votes[1])
        votes[1] += QORAutoMidSurfaceSortUtil::CompareFacesByArea(
                        _Context, sides[0], sides[1], _Context->GetFactory()->GetTolerance()->GetArea()) < 0;
    }
    // Side 2 needs strictly more votes, so whatever is still undecided goes to side 1.
    _SidePreference = votes[1] > votes[0] ? Pairing::Side2 : Pairing::Side1;
  }
  return oSide = _SidePreference, S_OK;
}

// ------------------------------------------------------------------ whether it is a wall

bool Group::IsParasite() {
  // The verdict is final: once the level is 0, pairings added later are not looked at.
  if (!_TrustLevel) return true;
  const bool isTrusted = std::any_of(
      _ListOfPairingFaces.begin(), _ListOfPairingFaces.end(),
      [](QORAutoMidSurfacePairing* iPairing) { return !iPairing->GetAsWork() && iPairing->_TrustLevel > 0; });
  if (isTrusted) return false;
  _TrustLevel = 0;
  if (QORVUXCheck(_Context)->_Debug.IsDebugFacesGroupsActive())
    QORVUXOutput::GetOut() << "QORAutoMidSurfaceFacesGroup : FacesGroup " << GetNumber() << " is parasite\n";
  return true;
}

long Group::CleanBorderPairings() {
  // Besides skipping parasites, this makes sure that at least one regular pairing with a level
  // above 0 is there, so the removals below cannot empty the wall.
  if (IsParasite()) return S_OK;
  short changed = 0;
  // A copy, since RemovePairing shortens the list while the loop runs.
  const Pairings pairings = _ListOfPairingFaces;
  for (QORAutoMidSurfacePairing* pairing : pairings)
    if (!pairing->_TrustLevel) RemovePairing(pairing, changed);
  return S_OK;
}

int Group::AreSidesConnected() {
  UpdateSmoothFaces(false);
  // Each side is checked by itself; the two need not touch each other.
  for (const QORListPtrQORFace& side : _Sides) {
    QORListPtrQORCell faces, sorted;
    QORRawCollint sizes;
    faces.Append(side);
    // A face paired several times is listed several times, and only distinct faces are to be
    // sorted into connected sets.
    faces.RemoveDuplicates();
    if (GetInputBody()) GetInputBody()->GetConnexSets(faces, sorted, sizes);
    // Without an input body no sets are computed, and the sides count as connected.
    if (sizes.Size() > 1) return 0;
  }
  return 1;
}

int Group::HasSmoothAdjacentFaces() const {
  if (!_Context || !GetInputBody()) return 0;
  QORListPtrQORFace faces, around, rims;
  // The method is const and cannot refresh the side lists, so UpdateSmoothFaces or a getter that
  // calls it has to run first.
  for (const QORListPtrQORFace& side : _Sides) faces.Append(side);
  if (_Context->GetOperator()) rims = _Context->GetOperator()->GetListOfLateralFaces();
  QORGMLumoShapeUtilities::GetSmoothAdjacentFaces(_Context->GetSoftwareConfiguration(), faces, GetInputBody(), around,
                                                  QORSmoothAngle, &rims);
  return around.Size() > 0;
}

// Two walls that share a side are one when their other sides go on into each other almost without a bend. What tapers
// stays apart from what does not.
short Group::CanBeMergedWith(QORAutoMidSurfaceFacesGroup* iOther) {
  // The boxes give a cheap refusal before any faces are compared.
  if (!_Context || !iOther || !_Box.IsIntersecting(iOther->_Box)) return 0;
  UpdateSmoothFaces(false), iOther->UpdateSmoothFaces(false);
  const QORListPtrQORFace *mine = nullptr, *others = nullptr;
  int shared = 0;
  for (const int i : {0, 1})
    for (const int k : {0, 1}) {
      QORListPtrQORFace common;
      QORListPtrQORFace::Intersection(_Sides[i], iOther->_Sides[k], common);
      // What is kept are the sides opposite the shared one. If side 1 here shares a face with side
      // 2 there, side 2 here is compared with side 1 there.
      if (common.Size()) mine = &_Sides[1 - i], others = &iOther->_Sides[1 - k], shared++;
    }
  // With no shared side there is nothing to join; with more than one, it is not clear which sides
  // should go on into each other.
  if (shared != 1) return 0;
  int exact[2], variable[2], quasi, mirror[2];
  CountPairingsByType(exact[0], variable[0], quasi, mirror[0]);
  // The count of quasi pairings is not used in the decision, so the second call may overwrite it.
  iOther->CountPairingsByType(exact[1], variable[1], quasi, mirror[1]);
  const bool isTapered = mirror[0] && mirror[1] && !exact[0] && !exact[1] && !variable[0] && !variable[1];
  // As soon as one wall has a mirror pairing, both must have one, and neither may have exact or
  // variable ones.
  if ((mirror[0] || mirror[1]) && !isTapered) return 0;
  QORListPtrQOREdge seam;
  QORGMLumoShapeUtilities::GetCommonEdges(*mine, *others, seam);
  const auto isFlat = [&](QOREdge* iEdge) {
    QORListPtrQORFace faces;
    QORTopTools::GetBorderedFaces(GetInputBody(), iEdge, faces);
    // An edge that does not border exactly two faces has no angle to judge, and prevents the
    // merge.
    if (faces.Size() != 2) return false;
    const double angle = QORTopTools::AverageAngleComputation(iEdge, faces[1], faces[2]);
    // An angle of pi means no bend, whichever its sign. With an angular tolerance of 0.01, a bend
    // of up to 0.2 radians is accepted.
    return QORPI - std::abs(angle) < 20 * _Context->GetAngularTolerance();
  };
  // The size has to be tested, because all_of is true for an empty list and would join walls whose
  // other sides have no common edge.
  return seam.Size() && std::all_of(seam.begin(), seam.end(), isFlat);
}

// ------------------------------------------------------------------ how much of it reached the result

// Zones stand for all walls. Where there are none, newer versions count only walls whose sides were paired loosely.
bool Group::IsCountedInSuccessRate() {
  // A single element in the zone chain takes every wall out of the count. Level 4 is also where
  // ComputeAbsoluteWeight changes from faces to areas.
  return _Context && !_Context->GetChain(MinimalZoneChain)->GetNumberOfElements() &&
         (_Context->GetLevel(QORAutoMidSurfacePilot::SuccessRateComputation) < 4 || HasNoExactOrQuasiPairing());
}

// The share starts at -1, which stands for not set and counts as 0 here. The result body is only
// tested for null; the share itself comes from SetReconnectionRatio, which has to be called
// before.
double Group::ComputeReconnectionRatio(QORPersistentBody* iResult) { return iResult ? std::max(_Reconnection, 0.) : 0; }
