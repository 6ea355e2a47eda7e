/*
 * Rounds edges of known solids and checks that the faces made this way are recognised, with the
 * radius, supports and convexity that went in. Two helpers do the rounding and the counting. The
 * cases go from cylinders and pieces of torus to splines and growing radii, with solids that hold
 * no fillet as the counterpart. The last two tests follow the marks that an operator leaves on its
 * fillets, and try the recognition on a collection of parts by placing a ball in the middle of
 * each fillet found.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "Geometry/Factory.h"
#include "Support/Measures.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Support/Topology/Runs.h"
#include "Topology/BodyBuilding.h"
#include "Topology/FilletRecognition.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"

namespace {

// Several places may lie on one edge, as when a rim is or is not cut in two, so the edges are
// collected without duplicates. The operator is destroyed on return while its result lives on.
// Callers have to expect null when the rounding fails.
QORBody* Rounded(QORGeoFactory* iFactory, QORBody* iSolid, const std::vector<QORMathPoint>& iEdges, double iRadius) {
  QORListPtrQOREdge edges;
  for (const QORMathPoint& place : iEdges) edges.AppendUnique(Shapes::EdgeAt(iSolid, place));
  std::unique_ptr<QORTopOperator> fillet(Runs::Fillet(iFactory, QORTopData(), iSolid, edges, iRadius));
  fillet->Run();
  return fillet->GetResult();
}

int CountFillets(QORBody* iBody) {
  int count = 0;
  // The answer of the query is added as it is, so the count relies on its being 0 or 1.
  for (QORFace* face : iBody->GetFaces()) count += IsAFilletFace(face);
  return count;
}

}  // namespace

TEST(FilletRecognition, NothingIsRoundedHere) {
  QORGeoFactory factory;
  // Cylinder, tube and torus have the same kinds of surface as real fillets. A recognition that
  // looked at the surface alone would fail here.
  for (QORBody* body : {Shapes::Box(&factory, 1, 2, 3), Shapes::Cylinder(&factory, 2, 3), Shapes::Sphere(&factory, 3),
                        Shapes::Torus(&factory, 5, 2), Shapes::Cone(&factory, 3, 1, 4), Shapes::LBracket(&factory),
                        Shapes::Tube(&factory, 5, 3, 4), Shapes::SplineFace(&factory)})
    EXPECT_EQ(CountFillets(body), 0);
}

TEST(FilletRecognition, RadiusSupportsAndConvexity) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 20, 10, 10);
  QORBody* bracket = Shapes::LBracket(&factory);  // the corner line runs along y at x = 4, z = 4
  struct Case {
    const char* name;
    QORBody* body;
    QORMathPoint onFillet, onSupports[2];
    double radius;
    int iso, convexity;
  };
  // This is the sine and cosine of 45 degrees and puts each point in the middle of its arc. For
  // the convex case the centre y = 2, z = 8 and the radius 2 give y = 0.586, z = 9.414. For the
  // concave one the centre is x = 5, z = 5, and 5 - 0.707 = 4.293 lies towards the corner.
  const double s = std::sqrt(0.5);
  for (const Case& c : {
           // Along x at y = 0, z = 10: the ball's centre is at y = 2, z = 8.
           Case{"convex",
                Rounded(&factory, box, {{10, 0, 10}}, 2),
                {10, 2 - 2 * s, 8 + 2 * s},
                {{10, 5, 10}, {10, 0, 5}},
                2,
                2,
                1},
           Case{"concave",
                Rounded(&factory, bracket, {{4, 10, 4}}, 1),
                {5 - s, 10, 5 - s},
                {{4, 2, 15}, {15, 2, 4}},
                1,
                2,
                -1},
           // The upper rim of a cylinder: a piece of torus.
           Case{"rim",
                Rounded(&factory, Shapes::Cylinder(&factory, 5, 10), {{0, 5, 10}, {0, -5, 10}}, 1),
                {0, 4 + s, 9 + s},
                {{0, 5, 5}, {0, 0, 10}},
                1,
                1,
                1},
       }) {
    SCOPED_TRACE(c.name);
    ASSERT_TRUE(c.body);
    QORFace* face = Shapes::FaceAt(c.body, c.onFillet);
    QORSurParam place;
    int iso = 0, radiusType = 0, sectionType = 0, flag = 0;
    double radius = 0;
    ASSERT_TRUE(IsAFilletFace(nullptr, face, nullptr, nullptr, nullptr, nullptr, place, iso, radius, radiusType,
                              sectionType, flag));
    EXPECT_NEAR(radius, c.radius, 1e-6);
    EXPECT_EQ(iso, c.iso);
    // Type 1 is expected for a constant radius; the test with a growing radius expects 2.
    EXPECT_EQ(radiusType, 1);
    EXPECT_EQ(QORGMLumoFilletUtilities::GetFilletFaceConvexity(nullptr, face, c.body), c.convexity);

    std::unique_ptr<QORFaceAnalyzer> analyzer(QORCreateFaceAnalyzer(nullptr, face, 1, c.body));
    QORListPtrQORFace supports[2];
    // The analyzer answers S_OK for what the face is and another code for what it is not, so a
    // fillet has to refuse to be a plane.
    EXPECT_NE(analyzer->IsPlane(), S_OK);
    ASSERT_EQ(analyzer->GetFillet(radius, supports[0], supports[1]), S_OK);
    ASSERT_EQ(supports[0].Size(), 1);
    ASSERT_EQ(supports[1].Size(), 1);
    QORFace* expected[] = {Shapes::FaceAt(c.body, c.onSupports[0]), Shapes::FaceAt(c.body, c.onSupports[1])};
    // Which support comes first is left open, so both orders are accepted.
    EXPECT_TRUE((supports[0][1] == expected[0] && supports[1][1] == expected[1]) ||
                (supports[0][1] == expected[1] && supports[1][1] == expected[0]));

    // A flat side of the box serves as the counterpart: it is a plane and no fillet.
    std::unique_ptr<QORFaceAnalyzer> other(QORCreateFaceAnalyzer(nullptr, box->GetFaces()[1]));
    QORMathPlane plane;
    EXPECT_EQ(other->IsPlane(&plane), S_OK);
    EXPECT_NE(other->GetFillet(radius), S_OK);
  }
}

// All twelve edges of a box: twelve cylinders and eight corners of a sphere.
TEST(FilletRecognition, CornersAreFilletsToo) {
  QORGeoFactory factory;
  std::vector<QORMathPoint> edges;
  // Each pair of a and b gives one edge along x, one along y and one along z: 4 * 3 = 12 edges,
  // each named by its middle.
  for (double a : {0., 10.})
    for (double b : {0., 10.})
      for (QORMathPoint place : {QORMathPoint(5, a, b), QORMathPoint(a, 5, b), QORMathPoint(a, b, 5)})
        edges.push_back(place);
  QORBody* dice = Rounded(&factory, Shapes::Box(&factory, 10, 10, 10), edges, 2);
  // 6 sides, 12 rounded edges and 8 corners make 26 faces; without the sides 20 are left.
  ASSERT_EQ(dice->GetFaces().Size(), 26);
  EXPECT_EQ(CountFillets(dice), 20);
}

// Where two pipes meet the fillet is a spline that only follows the rolling ball.
TEST(FilletRecognition, FreeFormFillets) {
  QORGeoFactory factory;
  QORBody* upright = Shapes::Cylinder(&factory, 5, 20, {0, 0, -10});
  // The branch is built along z and laid along x, so that it leaves the side of the upright pipe.
  // With a length of 15 it reaches well beyond the wall at x = 5.
  QORTransfoManager turn(QORMathTransformation(QORMath3x3Matrix({0, 0, -1}, {0, 1, 0}, {1, 0, 0}), {0, 0, 0}),
                         &factory);
  QORBody* branch = Shapes::Cylinder(&factory, 3, 15);
  turn.Add(branch);
  turn.Run();
  std::unique_ptr<QORTopOperator> fuse(
      Runs::Fuse(&factory, QORTopData(), upright, static_cast<QORBody*>(turn.ReadImage(branch))));
  fuse->Run();
  QORBody* pipes = fuse->GetResult();
  ASSERT_TRUE(pipes);
  // Their common edge at x = 4.5: y² = 25 - x², z² = 9 - y². It is in one piece or in several.
  const double y = std::sqrt(25 - 4.5 * 4.5), z = std::sqrt(9 - y * y);
  // Here y = √4.75 = 2.179 and z = √4.25 = 2.062. The four signs name a place in each quarter of
  // the curve, and places on the same edge are merged by the helper.
  QORBody* joined = Rounded(&factory, pipes, {{4.5, y, z}, {4.5, -y, z}, {4.5, y, -z}, {4.5, -y, -z}}, 0.5);
  ASSERT_TRUE(joined);
  int splines = 0;
  for (QORFace* face : joined->GetFaces()) {
    // The walls and ends of the pipes are sorted out by their surface first, and they must not
    // pass for fillets themselves.
    if (face->GetSurface()->IsATypeOf(0x6051005) || dynamic_cast<QORPlane*>(face->GetSurface())) {
      EXPECT_FALSE(IsAFilletFace(face));
      continue;
    }
    splines++;
    QORFilletForm form;
    ASSERT_TRUE(QORRecogniseFillet(face, joined, form));
    EXPECT_NEAR(form.radius, 0.5, 0.002);
    EXPECT_TRUE(form.constant);
    // The rounding fills the inner corner between the pipes, so it is concave.
    EXPECT_EQ(QORGMLumoFilletUtilities::GetFilletFaceConvexity(nullptr, face, joined), -1);
    for (auto& supports : form.supports)
      for (QORFace* support : supports) EXPECT_TRUE(support->GetSurface()->IsATypeOf(0x6051005));
  }
  // Without a single spline the loop would check nothing and still pass.
  EXPECT_GT(splines, 0);
}

// Along the upper front edge of a box 20 long the radius grows from 1 to 3.
TEST(FilletRecognition, GrowingRadius) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 20, 10, 10);
  QORListPtrQOREdge edges;
  edges.Append(Shapes::EdgeAt(box, {10, 0, 10}));
  std::unique_ptr<QORTopOperator> fillet(Runs::Fillet(&factory, QORTopData(), box, edges, 1, 3));
  fillet->Run();
  QORBody* result = fillet->GetResult();
  ASSERT_TRUE(result);
  // In the middle, at x = 10, the radius is 2. The ball's centre is at y = 2, z = 8, and the point
  // lies 2 from it at 45 degrees.
  QORFace* face = Shapes::FaceAt(result, {10, 2 - std::sqrt(2.), 8 + std::sqrt(2.)});
  std::unique_ptr<QORFaceAnalyzer> analyzer(QORCreateFaceAnalyzer(nullptr, face, 1, result));
  double middle, ends[2];
  ASSERT_EQ(analyzer->GetFillet(middle, ends[0], ends[1]), S_OK);
  EXPECT_NEAR(middle, 2, 0.05);
  // The analyzer may start from either end, so the ends are compared by size and not by order.
  EXPECT_NEAR(std::min(ends[0], ends[1]), 1, 0.05);
  EXPECT_NEAR(std::max(ends[0], ends[1]), 3, 0.05);
  QORListPtrQORCell corners;
  face->GetCells(0, corners);
  for (QORCell* corner : corners) {
    QORSurParam place;
    QORMathPoint point;
    int iso = 0, radiusType = 0, sectionType = 0, flag = 0;
    double radius = 0;
    corner->GetReferencePoint(point);
    // With a vertex given, the radius is the one at that place and no longer one for the whole
    // face.
    ASSERT_TRUE(IsAFilletFace(nullptr, face, corner->CastToVertex(), nullptr, nullptr, nullptr, place, iso, radius,
                              radiusType, sectionType, flag));
    // At the thick end the corners are at y = 3 on the top and at z = 7 on the front. The first
    // gives 3 directly; the second has y = 0 and gives 10 - 7 = 3.
    EXPECT_EQ(radiusType, 2);
    // The contacts lie as far from the edge as the radius is long.
    EXPECT_NEAR(radius, point[1] > 1e-6 ? point[1] : 10 - point[2], 0.05);
  }
}

namespace {

/// An operator of a module: rounds with another one and asks for marks.
class Rounding : public QORTopOperator {
  class Features : public QORExtTopOperator {
   public:
    using QORExtTopOperator::QORExtTopOperator;
    // The agent looks for the fillets by following cells through the journal. It gets its follower
    // here, before the manager receives it.
    void AddDeclarativeManifoldAgents(QORCellManifoldsManager* ioManager) override {
      auto* agent = new QORFilletManifoldCreator(1);
      agent->SetCellFollower(new QORVUXJournalCellFollower(nullptr, GetFactory(), nullptr));
      ioManager->AddAgent(agent);
    }
  };

 public:
  // The operator takes over the fillet and deletes it with itself, so the caller must not keep it.
  Rounding(QORGeoFactory* iFactory, const QORTopData& iData, QORTopOperator* iFillet)
      : QORTopOperator(iFactory, iData, 1, new Features(iFactory, iData)), _fillet(iFillet) {}
  // The inner operator does the work, and its body becomes the result of this one. It has to run
  // first, since the result does not exist before.
  int RunOperator() override {
    _fillet->Run();
    SetResult(_fillet->GetResult());
    return 0;
  }

 private:
  std::unique_ptr<QORTopOperator> _fillet;
};

}  // namespace

TEST(FilletRecognition, OperatorsMarkTheFilletsThatTheyMade) {
  QORGeoFactory factory;
  QORVUXJournalList journal;
  const QORTopData data(nullptr, &journal);
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  QORListPtrQOREdge edges;
  edges.Append(Shapes::EdgeAt(box, {5, 0, 0}));
  // Both operators are given the same data and thus the same journal, so what the inner one
  // reports is at hand when the outer one sets its marks.
  Rounding rounding(&factory, data, Runs::Fillet(&factory, data, box, edges, 1));
  rounding.Run();
  int marked = 0;
  for (QORFace* face : rounding.GetResult()->GetFaces())
    if (auto* mark = static_cast<QORFilletAttribute*>(face->GetAttribute(&QORFilletAttribute::_UAID))) {
      marked++;
      // The comparison is exact: the mark has to hold 1 itself, not a value close to it.
      EXPECT_EQ(mark->GetRadius(), 1);
      EXPECT_TRUE(face->GetSurface()->IsATypeOf(0x6051005));
    }
  EXPECT_EQ(marked, 1);
}

// A ball of the radius that was found, put where the middle of the fillet says, touches the faces on both sides.
TEST(FilletRecognition, BallsTouchTheSupportsOnRealParts) {
  int fillets = 0, missed = 0;
  for (const std::string& part : Parts::List()) {
    SCOPED_TRACE(part);
    QORGeoFactory factory;
    QORBody* solid = Parts::Read(&factory, part);
    ASSERT_TRUE(solid);
    for (QORFace* face : solid->GetFaces()) {
      QORFilletForm form;
      QORSurParam place;
      QORMathPoint point;
      QORMathVector normal;
      // Faces that are no fillets are passed over, and so are those for which no parameter inside
      // the face is found.
      if (!QORRecogniseFillet(face, solid, form) || face->GetInnerParam(place) < 0) continue;
      face->GetSurface()->EvalPoint(place, point);
      face->GetSurface()->EvalNormal(place, normal);
      // The sign of form.centre tells on which side of the face the ball lies. With a radius of 2
      // and a value of -1 the centre is 2 away, against the normal.
      const QORMathPoint centre = point + normal * (form.radius * form.centre);
      bool touches = true;
      for (auto& supports : form.supports) {
        // A side of the fillet may consist of several faces. The ball needs to touch only the
        // nearest of them, but it has to do so on both sides.
        double nearest = 1e9;
        for (QORFace* support : supports) nearest = std::min(nearest, Measures::Distance(support, centre));
        // For a radius of 2 the distance may be off by 0.02 * 2 + 0.001 = 0.041.
        touches &= std::abs(nearest - form.radius) < 0.02 * form.radius + 0.001;
      }
      fillets++;
      missed += !touches;
    }
  }
  // Without parts the count is 0 and the next check would fail, so the test is skipped before it.
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
  // A recognition that finds hardly anything would also miss hardly any support; the lower bound
  // rules that out.
  EXPECT_GT(fillets, 300);
  EXPECT_LE(missed, 0.02 * fillets);  // where a support ends before the middle of the fillet
}
