#include "MeshOf.h"
#include "Meshes/Edits.h"

#include <gtest/gtest.h>

#include <cmath>

#include "MeshChecks.h"
#include "Support/Shapes.h"

namespace {

/// Squares of side 1 in the plane z = 0, each in two triangles, but for those that the job leaves out.
template <class Out>
QORVar<QORIPolyMesh> Grid(int iSize, Out iOut) {
  const QORVar<QORIPolyMesh> mesh = QORPolyMeshImpl::New();
  mesh->Release();
  int number;
  for (int y = 0; y <= iSize; y++)
    for (int x = 0; x <= iSize; x++) mesh->AddVertex({double(x), double(y), 0}, number);
  auto at = [&](int x, int y) { return y * (iSize + 1) + x + 1; };
  for (int y = 0; y < iSize; y++)
    for (int x = 0; x < iSize; x++) {
      if (iOut(x, y)) continue;
      mesh->AddTriangle(at(x, y), at(x + 1, y), at(x + 1, y + 1), number);
      mesh->AddTriangle(at(x, y), at(x + 1, y + 1), at(x, y + 1), number);
    }
  return mesh;
}

}  // namespace

TEST(Edits, CheckerFindsWhatIsWrong) {
  QORGeoFactory factory;
  const auto mesh = Mesh(Shapes::Box(&factory, 10, 10, 10), 0.1, 6);
  QORPolyMeshChecker clean(mesh);
  ASSERT_EQ(clean.Run(), S_OK);
  EXPECT_EQ(clean.GetNbHoleBars() + clean.GetNbNonManifoldBars() + clean.GetNbDegenerateBars() +
                clean.GetNbNonManifoldVertices() + clean.GetNbUnreferencedVertices() + clean.GetNbDuplicateTriangles(),
            0);
  int corners[3], number, fin;
  mesh->GetTriangle(1, corners);
  mesh->AddVertex({20, 20, 20}, fin);
  mesh->AddVertex({30, 20, 20}, number);                          // unreferenced
  mesh->AddTriangle(corners[1], corners[0], fin, number);         // a fin: three triangles on one bar, two free bars
  mesh->AddTriangle(corners[0], corners[2], corners[1], number);  // the first one turned over
  QORPolyMeshChecker faulty(mesh);
  ASSERT_EQ(faulty.Run(), S_OK);
  EXPECT_EQ(faulty.GetNbUnreferencedVertices(), 1);
  EXPECT_EQ(faulty.GetNbDuplicateTriangles(), 1);
  EXPECT_EQ(faulty.GetNbNonManifoldBars(), 3);
  EXPECT_EQ(faulty.GetNbHoleBars(), 2);
  EXPECT_EQ(faulty.GetNbHoleVertices(), 3);
}

TEST(Edits, HolesAreFilledButTheLongest) {
  QORGeoFactory factory;
  const auto mesh = Mesh(Shapes::RectangleWithHole(&factory), 0.01, 3);  // 20 x 20, hole of radius 5
  QORPolyGetHolesOper holes(mesh);
  ASSERT_EQ(holes.Run(), S_OK);
  EXPECT_EQ(holes.GetNbHoles(), 2);
  QORPolyFillAllHolesOper filler(mesh);
  ASSERT_EQ(filler.Run(), S_OK);
  EXPECT_EQ(filler.GetNbHoles(), 1);
  const MeshChecks checks(*mesh);
  EXPECT_NEAR(checks.area, 400, 1e-9);  // flat, so nothing overlaps
  EXPECT_EQ(checks.faults, 0);
}

TEST(Edits, HolesOfAnyShapeAreFilled) {
  struct Case {
    const char* name;
    bool (*isOut)(int x, int y);
    double area;
  };
  const Case cases[] = {
      {"one corner turns inwards", [](int x, int y) { return x > 0 && x < 4 && y > 0 && y < 4 && (x < 2 || y < 2); },
       36},
      {"comb", [](int x, int y) { return x > 0 && x < 5 && y > 0 && y < 5 && (y == 1 || x % 2 == 1); }, 36},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    const auto mesh = Grid(6, test.isOut);
    QORPolyFillAllHolesOper filler(mesh);
    ASSERT_EQ(filler.Run(), S_OK);
    const MeshChecks checks(*mesh);
    EXPECT_NEAR(checks.area, test.area, 1e-9);
    EXPECT_EQ(checks.borders, 24);
    EXPECT_EQ(checks.faults, 0);
  }
}

TEST(Edits, HolesBesideExistingBars) {
  // The loop of four sides has triangles outside that already join its opposite corners, both ways: a roof over it.
  const QORVar<QORIPolyMesh> mesh = QORPolyMeshImpl::New();
  mesh->Release();
  int number;
  for (const QORMathPoint& point : {QORMathPoint(0, 0, 0), {1, 0, 0}, {1, 1, 0}, {0, 1, 0}})
    mesh->AddVertex(point, number);
  mesh->AddTriangle(1, 2, 3, number), mesh->AddTriangle(1, 3, 4, number);
  mesh->AddVertex({9, 0, 0}, number), mesh->AddVertex({9, 9, 0}, number), mesh->AddVertex({0, 9, 0}, number);
  mesh->AddTriangle(5, 6, 7, number);  // the longest loop
  QORPolyFillAllHolesOper filler(mesh);
  ASSERT_EQ(filler.Run(), S_OK);
  const MeshChecks checks(*mesh);
  EXPECT_EQ(checks.borders, 3);
  EXPECT_EQ(checks.faults, 0);
}

TEST(Edits, DecimationKeepsWhatASurfaceIs) {
  QORGeoFactory factory;
  const auto ring = Mesh(Shapes::Torus(&factory, 10, 3), 0.01, 1);
  ASSERT_GT(ring->GetNbTriangles(), 5000);
  QORPolyDecimatePlusOper decimation;
  decimation.SetMesh(ring);
  decimation.SetTriangleCount(800);
  ASSERT_EQ(decimation.Run(), S_OK);
  EXPECT_LE(ring->GetNbTriangles(), 800);
  EXPECT_GE(ring->GetNbTriangles(), 798);
  const MeshChecks checks(*ring);
  EXPECT_EQ(checks.borders + checks.faults, 0);
  EXPECT_EQ(2 * ring->GetNbVertices(), ring->GetNbTriangles());  // genus 1: as many vertices and triangles as bars
  EXPECT_NEAR(checks.volume, 1776.5, 0.02 * 1776.5);             // 2 pi² 10 · 3²
  decimation.SetTriangleCount(0);
  ASSERT_EQ(decimation.Run(), S_OK);
  EXPECT_EQ(MeshChecks(*ring).borders + MeshChecks(*ring).faults, 0);
  EXPECT_EQ(2 * ring->GetNbVertices(), ring->GetNbTriangles());
}

TEST(Edits, DecimationFollowsTheBorder) {
  QORGeoFactory factory;
  struct Case {
    bool frozen;
    double deviation;
    int least, most;  // bars of both borders
  };
  // A polygon in the circle of radius 5 leaves it by 0.05 when it has 22 sides.
  const Case cases[] = {{true, 0.05, 100, 1000}, {false, 0.05, 4 + 22, 4 + 44}, {false, 0, 100, 1000}};
  for (const Case& test : cases) {
    const auto plate = Mesh(Shapes::RectangleWithHole(&factory), 0.001, 1);  // 20 x 20
    const MeshChecks before(*plate);
    QORPolyDecimatePlusOper decimation;
    decimation.SetMesh(plate);
    decimation.SetChordalDeviationForFreeBars(test.deviation);
    decimation.SetFreezeBoundary(test.frozen);
    ASSERT_EQ(decimation.Run(), S_OK);
    const MeshChecks after(*plate);
    EXPECT_EQ(after.faults, 0);
    EXPECT_GE(after.borders, test.least);
    EXPECT_LE(after.borders, test.most);
    EXPECT_EQ(after.borders == before.borders, test.frozen);
    EXPECT_LT(plate->GetNbTriangles(), 1.1 * after.borders);  // as many, and two more for each vertex left inside
    EXPECT_NEAR(after.area, before.area, test.deviation * 10 * M_PI + 1e-6);
  }
}

TEST(Edits, ComponentsAcrossBars) {
  QORGeoFactory factory;
  const auto mesh = Mesh(Shapes::HollowBox(&factory), 0.1, 0);
  QORPolyAttributeDomains domains;
  ASSERT_EQ(QORPolyMeshComponentOper(mesh, domains).Run(), S_OK);
  ASSERT_EQ(domains.GetNbDomains(), 2);
  QORRawCollint outside;
  domains.GetTriangles(1, outside);
  EXPECT_EQ(outside.Size(), 12);  // the box
}

TEST(Edits, SmoothingStaysNearTheStart) {
  QORGeoFactory factory;
  const auto mesh = Mesh(Shapes::Rectangle(&factory, 20, 20), 0.1, 3);
  int inside = 0;
  QORMathPoint point;
  for (int v = 1; v <= mesh->GetMaxVertex() && !inside; v++)
    if (!mesh->IsBoundaryVertex(v)) inside = v;
  mesh->GetPosition(inside, point);
  mesh->SetPosition(inside, point + QORMathVector(0, 0, 1));  // a spike
  QORPolyMeshMeanFilterOper filter;
  filter.SetMesh(mesh);
  filter.SetSmoothingParameters(0.7, 50, 1e-6);
  ASSERT_EQ(filter.Run(), S_OK);
  mesh->GetPosition(inside, point);
  EXPECT_GE(point[2], 0.3 - 1e-9);
  EXPECT_LT(point[2], 0.5);
  EXPECT_NEAR(filter.GetMaxDeviation(), 0.7, 1e-9);
  const MeshChecks checks(*mesh);
  EXPECT_GE(checks.area, 400 - 1e-9);  // the border is still the square
}

TEST(Edits, CurvaturesOfRoundBodies) {
  QORGeoFactory factory;
  struct Case {
    QORBody* body;
    QORMathPoint from;
    double first, second;
  };
  // A ball of radius 10; a cylinder of radius 5; the inner side of a tube, whose centre lies outside the matter.
  const Case cases[] = {{Shapes::Sphere(&factory, 10), {0, 10, 0}, 0.1, 0.1},
                        {Shapes::Cylinder(&factory, 5, 10), {0, 5, 5}, 0.2, 0},
                        {Shapes::Tube(&factory, 8, 4, 10), {0, 4, 5}, 0, -0.25}};
  for (const Case& test : cases) {
    const auto mesh = Mesh(test.body, 0.01, 1);
    int nearest = 0;
    double least = 1e300;
    for (int v = 1; v <= mesh->GetMaxVertex(); v++) {
      QORMathPoint point;
      mesh->GetPosition(v, point);
      if (point.DistanceTo(test.from) < least) least = point.DistanceTo(test.from), nearest = v;
    }
    QORPolyMeshCurvatureComputer computer(mesh, QORTolerance(), nullptr);
    ASSERT_EQ(computer.Compute(nearest), S_OK);
    double first, second;
    computer.GetPrincipalCurvatures(first, second);
    EXPECT_NEAR(first, test.first, 0.005);
    EXPECT_NEAR(second, test.second, 0.005);
  }
}
