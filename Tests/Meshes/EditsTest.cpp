#include "Meshes/Edits.h"

#include <gtest/gtest.h>

#include <cmath>

#include "MeshChecks.h"
#include "Meshes/Tessellation.h"
#include "Support/Shapes.h"

namespace {

QORVar<QORIPolyMesh> Mesh(QORBody* iBody, double iSag, double iStep) {
  QORIPolyMesh* mesh = QORPolyMeshImpl::New();
  QORVar<QORIPolyMesh> holder(mesh);
  mesh->Release();
  QORTessSettings settings(iSag, iStep, M_PI / 4, 0, 2, 3, "test");
  EXPECT_EQ(QORTessPolyMeshTessellator().Compute(iBody, settings, mesh, nullptr, "test"), 0);
  return holder;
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
  EXPECT_GT(checks.area, 399);  // the border is still the square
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
