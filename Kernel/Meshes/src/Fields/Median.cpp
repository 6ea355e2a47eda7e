/*
 * Builds a skin half way between the two offsets of a mesh. A first grid gives the closed
 * envelope, which is split into an upper and a lower half by the side of the mesh on which its
 * triangles lie. A second grid finds the places near the mesh that are as far from one half as
 * from the other. Each of its points gets a value, negative beyond the end of the skin, and
 * delivery cuts there.
 */
#include "Fields/Median.h"

#include <algorithm>
#include <cmath>

#include "Base/ParallelFor.h"
#include "Base/Progress.h"
#include "Fields/SkinField.h"
#include "Maths/Boxes.h"
#include "Meshes/PolyMesh.h"

namespace {

/// The envelope round a mesh in its two halves. Round an open border they meet half way.
class Halves {
 public:
  Halves(const QORNarrowGrid& iEnvelope, const QORSkinField& iField) {
    std::vector<char> sides(iEnvelope.triangles.size());
    auto cornersOf = [&](size_t i) {
      const auto& [a, b, c] = iEnvelope.triangles[i];
      return std::array{iEnvelope.points[a], iEnvelope.points[b], iEnvelope.points[c]};
    };
    QORParallelFor(0, sides.size(), [&](size_t i) {
      const auto [a, b, c] = cornersOf(i);
      const QORMathPoint middle = a + ((b - a) + (c - a)) / 3;
      const QORSkinField::Foot foot = iField.FootOf(middle);
      // 1 is the side against the normal of the nearest place. Such triangles go to the lower
      // tree, the others to the upper one.
      sides[i] = (middle - foot.point) * foot.normal < 0;
    });
    std::vector<QORTriangleTree::Triangle> triangles[2];
    for (size_t i = 0; i < sides.size(); i++) {
      const auto [a, b, c] = cornersOf(i);
      auto& half = triangles[int(sides[i])];
      half.push_back({a, b, c, int(half.size()) + 1});
    }
    for (int side : {0, 1})
      if (!triangles[side].empty()) _trees[side] = std::make_unique<QORTriangleTree>(std::move(triangles[side]));
  }
  // Must hold before Difference or Approach is called: a half without triangles has no tree.
  bool AreBothThere() const { return _trees[0] && _trees[1]; }

  /// How much farther the upper half is than the lower one.
  double Difference(const QORMathPoint& iPoint) const {
    QORTriangleTree::Hit upper, lower;
    _trees[0]->GetNearest(iPoint, upper), _trees[1]->GetNearest(iPoint, lower);
    return upper.length - lower.length;
  }
  /// One Newton step towards places as far from one as from the other; gives their distance from both.
  double Approach(QORMathPoint& ioPoint) const {
    QORTriangleTree::Hit upper, lower;
    _trees[0]->GetNearest(ioPoint, upper), _trees[1]->GetNearest(ioPoint, lower);
    const double least = std::min(upper.length, lower.length);
    if (!(least > 0)) return 0;
    const QORMathVector slope = (ioPoint - upper.point) / upper.length - (ioPoint - lower.point) / lower.length;
    // With the upper half 3 away and the lower one 1 away on opposite sides, the slope has length
    // 2 and the step is 2 * 2 / 4 = 1, which gives 2 and 2. Where both lie in nearly the same
    // direction the slope almost vanishes and the step would shoot far off.
    if (slope.SquareNorm() > 0.1) ioPoint = ioPoint - slope * ((upper.length - lower.length) / slope.SquareNorm());
    return least;
  }

 private:
  std::unique_ptr<QORTriangleTree> _trees[2];
};

}  // namespace

QORNarrowGrid::Result QORMakeMedian(const QORIPolyMesh& iMesh, double iDistance, double iCell, QORIPolyMesh& ioSkin,
                                    QORVUXProgressBar* iProgress) {
  constexpr double Bridged = 0.8;  // half a slit that is still closed, as a share of the distance
  if (!iMesh.GetNbTriangles()) return QORNarrowGrid::Done;
  const auto goesOn = [&](double from, double to) {
    return [=](double share) { return !iProgress || iProgress->SetProgress(100 * (from + (to - from) * share)); };
  };
  const QORSkinField field(iMesh);
  QORMathBox box;
  iMesh.GetBox(box);
  box.Inflate(iDistance + 2 * iCell);

  // The halves are two distances apart. The diagonal of a cell of 0.6 distances is 1.04, so no
  // cell reaches from one to the other.
  QORNarrowGrid envelope(box, std::min(iCell, 0.6 * iDistance));
  QORNarrowGrid::Result result = envelope.Run(
      [&](const QORMathPoint& point, double reach) {
        const double far = iDistance + reach, distance = field.DistanceTo(point, far);
        return distance < far && distance >= iDistance - reach;
      },
      [&](const QORMathPoint& point) { return field.DistanceTo(point, 3 * iDistance) - iDistance; }, goesOn(0, 0.4));
  if (result) return result;
  QORParallelFor(0, envelope.points.size(), [&](size_t i) {
    const QORSkinField::Foot foot = field.FootOf(envelope.points[i]);
    if (foot.distance > 0)
      envelope.points[i] = foot.point + (envelope.points[i] - foot.point) * (iDistance / foot.distance);
  });
  const Halves halves(envelope, field);
  if (!halves.AreBothThere()) return QORNarrowGrid::Done;

  QORNarrowGrid median(box, iCell);
  result = median.Run(
      [&](const QORMathPoint& point, double reach) {
        const double far = Bridged * iDistance + reach;
        // Both lengths change by at most the way gone, so their difference changes by at most
        // twice the reach.
        return field.DistanceTo(point, far) < far && std::abs(halves.Difference(point)) <= 2 * reach;
      },
      [&](const QORMathPoint& point) { return halves.Difference(point) / 2; }, goesOn(0.4, 0.9));
  if (result) return result;

  // Beyond an open border the envelope comes nearer by as much as one goes out. Over a slit it hardly does.
  std::vector<double> ways(median.points.size());
  QORParallelFor(0, median.points.size(), [&](size_t i) {
    QORMathPoint point = median.points[i];
    halves.Approach(point);
    // The distance is taken before the step, so this is the room at the place the first call
    // reached.
    const double room = halves.Approach(point);
    if (point.DistanceTo(median.points[i]) < iCell / 2) median.points[i] = point;
    const QORSkinField::Foot foot = field.FootOf(median.points[i]);
    // In the middle of a slit with half width 0.8 the envelope at distance 1 is still 0.6 away:
    // 0.6 - 1 + 0.4 = 0, just the limit. At half width 0.6 it is 0.8 - 1 + 0.3 = 0.1, and the slit
    // is closed. At 0.4 beyond a lone straight border it is 0.6 - 1 + 0.2 = -0.2, which is cut
    // off.
    if (foot.onBorder)
      ways[i] = foot.distance < Bridged * iDistance ? room - iDistance + foot.distance / 2 : -iDistance;
    else
      ways[i] = field.DistanceToBorder(foot.point, 4 * iCell);
    if (std::abs(ways[i]) < 0.05 * iCell) ways[i] = 0;  // no slivers along the cut
  });
  // The difference is negative near the upper half, so the triangles of the grid face the lower
  // one. Turned, they face as the mesh does.
  median.Deliver(ways, true, ioSkin);
  return goesOn(0.9, 1)(1) ? QORNarrowGrid::Done : QORNarrowGrid::Interrupted;
}
