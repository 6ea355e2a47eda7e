// The frame in which both bodies are compared. Faces that look alike may lie at opposite ends: their places in the
// oriented boxes tell them apart, once it is known which axis of one box is which of the other.
#include <algorithm>
#include <cmath>

#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Operators/Utilities.h"
#include "QORTopFacesMapInSimilarBodiesImpl.h"
#include "Signatures/Settings.h"

namespace {

/// All ways to turn a box onto itself, the likeliest first.
constexpr std::array<int, 3> relations[] = {
    {1, 2, 3},   {2, 3, 1},   {3, 1, 2},   {-1, 3, 2},  {3, 2, -1},  {2, -1, 3},   {1, -3, 2},   {-3, 2, 1},
    {2, 1, -3},  {3, -2, 1},  {-2, 1, 3},  {1, 3, -2},  {-3, -1, 2}, {-1, 2, -3},  {2, -3, -1},  {-1, -2, 3},
    {-2, 3, -1}, {3, -1, -2}, {-2, -3, 1}, {-3, 1, -2}, {1, -2, -3}, {-1, -3, -2}, {-3, -2, -1}, {-2, -1, -3}};

double RatioOf(double a, double b) { return std::max(a / b, b / a); }

QORMathPoint CentreOf(const QORMathOBB& iBox) { return iBox.GetPoint() + iBox.UVWtoXYZv(iBox.GetExtents() / 2); }
QORMathVector HalfDiagonalOf(const QORMathOBB& iBox) { return iBox.UVWtoXYZv(iBox.GetExtents() / 2); }

}  // namespace

/// The tilt of faces says nothing when the bodies have other proportions. Measures the boxes.
double QORTopFacesMapInSimilarBodiesImpl::ComputeTiltSignatureWeight() {
  std::array<double, 3> angles[2];
  for (QORBodySide side : {QORBody1, QORBody2}) {
    QORMathOBB& box = _OBBs[side];
    if (QORkyvModifyFaceUtil::ComputeOrientedBoxForBody(nullptr, _Bodies[side], box) < 0) return TiltSignatureWeight;
    for (int axis : {1, 2, 3}) angles[side][axis - 1] = HalfDiagonalOf(box).GetAngleTo(box.GetAxis(axis));
    std::sort(angles[side].begin(), angles[side].end());
  }
  double difference = 0;
  for (int i : {0, 1, 2}) difference = std::max(difference, std::abs(angles[QORBody1][i] - angles[QORBody2][i]));
  return std::clamp((0.25 - difference) / 0.2, 0., 1.);
}

/// The one turn under which most matches point the same way; two of them leave it open.
void QORTopFacesMapInSimilarBodiesImpl::ComputeOBBsRelation() {
  if (_PerfectSF.Size() < 3) return;
  const SettingFor<bool> computing(_ComputingOBBsRelation, true);
  _OBBsRelationFound = false;
  std::vector<Relation> fitting;
  for (const Relation& relation : relations) {
    _OBBsAxisMap12 = relation;
    int following = 0, others = 0;
    for (int i = 1; i <= _PerfectSF.Size() && 2 * std::max(following, others) <= _PerfectSF.Size(); i++)
      (FollowsOBBsDirs(_PerfectSF.GetFace(QORBody1, i), _PerfectSF.GetFace(QORBody2, i)) ? following : others)++;
    if (following > others) fitting.push_back(relation);
    if (fitting.size() == 2) break;
  }
  _OBBsAxisMap12 = fitting.empty() ? Relation{} : fitting[0];
  _OBBsAltAxisMap12 = fitting.size() == 2 ? fitting[1] : Relation{};
  _OBBsRelationFound = fitting.size() == 1;
  if (_OBBsRelationFound) QORVUXOutput::GetOut() << "Unique OBBs relation computed successfully!\n";
}

/// Whether a face of body 1 and one of body 2 can lie at the same place, as far as is known.
bool QORTopFacesMapInSimilarBodiesImpl::FollowsOBBsDirs(QORFace* iFace1, QORFace* iFace2) {
  if (!_OBBsRelationFound && !_ComputingOBBsRelation) return true;
  const FaceLook &look1 = Look(QORBody1, iFace1), &look2 = Look(QORBody2, iFace2);
  if (look1.isCurved && look1.carrier->IsSameTypeAs(look2.carrier)) {
    const double null = GetFactory()->GetTolerance()->GetNullLength();
    for (int direction : {0, 1}) {
      const double bend1 = look1.normal * look1.bend[direction], bend2 = look2.normal * look2.bend[direction];
      if (std::min(std::abs(bend1), std::abs(bend2)) > null && bend1 * bend2 < 0) return false;
    }
    if (!BendAlike(look1, look2)) return _OBBsDirsLenientAnswer;
  }
  constexpr double widest = 0.55;
  QORMathVector axes2[3];
  for (int k : {0, 1, 2}) {
    const int axis = _OBBsAxisMap12[k];
    axes2[k] = _OBBs[QORBody2].GetAxis(std::abs(axis)) * (axis < 0 ? -1 : 1);
    const double angle1 = look1.normal.GetAngleTo(_OBBs[QORBody1].GetAxis(k + 1));
    if (std::abs(angle1 - look2.normal.GetAngleTo(axes2[k])) >= widest) return false;
  }
  return _OBBsDirsCheckLevel < 0 || LieAlike(look1, look2, axes2);
}

/// False when one face turns much more than the other along the way on which it is the longer one.
bool QORTopFacesMapInSimilarBodiesImpl::BendAlike(const FaceLook& iLook1, const FaceLook& iLook2) const {
  for (int along : {0, 1}) {
    const int across = 1 - along;
    if (std::abs(iLook1.turn[along] - iLook2.turn[along]) <= QORPIBY4) continue;
    const bool first = iLook1.turn[along] > iLook2.turn[along];
    const FaceLook &more = first ? iLook1 : iLook2, &less = first ? iLook2 : iLook1;
    if (more.size[along] > 1.5 * more.size[across] &&
        more.size[along] * less.size[across] > more.size[across] * less.size[along])
      return false;
  }
  return true;
}

/// Whether two faces lie in the same direction from the middle of their boxes, at the same share of the way.
bool QORTopFacesMapInSimilarBodiesImpl::LieAlike(const FaceLook& iLook1, const FaceLook& iLook2,
                                                 const QORMathVector iAxes2[3]) const {
  const QORMathVector way1 = CentreOf(_OBBs[QORBody1]) - iLook1.centre,
                      way2 = CentreOf(_OBBs[QORBody2]) - iLook2.centre;
  const QORMathVector half1 = HalfDiagonalOf(_OBBs[QORBody1]), half2 = HalfDiagonalOf(_OBBs[QORBody2]);
  const double null = GetFactory()->GetTolerance()->GetNullLength();
  if (way1.Norm() <= null || way2.Norm() <= null) return true;
  bool isOpposite[3];
  double turns[3];
  for (int k : {0, 1, 2}) {
    const QORMathVector &axis1 = _OBBs[QORBody1].GetAxis(k + 1), &axis2 = iAxes2[k];
    const double along1 = way1 * axis1, along2 = way2 * axis2;
    isOpposite[k] = along1 * along2 < 0;
    turns[k] = std::abs(way1.GetAngleTo(axis1) - way2.GetAngleTo(axis2));
    const double share1 = std::abs(half1 * axis1 / along1), share2 = std::abs(half2 * axis2 / along2);
    if (_ComputingOBBsRelation || !(share1 < 8 && share2 < 8)) continue;  // near the middle a side means nothing
    const double ratio = RatioOf(share1, share2);
    if (isOpposite[k] && ratio < 3) return false;
    if (ratio > (std::min(share1, share2) < 2 ? 2 : 8)) return false;
  }
  if (_OBBsDirsCheckLevel <= 0) return true;
  if (way1.Norm() <= 0.1 * half1.Norm() || way2.Norm() <= 0.1 * half2.Norm()) return true;
  constexpr double narrow = QORPIBY4 / 2, wide = QORPIBY2;
  const auto turnsLittle = [&](int k) { return turns[k] < narrow; };
  if (turnsLittle(0) && turnsLittle(1) && turnsLittle(2)) return true;
  for (int k : {0, 1, 2})
    if (isOpposite[k] && turns[k] < wide && turnsLittle((k + 1) % 3) && turnsLittle((k + 2) % 3)) return true;
  return false;
}

void QORTopFacesMapInSimilarBodiesImpl::ValidateMatchesWithOBBsDir() {
  if (!_OBBsRelationFound) return;
  const SimilarFaceSetsMap& known = GetKnownMatches();
  for (int i = 1; i <= _PerfectSF.Size(); i++) {
    QORFace *face1 = _PerfectSF.GetFace(QORBody1, i), *face2 = _PerfectSF.GetFace(QORBody2, i);
    const int mapping = known.Locate(QORBody1, face1);
    if ((mapping && mapping == known.Locate(QORBody2, face2)) || FollowsOBBsDirs(face1, face2)) continue;
    _PerfectSF.Remove(i);
    _UsedFaces[QORBody1].Remove(face1);
    _UsedFaces[QORBody2].Remove(face2);
  }
  _PerfectSF.Compact();
}
