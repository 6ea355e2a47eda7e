// Balls that roll between surfaces: contacts computed by hand.
#include <gtest/gtest.h>

#include "Operators/FilletContact.h"

namespace {

struct Contact : testing::Test {
  QORGeoFactory factory;
  // Normals +x, +y, +z.
  QORPlane* x = factory.CreatePlane({0, 0, 0}, QORMathVector(0, 1, 0), {0, 0, 1});
  QORPlane* y = factory.CreatePlane({0, 0, 0}, QORMathVector(0, 0, 1), {1, 0, 0});
  QORPlane* z = factory.CreatePlane({0, 0, 0}, QORMathVector(1, 0, 0), {0, 1, 0});
  QORCylinder* pipe = factory.CreateCylinder(QORMathOIJK, 10, -20, 20, 0, QOR2PI);  // its normal points outwards

  void ExpectContact(QORConnectSphereReconverge& iBall, int iRank, QORSurface* iSurface, const QORMathPoint& iPlace) {
    QORSurParam param;
    QORMathPoint point;
    iBall.GetParam(iRank, param);
    ASSERT_TRUE(iSurface->EvalPoint(param, point));
    EXPECT_LT(point.DistanceTo(iPlace), 1e-6) << iRank << ": " << point[0] << " " << point[1] << " " << point[2];
  }
};

}  // namespace

TEST_F(Contact, BallInACornerInsideAPipe) {
  // Radius 3 on z = 0 and y = 0: centre (a, 3, 3); 3 inside the pipe: a² + 3² = 7², a = √40.
  const QORConstantFilletTool tool(nullptr, 3);
  QORConnectSphereReconverge ball(&factory, nullptr, z, 1, {}, z->CreateParam(5, 5), y, 1, {}, y->CreateParam(1, 5),
                                  pipe, -1, {}, pipe->CreateParam(1, 1), &tool, 1);
  ASSERT_TRUE(ball.HasSolution());
  const double a = std::sqrt(40);
  ExpectContact(ball, 1, z, {a, 3, 0});
  ExpectContact(ball, 2, y, {a, 0, 3});
  ExpectContact(ball, 3, pipe, {10 * a / 7, 30.0 / 7, 3});
}

TEST_F(Contact, TwoBallsAtOnePointOfASharedPlane) {
  // Ball A of radius 2 touches x = 0, ball B of radius 4 the pipe from inside; both touch z = 0 from above at one point
  // (2, b): b² + 2² = 6², b = √32.
  const QORConstantFilletTool toolA(nullptr, 2), toolB(nullptr, 4);
  QORConnectSphereReconverge balls(&factory, nullptr, x, 1, {}, x->CreateParam(4, 1), &toolA, z, 1, 1, {},
                                   z->CreateParam(3, 4), pipe, -1, {}, pipe->CreateParam(10, 3), &toolB, 1);
  ASSERT_TRUE(balls.HasSolution());
  const double b = std::sqrt(32);
  ExpectContact(balls, 1, x, {0, b, 2});
  ExpectContact(balls, 2, z, {2, b, 0});
  ExpectContact(balls, 3, pipe, {10 / 3.0, 10 * b / 6, 4});
}

TEST_F(Contact, BallsOnBothSidesOfTheSharedPlane) {
  const QORConstantFilletTool toolA(nullptr, 2), toolB(nullptr, 5);
  QORConnectSphereReconverge balls(&factory, nullptr, x, 1, {}, x->CreateParam(4, 1), &toolA, z, 1, -1, {},
                                   z->CreateParam(3, 4), y, 1, {}, y->CreateParam(0, 3), &toolB, 1);
  ASSERT_TRUE(balls.HasSolution());
  ExpectContact(balls, 1, x, {0, 5, 2});
  ExpectContact(balls, 2, z, {2, 5, 0});
  ExpectContact(balls, 3, y, {2, 0, -5});
}

TEST_F(Contact, NoBallFitsIntoANarrowPipe) {
  const QORConstantFilletTool tool(nullptr, 11);
  QORConnectSphereReconverge ball(&factory, nullptr, z, 1, {}, z->CreateParam(5, 5), y, 1, {}, y->CreateParam(1, 5),
                                  pipe, -1, {}, pipe->CreateParam(1, 1), &tool, 1);
  // Centre at (a, 11, 11) with a² + 11² = 1: there is none.
  EXPECT_FALSE(ball.HasSolution());
}
