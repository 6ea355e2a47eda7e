#include "Meshes/SurfaceFit.h"

#include <gtest/gtest.h>

#include <cmath>
#include <ctime>

#include "Geometry/Factory.h"
#include "Meshes/CldPolygon.h"
#include "Meshes/Edits.h"
#include "Meshes/Tessellation.h"
#include "Meshes/TriangleTree.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"
#include "Topology/BodyBuilding.h"
#include "Topology/Queries.h"

TEST(SurfaceFit, PointsKeepTheirParameters) {
  // z = x² / 40 over a square, known at parameters that are twice the places.
  QORGeoFactory factory;
  std::vector<double> xyz;
  for (int i = 0; i <= 20; i++)
    for (int j = 0; j <= 20; j++) xyz.insert(xyz.end(), {double(i), double(j), i * i / 40.0});
  const int count = int(xyz.size()) / 3;
  const QORVar<QORPowerCldPolygon> cloud = CreatePowerCloudOfPoints(count, xyz.data(), 1e-3);
  cloud->Release();
  for (int i = 0; i < count; i++) cloud->SetUV(i, 2 * xyz[3 * i], 2 * xyz[3 * i + 1]);
  std::unique_ptr<QORPolygon2Surface> fit(QORCreatePolygon2Surface(&factory, QORTopData(), cloud, 6));
  fit->SetSuccessRatio(1);
  ASSERT_EQ(fit->Run(), 0);
  EXPECT_LE(fit->GetMaxDeviation(), 1e-3);
  EXPECT_EQ(fit->GetSuccessRatio(), 1);
  const QORSurface* surface = fit->GetFace()->GetSurface();
  QORMathPoint point;
  ASSERT_TRUE(surface->EvalPoint(surface->CreateParam(15, 31), point));
  EXPECT_LT(point.DistanceTo({7.5, 15.5, 7.5 * 7.5 / 40}), 2e-3);
}

TEST(SurfaceFit, FacesOfMeshes) {
  QORGeoFactory factory;
  QORBody* cylinder = Shapes::Cylinder(&factory, 10, 20);
  QORBody* ball = Shapes::Sphere(&factory, 10);
  struct Case {
    const char* name;
    QORBody* body;
  };
  const Case cases[] = {{"free form", Shapes::SplineFace(&factory)},
                        {"half a cylinder", Shapes::Copy(&factory, Shapes::FaceAt(cylinder, {0, 10, 5}))},
                        {"half a ball", Shapes::Copy(&factory, Shapes::FaceAt(ball, {0, 10, 0}))},
                        {"round plate", Shapes::Copy(&factory, Shapes::FaceAt(cylinder, {0, 0, 20}))}};
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    const QORVar<QORIPolyMesh> mesh = QORPolyMeshImpl::New(), base = QORPolyMeshImpl::New();
    mesh->Release(), base->Release();
    const QORTessSettings settings(0.005, 1, M_PI / 8, 0, 2, 3, "test");
    ASSERT_EQ(QORTessPolyMeshTessellator().Compute(test.body, settings, mesh, nullptr, "test"), 0);
    ASSERT_EQ(QORPolyMeshCopier::Copy(mesh, base), S_OK);
    QORPolyDecimatePlusOper decimation;
    decimation.SetMesh(base);
    decimation.SetTriangleCount(200), decimation.SetChordalDeviationForFreeBars(0.05);
    decimation.Run();
    std::unique_ptr<QORPolygon2Surface> fit(QORCreatePolygon2Surface(&factory, QORTopData(), mesh));
    fit->SetBase(base);
    fit->SetTolerance(0.02);
    ASSERT_EQ(fit->Run(), 0);
    QORBody* face = fit->GetResult();
    EXPECT_TRUE(Measures::IsValid(face));
    EXPECT_NEAR(Measures::Area(face), Measures::Area(test.body), 0.003 * Measures::Area(test.body));
    QORMathPoint middle;
    fit->GetFace()->GetReferencePoint(middle);
    EXPECT_LT(Measures::Distance(test.body, middle), 0.03);
    QORMathVector normal;
    QORTopTools::EvalNormalOnShell(fit->GetFace(), normal);
    const QORTriangleTree tree(*mesh);
    QORTriangleTree::Hit hit;
    ASSERT_TRUE(tree.GetNearest(middle, hit));
    const QORTriangleTree::Triangle& below = tree.GetTriangle(hit.triangle);
    EXPECT_GT(normal * ((below.b - below.a) ^ (below.c - below.a)), 0) << "it has the normals of the mesh";
  }
}

// A box 8 x 8 x 10 with a hole right through it, without one of its sides: the wall of the hole is a handle of this
// bowl.
TEST(SurfaceFit, HandlesAreCutOpen) {
  QORGeoFactory factory;
  QORBody* const box = Shapes::BoxWithParabolicHole(&factory);
  QORListPtrQORCell faces;
  QORListPtrQORFace rest;
  box->GetCells(2, faces);
  QORFace* const side = Shapes::FaceAt(box, {-4, 0, 5});
  QORRawCollint orientations;
  for (QORCell* face : faces)
    if (face != side) rest.Append(face->CastToFace()), orientations.Append(QORFaceOrientations(box).at(face));
  QORBody* const bowl = CreateBodyMonoShellMultiFace(rest, orientations, &factory);
  QORCldPolygon* const polygon = QORGeoFactoryProtected(&factory).CreateCldPolygon();
  TesselateInCl(bowl, QORTessSettings(0.02, 0.4, M_PI / 8, 0, 2, 3, "test"), polygon, 1, 0, 0, nullptr, "test");
  std::unique_ptr<QORPolygon2Surface> fit(QORCreatePolygon2Surface(&factory, QORTopData(), polygon, 6));
  fit->SetTolerance(0.1);
  fit->SetMaxArcs(16384);
  ASSERT_EQ(fit->Run(), 0);
  EXPECT_TRUE(Measures::IsValid(fit->GetResult()));
  EXPECT_NEAR(Measures::Area(fit->GetResult()), Measures::Area(bowl), 0.05 * Measures::Area(bowl));
}

// A wavy sheet with a square hole. Where the border of the hole crosses itself no face can be cut out, however well a
// surface fits: that is told before one is fitted, for each way to lay out the sheet.
TEST(SurfaceFit, ABorderThatCrossesItselfIsRefusedFirst) {
  constexpr int kSize = 100;
  QORGeoFactory factory;
  const auto fit = [&](const QORMathPoint& iCorner) {  // where one vertex of the border lies, of (50, 45)
    const QORVar<QORIPolyMesh> mesh = QORPolyMeshImpl::New(), base = QORPolyMeshImpl::New();
    mesh->Release(), base->Release();
    int number = 0;
    const auto at = [](int x, int y) { return y * (kSize + 1) + x + 1; };
    for (int y = 0; y <= kSize; y++)
      for (int x = 0; x <= kSize; x++)
        mesh->AddVertex({double(x), double(y), std::sin(x / 2.) * std::cos(y / 2.)}, number);
    for (int y = 0; y < kSize; y++)
      for (int x = 0; x < kSize; x++) {
        if (std::min(x, y) >= 45 && std::max(x, y) < 55) continue;
        mesh->AddTriangle(at(x, y), at(x + 1, y), at(x + 1, y + 1), number);
        mesh->AddTriangle(at(x, y), at(x + 1, y + 1), at(x, y + 1), number);
      }
    QORPolyMeshCopier::Copy(mesh, base);
    mesh->SetPosition(at(50, 45), iCorner);
    const std::unique_ptr<QORPolygon2Surface> surface(QORCreatePolygon2Surface(&factory, QORTopData(), mesh));
    surface->SetBase(base);
    surface->SetTolerance(0.02), surface->SetSuccessRatio(0.99), surface->SetMaxArcs(16384);
    const std::clock_t start = std::clock();
    const int answer = surface->Run();
    return std::pair(answer, std::clock() - start);
  };
  const auto [good, timeOfFit] = fit({50, 45, std::sin(25.) * std::cos(22.5)});
  const auto [crossing, timeOfRefusal] = fit({50, 58, std::sin(25.) * std::cos(29.)});
  EXPECT_LE(good, 1) << "a face";
  EXPECT_GT(crossing, 1) << "none";
#ifndef __SANITIZE_ADDRESS__  // which slows the search for crossings more than the fit
  EXPECT_LT(timeOfRefusal, timeOfFit * 2 / 3) << "processor time: with a surface for each layout it was four fifths";
#endif
}
