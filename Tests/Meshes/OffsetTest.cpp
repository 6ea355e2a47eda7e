/*
 * Builds skins at a distance from meshed bodies and compares area, volume, borders and distance
 * with closed formulas. A body is tessellated into a mesh, an operator fills a second mesh with
 * the skin, and MeshChecks measures the result. The sign of a distance counts along the normals of
 * the triangles, so for a solid positive is outwards. Skins are only approximate, hence tolerances
 * of about one percent or a share of the cell size.
 */
#include "Meshes/Offsets.h"

#include <gtest/gtest.h>

#include <cmath>

#include "Maths/Boxes.h"
#include "MeshChecks.h"
#include "Meshes/Edits.h"
#include "Meshes/Tessellation.h"
#include "Meshes/TriangleTree.h"
#include "Support/Shapes.h"

namespace {

using Mesh = QORVar<QORIPolyMesh>;

Mesh MeshOf(QORBody* iBody) {
  const Mesh mesh = QORPolyMeshImpl::New();
  mesh->Release();  // the handle keeps it
  const QORTessSettings settings(0.01, 0, M_PI / 8, 0, 2, 3, "test");
  EXPECT_EQ(QORTessPolyMeshTessellator().Compute(iBody, settings, mesh, nullptr, "test"), 0);
  return mesh;
}
Mesh EmptyMesh() {
  const Mesh mesh = QORPolyMeshImpl::New();
  mesh->Release();
  return mesh;
}

// Counts closed borders, the outer one included: a sheet with one hole has 2, a closed skin 0.
int BordersOf(QORIPolyMesh* iMesh) {
  QORPolyGetHolesOper holes(iMesh);
  EXPECT_EQ(holes.Run(), S_OK);
  return holes.GetNbHoles();
}

}  // namespace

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
  // Twelve quarter cylinders of radius 2 and length 10 have the area 12 * 10 * pi and the volume
  // 12 * 10 * pi. Inwards the box keeps sharp edges and shrinks to side 10 - 2 * 2 = 6; at -6 it
  // is gone, as its half side is 5. The ball of radius 10 shrinks to 6.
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
    // An open skin encloses nothing, so its volume is left out and 0 stands in for it.
    EXPECT_NEAR(test.borders ? 0 : checks.volume, test.volume, 0.01 * test.volume + 1e-9);
    QORPolyGetHolesOper holes(skin);
    ASSERT_EQ(holes.Run(), S_OK);
    EXPECT_EQ(holes.GetNbHoles(), test.borders);
    const QORTriangleTree tree(*mesh);
    double worst = 0;
    // Measures back from the vertices of the skin to the nearest point of the source mesh. Numbers
    // without a vertex are passed over, and an empty skin leaves worst at 0.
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
  // Facing outwards, a skin round the box would have more than 1000, the box itself. Less than
  // -1000 therefore shows that it lies outside and looks inwards; one inside could not reach that
  // size.
  EXPECT_LT(MeshChecks(*skin).volume, -1000);  // turned over
  // Far too fine for the box: the run must fail and also clear the skin left by the run before.
  fuzzy.SetVoxelSize(1e-7);
  EXPECT_LT(fuzzy.Run(0), 0);
  EXPECT_EQ(fuzzy.GetError(), 1);
  EXPECT_EQ(skin->GetNbTriangles(), 0);
  // The last argument is a whole number here and comes back as the depth; the tests above pass a
  // double, the cell size.
  std::unique_ptr<QORPolyMeshOffset> offset(QORCreateQORPolyMeshOffset(nullptr, QORTolerance(), mesh, skin, 1.0, 5));
  EXPECT_EQ(offset->GetDepth(), 5);
}

TEST(MeshOffset, CellsMayBeLargerThanTheDistance) {
  QORGeoFactory factory;
  const Mesh mesh = MeshOf(Shapes::RectangleWithHole(&factory)), skin = EmptyMesh();
  // Both runs write to the same skin. Were the first result kept, the area would come out doubled.
  for (const double distance : {0.3, -0.3}) {
    QORPolyMeshOffset offset(mesh, skin, distance, 1);
    ASSERT_EQ(offset.Run(), S_OK);
    const MeshChecks checks(*skin);
    EXPECT_EQ(checks.faults, 0);
    EXPECT_EQ(BordersOf(skin), 2);
    EXPECT_NEAR(checks.area, 400 - 25 * M_PI, 5);  // corners are cut
    QORMathBox box;
    skin->GetBox(box);
    EXPECT_NEAR(box.GetLow()[2], -distance, 0.01);  // the triangles of the plate look downwards
    EXPECT_NEAR(box.GetHigh()[2], -distance, 0.01);
  }
}

TEST(MeshOffset, ClosedSkinsRoundAPlate) {
  QORGeoFactory factory;
  const Mesh mesh = MeshOf(Shapes::Rectangle(&factory, 40, 30)), skin = EmptyMesh();
  QORPolyMeshOffset offset(mesh, skin, 2, 0.5);
  offset.SetThickSurfaceMode();
  ASSERT_EQ(offset.Run(), S_OK);
  const MeshChecks thick(*skin);
  EXPECT_EQ(thick.faults + thick.borders, 0);
  // The space between the plate and its skin on one side, with one percent of tolerance.
  EXPECT_NEAR(thick.volume, 40 * 30 * 2, 24);
  // Replaces the mode set before; the same operator then goes round both sides of the plate.
  offset.SetEnvelopeMode();
  ASSERT_EQ(offset.Run(), S_OK);
  const MeshChecks whole(*skin);  // half a cylinder of radius 2 along each side, and a ball in the corners
  EXPECT_EQ(whole.faults + whole.borders, 0);
  // The border is 140 long and half a disc of radius 2 has the area 2 * pi, so the sum is 4800 +
  // 880 + 34, about 5713.
  EXPECT_NEAR(whole.volume, 40 * 30 * 4 + 140 * 2 * M_PI + 32 * M_PI / 3, 60);
}

// Two plates 20 x 20 on either side of a slit of 0.4, one of them 0.4 higher.
TEST(MeshOffset, TheMiddleSkinBridgesSlitsAndSteps) {
  QORGeoFactory factory;
  const Mesh mesh = MeshOf(Shapes::Sheet(&factory, {0, 0, 0}, {20, 0, 0}, {0, 20, 0})), skin = EmptyMesh();
  QORPolyMeshCopier::Copy(MeshOf(Shapes::Sheet(&factory, {20.4, 0, 0.4}, {20, 0, 0}, {0, 20, 0})), mesh);
  QORPolyMeshMorphoClosure closure(mesh, skin, 2, 1);
  ASSERT_EQ(closure.Run(), S_OK);
  const MeshChecks checks(*skin);
  EXPECT_EQ(checks.faults, 0);
  // One border shows that the plates have become one sheet; left apart they would have two.
  EXPECT_EQ(BordersOf(skin), 1);
  EXPECT_NEAR(checks.area, 40.4 * 20, 8);
  EXPECT_LT(closure.GetMaxDistance(), 0.4);
  // Needed beside the upper bound, which a result of 0 would pass as well.
  EXPECT_GT(closure.GetMaxDistanceInClosedZones(), 0.1);
  EXPECT_LT(closure.GetMaxDistanceInClosedZones(), 0.35);
  for (int t = 1, corners[3]; t <= skin->GetMaxTriangle(); t++) {
    QORMathPoint p[3];
    skin->GetTriangle(t, corners);
    for (int k = 0; k < 3; k++) skin->GetPosition(corners[k], p[k]);
    EXPECT_LT(((p[1] - p[0]) ^ (p[2] - p[0]))[2], 1e-9);  // as the triangles of the plates
  }
}
