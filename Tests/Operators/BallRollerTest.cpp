#include "Operators/BallRoller.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "Support/LooseSheet.h"
#include "Support/Shapes.h"
#include "Topology/Objects.h"

static double GapBetween(const QORMathPoint& iOne, const QORMathPoint& iOther) { return iOne.DistanceTo(iOther); }

TEST(BallRoller, TouchesBothFacesOfAnEdge) {
  QORGeoFactory factory;
  QORBody* const box = Shapes::Box(&factory, 10, 20, 30);
  const QORBallWay way = QORBallRoller(box).Roll(Shapes::EdgeAt(box, {0, 0, 15}), 2, 10);
  EXPECT_EQ(way.convexity, 1);
  ASSERT_EQ(way.places.size(), 4u);  // every 10 mm
  for (const QORBallPlace& place : way.places) {
    const double z = place.onEdge.GetZ();
    EXPECT_LT(GapBetween(place.centre, {2, 2, z}), 1e-9);
    for (const size_t side : {0, 1}) {
      const QORBallContact& contact = place.contacts[side];
      const bool isFront = way.sides[side] == Shapes::FaceAt(box, {5, 0, 15});
      EXPECT_EQ(contact.status, QORBallContact::OnFace);
      EXPECT_EQ(contact.face, way.sides[side]);
      EXPECT_LT(GapBetween(contact.point, isFront ? QORMathPoint(2, 0, z) : QORMathPoint(0, 2, z)), 1e-9);
      EXPECT_NEAR(contact.normal * (place.centre - contact.point), 2, 1e-9);  // into the matter
    }
  }
}

// An angle, 40 x 30 and 5 thick. Its lower side ends 3 mm from the edge in another face that continues it.
TEST(BallRoller, TellsWhereItLeavesAFace) {
  QORGeoFactory factory;
  QORBody* const angle = Shapes::Bar(
      &factory, {{0, 0, 0}, {3, 0, 0}, {40, 0, 0}, {40, 0, 5}, {5, 0, 5}, {5, 0, 30}, {0, 0, 30}}, {0, 20, 0});
  QORBallRoller roller(angle);
  const auto middleOf = [&](const QORMathPoint& edge, double radius) {
    const QORBallWay way = roller.Roll(Shapes::EdgeAt(angle, edge), radius);
    return way.places.at(way.places.size() / 2);
  };
  const auto statusOn = [](const QORBallPlace& place, double z) {  // of the contact at this height
    return place.contacts[std::abs(place.contacts[0].point.GetZ() - z) > 1e-6].status;
  };
  EXPECT_EQ(roller.GetConvexity(Shapes::EdgeAt(angle, {5, 10, 5})), -1);
  EXPECT_EQ(roller.GetConvexity(Shapes::EdgeAt(angle, {3, 10, 0})), 0);
  EXPECT_LT(GapBetween(middleOf({5, 10, 5}, 2).centre, {7, 10, 7}), 1e-9);
  const QORBallPlace over = middleOf({0, 10, 0}, 4);  // over the smooth border
  for (const QORBallContact& contact : over.contacts) EXPECT_EQ(contact.status, QORBallContact::OnFace);
  EXPECT_TRUE(over.contacts[0].face == Shapes::FaceAt(angle, {20, 10, 0}) ||
              over.contacts[1].face == Shapes::FaceAt(angle, {20, 10, 0}));
  const QORBallPlace beyond = middleOf({40, 10, 5}, 6);  // the end face is 5 mm high
  EXPECT_EQ(statusOn(beyond, -1), QORBallContact::Beyond);
  EXPECT_EQ(statusOn(beyond, 5), QORBallContact::OnFace);
  EXPECT_FALSE(middleOf({0, 10, 0}, 0).HasBall());
}

// A contact on the bottom lies level with the vertices of its rim, whose edges end a last digit apart there.
TEST(BallRoller, StaysOnADiscAllRound) {
  QORGeoFactory factory;
  QORBody* const post = Shapes::Cylinder(&factory, 10, 20);
  QORBallRoller roller(post);
  for (const QORMathPoint& rim : {QORMathPoint(0, 10, 0), {0, -10, 0}, {0, 10, 20}, {0, -10, 20}})
    for (const QORBallPlace& place : roller.Roll(Shapes::EdgeAt(post, rim), 1).places)
      for (const QORBallContact& contact : place.contacts) EXPECT_EQ(contact.status, QORBallContact::OnFace);
}

// Some files end edges before their corner, by less than its tolerance: the rim of each face has gaps there.
TEST(BallRoller, StaysOnFacesWhoseEdgesEndBeforeTheirCorners) {
  constexpr double kGap = 0.1;
  QORGeoFactory factory;
  QORBody* const body = Shapes::BoxWithShortEdges(&factory, 10, kGap);
  for (const QORMathPoint& edge : {QORMathPoint(5, 0, 0), QORMathPoint(0, 5, 0), QORMathPoint(0, 0, 5)})
    for (const QORBallPlace& place : QORBallRoller(body).Roll(Shapes::EdgeAt(body, edge), kGap / 2, 1).places)
      for (const QORBallContact& contact : place.contacts) EXPECT_EQ(contact.status, QORBallContact::OnFace);
}

// The side of a leaning bar lies there in two faces, whose border leans by 2 in 3. The edge below it is straight.
TEST(BallRoller, TellsWhereItGoesOnToTheNextFace) {
  QORGeoFactory factory;
  QORBody* const bar =
      Shapes::Bar(&factory, {{0, 0, 0}, {60, 0, 0}, {100, 0, 0}, {100, 50, 0}, {0, 50, 0}}, {-20, 0, 30});
  const QORFace* const next = Shapes::FaceAt(bar, {70, 0, 15});
  double last = 0, first = 60;  // places on the first face, and on the next one
  for (const QORBallPlace& place : QORBallRoller(bar).Roll(Shapes::EdgeAt(bar, {30, 0, 0}), 3).places) {
    const bool isOnNext = place.contacts[0].face == next || place.contacts[1].face == next;
    const double x = place.onEdge.GetX();
    isOnNext ? first = std::min(first, x) : last = std::max(last, x);
  }
  EXPECT_NEAR(last, 60 - 3 * 2. / 3, 0.1);  // it touches the side 3 mm above the edge
  EXPECT_NEAR(first, last, 0.1);
}
