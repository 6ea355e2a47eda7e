/*
 * Finds how the oriented box of one body must be turned to match the box of the other, and uses
 * this to judge whether two faces lie in corresponding places. Measure comes first and fits the
 * boxes; a known motion settles the turn at once. Otherwise ComputeOBBsRelation tries all turns
 * against the pairs of faces found so far and keeps the best. FollowsOBBsDirs then tests a pair by
 * curvature, direction of the normal and position, and accepts every pair while the turn is
 * unknown.
 */
#include "BoxRelation.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "Geometry/Factory.h"
#include "Maths/Boxes.h"
#include "Operators/Utilities.h"
#include "Topology/Objects.h"

namespace {

/// All ways to turn a box onto itself, the likeliest first.
constexpr BoxRelation::Axes kTurns[] = {
    {1, 2, 3},   {2, 3, 1},   {3, 1, 2},   {-1, 3, 2},  {3, 2, -1},  {2, -1, 3},   {1, -3, 2},   {-3, 2, 1},
    {2, 1, -3},  {3, -2, 1},  {-2, 1, 3},  {1, 3, -2},  {-3, -1, 2}, {-1, 2, -3},  {2, -3, -1},  {-1, -2, 3},
    {-2, 3, -1}, {3, -1, -2}, {-2, -3, 1}, {-3, 1, -2}, {1, -2, -3}, {-1, -3, -2}, {-3, -2, -1}, {-2, -1, -3}};

// The ratio is at least 1 for positive values, in either order: 2 and 8 give 4, as do 8 and 2.
double RatioOf(double iA, double iB) { return std::max(iA / iB, iB / iA); }

double NullLengthOf(const BodyPair& iBodies) {
  return iBodies[QORBody1]->GetFactory()->GetTolerance()->GetNullLength();
}

/// False when one face turns much more than the other along the way on which it is the longer one.
bool BendAlike(const FaceLook& iLook1, const FaceLook& iLook2) {
  for (int along : {0, 1}) {
    const int across = 1 - along;
    if (std::abs(iLook1.turn[along] - iLook2.turn[along]) <= QORPIBY4) continue;
    const bool first = iLook1.turn[along] > iLook2.turn[along];
    const FaceLook &more = first ? iLook1 : iLook2, &less = first ? iLook2 : iLook1;
    // Sizes 4 by 2 for the face that turns more and 3 by 2 for the other: 4 exceeds 3, and 8
    // exceeds 6, so the faces do not bend alike. A difference in turn of up to 45 degrees never
    // counts.
    if (more.size[along] > 1.5 * more.size[across] &&
        more.size[along] * less.size[across] > more.size[across] * less.size[along])
      return false;
  }
  return true;
}

}  // namespace

bool BoxRelation::MeasureBox(QORBody* iBody, Frame& oFrame) {
  QORMathOBB box;
  if (QORkyvModifyFaceUtil::ComputeOrientedBoxForBody(nullptr, iBody, box) < 0) return false;
  // Half of the extents leads from the corner of the box to its middle. Extents of 10, 4 and 2
  // give reaches of 5, 2 and 1.
  oFrame.centre = box.GetPoint() + box.UVWtoXYZv(box.GetExtents()) / 2;
  for (int k : {0, 1, 2}) {
    oFrame.axes[k] = box.GetAxis(k + 1);
    oFrame.reach[k] = box.GetExtents()[k] / 2;
  }
  return true;
}

void BoxRelation::Measure(const QORMathTransformation* iMotion) {
  if (!MeasureBox((*_bodies)[QORBody1], _boxes[QORBody1])) return;
  if (iMotion) {
    // The second box is the first one moved, not measured anew. Its axes therefore correspond one
    // to one, which two separate measurements would not ensure, and the first turn, which changes
    // nothing, applies.
    _boxes[QORBody2] = _boxes[QORBody1];
    _boxes[QORBody2].centre = *iMotion * _boxes[QORBody1].centre;
    for (QORMathVector& axis : _boxes[QORBody2].axes) axis = *iMotion * axis;
    _isMirrored = iMotion->GetMatrix().GetDeterminant() < 0;
    return Take(kTurns[0]);
  }
  if (!MeasureBox((*_bodies)[QORBody2], _boxes[QORBody2])) return;
  std::array<double, 3> angles[2];
  for (QORBodySide side : {QORBody1, QORBody2}) {
    for (int k : {0, 1, 2}) angles[side][k] = _boxes[side].GetHalfDiagonal().GetAngleTo(_boxes[side].axes[k]);
    // Sorting makes the comparison independent of the order of the axes. The angles depend on the
    // proportions of a box, not on its size.
    std::sort(angles[side].begin(), angles[side].end());
  }
  double difference = 0;
  for (int i : {0, 1, 2}) difference = std::max(difference, std::abs(angles[QORBody1][i] - angles[QORBody2][i]));
  // The weight is 1 up to a difference of 0.05 radians, 0.5 at 0.15, and 0 from 0.25 on.
  _tiltWeight = std::clamp((0.25 - difference) / 0.2, 0., 1.);
}

// Expects a compacted map, since Size also counts empty places. With fewer than three pairs the
// earlier result stays.
void BoxRelation::ComputeOBBsRelation(const SimilarFacesMap& iPairs) {
  const int count = iPairs.Size();
  if (count < 3) return;
  struct Candidate {
    Axes axes;
    int others;  // matches that point elsewhere
  };
  std::vector<Candidate> fitting;
  for (const Axes& axes : kTurns) {
    int others = 0;
    // A turn is given up as soon as half of the pairs contradict it: of 5 pairs 2 may do so, of 4
    // only 1.
    for (int i = 1; i <= count && 2 * others < count; i++)
      others += !FollowsOBBsDirs(axes, iPairs.GetFace(QORBody1, i), iPairs.GetFace(QORBody2, i), {}, true);
    if (2 * others < count) fitting.push_back({axes, others});
  }
  // A stable sort keeps the likelier turn of the table first among equals.
  std::ranges::stable_sort(fitting, {}, &Candidate::others);
  _axes = fitting.empty() ? Axes{} : fitting[0].axes;
  // The best turn must have less than half the contradictions of the next: 1 against 3 decides, 1
  // against 2 does not, nor does 0 against 0.
  _isKnown = fitting.size() == 1 || (fitting.size() > 1 && 2 * fitting[0].others < fitting[1].others);
  _second = fitting.size() < 2 || _isKnown ? Axes{} : fitting[1].axes;
}

bool BoxRelation::FollowsOBBsDirs(QORFace* iFace1, QORFace* iFace2, PlaceTest iTest) const {
  return !_isKnown || FollowsOBBsDirs(_axes, iFace1, iFace2, iTest, false);
}

bool BoxRelation::FollowsOBBsDirs(const Axes& iAxes, QORFace* iFace1, QORFace* iFace2, PlaceTest iTest,
                                  bool iIsSearching) const {
  const FaceLook &look1 = _bodies->Look(QORBody1, iFace1), &look2 = _bodies->Look(QORBody2, iFace2);
  if (look1.isCurved && look1.carrier->IsSameTypeAs(look2.carrier)) {
    const double null = NullLengthOf(*_bodies);
    for (int direction : {0, 1}) {
      // The sign tells whether the face bends towards its normal or away from it. Opposite signs
      // rule the pair out, unless one of the bends is too small to have a meaning.
      const double bend1 = look1.normal * look1.bend[direction], bend2 = look2.normal * look2.bend[direction];
      if (std::min(std::abs(bend1), std::abs(bend2)) > null && bend1 * bend2 < 0) return false;
    }
    if (!BendAlike(look1, look2)) return iTest.isLenient;
  }
  constexpr double kWidest = 0.55;
  QORMathVector axes2[3];
  for (int k : {0, 1, 2}) {
    // Entry k names the axis of box 2, from 1, that answers to axis k of box 1; a minus reverses
    // it. With {-1, 3, 2} the first axis meets the reversed first one, the second meets the third.
    axes2[k] = _boxes[QORBody2].axes[std::abs(iAxes[k]) - 1] * (iAxes[k] < 0 ? -1 : 1);
    const double angle1 = look1.normal.GetAngleTo(_boxes[QORBody1].axes[k]);
    if (std::abs(angle1 - look2.normal.GetAngleTo(axes2[k])) >= kWidest) return false;
  }
  return iTest.level == PlaceTest::Directions || LieAlike(look1, look2, axes2, iTest, iIsSearching);
}

/// Whether two faces lie in the same direction from the middle of their boxes, at the same share of the way.
bool BoxRelation::LieAlike(const FaceLook& iLook1, const FaceLook& iLook2, const QORMathVector iAxes2[3],
                           PlaceTest iTest, bool iIsSearching) const {
  const Frame &box1 = _boxes[QORBody1], &box2 = _boxes[QORBody2];
  const QORMathVector way1 = box1.centre - iLook1.centre, way2 = box2.centre - iLook2.centre;
  const QORMathVector half1 = box1.GetHalfDiagonal(), half2 = box2.GetHalfDiagonal();
  const double null = NullLengthOf(*_bodies);
  // A face centred in the middle of its box has no direction to compare.
  if (way1.Norm() <= null || way2.Norm() <= null) return true;
  bool isOpposite[3];
  double turns[3];
  for (int k : {0, 1, 2}) {
    const QORMathVector &axis1 = box1.axes[k], &axis2 = iAxes2[k];
    const double along1 = way1 * axis1, along2 = way2 * axis2;
    isOpposite[k] = along1 * along2 < 0;
    turns[k] = std::abs(way1.GetAngleTo(axis1) - way2.GetAngleTo(axis2));
    // This is the inverse of the share of the way: 1 at the side of the box, 4 at a quarter of the
    // way out. A face level with the middle gives no finite value, and the negated test below
    // skips it.
    const double share1 = std::abs(half1 * axis1 / along1), share2 = std::abs(half2 * axis2 / along2);
    if (iIsSearching || !(share1 < 8 && share2 < 8)) continue;  // near the middle a side means nothing
    const double ratio = RatioOf(share1, share2);
    if (isOpposite[k] && ratio < 3) return false;
    // Far out the places must agree more closely: 1.5 and 4 differ by a factor of 2.7 and fail,
    // while 2.5 and 7 with 2.8 pass.
    if (ratio > (std::min(share1, share2) < 2 ? 2 : 8)) return false;
  }
  if (iTest.level == PlaceTest::Places) return true;
  // So close to the middle a small shift swings the direction widely, so the angles are not
  // compared.
  if (way1.Norm() <= 0.1 * half1.Norm() || way2.Norm() <= 0.1 * half2.Norm()) return true;
  constexpr double kNarrow = QORPIBY4 / 2, kWide = QORPIBY2;
  const auto turnsLittle = [&](int k) { return turns[k] < kNarrow; };
  if (turnsLittle(0) && turnsLittle(1) && turnsLittle(2)) return true;
  // A face may lie just across the middle plane of one axis: angles of 80 and 105 degrees differ
  // by more than the narrow limit of 22.5, yet pass if the other two axes agree.
  for (int k : {0, 1, 2})
    if (isOpposite[k] && turns[k] < kWide && turnsLittle((k + 1) % 3) && turnsLittle((k + 2) % 3)) return true;
  return false;
}
