#include "Meshes/Offsets.h"

#include <gtest/gtest.h>

#include <cmath>

#include "MeshChecks.h"
#include "Meshes/Edits.h"
#include "Meshes/Tessellation.h"
#include "Meshes/TriangleTree.h"
#include "Support/Shapes.h"

TEST(MeshOffset, SkinsAtADistance) {
  QORGeoFactory factory;
  struct Case {
    const char* name;
    QORBody* body;
    double distance;  // along the normals of the triangles, which leave a solid
    double area, volume;
    int borders;
  };
  const double pi = M_PI;
  const Case cases[] = {
      // Outside a box edges and corners are round: the faces, 12 quarter cylinders, a ball.
      {"box outwards", Shapes::Box(&factory, 10, 10, 10), 2, 600 + 120 * pi + 16 * pi,
       1000 + 1200 + 120 * pi + 32 * pi / 3, 0},
      {"box inwards", Shapes::Box(&factory, 10, 10, 10), -2, 6 * 36, 216, 0},
      {"swallowed", Shapes::Box(&factory, 10, 10, 10), -6, 0, 0, 0},
      {"ball inwards", Shapes::Sphere(&factory, 10), -4, 144 * pi, 288 * pi, 0},
      {"sheet with a hole", Shapes::RectangleWithHole(&factory), 3, 400 - 25 * pi, 0, 2},
      {"the same, other side", Shapes::RectangleWithHole(&factory), -3, 400 - 25 * pi, 0, 2},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    const double cell = 0.5;
    const QORVar<QORIPolyMesh> mesh = QORPolyMeshImpl::New(), skin = QORPolyMeshImpl::New();
    mesh->Release(), skin->Release();
    const QORTessSettings settings(0.01, 0, M_PI / 8, 0, 2, 3, "test");
    ASSERT_EQ(QORTessPolyMeshTessellator().Compute(test.body, settings, mesh, nullptr, "test"), 0);
    std::unique_ptr<QORPolyMeshOffset> offset(
        QORCreateQORPolyMeshOffset(nullptr, QORTolerance(), mesh, skin, test.distance, cell));
    ASSERT_EQ(offset->Run(), S_OK);
    const MeshChecks checks(*skin);
    EXPECT_EQ(checks.faults, 0);
    EXPECT_NEAR(checks.area, test.area, 0.02 * test.area + 1e-9);
    EXPECT_NEAR(test.borders ? 0 : checks.volume, test.volume, 0.01 * test.volume + 1e-9);
    QORPolyGetHolesOper holes(skin);
    ASSERT_EQ(holes.Run(), S_OK);
    EXPECT_EQ(holes.GetNbHoles(), test.borders);
    const QORTriangleTree tree(*mesh);
    double worst = 0;
    for (int v = 1; v <= skin->GetMaxVertex(); v++) {
      QORMathPoint point;
      QORTriangleTree::Hit hit;
      if (skin->GetPosition(v, point) != S_OK) continue;
      ASSERT_TRUE(tree.GetNearest(point, hit));
      worst = std::max(worst, std::abs(hit.length - std::abs(test.distance)));
    }
    EXPECT_LT(worst, 0.35 * cell);
  }
}

TEST(MeshOffset, SenseAndSize) {
  QORGeoFactory factory;
  const QORVar<QORIPolyMesh> mesh = QORPolyMeshImpl::New(), skin = QORPolyMeshImpl::New();
  mesh->Release(), skin->Release();
  const QORTessSettings settings(0.1, 0, M_PI / 8, 0, 2, 3, "test");
  ASSERT_EQ(QORTessPolyMeshTessellator().Compute(Shapes::Box(&factory, 10, 10, 10), settings, mesh, nullptr, ""), 0);
  QORFuzzyOffsetOper fuzzy(nullptr, mesh, skin);
  fuzzy.SetOffsetSize(1), fuzzy.SetVoxelSize(1);
  ASSERT_EQ(fuzzy.Run(0), S_OK);
  EXPECT_LT(MeshChecks(*skin).volume, -1000);  // turned over
  fuzzy.SetVoxelSize(1e-7);
  EXPECT_LT(fuzzy.Run(0), 0);
  EXPECT_EQ(fuzzy.GetError(), 1);
  EXPECT_EQ(skin->GetNbTriangles(), 0);
  std::unique_ptr<QORPolyMeshOffset> offset(QORCreateQORPolyMeshOffset(nullptr, QORTolerance(), mesh, skin, 1.0, 5));
  EXPECT_EQ(offset->GetDepth(), 5);
}
