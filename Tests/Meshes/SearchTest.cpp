#include "MeshOf.h"
#include "Meshes/Search.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <random>

#include "Base/ParallelFor.h"
#include "Maths/Boxes.h"
#include "Meshes/PolyBody.h"
#include "Meshes/TriangleTree.h"
#include "Support/Shapes.h"

namespace {

std::vector<QORTriangleTree::Triangle> Triangles(const QORIPolyMesh& iMesh) {
  std::vector<QORTriangleTree::Triangle> triangles;
  for (int t = 1, corners[3]; t <= iMesh.GetMaxTriangle(); t++) {
    QORMathPoint p[3];
    iMesh.GetTriangle(t, corners);
    for (int k = 0; k < 3; k++) iMesh.GetPosition(corners[k], p[k]);
    triangles.push_back({p[0], p[1], p[2], t});
  }
  return triangles;
}

}  // namespace

TEST(TriangleTree, AnswersAsATreeForEachTriangleDoes) {
  QORGeoFactory factory;
  for (QORBody* body : {Shapes::HollowBox(&factory), Shapes::Torus(&factory, 10, 3), Shapes::RibbedPlate(&factory)}) {
    const auto triangles = Triangles(*Mesh(body, 0.02, 4));
    const QORTriangleTree tree(triangles);
    std::vector<std::unique_ptr<QORTriangleTree>> singles;
    for (const auto& triangle : triangles)
      singles.push_back(std::make_unique<QORTriangleTree>(std::vector<QORTriangleTree::Triangle>{triangle}));
    std::mt19937 random(7);
    std::uniform_real_distribution<double> place(-15, 15), side(-1, 1);
    for (int i = 0; i < 200; i++) {
      const QORMathPoint point(place(random), place(random), place(random));
      const QORMathVector direction = QORMathDirection(side(random), side(random), side(random));
      double nearest = HUGE_VAL, ray = HUGE_VAL;
      size_t hits = 0;
      QORTriangleTree::Hit hit;
      for (const auto& single : singles) {
        if (single->GetNearest(point, hit)) nearest = std::min(nearest, hit.length);
        if (single->CastRay(point, direction, hit)) ray = std::min(ray, hit.length), hits++;
      }
      ASSERT_TRUE(tree.GetNearest(point, hit));
      EXPECT_DOUBLE_EQ(hit.length, nearest);
      EXPECT_FALSE(tree.GetNearest(point, hit, nearest * (1 - 1e-9)));
      EXPECT_EQ(tree.CastRay(point, direction, hit), ray < HUGE_VAL);
      EXPECT_DOUBLE_EQ(ray < HUGE_VAL ? hit.length : ray, ray);
      EXPECT_EQ(tree.CastThrough(point, direction).size(), hits);
    }
  }
}

TEST(TriangleTree, SpheresFillWallsUpToTheSag) {
  QORGeoFactory factory;
  const double sag = 0.01;
  struct Case {
    const char* name;
    QORBody* body;
    QORMathPoint from;
    QORMathVector inwards;
    double radius;
  };
  const Case cases[] = {
      {"plate 4 thick", Shapes::Box(&factory, 40, 40, 4), {21, 17, 4}, {0, 0, -1}, 2},
      {"ball", Shapes::Sphere(&factory, 10), {0, 0, 10}, {0, 0, -1}, 10},
      {"wall of a tube", Shapes::Tube(&factory, 5, 4, 10), {5, 0, 5}, {-1, 0, 0}, 0.5},
      {"between walls 6 apart", Shapes::Box(&factory, 6, 40, 40), {3, 20, 0}, {0, 0, 1}, 3},
      // The side is (12 - r) 5 / 13 away from the centre of a ball of radius r on the base: r = 60 / 18.
      {"cone from its base", Shapes::Cone(&factory, 5, 0, 12), {0, 0, 0}, {0, 0, 1}, 10.0 / 3},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    const QORTriangleTree tree(*Mesh(test.body, sag, 0));
    int stop = 0;
    const double radius = tree.GetLargestSphere(test.from, test.inwards, sag, 100, stop);
    EXPECT_GE(radius, test.radius - 1e-9);
    EXPECT_LE(radius, test.radius + 2.5 * sag);  // slack and sag, over the sine of the cone
    EXPECT_GT(stop, 0);
    int again = stop;
    EXPECT_NEAR(tree.GetLargestSphere(test.from, test.inwards, sag, 100, again), radius, 1e-9);
  }
}

TEST(TriangleTree, SpheresAreTheLeastOfAllTriangles) {
  QORGeoFactory factory;
  const double sag = 0.02;
  for (QORBody* body : {Shapes::Sphere(&factory, 10), Shapes::Torus(&factory, 10, 3), Shapes::LBracket(&factory)}) {
    auto triangles = Triangles(*Mesh(body, sag, 3));
    for (size_t i = 0; i < triangles.size(); i++) {
      triangles[i].sag = i % 2 ? 0 : 0.05F;  // more than the slack, or less
      triangles[i].surface = triangles[i].a[0] < 0 ? 1 : 2;
    }
    const QORTriangleTree tree(triangles);
    for (const bool withSurface : {false, true}) {
      int hint = 0;
      for (size_t i = 0; i < triangles.size(); i += triangles.size() / 50 + 1) {
        const auto& t = triangles[i];
        const int surface = withSurface ? t.surface : 0;  // the slack holds for these only
        const QORMathPoint point = t.a + (t.b - t.a) / 3 + (t.c - t.a) / 3;
        const QORMathVector inwards = QORMathDirection((t.c - t.a) ^ (t.b - t.a));
        double least = 50;
        for (const auto& one : triangles) {
          int stop = 0;
          least = QORTriangleTree({one}).GetLargestSphere(point, inwards, sag, least, stop, surface);
        }
        const double radius = tree.GetLargestSphere(point, inwards, sag, 50, hint, surface);
        const bool tiny = std::max(radius, least) <= 0.15;  // there the limit is only crept up on
        EXPECT_NEAR(radius, least, tiny ? 0.15 : 1e-6);
      }
    }
  }
}

TEST(Search, DistancesWithAndWithoutAccelerator) {
  QORGeoFactory factory;
  const auto mesh = Mesh(Shapes::Box(&factory, 10, 10, 10), 0.1, 3);
  QORIPolyMeshTriangleIterator* all = mesh->GetTriangleIterator();
  const QORPolyPointMeshDistance distance(1e-3, 1e-5);
  const QORPolyPointMeshDistanceAccelerator accelerator(mesh, all);
  const std::pair<QORMathPoint, double> cases[] = {
      {{5, 5, 13}, 9}, {{-3, -4, 5}, 25}, {{11, 12, 12}, 9}, {{5, 4.5, 9}, 1}, {{1e4, 5, 5}, 9990.0 * 9990}};
  for (const auto& [point, square] : cases) {
    QORPolyPointDistance slow, fast;
    ASSERT_EQ(distance.Run(point, mesh, all, slow), S_OK);
    ASSERT_EQ(distance.Run(point, &accelerator, fast), S_OK);
    EXPECT_NEAR(slow.SquareDistance, square, 1e-9 * square);
    EXPECT_NEAR(fast.SquareDistance, square, 1e-9 * square);
  }
  const QORPolyMeshVertexKDTree vertices(mesh);
  QORMathPoint corner;
  mesh->GetPosition(vertices.GetNearestVertex({10.5, 10.5, 10.5}, 1), corner);
  EXPECT_LT(corner.DistanceTo({10, 10, 10}), 1e-9);
  EXPECT_EQ(vertices.GetNearestVertex({10.5, 10.5, 10.5}, 0.8), 0);
  QORMathBox box;
  mesh->GetBox(box);
  QORRawCollint near;
  QORPolySPMeshPointDistOptimizer(mesh, box, 5).DoCubeProcess({10, 10, 10}, 0.1, near);
  EXPECT_GE(near.Size(), 3);
  EXPECT_LT(near.Size(), 10);
  all->Release();
}

TEST(Search, RaysMeetTrianglesFromBothSides) {
  const QORPolyRayTriangleIntersector ray(1e-10);
  const QORMathPoint a(0, 0, 0), b(4, 0, 0), c(0, 4, 0);
  double t = 0;
  EXPECT_TRUE(ray.Run({1, 1, 3}, {0, 0, -1}, a, b, c, t));
  EXPECT_EQ(t, 3);
  EXPECT_TRUE(ray.Run({1, 1, 3}, {0, 0, 2}, a, b, c, t));
  EXPECT_EQ(t, -1.5);
  EXPECT_TRUE(ray.Run({2, 2, -1}, {0, 0, 1}, a, b, c, t));  // on a side
  EXPECT_TRUE(ray.Run({4, 0, -1}, {0, 0, 1}, a, b, c, t));  // on a corner
  EXPECT_FALSE(ray.Run({2.1, 2, 1}, {0, 0, 1}, a, b, c, t));
  EXPECT_FALSE(ray.Run({1, 1, 0}, {1, 0, 0}, a, b, c, t));  // along the plane
}

TEST(Search, TreesOfBoxesHoldTheirLeaves) {
  QORPolyAABBTreeBuilderImpl builder{QORTolerance()};
  EXPECT_EQ(builder.Build(), nullptr);
  std::vector<QORPolyAABBTreeNode*> leaves;
  for (int i = 0; i < 9; i++) leaves.push_back(builder.Insert(QORMathBox({i * 0.1, 0, 0}, {i * 0.1 + 1, 1, 1})));
  std::unique_ptr<QORPolyAABBTree> tree(builder.Build());
  for (int i = 0; i < 9; i++) {
    EXPECT_LE(leaves[i]->GetBox().low[0], i * 0.1);  // rounded outward
    EXPECT_GE(leaves[i]->GetBox().high[0], i * 0.1 + 1);
    QORPolyAABBTreeNode* node = leaves[i];
    for (; node->GetParent(); node = node->GetParent())
      EXPECT_LE(node->GetParent()->GetBox().low[0], node->GetBox().low[0]);
    EXPECT_EQ(node, tree->GetRoot());
  }
}

TEST(PolyBody, RaysGoThroughAllFaces) {
  QORGeoFactory factory;
  QORPolyBody* body = QORPolyCreatePolyBodyForNativePolyhedralObjects();
  body->MakeFace(Mesh(Shapes::Box(&factory, 10, 10, 10), 0.1, 0));
  body->MakeFace(nullptr);
  QORPolyBodyBVHTreeSet set(1);
  EXPECT_EQ(set.AddPolyBody(body), S_OK);
  QORIPolyMesh* mesh = body->GetFace(1)->GetSurfaceMesh();
  EXPECT_EQ(body->Release(), 0u);
  EXPECT_GT(mesh->GetNbTriangles(), 0) << "it outlives the body in the caller's hands";
  mesh->Release();
  const QORPolyBodyRayCastingOper caster(&set, 1, QORTolerance());
  QORPolyBodyRayCastingIntersection* hits = nullptr;
  // Through the middle of two faces, where the diagonals of their triangles run: one hit each.
  ASSERT_EQ(caster.CastRay({5, 5, -2}, {0, 0, 4}, hits), S_OK);
  ASSERT_EQ(hits->GetNbOfIntersections(), 2);
  QORMathPoint point;
  ASSERT_TRUE(hits->Begin());
  hits->GetIntersectionPoint(point);
  EXPECT_NEAR(point[2], 0, 1e-12);
  ASSERT_TRUE(hits->Next());
  hits->GetIntersectionPoint(point);
  EXPECT_NEAR(point[2], 10, 1e-12);
  EXPECT_FALSE(hits->Next());
  delete hits;
  caster.CastRay({5, 5, -2}, {0, 0, 1}, hits, 5);
  EXPECT_EQ(hits->GetNbOfIntersections(), 1);
  delete hits;
  caster.CastRay({20, 5, -2}, {0, 0, 1}, hits);
  EXPECT_EQ(hits->GetNbOfIntersections(), 0);
  delete hits;
}

// Surfaces give such places where they come to a point. The search for rays once ended the process there.
TEST(TriangleTree, FindsNothingWhereNoPlaceIs) {
  QORGeoFactory factory;
  auto triangles = Triangles(*Mesh(Shapes::Box(&factory, 1, 1, 1), 0.1, 1));
  const int last = triangles.back().number;
  triangles.push_back({{0, 0, NAN}, {1, 0, 0}, {0, 1, 0}, last + 1});
  triangles.push_back({{0, 0, .5}, {HUGE_VAL, 0, .5}, {0, 1, .5}, last + 2});
  const QORTriangleTree tree(triangles);
  QORTriangleTree::Hit hit;
  ASSERT_TRUE(tree.CastRay({.3, .4, -1}, {0, 0, 1}, hit));
  EXPECT_NEAR(hit.length, 1, 1e-12) << "the box is still there";
  EXPECT_EQ(tree.CastThrough({.3, .4, -1}, {0, 0, 1}).size(), 2u);
  for (const double wrong : {double(NAN), HUGE_VAL, -1e300}) {
    EXPECT_FALSE(tree.CastRay({.3, .4, wrong}, {0, 0, 1}, hit));
    EXPECT_FALSE(tree.CastRay({.3, .4, -1}, {wrong, 0, 1}, hit));
    EXPECT_FALSE(tree.GetNearest({wrong, 0, 0}, hit));
  }
  EXPECT_FALSE(tree.CastRay({.3, .4, -1}, {0, 0, 1}, hit, NAN));
}

// The first ray is cast within a loop; loops that fail after the end of that one must not look for it.
TEST(TriangleTree, OutlivesTheLoopOfItsFirstRay) {
  QORGeoFactory factory;
  const auto triangles = Triangles(*Mesh(Shapes::Box(&factory, 1, 1, 1), 0.1, 1));
  for (int round = 0; round < 30; round++) {
    const QORTriangleTree tree(triangles);
    std::atomic<int> hits{0};
    QORParallelFor(0, 8, [&](size_t) {
      QORParallelFor(0, 8, [&](size_t) {
        QORTriangleTree::Hit hit;
        hits += tree.CastRay({.5, .4, -1}, {0, 0, 1}, hit);
      });
    });
    EXPECT_EQ(hits, 64);
    const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] {
      QORParallelFor(0, 8, [&](size_t) {
        QORParallelFor(0, 8, [&](size_t i) {
          if (i == 5) QORVUXnull("");
        });
      });
    }));
    EXPECT_TRUE(error);
  }
}
