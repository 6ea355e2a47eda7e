/*
 * Checks the editing, copying and exporting of meshes, and the polygon that wraps such a mesh.
 * Vertices and triangles are numbered from 1, and a removed number is not given out again, so the
 * tests can name them by hand after each edit. Exported arrays close these gaps and count from 0.
 * Many of the tests start from FillGrid, whose numbers they rely on. A mesh is counted by
 * reference, while a polygon belongs to its factory.
 */
#include "Meshes/PolyMesh.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "Geometry/Factory.h"
#include "Maths/Boxes.h"
#include "Meshes/CldPolygon.h"

namespace {

/// n x n squares of side 1, each in two triangles, facing up.
void FillGrid(QORPolyMeshCalls& ioMesh, int iCount) {
  int number;
  for (int y = 0; y <= iCount; y++)
    for (int x = 0; x <= iCount; x++) ioMesh.AddVertex(QORMathPoint(x, y, 0), number);
  for (int y = 0; y < iCount; y++)
    for (int x = 0; x < iCount; x++) {
      const int corner = y * (iCount + 1) + x + 1, above = corner + iCount + 1;
      ioMesh.AddTriangle(corner, corner + 1, above + 1, number);
      ioMesh.AddTriangle(corner, above + 1, above, number);
    }
}

// Copies the list in the order it has, so the comparisons below check that order too.
std::vector<int> Sorted(const QORRawCollint& iList) { return {iList.begin(), iList.end()}; }

QORCldPolygon* NewPolygon(QORGeoFactory& iFactory) {
  return QORGeoFactoryProtected::GetFactoryProtectedInterface(&iFactory)->CreateCldPolygon();
}

}  // namespace

TEST(PolyMesh, NumbersLastAndNeighboursFollowEachEdit) {
  QORIPolyMesh* mesh = QORPolyMeshImpl::New();
  FillGrid(*mesh, 2);  // 9 vertices, 8 triangles
  int corners[3], neighbours[3], number;
  // The lower right triangle of the first square: below the border, right the upper triangle of square 2, then its
  // twin.
  ASSERT_EQ(mesh->GetTriangle(1, corners, neighbours), S_OK);
  // Neighbour k lies across the bar from corner k to the next one: 1 to 2, 2 to 5, 5 to 1. A 0
  // means there is none.
  EXPECT_EQ(std::vector<int>(neighbours, neighbours + 3), (std::vector<int>{0, 4, 2}));
  EXPECT_TRUE(mesh->IsBoundaryBar(1, 2));
  EXPECT_FALSE(mesh->IsBoundaryBar(1, 5));
  EXPECT_FALSE(mesh->IsBoundaryVertex(5));

  QORRawCollint around, vertices;
  mesh->GetTrianglesAround(5, around);
  mesh->GetVerticesAround(5, vertices);
  // Vertex 5 is the middle of the grid. Triangles 3 and 6 are the two that do not touch it, and 3
  // and 7 the corners no bar joins to it.
  EXPECT_EQ(Sorted(around), (std::vector<int>{1, 2, 4, 5, 7, 8}));
  EXPECT_EQ(Sorted(vertices), (std::vector<int>{1, 2, 4, 6, 8, 9}));

  EXPECT_EQ(mesh->RemoveTriangle(2), S_OK);
  EXPECT_EQ(mesh->RemoveTriangle(2), E_FAIL);
  mesh->GetTriangle(1, corners, neighbours);
  EXPECT_EQ(neighbours[2], 0);
  EXPECT_TRUE(mesh->IsBoundaryVertex(5));
  // The same corners as the removed triangle 2, yet a new number; the count is back at 8 while the
  // highest number is 9.
  mesh->AddTriangle(1, 5, 4, number);
  EXPECT_EQ(number, 9);  // the hole stays
  EXPECT_EQ(mesh->GetNbTriangles(), 8);
  mesh->GetTriangle(1, corners, neighbours);
  EXPECT_EQ(neighbours[2], 9);

  // A third triangle on the bar from 1 to 5: it is no border, and none of the three is the neighbour.
  int fin;
  mesh->AddVertex({0, 0, 5}, fin);
  mesh->AddTriangle(1, 5, fin, number);
  mesh->GetTriangle(1, corners, neighbours);
  // So a neighbour of 0 does not prove a border; IsBoundaryBar has to be asked.
  EXPECT_EQ(neighbours[2], 0);
  EXPECT_FALSE(mesh->IsBoundaryBar(1, 5));

  // These are 1, 4, 5, 7, 8, 9 and 10. The fin vertex loses its only triangle and is unused.
  EXPECT_EQ(mesh->RemoveVertex(5), S_OK);  // takes its 7 triangles along
  EXPECT_EQ(mesh->GetNbTriangles(), 2);
  EXPECT_FALSE(mesh->IsVertexUsed(fin));
  // Refused because vertex 5 is gone; the next call is refused because a corner is repeated.
  EXPECT_EQ(mesh->AddTriangle(1, 5, 4, number), E_FAIL);
  EXPECT_EQ(mesh->AddTriangle(1, 1, 4, number), E_FAIL);

  QORIPolyMeshTriangleIterator* iterator = mesh->GetTriangleIterator();
  mesh->Release();  // the iterator keeps the mesh alive
  std::vector<int> live;
  while (iterator->Next(number)) live.push_back(number);
  EXPECT_EQ(live, (std::vector<int>{3, 6}));
  EXPECT_EQ(iterator->Release(), 0u);
}

TEST(PolyMesh, CopiesAndArraysLeaveHolesOut) {
  QORIPolyMesh *mesh = QORPolyMeshImpl::New(), *copy = QORPolyMeshImpl::New();
  FillGrid(*mesh, 1);
  mesh->RemoveVertex(2);  // leaves 1, 3, 4 and the triangle 1 4 3, which is number 2
  int nv, nt, *corners;
  double* xyz;
  ASSERT_EQ(mesh->Export(nv, xyz, nt, corners), S_OK);
  EXPECT_EQ(nv, 3);
  // Vertices 1, 3 and 4 become 0, 1 and 2, so the triangle 1 4 3 becomes 0 2 1.
  EXPECT_EQ(std::vector<int>(corners, corners + 3 * nt), (std::vector<int>{0, 2, 1}));
  EXPECT_EQ(copy->Import(nv, xyz, nt, corners), S_OK);
  const int wrong[3] = {0, 1, 3};
  // Index 3 is outside the three vertices given. The failed call must add nothing, or the numbers
  // after the copy below would not start at 4.
  EXPECT_EQ(copy->Import(nv, xyz, 1, wrong), E_FAIL);
  std::free(xyz), std::free(corners);

  QORPolyVertexNormalLayer* normals = mesh->CreateNormalLayer();
  normals->Set(3, {0, 0, 1});
  normals->Release();
  QORRawCollint numbers;
  ASSERT_EQ(QORPolyMeshCopier::Copy(mesh, copy, &numbers), S_OK);
  normals = copy->GetNormalLayer();
  ASSERT_NE(normals, nullptr);
  QORMathVector normal;
  ASSERT_EQ(normals->Get(5, normal), S_OK);  // vertex 3 there
  EXPECT_EQ(normal[2], 1);
  normals->Release();
  // One entry for each old vertex number, holding the new one. The copy had 3 vertices already, so
  // 1, 3 and 4 become 4, 5 and 6, and the removed 2 gets 0.
  EXPECT_EQ(Sorted(numbers), (std::vector<int>{4, 0, 5, 6}));
  EXPECT_EQ(copy->GetNbTriangles(), 2);
  QORPolyBarsExtractor bars(copy);
  EXPECT_EQ(bars.Run(), S_OK);
  // Two triangles without a common vertex, with three bars each.
  EXPECT_EQ(bars.GetNbBars(), 6);

  const auto path = std::filesystem::temp_directory_path() / "halvo-mesh.obj";
  EXPECT_EQ(QORPolyMeshObjWriter(path.c_str()).Write(mesh), S_OK);
  std::ifstream file(path);
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), "v 0 0 0\nv 0 1 0\nv 1 1 0\nf 1 3 2\n");
  std::filesystem::remove(path);
  mesh->Release(), copy->Release();
}

// A flat roof over a square: its top is 1 high, so that each side leans by 45 degrees.
TEST(CldPolygon, IsFilledAndKnowsItsNormals) {
  QORGeoFactory factory;
  QORCldPolygon* polygon = NewPolygon(factory);
  const double xyz[] = {-1, -1, 0, 1, -1, 0, 1, 1, 0, -1, 1, 0, 0, 0, 1};
  const int corners[] = {0, 1, 4, 1, 2, 4, 2, 3, 4, 3, 0, 4};
  // The second Fill adds five new vertices at the same places instead of reusing the first ones,
  // so its numbers start at 6.
  for (const int first : {1, 6}) {  // once more beside itself
    int* vertices = nullptr;
    ASSERT_EQ(polygon->Fill(5, xyz, 4, corners, vertices), S_OK);
    EXPECT_EQ(vertices[0], first);
    QORMathVector top, corner;
    ASSERT_EQ(polygon->GetVertexNormal(vertices[4], top), S_OK);
    EXPECT_NEAR(top[2], 1, 1e-12);
    // The sum of both normals is (1, 1, 2), whose length is the root of 6.
    ASSERT_EQ(polygon->GetVertexNormal(vertices[2], corner), S_OK);  // (1, 0, 1) and (0, 1, 1)
    EXPECT_NEAR(corner[0], 1 / std::sqrt(6), 1e-12);
    EXPECT_NEAR(corner[2], 2 / std::sqrt(6), 1e-12);
    std::free(vertices);
  }
}

TEST(CldPolygon, SharesItsMeshAndKeepsAttributes) {
  QORGeoFactory factory;
  QORCldPolygon* polygon = NewPolygon(factory);
  FillGrid(*polygon, 2);
  QORIPolyMesh* mesh = polygon->GetMesh();
  // Edits through the mesh are edits of the polygon, as both hold the same one.
  mesh->RemoveTriangle(1);
  EXPECT_EQ(polygon->GetNbTriangles(), 7);

  QORCldAttribute marker;
  polygon->SetVertexAttribute(9, &marker);
  polygon->SetTriangleAttribute(9, &marker);  // there is no such triangle
  EXPECT_EQ(polygon->GetVertexAttribute(9), &marker);
  EXPECT_EQ(polygon->GetVertexAttribute(1), nullptr);
  EXPECT_EQ(polygon->GetTriangleAttribute(9), nullptr);

  int nv, nt, *vertices = nullptr, *corners = nullptr, *triangles = nullptr;
  ASSERT_EQ(polygon->GetData(nv, vertices, nt, corners, triangles), S_OK);
  EXPECT_EQ(nv, 9);
  EXPECT_EQ(triangles[0], 2);
  // The first triangle left is 1 5 4, written from 0; the array of triangles keeps its real
  // number, 2.
  EXPECT_EQ(std::vector<int>(corners, corners + 3), (std::vector<int>{0, 4, 3}));
  std::free(vertices), std::free(corners), std::free(triangles);

  QORMathVector normal;
  polygon->GetNormal(2, normal);
  EXPECT_EQ(normal[2], 1);  // twice the area of half a square
  QORRawCollint border;
  polygon->GetBoundaryBars(border);
  // That makes 9 bars with two entries each, 18 in all.
  EXPECT_EQ(border.Size(), 2 * (8 - 1 + 2));  // one of the outer bars went with its triangle, two bars lost one side

  factory.Remove(polygon);
  EXPECT_EQ(mesh->GetNbTriangles(), 7);  // lives on with its other owner
  mesh->Release();
}

TEST(CldPolygon, ManifoldOrientableFlips) {
  QORGeoFactory factory;
  QORCldPolygon* polygon = NewPolygon(factory);
  FillGrid(*polygon, 1);
  // Turns the diagonal 1 to 4 into 2 to 3; both new triangles must still face up.
  EXPECT_EQ(polygon->FlipBar(1, 4), S_OK);
  EXPECT_TRUE(polygon->IsBoundaryBar(1, 2));
  QORRawCollint on;
  polygon->GetTrianglesOnBar(2, 3, on);
  EXPECT_EQ(on.Size(), 2);
  EXPECT_EQ(polygon->FlipBar(1, 2), E_FAIL);  // a border
  QORMathVector normal;
  for (int t : on) {
    polygon->GetNormal(t, normal);
    EXPECT_EQ(normal[2], 1);
  }

  // A band of five triangles, closed with a twist: each vertex lies in three of them.
  QORCldPolygon* band = NewPolygon(factory);
  int number;
  for (int i = 0; i < 5; i++) band->AddVertex(QORMathPoint(i, i * i, i % 2), number);
  // Neighbours run their common bar in the same sense, so every second triangle would have to be
  // turned over. With five in a ring that cannot come out even, which makes the band not
  // orientable.
  for (int i = 0; i < 5; i++) band->AddTriangle(i + 1, (i + 1) % 5 + 1, (i + 2) % 5 + 1, number);
  EXPECT_TRUE(band->IsManifold());
  EXPECT_FALSE(band->IsOrientable());
  EXPECT_TRUE(polygon->IsOrientable());

  // Two triangles that share a vertex only.
  QORCldPolygon* bow = NewPolygon(factory);
  for (int i = 0; i < 5; i++) bow->AddVertex(QORMathPoint(i, i * i, 0), number);
  bow->AddTriangle(1, 2, 3, number);
  bow->AddTriangle(3, 4, 5, number);
  // No bar has too many triangles here; it fails because those round vertex 3 form two separate
  // fans.
  EXPECT_FALSE(bow->IsManifold());
}

TEST(CldPolygon, ProjectsOnVerticesSidesAndTriangles) {
  QORGeoFactory factory;
  QORCldPolygon* polygon = NewPolygon(factory);
  QORMathPoint nearest;
  int kind, i, j;
  polygon->Project({}, 0, nearest, kind, i, j);
  EXPECT_EQ(kind, -1);
  FillGrid(*polygon, 1);
  struct Case {
    QORMathPoint point;
    double tolerance;
    int kind;
    QORMathPoint nearest;
  };
  // Kind 0 is a vertex, 1 a side, 2 the inside of a triangle. In the last case the foot (0.98,
  // 0.5, 0) is 0.02 from the side x = 1, within the tolerance of 0.1, so the side wins and the
  // point moves onto it.
  const Case cases[] = {{{-1, -1, 7}, 0, 0, {0, 0, 0}},
                        {{0.5, -3, 0}, 0, 1, {0.5, 0, 0}},
                        {{0.75, 0.25, 2}, 0, 2, {0.75, 0.25, 0}},
                        {{0.98, 0.5, 1}, 0.1, 1, {1, 0.5, 0}}};
  // Locking may change how the nearest point is found, but not the answer.
  for (bool locked : {false, true}) {
    if (locked) polygon->Lock();
    for (const Case& test : cases) {
      polygon->Project(test.point, test.tolerance, nearest, kind, i, j);
      EXPECT_EQ(kind, test.kind);
      EXPECT_LT(nearest.DistanceTo(test.nearest), 1e-12);
    }
  }
  polygon->SetPosition(1, {-1, -1, 7});  // a locked polygon follows its edits
  polygon->Project({-1, -1, 7}, 0, nearest, kind, i, j);
  EXPECT_EQ(nearest[2], 7);
}
