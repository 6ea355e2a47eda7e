// What the methods stand on: supports, walls, and single measures, computed by hand.
#include <gtest/gtest.h>

#include "Base/Configuration.h"
#include "Maths/Numerics.h"
#include "Maths/Tolerance.h"
#include "Operators/Assemble.h"
#include "Persistence/PersistentBody.h"
#include "QORWallThicknessFrontierSupportSet.h"
#include "QORWallThicknessMeasure.h"
#include "QORWallThicknessPolyhedron.h"
#include "QORWallThicknessSphereGeometry.h"
#include "QORWallThicknessVolume.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Walls.h"

namespace {

/// A body whose walls can be asked.
struct Solid {
  // Members are built in the order of their declaration: names needs configuration, oracle needs
  // configuration, thread and names, and volume needs oracle. Reordering them would hand out
  // objects that are not built yet.
  QORSoftwareConfiguration configuration;
  QORPersistentCellFactory names{&configuration};
  QORAutoBaseThreadContext thread;
  QORTopOracle oracle;
  QORBody* body;
  std::unique_ptr<QORWallThicknessVolume> volume;
  // Both are filled by the volume in the constructor body and are not deleted here.
  QORWallThicknessFrontierSupportSet* supports = nullptr;
  QORWallThicknessCollidablePolyhedron* walls = nullptr;

  // Expects a body whose first domain has the volume as its first cell. A constructor returns
  // nothing, so failure is reported with EXPECT, and a test goes on after it.
  explicit Solid(QORBody* iBody, double iSag = .01)
      : thread(iBody->GetFactory()),
        oracle(&configuration, QORGetDefaultTolerance(), &thread, &names),
        body(iBody),
        volume(QORWallThicknessVolume::New(&oracle, iBody, iBody->GetDomain(1)->GetCell(1))) {
    QORAutoBaseProgressBar progress(&oracle);
    EXPECT_EQ(volume->GetSupportsAndCollidable(progress, iSag, supports, walls), 0);
  }
  // Goes from a place in space to the face of the body there, then to its counterpart in the
  // volume. Tests can so name faces by points and need no cell numbers.
  QORWallThicknessFace* FaceAt(const QORMathPoint& iPoint) const {
    return volume->GetCells().GetWallThicknessFace(Shapes::FaceAt(body, iPoint));
  }
  // The point must lie on a face, as the query's own face is looked up from it.
  QORWallThicknessSphereQuery At(const QORMathPoint& iPoint, const QORMathVector& iInwards) const {
    QORWallThicknessSphereQuery query;
    query.ownFace = FaceAt(iPoint), query.origin = iPoint, query.direction = iInwards;
    return query;
  }
};

}  // namespace

TEST(WallThicknessCore, SpheresTouchWhatTheyMeetFirst) {
  // The sphere touches the plane z = 0 at the origin and has its centre at height r. It reaches a
  // point at distance d and height h when r = d² / 2h: for (3, 0, 4) that is 25 / 8. At height 0
  // no radius reaches it.
  const QORWallThicknessSphereGeometry up({0, 0, 0}, QORMathK);
  const QORMathBox cube({-1, -1, -1}, {1, 1, 1});
  EXPECT_DOUBLE_EQ(up.RadiusInsideBox(cube), .5);
  // The centre rises at x = .9, so the wall at x = 1 stops it at a radius of .1, long before the
  // top does.
  EXPECT_DOUBLE_EQ(QORWallThicknessSphereGeometry({.9, 0, -1}, QORMathK).RadiusInsideBox(cube), .1) << "a side wall";
  EXPECT_DOUBLE_EQ(up.RadiusToPoint({3, 0, 4}), 25. / 8);
  EXPECT_EQ(up.RadiusToPoint({3, 0, 0}), QORMathInfinite) << "in the tangent plane";

  struct {
    const char* name;
    QORMathPoint a, b, c;
    double radius;
    bool isInside;
  } const triangles[] = {
      {"its plane, square to the way", {-9, -9, 4}, {9, -9, 4}, {0, 9, 4}, 2, true},
      {"its plane, from the side", {2, -9, -9}, {2, 9, -9}, {2, 0, 30}, 2, true},
      {"a side", {1, -9, 4}, {1, 9, 4}, {9, 0, 4}, 17. / 8, false},
      {"a corner", {1, 0, 4}, {9, 1, 9}, {9, -1, 9}, 17. / 8, false},
      {"a line", {1, -9, 4}, {1, 9, 4}, {1, 0, 4}, 17. / 8, false},
      {"behind", {-9, -9, -4}, {9, -9, -4}, {0, 9, -4}, QORMathInfinite, false},
      {"the tangent plane", {-9, -9, 0}, {9, -9, 0}, {0, 9, 0}, QORMathInfinite, false},
      {"through the point", {-9, 0, -9}, {9, 0, -9}, {0, 0, 30}, 0, true},
  };
  // In the rows with 17 / 8 the nearest point is (1, 0, 4), with d² = 17 and h = 4. It lies on the
  // border, so isInside is false. In the second row the plane x = 2 is touched at (2, 0, 2),
  // within the triangle.
  for (const auto& t : triangles) {
    SCOPED_TRACE(t.name);
    bool isInside;
    // The tolerance shrinks with the radius, so the row with radius 0 must give exactly 0.
    EXPECT_NEAR(up.RadiusToTriangle(t.a, t.b, t.c, &isInside), t.radius, 1e-12 * t.radius);
    EXPECT_EQ(isInside, t.isInside);
  }
}

TEST(WallThicknessCore, SpheresNeverEnterRandomTriangles) {
  QORPolyUniformRandomGenerator random;
  auto anywhere = [&] {
    return QORMathPoint(4 * random.DoubleRand() - 2, 4 * random.DoubleRand() - 2, 4 * random.DoubleRand() - 2);
  };
  int touched = 0;
  for (int i = 0; i < 2000; i++) {
    const QORTriangleTree::Triangle triangle{anywhere(), anywhere(), anywhere(), 1};
    const QORMathPoint point = anywhere();
    const QORMathDirection way(anywhere() - QORMathPoint());
    const double radius =
        QORWallThicknessSphereGeometry(point, way).RadiusToTriangle(triangle.a, triangle.b, triangle.c);
    // How far the triangle reaches into the sphere of radius r: positive if it enters, 0 if it
    // touches, negative if it stays clear.
    auto depthAt = [&](double r) {
      return r - QORTriangleTree::GetClosest(triangle, point + way * r).DistanceTo(point + way * r);
    };
    // Triangles behind the tangent plane, or nearly so, give a huge radius, for which the relative
    // check below would mean little. A sphere of radius 1e6 must then stay practically free.
    if (radius > 1e6) {
      EXPECT_LT(depthAt(1e6), 1e-3) << i;
      continue;
    }
    touched++;
    EXPECT_NEAR(depthAt(radius), 0, 1e-9 * (1 + radius)) << i;
    // Spheres through the same point with the same direction are nested, so one that is a
    // hundredth larger must be entered. This shows that the radius is the largest possible, not
    // merely a free one.
    EXPECT_GT(depthAt(1.01 * radius), 0) << i;
  }
  // Guards against a run in which nearly all triangles take the branch for huge radii.
  EXPECT_GT(touched, 1000);
}

TEST(WallThicknessCore, SupportsKnowHowTheyMeet) {
  QORGeoFactory factory;
  const Solid bracket(Shapes::LBracket(&factory), .05);  // a lying and a standing plate, each with a hole
  const QORWallThicknessFrontierSupportSet& set = *bracket.supports;
  QORWallThicknessFace *floor = bracket.FaceAt({30, 2, 0}), *top = bracket.FaceAt({30, 2, 4}),
                       *inside = bracket.FaceAt({4, 2, 30}), *end = bracket.FaceAt({40, 10, 2});
  EXPECT_TRUE(set.IsSharpBetween(end, floor));
  EXPECT_FALSE(set.IsFrontierBetween(end, floor));
  EXPECT_TRUE(set.IsFrontierBetween(top, inside)) << "concave";
  EXPECT_FALSE(set.IsSharpBetween(inside, top));
  EXPECT_FALSE(set.AreNeighbours(floor, top));
  EXPECT_EQ(set.GetFaces().Size(), 12);
  // Four of the 12 faces are halves of holes. They make two bodies, and the other eight faces make
  // one each.
  EXPECT_EQ(set.GetComponentBodies().Size(), 10) << "the two halves of each hole go together";
}

TEST(WallThicknessCore, MeasuresByHand) {
  QORGeoFactory factory;
  // The drop per unit of length on a 5 degree slope. The roof falls from 10 at the ridge to about
  // 8.25 at x = 40.
  const double draft = std::tan(5 * QORPI / 180);
  struct Case {
    const char* name;
    QORMathPoint point;
    QORMathVector inwards;
    double ray, sphere;
  };
  // Spheres are diameters. Beside the box edge the wall is 2 away, which gives 4. Under the rib
  // the corner at (11, 4) is 1 aside and 4 up, so the diameter is 17 / 4 = 4.25. Beside the ridge,
  // .1 away, it is .2 / tan 2.5°, about 4.58; at a distance of 1 that would be 45.8, so the floor
  // stops the sphere at 10.
  const struct {
    const char* name;
    QORBody* body;
    std::vector<Case> cases;
  } bodies[] = {
      {"box",
       Shapes::Box(&factory, 100, 60, 10),
       {{"middle", {50, 30, 10}, -QORMathK, 10, 10},
        {"beside an edge", {50, 2, 10}, -QORMathK, 10, 4},
        {"beside a corner", {3, 1, 0}, QORMathK, 10, 2},
        {"lengthwise", {0, 30, 5}, QORMathI, 100, 10}}},
      {"plate with a rib",
       Shapes::Bar(&factory,
                   {{0, 0, 0}, {20, 0, 0}, {20, 0, 4}, {11, 0, 4}, {11, 0, 12}, {9, 0, 12}, {9, 0, 4}, {0, 0, 4}},
                   {0, 20, 0}),
       {{"under the rib", {10, 10, 0}, QORMathK, 12, 4.25},
        {"away from it", {4.5, 10, 0}, QORMathK, 4, 4},
        {"on the rib", {9, 10, 10}, QORMathI, 2, 2}}},
      // Where planes meet at 175 degrees, spheres on one of them are stopped by the other at a very small angle.
      {"roof",
       Shapes::Bar(&factory, {{0, 0, 0}, {40, 0, 0}, {40, 0, 10 - 20 * draft}, {20, 0, 10}, {0, 0, 10}}, {0, 40, 0}),
       {{"beside the ridge", {19.9, 20, 10}, -QORMathK, 10, .2 / std::tan(2.5 * QORPI / 180)},
        {"away from it", {19, 20, 10}, -QORMathK, 10, 10}}},
      {"cylinder",
       Shapes::Cylinder(&factory, 5, 40),
       {{"side", {5, 0, 20}, -QORMathI, 10, 10}, {"top", {0, 0, 40}, -QORMathK, 40, 10}}},
      {"thinner than the sag", Shapes::Box(&factory, 10, 10, .004), {{"middle", {5, 5, 0}, QORMathK, .004, .004}}},
  };
  const double sag = .01;
  for (const auto& body : bodies) {
    const Solid solid(body.body, sag);
    for (const Case& one : body.cases) {
      SCOPED_TRACE(std::string(body.name) + ", " + one.name);
      const double tolerance = std::string(body.name) == "cylinder" ? sag : 1e-4;  // planes are exact
      const QORWallThicknessSphereQuery query = solid.At(one.point, one.inwards);
      const auto ray = QORWallThicknessRayMeasurer(*solid.walls).Measure(query);
      EXPECT_NEAR(ray.thickness, one.ray, tolerance);
      // The ray must also name the face it leaves through, which is looked up at the exit point
      // computed by hand.
      EXPECT_EQ(ray.secondFace, solid.FaceAt(one.point + one.inwards * one.ray));
      EXPECT_NEAR(QORWallThicknessSphereMeasurer(*solid.walls).Measure(query).front().thickness, one.sphere, tolerance);
    }
  }
}

TEST(WallThicknessCore, RoundWallsCountAsTheyAre) {
  // A bowl: its floor and its side meet at 170 degrees. There a facet that is off by the sag would halve the sphere.
  QORGeoFactory factory;
  const double slope = 10 * QORPI / 180;
  const Solid bowl(Shapes::Cone(&factory, 5, 5 + 5 / std::tan(slope), 5));
  const QORWallThicknessSphereMeasurer measurer(*bowl.walls);
  // A sphere that touches the floor this far from the rim and also the side has the diameter 2 ·
  // toRim / tan 5°. For .2 that is about 4.57, still below the height of 5; from about .22 on the
  // top would stop it first.
  for (const double toRim : {.1, .15, .2})
    for (int k = 0; k < 20; k++) {
      const double angle = .1 + k * QORPI / 10, radius = 5 - toRim;
      const auto query = bowl.At({radius * std::cos(angle), radius * std::sin(angle), 0}, QORMathK);
      EXPECT_NEAR(measurer.Measure(query).front().thickness, 2 * toRim / std::tan(slope / 2), .01)
          << toRim << ", " << k;
    }
}

TEST(WallThicknessCore, FacetsBesideRoundEdgesStopNoSphere) {
  // A pin on a plate: the triangles of the plate reach under the pin a little, where the edge is cut into chords.
  QORGeoFactory factory;
  // The pin starts 2 below the top of the plate, so the two solids overlap instead of merely
  // touching.
  const std::unique_ptr<QORTopOperator> join(QORPGMCreateDynBoolean(&factory, QORTopData(), 1,
                                                                    Shapes::Box(&factory, 30, 30, 10, {-15, -15, -10}),
                                                                    Shapes::Cylinder(&factory, 5, 20, {0, 0, -2})));
  ASSERT_EQ(join->Run(), 0);
  const Solid solid(join->GetResult(), .02);
  const QORWallThicknessSphereMeasurer measurer(*solid.walls);
  // The first height is less than the sag, where facets of the plate matter most. A sphere of
  // diameter 10 around the pin's axis dips into the plate, but stays above its bottom at -10 and
  // below the pin's top at 18.
  for (const double height : {.01, .05, .1, .5, 3.}) {
    SCOPED_TRACE(height);
    for (int k = 0; k < 50; k++) {
      const double angle = .1 + k * QORPI / 25;
      const QORMathVector out(std::cos(angle), std::sin(angle), 0);
      const auto query = solid.At(QORMathPoint(0, 0, height) + out * 5, -out);
      EXPECT_NEAR(measurer.Measure(query).front().thickness, 10, .04) << k;
    }
  }
}

TEST(WallThicknessCore, PolyhedraKnowTheirSharpVertices) {
  QORGeoFactory factory;
  Solid solid(Shapes::Cylinder(&factory, 5, 10));
  QORWallThicknessPolyhedronFactory polyhedra(&solid.oracle, solid.volume->GetCells());
  int sharp = 0, inner = 0;
  for (QORBody* component : solid.supports->GetComponentBodies()) {
    const std::unique_ptr<QORWallThicknessPolyhedron> polyhedron(polyhedra.CreatePolyhedron(component, .01, 2));
    ASSERT_TRUE(polyhedron);
    for (int v = 1; v <= polyhedron->GetMesh()->GetMaxVertex(); v++) {
      const QORWallThicknessSphereQuery query = polyhedron->GetQuery(v);
      const QORMathPoint& at = query.origin;
      // On one of the two circles where the side meets an end: at radius 5 and at height 0 or 10.
      const bool onRim = std::fabs(std::hypot(at[0], at[1]) - 5) < 1e-9 && (at[2] < 1e-9 || at[2] > 10 - 1e-9);
      const bool isSharp =
          polyhedron->GetVertexAttribute(v)->GetKind() == QORWallThicknessPolyhedronVertexAttribute::Sharp;
      // Checked one way only: a sharp vertex must lie on a rim, but a vertex on a rim need not be
      // sharp.
      EXPECT_TRUE(onRim || !isSharp);
      (isSharp ? sharp : inner)++;
      const QORMathVector toMiddle = QORMathPoint(0, 0, 5) - at;
      EXPECT_GT(query.direction * toMiddle, 0) << "into the matter";
      // It is as high as it is wide. From the rim, too, rays go through it and not along its side.
      EXPECT_NEAR(QORWallThicknessRayMeasurer(*solid.walls).Measure(query).thickness, 10, .05);
    }
  }
  EXPECT_GT(sharp, 40);
  EXPECT_GT(inner, 100);
}

// The vertices of a fine result lie on the surface exactly: no sphere may hold one of them, and each must nearly touch
// one.
TEST(WallThicknessCore, SpheresInRealPartsHoldNoPointOfTheSurface) {
  for (const std::string& part : Parts::List()) {
    SCOPED_TRACE(part);
    QORGeoFactory factory;
    QORBody* const body = Parts::Read(&factory, part);
    QORMathBox box;
    body->GetBox(box);
    const double size = box.GetDiagonal(), sag = .0005 * size;
    const Walls walls(body, QORTopWallThickness3D::SphereMethod, sag, .005 * size);
    ASSERT_TRUE(walls.body);
    const std::vector<Walls::Sample> places = walls.GetSamples(1000000);
    int samples = 0, off = 0;
    // The stride leaves at most 400 places: 1000 of them give a stride of 3 and 334 places.
    for (size_t i = 0; i < places.size(); i += places.size() / 400 + 1) {
      const Walls::Sample& place = places[i];
      if (place.closeToSharpEdge) continue;
      const QORWallThicknessSphereGeometry sphere(place.point, place.inwards);
      // The smallest diameter at which a sphere from this place reaches another sample. Points
      // closer than 5 sags are left out, because their height over the tangent plane is so small
      // that slight errors in it change the radius greatly.
      double least = QORMathInfinite;
      for (const Walls::Sample& other : places)
        if (other.point.DistanceTo(place.point) > 5 * sag)
          least = std::min(least, 2 * sphere.RadiusToPoint(other.point));
      samples++;
      // Counts one if the sphere holds a sample by more than the sag, or is much smaller than the
      // samples allow. The lower bound is loose, since samples lie apart and a sphere may touch
      // the wall between them.
      off += place.thickness > least + sag || place.thickness < .8 * least - .01 * size;
    }
    EXPECT_GT(samples, 50);
    // One in twenty may be off, 20 of 400.
    EXPECT_LE(off, samples / 20) << "loose borders and the flattest angles";
  }
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
}
