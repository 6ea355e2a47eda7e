/*
 * Checks the voxel grid, the helpers for bodies and edges, and the scan on small shapes whose
 * answers can be worked out by hand. The grid is filled through a builder and then asked for the
 * numbers stored near a place. The tests of the helpers each set up an Engine of their own, so no
 * state passes between them. The scan is made from flat lists, and one point is read back by its
 * row and its place in the row.
 */
#include <gtest/gtest.h>

#include "AutoBase/Utilities.h"
#include "AutoBase/VoxelGrid.h"
#include "Maths/Tolerance.h"
#include "Persistence/PersistentBody.h"
#include "QORAutoBaseScan.h"
#include "Support/Shapes.h"

namespace {

// The order of the members matters: thread takes the address of factory, and oracle those of
// thread and names. They are made from top to bottom and destroyed in reverse, so oracle goes
// first.
struct Engine {
  QORGeoFactory factory;
  QORAutoBaseThreadContext thread{&factory};
  QORPersistentCellFactory names{nullptr};
  QORTopOracle oracle{nullptr, QORGetDefaultTolerance(), &thread, &names};
};

}  // namespace

// Cells 2 wide: (-3, 1) lies in the one beside (-1, 1), and two away from (1, 1).
TEST(VoxelGrid, TellsWhatLiesNear) {
  QORAutoBaseVoxelGridBuilder builder(2);
  const QORMathPoint places[] = {{-3, 1, 0.5}, {1, 1, 0.5}, {1, 1, 4.5}};
  for (const int i : {0, 1, 2}) builder.AddToCell(builder.GetCellIndexes(places[i]), i);
  const QORAutoBaseVoxelGrid grid(builder);
  const auto near = [&](const QORMathPoint& place) {
    std::vector<int> numbers;
    grid.ForEachNear(grid.GetCellIndexes(place), [&](int number) { numbers.push_back(number); });
    return numbers;
  };
  // In steps of 2 along x, places 0, 1 and this one lie in cells -2, 0 and -1, so both are
  // neighbours. The next query lies in layer 1 of z, between layers 0 and 2, but is two cells from
  // place 0 in x. The numbers must also come in this order.
  EXPECT_EQ(near({-1, 1, 0.5}), (std::vector<int>{0, 1}));
  EXPECT_EQ(near({1.9, 1, 2.5}), (std::vector<int>{1, 2}));
  EXPECT_EQ(near({-1, 5, 0.5}), std::vector<int>());
}

TEST(Utilities, BodiesOfCells) {
  Engine engine;
  QORBody* const box = Shapes::Box(&engine.factory, 10, 10, 10);
  QORAutoBaseUtilities utilities(&engine.oracle, &engine.thread);
  EXPECT_FALSE(utilities.CreateBodyFromCellPack(QORListPtrQORCell()));
  QORListPtrQORCell faces;
  for (const QORMathPoint& at : {QORMathPoint(5, 5, 0), QORMathPoint(5, 5, 10), QORMathPoint(0, 5, 5)})
    faces.Append(Shapes::FaceAt(box, at));
  QORListPtrQORDomain domains;
  QORBody* const body = utilities.CreateBodyFromCellPack(faces, nullptr, &domains);
  ASSERT_TRUE(body);
  // Floor and top do not touch, so without the side at x = 0 there would be two domains.
  EXPECT_EQ(domains.Size(), 1) << "the side joins floor and top";
  EXPECT_TRUE(body->Contains(faces[2])) << "the very same cell";
}

// Beside an edge from 0 to 10 on the x axis: the same, its half, and two that have no more than a point of it.
TEST(Utilities, TellWhichEdgesLieOnEachOther) {
  Engine engine;
  const QORAutoBaseUtilities utilities(&engine.oracle, &engine.thread);
  const auto edge = [&](const QORMathPoint& from, const QORMathPoint& to) {
    return Shapes::Polyline(&engine.factory, {from, to})->GetEdges()[1];
  };
  QOREdge* const whole = edge({0, 0, 0}, {10, 0, 0});
  const struct {
    QOREdge* other;
    bool isSame, isIncluded;
    int sense;
  } cases[] = {{edge({0, 0, 0}, {10, 0, 0}), true, true, 1},  {edge({10, 0, 0}, {0, 0, 0}), true, true, -1},
               {edge({0, 0, 0}, {5, 0, 0}), false, true, 1},  {edge({5, 0, 0}, {0, 0, 0}), false, true, -1},
               {edge({0, 0, 0}, {0, 5, 0}), false, false, 1}, {edge({2, 0, 0}, {5, 0, 0}), false, false, 0}};
  for (const auto& [other, isSame, isIncluded, sense] : cases) {
    SCOPED_TRACE(&other - &cases[0].other);
    // No case expects 9, so the functions must set the sense even when they answer false.
    int found = 9;
    EXPECT_EQ(utilities.TestWetherTwoEdgesHaveSameVertices(whole, other, found), isSame);
    EXPECT_EQ(found, isSame ? sense : 0);
    EXPECT_EQ(utilities.TestWetherTwoEdgesHaveACommonVertexAndOneIsIncludedInTheOtherOne(whole, other, found),
              isIncluded);
    // The sense does not depend on inclusion: the edge up to (0, 5, 0) shares the start and gives
    // 1, though it is not included. The one from 2 to 5 lies inside but shares no vertex and gives
    // 0.
    EXPECT_EQ(found, sense);
  }
}

// As previews print it for programs: a row of two points, and one of one.
TEST(Scan, IsMadeAgainFromItsLists) {
  const QORMathPoint places[] = {{0, 0, 1}, {5, 0, 1}, {5, 3, 1}};
  QORRawCollint points, starts;
  QORRawColldouble coordinates, normals;
  // Starts count single coordinates from 1: the first row takes 2 x 3 = 6 of them, so the second
  // begins at 7. Its only point is then (5, 3, 1), the last of the places.
  points.Append(2), points.Append(1), starts.Append(1), starts.Append(7);
  for (const QORMathPoint& place : places)
    for (const int axis : {0, 1, 2}) coordinates.Append(place[axis]), normals.Append(axis == 2);
  const QORAutoBaseScan scan(QORAutoBaseScan::ScanType(2), 3, points, starts, coordinates, normals);
  EXPECT_EQ(scan.GetNumberOfScans(), 2);
  QORMathPoint place;
  QORMathVector normal;
  scan.GetPoint(2, 1, place, normal);
  EXPECT_EQ(place.DistanceTo(places[2]), 0);
  EXPECT_EQ(normal * QORMathK, 1);
}
