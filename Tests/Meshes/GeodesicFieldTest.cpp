/*
 * Checks distances from a guide, measured along triangulated sheets, against lengths worked out by
 * hand. Sheet places a grid of points in space, cuts its squares into triangles and keeps corner
 * numbers and side lengths as the mesh. The tests build a field from that mesh and a guide given
 * as vertex numbers, then ask for distances at vertices or, by GetPlace and then GetWay, inside
 * triangles.
 */
#include "Meshes/GeodesicField.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <functional>
#include <map>

#include "Base/Error.h"
#include "Maths/PointVector.h"

namespace {

/// A grid of squares, each cut in two, bent into space; squares may be left out.
struct Sheet {
  int across, along;
  std::vector<QORMathPoint> points;
  QORGeodesicField::Mesh mesh;

  Sheet(int iAcross, int iAlong, const std::function<QORMathPoint(double, double)>& iPlace,
        const std::function<bool(int, int)>& iHole = {})
      : across(iAcross), along(iAlong) {
    // Row by row, as At counts: with 12 squares across, At(2, 1) is 1 * 13 + 2 = 15. Points of
    // left-out squares stay, so a hole shifts no number.
    for (int j = 0; j <= along; j++)
      for (int i = 0; i <= across; i++) points.push_back(iPlace(i, j));
    mesh.nbVertices = int(points.size());
    for (int j = 0; j < along; j++)
      for (int i = 0; i < across; i++) {
        if (iHole && iHole(i, j)) continue;
        const int a = At(i, j), b = At(i + 1, j), c = At(i + 1, j + 1), d = At(i, j + 1);
        // The diagonal alternates like a chessboard, a to c where i + j is odd, else b to d. Both
        // halves run counterclockwise in the flat grid, so neighbours pass their common side in
        // opposite senses.
        const std::vector<int> halves = (i + j) % 2 ? std::vector{a, b, c, a, c, d} : std::vector{a, b, d, b, c, d};
        mesh.corners.insert(mesh.corners.end(), halves.begin(), halves.end());
      }
    // A length goes from a corner to the next one in the same triangle; the third wraps round, so
    // side 5 ends at corner 3.
    for (size_t side = 0; side < mesh.corners.size(); side++)
      mesh.lengths.push_back(
          points[mesh.corners[side]].DistanceTo(points[mesh.corners[side % 3 == 2 ? side - 2 : side + 1]]));
  }
  int At(int iAcross, int iAlong) const { return iAlong * (across + 1) + iAcross; }
  std::vector<int> Row(int iAlong, int iFrom, int iTo) const {
    std::vector<int> row;
    for (int i = iFrom; i <= iTo; i++) row.push_back(At(i, iAlong));
    return row;
  }
};
QORMathPoint Flat(double iX, double iY) { return {iX, iY, 0}; }

}  // namespace

TEST(GeodesicField, OnAPlaneItIsTheDistanceFromThePolyline) {
  const Sheet sheet(20, 20, Flat);
  const QORGeodesicField field(sheet.mesh, sheet.Row(10, 5, 15), 100);
  for (int j = 0; j <= 20; j++)
    for (int i = 0; i <= 20; i++) {
      // Zero between the ends of the guide, else the way beyond the nearer end: (2, 14) is 3 aside
      // and 4 up, so 5 away.
      const double aside = std::max({5 - i, i - 15, 0});
      EXPECT_NEAR(field.GetDistance(sheet.At(i, j)), std::hypot(aside, j - 10), 1e-9) << i << " " << j;
    }
}

TEST(GeodesicField, TellsWhereAWayBeginsAndOnWhichSide) {
  const Sheet sheet(20, 20, Flat);
  const QORGeodesicField field(sheet.mesh, sheet.Row(10, 5, 15), 100);
  using Field = QORGeodesicField;
  std::map<Field::Origin, int> seen;
  for (int t = 0; t < int(sheet.mesh.corners.size()) / 3; t++) {
    QORMathPoint middle;
    double x, y;
    // With these weights a sample lies .3, .6 or .7 across its square and .4 or .7 up, so it never
    // hits x = 5, x = 15 or y = 10, where two origins meet.
    const double weights[3] = {.3, .3, .4};
    field.GetPlace(t, weights, x, y);
    double px = 0, py = 0;
    for (int k = 0; k < 3; k++) {
      px += weights[k] * sheet.points[sheet.mesh.corners[3 * t + k]].GetX();
      py += weights[k] * sheet.points[sheet.mesh.corners[3 * t + k]].GetY();
    }
    const Field::Way way = field.GetWay(t, x, y);
    // The length along the guide, from 0 to 10; it stays at 0 or 10 beyond the ends. The guide
    // runs towards larger x, so larger y is its left.
    const double foot = std::clamp(px, 5., 15.) - 5;
    EXPECT_NEAR(way.distance, std::hypot(px - 5 - foot, py - 10), 1e-9);
    EXPECT_NEAR(way.foot, foot, 1e-9);
    EXPECT_EQ(way.origin, px < 5    ? Field::BeforeStart
                          : px > 15 ? Field::BehindEnd
                          : py > 10 ? Field::Left
                                    : Field::Right);
    double growsX, growsY;
    EXPECT_NEAR(way.Continue(x, y, growsX, growsY), way.distance, 1e-9);
    seen[way.origin]++;
  }
  EXPECT_EQ(seen.size(), 4u);
}

TEST(GeodesicField, BendsRoundTheCornersOfAHole) {
  // A wall from x = 4 to the right border, y from 5 to 6. Behind it all ways come round its corners (4, 5) and (4, 6).
  const Sheet sheet(12, 12, Flat, [](int i, int j) { return i >= 4 && j == 5; });
  const QORGeodesicField field(sheet.mesh, sheet.Row(0, 0, 12), 100);
  EXPECT_NEAR(field.GetDistance(sheet.At(2, 12)), 12, 1e-9);
  EXPECT_NEAR(field.GetDistance(sheet.At(4, 9)), 9, 1e-9);
  // Up to (4, 6) is 6, then 3 across and 4 up make 5; the straight way would cross the wall.
  EXPECT_NEAR(field.GetDistance(sheet.At(7, 10)), 6 + 5, 1e-9);
  EXPECT_NEAR(field.GetDistance(sheet.At(10, 6)), 6 + 6, 1e-9);
}

TEST(GeodesicField, UnfoldsWhatIsBent) {
  // Folded square at x = 6; the guide is the border x = 0.
  const Sheet folded(12, 6, [](double x, double y) { return QORMathPoint(std::min(x, 6.), y, std::max(x - 6, 0.)); });
  const QORGeodesicField over(folded.mesh, {folded.At(0, 2), folded.At(0, 3)}, 100);
  EXPECT_NEAR(over.GetDistance(folded.At(10, 3)), 10, 1e-9);
  EXPECT_NEAR(over.GetDistance(folded.At(9, 6)), std::hypot(9, 3), 1e-9);

  // Round a ring of 24 flat strips, 1 wide: from one ruling both ways, at most half round.
  const double radius = 1 / (2 * std::sin(QORPI / 24));
  Sheet ring(24, 5, [&](double x, double y) {
    return QORMathPoint(radius * std::cos(x * QORPI / 12), radius * std::sin(x * QORPI / 12), y);
  });
  // Only the corners are renumbered. The lengths, taken before, stay right because both columns
  // lie at the same places.
  for (int& corner : ring.mesh.corners)  // its last column is the first one
    if (corner % 25 == 24) corner -= 24;
  std::vector<int> ruling;
  for (int j = 0; j <= 5; j++) ruling.push_back(ring.At(0, j));
  const QORGeodesicField round(ring.mesh, ruling, 100);
  for (int i = 0; i < 24; i++) EXPECT_NEAR(round.GetDistance(ring.At(i, 2)), std::min(i, 24 - i), 1e-9);
}

TEST(GeodesicField, FromAClosedGuideInwardsAndOutwards) {
  const Sheet sheet(12, 12, Flat);
  std::vector<int> square;
  for (int i = 3; i < 9; i++) square.push_back(sheet.At(i, 3));
  for (int i = 3; i < 9; i++) square.push_back(sheet.At(9, i));
  for (int i = 9; i > 3; i--) square.push_back(sheet.At(i, 9));
  // Goes on to 3, so that the first vertex is repeated as the last and closes the guide.
  for (int i = 9; i >= 3; i--) square.push_back(sheet.At(3, i));
  const QORGeodesicField field(sheet.mesh, square, 100);
  EXPECT_TRUE(field.IsGuideClosed());
  EXPECT_NEAR(field.GetLengthOfGuide(), 24, 1e-12);
  EXPECT_NEAR(field.GetDistance(sheet.At(6, 6)), 3, 1e-9);
  EXPECT_NEAR(field.GetDistance(sheet.At(5, 7)), 2, 1e-9);
  EXPECT_NEAR(field.GetDistance(sheet.At(0, 0)), std::sqrt(18), 1e-9);
  EXPECT_NEAR(field.GetDistance(sheet.At(12, 5)), 3, 1e-9);
}

TEST(GeodesicField, ASideOfTheGuideMayStandForAnArc) {
  // From (6, 6) to (7, 6) over (6.5, 6.05).
  Sheet sheet(13, 12, Flat);
  // The circle through both ends and the top of the bow: (0.25 + 0.0025) / 0.1 = 2.525, with its
  // centre at y = 3.525.
  constexpr double kBow = 0.05, kRadius = (0.25 + kBow * kBow) / (2 * kBow), kCentre = 6 + kBow - kRadius;
  const std::vector<int> guide = sheet.Row(6, 6, 7), &corners = sheet.mesh.corners;
  const auto cornersOf = [&](int triangle) {
    return std::array{corners[3 * triangle], corners[3 * triangle + 1], corners[3 * triangle + 2]};
  };
  for (int t = 0; t < int(corners.size()) / 3; t++)
    for (int k = 0; k < 3; k++) {
      const int from = cornersOf(t)[k], to = cornersOf(t)[(k + 1) % 3];
      // A bow belongs to a side of one triangle and is positive where it bulges into that
      // triangle. The triangle on the other side runs the same side backwards and needs the
      // opposite sign.
      if (from == guide[0] && to == guide[1]) sheet.mesh.bows[3 * t + k] = kBow;
      if (from == guide[1] && to == guide[0]) sheet.mesh.bows[3 * t + k] = -kBow;
    }
  const QORGeodesicField field(sheet.mesh, guide, 100);
  for (int t = 0; t < int(corners.size()) / 3; t++) {
    const double weights[3] = {.3, .3, .4};
    QORMathPoint middle;
    for (int k = 0; k < 3; k++) middle = middle + (sheet.points[cornersOf(t)[k]] - QORMathPoint()) * weights[k];
    const double aside = std::abs(middle.GetX() - 6.5), up = middle.GetY() - kCentre;
    // Inside the wedge from the centre through both ends of the arc, the nearest point lies on the
    // arc; elsewhere it is the nearer end.
    const bool isBesideArc = up > 0 && aside / up < 0.5 / (6 - kCentre);
    const double distance =
        isBesideArc ? std::abs(std::hypot(aside, up) - kRadius) : std::hypot(aside - 0.5, middle.GetY() - 6);
    double x, y;
    field.GetPlace(t, weights, x, y);
    EXPECT_NEAR(field.GetWay(t, x, y).distance, distance, 1e-9) << middle.GetX() << " " << middle.GetY();
  }
}

TEST(GeodesicField, AGuideMustRunAlongSides) {
  const Sheet sheet(4, 4, Flat);
  // No vertex at all, a single vertex, and two vertices that no side joins.
  for (const std::vector<int>& guide : {std::vector<int>{}, {3}, {sheet.At(0, 0), sheet.At(3, 3)}}) {
    QORError* error = VUXTkCompatCtx::Run([&] { QORGeodesicField(sheet.mesh, guide, 10); });
    ASSERT_TRUE(error);
    error->Flush();
  }
}
