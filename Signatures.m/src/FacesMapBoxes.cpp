// The frame in which both bodies are compared. Faces that look alike may lie at opposite ends: their places in the
// oriented boxes tell them apart, once it is known which axis of one box is which of the other.
#include <algorithm>
#include <cmath>

#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Maths/Boxes.h"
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

}  // namespace

bool QORTopFacesMapInSimilarBodiesImpl::MeasureBox(QORBodySide iSide) {
  QORMathOBB box;
  if (QORkyvModifyFaceUtil::ComputeOrientedBoxForBody(nullptr, _Bodies[iSide], box) < 0) return false;
  Frame& frame = _OBBs[iSide];
  frame.centre = box.GetPoint() + box.UVWtoXYZv(box.GetExtents()) / 2;
  for (int k : {0, 1, 2}) {
    frame.axes[k] = box.GetAxis(k + 1);
    frame.reach[k] = box.GetExtents()[k] / 2;
  }
  return true;
}

/// The tilt of faces says nothing when the bodies have other proportions. Measures the boxes; a known motion carries
/// the first one along.
double QORTopFacesMapInSimilarBodiesImpl::ComputeTiltSignatureWeight() {
  if (!MeasureBox(QORBody1)) return TiltSignatureWeight;
  if (&GetKnownMatches() == &_Images && _Images.Size()) {
    _OBBs[QORBody2] = _OBBs[QORBody1];
    _OBBs[QORBody2].centre = _Motion * _OBBs[QORBody1].centre;
    for (QORMathVector& axis : _OBBs[QORBody2].axes) axis = _Motion * axis;
    _OBBsAxisMap12 = relations[0];
    _OBBsRelationFound = true;
    return 1;
  }
  if (!MeasureBox(QORBody2)) return TiltSignatureWeight;
  std::array<double, 3> angles[2];
  for (QORBodySide side : {QORBody1, QORBody2}) {
    for (int k : {0, 1, 2}) angles[side][k] = _OBBs[side].GetHalfDiagonal().GetAngleTo(_OBBs[side].axes[k]);
    std::sort(angles[side].begin(), angles[side].end());
  }
  double difference = 0;
  for (int i : {0, 1, 2}) difference = std::max(difference, std::abs(angles[QORBody1][i] - angles[QORBody2][i]));
  return std::clamp((0.25 - difference) / 0.2, 0., 1.);
}

/// The turn under which most matches point the same way. It must be the only one, or leave out less than half as many
/// as the next one does: on a plate most faces follow several.
void QORTopFacesMapInSimilarBodiesImpl::ComputeOBBsRelation() {
  const int count = _PerfectSF.Size();
  if (count < 3) return;
  const SettingFor<bool> computing(_ComputingOBBsRelation, true);
  _OBBsRelationFound = false;
  struct Candidate {
    Relation relation;
    int others;  // matches that point elsewhere
  };
  std::vector<Candidate> fitting;
  for (const Relation& relation : relations) {
    _OBBsAxisMap12 = relation;
    int others = 0;
    for (int i = 1; i <= count && 2 * others < count; i++)
      others += !FollowsOBBsDirs(_PerfectSF.GetFace(QORBody1, i), _PerfectSF.GetFace(QORBody2, i));
    if (2 * others < count) fitting.push_back({relation, others});
  }
  std::stable_sort(fitting.begin(), fitting.end(),
                   [](const Candidate& a, const Candidate& b) { return a.others < b.others; });
  _OBBsAxisMap12 = fitting.empty() ? Relation{} : fitting[0].relation;
  _OBBsRelationFound = fitting.size() == 1 || (fitting.size() > 1 && 2 * fitting[0].others < fitting[1].others);
  _OBBsAltAxisMap12 = fitting.size() < 2 || _OBBsRelationFound ? Relation{} : fitting[1].relation;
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
    axes2[k] = _OBBs[QORBody2].axes[std::abs(axis) - 1] * (axis < 0 ? -1 : 1);
    const double angle1 = look1.normal.GetAngleTo(_OBBs[QORBody1].axes[k]);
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
  const Frame &box1 = _OBBs[QORBody1], &box2 = _OBBs[QORBody2];
  const QORMathVector way1 = box1.centre - iLook1.centre, way2 = box2.centre - iLook2.centre;
  const QORMathVector half1 = box1.GetHalfDiagonal(), half2 = box2.GetHalfDiagonal();
  const double null = GetFactory()->GetTolerance()->GetNullLength();
  if (way1.Norm() <= null || way2.Norm() <= null) return true;
  bool isOpposite[3];
  double turns[3];
  for (int k : {0, 1, 2}) {
    const QORMathVector &axis1 = box1.axes[k], &axis2 = iAxes2[k];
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
  for (int i = 1; i <= _PerfectSF.Size(); i++) {
    QORFace *face1 = _PerfectSF.GetFace(QORBody1, i), *face2 = _PerfectSF.GetFace(QORBody2, i);
    if (IsKnownMatch(face1, face2) || FollowsOBBsDirs(face1, face2)) continue;
    _PerfectSF.Remove(i);
    _UsedFaces[QORBody1].Remove(face1);
    _UsedFaces[QORBody2].Remove(face2);
  }
  _PerfectSF.Compact();
}
