// Compact polyhedra and the grids in which their triangles are found.
#include <gtest/gtest.h>

#include <algorithm>

#include "AutoBase/StaticPolyhedron.h"
#include "AutoBase/Utilities.h"
#include "Maths/Numerics.h"
#include "Maths/Tolerance.h"
#include "Meshes/CldPolygon.h"
#include "Meshes/Tessellation.h"
#include "Persistence/PersistentBody.h"
#include "Support/Shapes.h"

namespace {

// Declaration order matters: the thread context receives the address of the factory, and the
// oracle those of the thread context and the name factory, so each object is built before, and
// destroyed after, whatever points to it.
struct Engine {
  QORGeoFactory factory;
  QORAutoBaseThreadContext thread{&factory};
  QORPersistentCellFactory names{nullptr};
  QORTopOracle oracle{nullptr, QORGetDefaultTolerance(), &thread, &names};

  QORCldPolygon* Polygon(QORBody* iBody, double iSag) {
    QORCldPolygon* const polygon = QORGeoFactoryProtected(&factory).CreateCldPolygon();
    if (iBody) TesselateInCl(iBody, QORTessSettings(iSag, 0, 1, 0, 2, 3, ""), polygon, 0, 0, 0, nullptr, "");
    return polygon;
  }
};

bool Holds(const QORAutoBaseVoxelGrid& iGrid, const QORMathPoint& iPoint, int iTriangle) {
  int i, j, k;
  // The final argument clamps the indexes to the grid, so a point rounded just past the border
  // still gets a cell.
  iGrid.GetCellIndexes(iPoint, i, j, k, true);
  const std::vector<int>& cell = iGrid.GetCell(i, j, k);
  return std::find(cell.begin(), cell.end(), iTriangle) != cell.end();
}

}  // namespace

TEST(VoxelGrid, CellsLieEvenlyAboutTheBox) {
  const double steps[3] = {4, 1, 2};
  // Along x a box of 10 takes three cells of 4; their 12 is centred on 5, hence an origin of -1.
  // Along y, 3 holds exactly three cells of 1. Along z the box is flat, yet it gets one cell of 2,
  // from 4 to 6.
  const QORAutoBaseVoxelGrid grid(QORMathBox({0, 0, 5}, {10, 3, 5}), steps);
  const int counts[3] = {3, 3, 1};
  for (int axis = 0; axis < 3; axis++) EXPECT_EQ(grid.GetNbCells(axis), counts[axis]);
  EXPECT_EQ(grid.GetOrigin()[0], -1) << "12 long over a box of 10";
  EXPECT_EQ(grid.GetOrigin()[2], 4) << "one cell about a flat box";
  int i, j, k;
  // Unclamped indexes may leave the grid: (3.5 + 1) / 4 falls in cell 1, but y = -2 gives -2.
  grid.GetCellIndexes({3.5, -2, 5}, i, j, k, false);
  EXPECT_TRUE(i == 1 && j == -2 && k == 0);
  grid.GetCellIndexes({1000, -2, 5}, i, j, k, true);
  EXPECT_TRUE(i == 2 && j == 0 && k == 0);
  // Cell (0, 2, 0) spans x from -1 to 3 and y from 2 to 3, so the point misses it by 3 in x and by
  // 4 in y.
  EXPECT_DOUBLE_EQ(grid.SquaredDistanceToCell({-4, 7, 5}, 0, 2, 0), 9 + 16);
  EXPECT_EQ(grid.SquaredDistanceToCell({0, 2.5, 5}, 0, 2, 0), 0);
}

TEST(VoxelGrid, TrianglesStandInTheCellsThatTheyTouch) {
  Engine engine;
  auto builderOf = [&](double step) {
    return std::unique_ptr<QORAutoBaseVoxelGridBuilder>(
        QORAutoBaseVoxelGridBuilder::New(&engine.oracle, QORMathBox({0, 0, 0}, {10, 10, 10}), step, step, step));
  };
  // New answers null for a step that is zero, negative or too fine: 1e-6 over a length of 10 means
  // 1e7 cells per axis, 1e21 in all.
  EXPECT_FALSE(builderOf(0));
  EXPECT_FALSE(builderOf(-1));
  EXPECT_FALSE(builderOf(1e-6)) << "more cells than any memory holds";
  const auto builder = builderOf(5);
  // A step of 5 makes two cells per axis, parted at 5. Triangle 7 stays below 4 and touches one
  // cell, while 8 reaches 9 along x and y.
  builder->AddTriangle({1, 1, 1}, {4, 1, 1}, {1, 4, 1}, 7);
  builder->AddTriangle({1, 1, 1}, {9, 1, 1}, {1, 9, 1}, 8);
  builder->AddTriangle({1, 1, 20}, {2, 1, 20}, {1, 2, 20}, 9);  // outside: found from the cell below
  const auto grid = builder->ReleaseGrid();
  EXPECT_EQ(grid->GetCell(0, 0, 0), (std::vector<int>{7, 8}));
  EXPECT_EQ(grid->GetCell(1, 0, 0), (std::vector<int>{8}));
  EXPECT_EQ(grid->GetCell(1, 1, 0), (std::vector<int>{8})) << "its long side passes through (5, 5, 1)";
  EXPECT_TRUE(grid->GetCell(1, 1, 1).empty());
  EXPECT_EQ(grid->GetCell(0, 0, 1), (std::vector<int>{9}));
}

TEST(StaticPolyhedron, KeepsWhatTrianglesUse) {
  Engine engine;
  QORCldPolygon* const polygon = engine.Polygon(nullptr, 0);
  EXPECT_FALSE(QORAutoBaseStaticPolyhedron::New(&engine.oracle, polygon)) << "no vertices";
  int number, triangle;
  for (int i = 0; i < 6; i++) polygon->AddVertex({double(i), double(i * i), 0}, number);
  // Vertices count from 1. The triangles use 5, 3, 6 and 2, which become 1, 2, 3 and 4 in order of
  // first use, while 1 and 4 are dropped. Hence old vertex 3 is new vertex 2, and triangle 3, 2, 6
  // turns into 2, 4, 3.
  polygon->AddTriangle(5, 3, 6, triangle);
  polygon->AddTriangle(3, 2, 6, triangle);
  QORCldAttribute onVertex, onTriangle;
  polygon->SetVertexAttribute(3, &onVertex);
  polygon->SetVertexAttribute(1, &onVertex);
  polygon->SetTriangleAttribute(2, &onTriangle);
  const QORMathTransformation lift(QORMath3x3Matrix(), {0, 0, 7});
  const std::unique_ptr<QORAutoBaseStaticPolyhedron> polyhedron(
      QORAutoBaseStaticPolyhedron::New(&engine.oracle, polygon, 1, true, true, &lift));
  ASSERT_TRUE(polyhedron);
  EXPECT_EQ(polyhedron->GetNbVertices(), 4);
  EXPECT_EQ(polyhedron->GetPosition(2).DistanceTo({2, 4, 7}), 0) << "numbered as triangles need them";
  const int* const corners = polyhedron->GetCorners(2);
  EXPECT_TRUE(corners[0] == 2 && corners[1] == 4 && corners[2] == 3);
  EXPECT_EQ(polyhedron->GetVertexRecord(2), &onVertex);
  EXPECT_FALSE(polygon->GetVertexAttribute(3)) << "moved";
  EXPECT_EQ(polygon->GetVertexAttribute(1), &onVertex) << "its vertex is in no triangle";
  EXPECT_EQ(polyhedron->GetTriangleRecord(2), &onTriangle);
  // The lowest used vertex is (1, 1, 0), lifted to z = 7, and the margin of 1 takes half off each
  // coordinate. Had the unused vertex at the origin counted, x and y would be -0.5.
  EXPECT_EQ(polyhedron->GetBox().GetLow().DistanceTo({.5, .5, 6.5}), 0) << "half the margin wider";
  double length;
  EXPECT_FALSE(polyhedron->CastRay({3, 9, 0}, QORMathK, length)) << "no tree was asked for";
  for (const int wrong : {0, 5}) {
    QORError* const error = VUXTkCompatCtx::Run([&] { polyhedron->GetPosition(wrong); });
    ASSERT_TRUE(error);
    error->Flush();
  }
  // onVertex is a local that dies before the engine, and vertex 1 still holds its address, so it
  // is detached first.
  polygon->SetVertexAttribute(1, nullptr);
}

TEST(StaticPolyhedron, GridsFindTheTrianglesOfARoundBody) {
  Engine engine;
  QORCldPolygon* const polygon = engine.Polygon(Shapes::Torus(&engine.factory, 10, 3), .05);
  const QORMathTransformation toFrame(QORMathLine({1, 2, 3}, QORMathDirection(1, 1, 0)), .7);
  QORMathTransformation toModel;
  ASSERT_EQ(toFrame.Invert(toModel), 0);
  // Passing toFrame stores the positions in the frame, and the final true asks for the tree that
  // CastRay needs.
  auto* const polyhedron = QORAutoBaseStaticPolyhedron::New(&engine.oracle, polygon, 0, false, false, &toFrame, true);
  double length = -1;
  EXPECT_TRUE(polyhedron->CastRay({10, 0, 20}, -QORMathK, length)) << "rays go through the model, not the frame";
  // The tube of radius 3 has its top at z = 3, which is 17 below the start; the mesh may miss that
  // by its sag.
  EXPECT_NEAR(length, 17, .05);
  EXPECT_FALSE(polyhedron->CastRay({0, 0, 20}, -QORMathK, length)) << "through the hole";
  QORRawCollint excluded;
  excluded.Append(5);
  QORMathBox box;
  polygon->GetBox(box);
  const std::unique_ptr<QORAutoBaseOrientedPolyhedronInGrid> inGrid(QORAutoBaseOrientedPolyhedronInGrid::Create(
      &engine.oracle, polyhedron, box, toFrame, toModel, 2, 1, 3, &excluded));
  ASSERT_TRUE(inGrid);
  QORPolyUniformRandomGenerator random;
  for (int t = 1; t <= polyhedron->GetNbTriangles(); t++) {
    const int* const corners = polyhedron->GetCorners(t);
    const QORMathPoint a = polyhedron->GetPosition(corners[0]);
    // Since v is at most 1 - u, the two weights sum to no more than 1 and the point stays within
    // the triangle.
    const double u = random.DoubleRand(), v = random.DoubleRand() * (1 - u);
    const QORMathPoint inside =
        a + (polyhedron->GetPosition(corners[1]) - a) * u + (polyhedron->GetPosition(corners[2]) - a) * v;
    // Triangle 5 was excluded, so it must be missing even from the cell in which its own point
    // falls.
    ASSERT_EQ(Holds(inGrid->GetGrid(), inside, t), t != 5) << t;
  }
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
  EXPECT_EQ(domains.Size(), 1) << "the side joins floor and top";
  // Lists count from 1, so this is the top.
  EXPECT_TRUE(body->Contains(faces[2])) << "the very same cell";
}
