// Models that keep their place in a plant or on a map lie far from the origin, where coordinates have few digits left
// behind the point. Bodies meet there as they do at home.
#include <gtest/gtest.h>

#include "Maths/LinePlaneFrame.h"
#include "Operators/Assemble.h"
#include "Operators/Projection.h"
#include "Operators/Simplify.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"
#include "Topology/BodyBuilding.h"

namespace {

struct FarAway : testing::Test {
  OneRun run;
  // 0.75 km off, and askew: no coordinate is round there.
  const QORMathTransformation way{QORMathTransformation(QORMath3x3Matrix(), {480000, -300000, 520000}) *
                                  QORMathTransformation(QORMathLine(QORMathPoint(), QORMathVector(1, 2, 3)), 0.7)};

  QORBody* Away(QORBody* iBody) {
    QORTransfoManager copies(way, &run.factory);
    copies.Add(iBody);
    copies.Run();
    return static_cast<QORBody*>(copies.ReadImage(iBody));
  }
};

}  // namespace

// What a leaning rod and a box have in common, and what they are together, has the same size as at home.
TEST_F(FarAway, SolidsAreJoinedAndCut) {
  const QORMathPoint middle = way * QORMathPoint();
  QORBody* const box = Shapes::Box(&run.factory, 12, 12, 12);
  for (const double angle : {0.5, 1.5, 2.5, 4., 5.}) {
    QORBody* const rod =
        Shapes::Moved(&run.factory, Shapes::Cylinder(&run.factory, 5, 15), {}, QORMathVector(3, 1, 2), angle);
    const auto combine = [&](int type, QORBody* one, QORBody* other, const QORMathPoint& seenFrom) {
      QORVUXJournalList journal;
      QORBody* const result =
          run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(nullptr, &journal), type, one, other));
      EXPECT_TRUE(JournalIsComplete({one, other}, result, &journal));
      return Measures::Volume(result, &seenFrom);
    };
    const double both = 12 * 12 * 12 + M_PI * 25 * 15, common = combine(2, box, rod, {});
    QORBody *const farBox = Away(box), *const farRod = Away(rod);
    EXPECT_NEAR(combine(2, farBox, farRod, middle), common, 1e-3) << angle;
    EXPECT_NEAR(combine(1, farBox, farRod, middle), both - common, 1e-3) << angle;
  }
}

// Two rings cross in curves that lie on both only as closely as their edges say, to the last digit. There are fewer
// digits out there.
TEST_F(FarAway, RingsThatCrossAreJoined) {
  QORBody* const one = Shapes::Torus(&run.factory, 9, 3);
  QORBody* const other = Shapes::Moved(&run.factory, one, {3, 0, 0}, QORMathVector(3, 1, 2), 0.9);
  const auto volumeOf = [&](int type, QORBody* first, QORBody* second, const QORMathPoint& seenFrom) {
    return Measures::Volume(run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, type, first, second)), &seenFrom);
  };
  const double common = volumeOf(2, one, other, {}), ring = 2 * M_PI * 9 * M_PI * 9;
  const QORMathPoint middle = way * QORMathPoint();
  QORBody *const farOne = Away(one), *const farOther = Away(other);
  EXPECT_NEAR(volumeOf(2, farOne, farOther, middle), common, 1e-3);
  EXPECT_NEAR(volumeOf(1, farOne, farOther, middle), 2 * ring - common, 1e-2);
}

// A plane cuts a cylinder of radius 10 where z = 2 y: in an ellipse with the half axes 10 and 10 √5, and a line that is
// thrown on it covers the two pieces from y = -5 to 5, before and behind.
TEST_F(FarAway, ALineIsThrownOnACylinder) {
  QORBody* const cylinder = Away(Shapes::Cylinder(&run.factory, 10, 40, {0, 0, -20}));
  QORBody* const line = Away(Shapes::Polyline(&run.factory, {{20, -5, -10}, {20, 5, 10}}));
  const QORMathDirection direction(way * QORMathVector(1, 0, 0));
  QORBody* const images = run.Result(QORCreateTopProject(&run.factory, run.data, line, cylinder, &direction));
  ASSERT_TRUE(images);
  const double side = std::sqrt(75);
  for (const QORMathPoint& place : {QORMathPoint(side, -5, -10), {10, 0, 0}, {-10, 0, 0}, {-side, 5, 10}})
    EXPECT_NEAR(Measures::Distance(images, way * place), 0, 1e-6);
  EXPECT_GT(Measures::Distance(images, way * QORMathPoint(0, 10, 20)), 5) << "the line ends before";
}

// The box 20 x 16 x 12 without one of its chamfers has the edge there, and none of its other edges in pieces.
TEST_F(FarAway, AChamferIsRemoved) {
  QORBody* const box = Shapes::ChamferedBox(&run.factory);
  QORListPtrQORFace chamfer;
  chamfer.Append(Shapes::FaceAt(box, {1, 1, 6}));
  const auto edges = [](QORBody* body) {
    QORListPtrQORCell list;
    body->GetCells(1, list);
    return list.Size();
  };
  const int atHome = edges(run.Result(new QORTopRemoveFace(&run.factory, run.data, box, chamfer)));
  QORBody* const away = Away(box);
  chamfer = QORListPtrQORFace();
  chamfer.Append(Shapes::FaceAt(away, way * QORMathPoint(1, 1, 6)));
  QORBody* const rest = run.Result(new QORTopRemoveFace(&run.factory, run.data, away, chamfer));
  ASSERT_TRUE(rest);
  EXPECT_EQ(edges(rest), atHome);
  EXPECT_EQ(rest->GetFaces().Size(), box->GetFaces().Size() - 1);
}
