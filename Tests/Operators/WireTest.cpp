// Points on wires, longer wires, wires led over shells.
#include "Operators/Wires.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <memory>

#include "Operators/Primitives.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

namespace {

// Counts the cells of dimension 1. The tests use it to tell whether a wire kept its single edge or
// was put together from several.
int Edges(QORBody* iBody) {
  QORListPtrQORCell edges;
  iBody->GetCells(1, edges);
  return edges.Size();
}

}  // namespace

TEST(Wire, PointsAtALength) {
  QORGeoFactory factory;
  QORBody* bent = Shapes::Polyline(&factory, {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}});
  QORBody* square = Shapes::Polyline(&factory, {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}, {0, 0, 0}});
  // With type 0 the length is a distance along the wire, with type 1 a share of the whole wire. A
  // negative length goes against the direction of the wire. The flag carried tells whether the
  // point is expected to lie on the wire.
  struct Case {
    QORBody* body;
    QORMathPoint start;
    double length;
    int type;
    QORMathPoint want;
    bool carried;
  };
  for (const Case& test : {
           // The bent wire is 10 + 10 long. 13 from its start uses up the first leg and goes 3 up
           // the second, to (10, 3, 0); -4 from the corner goes back to (6, 0, 0); a share of .25
           // is 5 of 20.
           Case{bent, {0, 0, 0}, 13, 0, {10, 3, 0}, true}, Case{bent, {10, 0, 0}, -4, 0, {6, 0, 0}, true},
           Case{bent, {0, 0, 0}, .25, 1, {5, 0, 0}, true},
           Case{bent, {10, 10, 0}, 5, 0, {10, 15, 0}, false},  // beyond the end, on the tangent
           Case{square, {0, 0, 0}, -5, 0, {0, 5, 0}, true},    // round a closed wire
       }) {
    QORWire* wire = test.body->GetDomain(1)->CastToWire();
    QORBodyFromLengthOnWire point(wire, Shapes::VertexAt(test.body, test.start), test.length, test.type);
    // Has to come before Run. It ties the new vertex to the body, which the supports show below:
    // one for a point on the wire, none for a point beyond its end.
    point.SetLayDown(test.body, 1);
    point.Run();
    EXPECT_NEAR(Measures::Distance(point.GetVertex(), test.want), 0, 1e-6);
    QORListPtrQORCell carriers;
    point.GetVertex()->GetSupports(test.body, carriers);
    EXPECT_EQ(carriers.Size(), test.carried ? 1 : 0);
  }
  QORBody* origin = QORCreateVertex(&factory, QORTopData(), {4, 0, 0});
  // From x = 4 there are 6 left to the corner, and the other 2 of the 8 go up the second leg.
  QORBody* on = QORCreateTopPointOnWire(&factory, QORTopData(), bent, 8, origin);
  ASSERT_TRUE(on);
  EXPECT_NEAR(Measures::Distance(on, {10, 2, 0}), 0, 1e-6);
  // 4 + 17 = 21 is more than the 20 of the wire. This function then returns null, while
  // QORBodyFromLengthOnWire goes on along the tangent.
  EXPECT_FALSE(QORCreateTopPointOnWire(&factory, QORTopData(), bent, 17, origin)) << "beyond the end";
}

TEST(Wire, ALineAndAnArcGoOnAsTheyAre) {
  QORGeoFactory factory;
  QORBody* line = Shapes::Polyline(&factory, {{0, 0, 0}, {10, 0, 0}});
  QORPlane* plane = factory.CreatePlane(QORMathPoint(), QORMathVector(1, 0, 0), QORMathVector(0, 1, 0));
  QORCurve* quarter = factory.CreatePArc(plane, plane->CreateParam(0, 0), 10, 0, M_PI / 2);
  std::unique_ptr<QORTopWire> maker(QORCreateTopWire(&factory, QORTopData(), 1, &quarter, 0, 0));
  maker->Run();
  struct Case {
    QORBody* wire;
    QORMathPoint end, newEnd;
  };
  double angle = M_PI / 2 + .3;  // 3 along a circle of radius 10
  // The line is lengthened at either end, so the new point lies at 13 or at -3: an extrapolation
  // leads away from the wire, whichever way its edge runs.
  for (const Case& test : {Case{line, {10, 0, 0}, {13, 0, 0}}, Case{line, {0, 0, 0}, {-3, 0, 0}},
                           Case{maker->GetResult(), {0, 10, 0}, {10 * std::cos(angle), 10 * std::sin(angle), 0}}}) {
    QORVUXJournalList journal;
    std::unique_ptr<QORTopExtrapolWireOpe> longer(
        QORCreateTopExtrapolWireOpe(&factory, QORTopData(nullptr, &journal), test.wire));
    QORVertex* end = Shapes::VertexAt(test.wire, test.end);
    longer->SetExtrapolation(end, 3.);
    longer->Run();
    QORBody* result = longer->GetResult();
    ASSERT_TRUE(result);
    // The line or arc itself gets longer. A piece joined to its end would make a second edge.
    EXPECT_EQ(Edges(result), 1);
    EXPECT_NEAR(Measures::Length(result), Measures::Length(test.wire) + 3, 1e-6);
    EXPECT_TRUE(JournalIsComplete({test.wire}, result, &journal));
    QORListPtrQORGeometry images;
    // The old end vertex must lead to exactly one vertex in the journal, and that one lies at the
    // new end. Whoever follows the vertex through the operation depends on this.
    journal.FindLasts(end, images);
    ASSERT_EQ(images.Size(), 1);
    EXPECT_NEAR(Measures::Distance(images[1], test.newEnd), 0, 1e-6);
  }
}

TEST(Wire, UpToALimitOrNotAtAll) {
  QORGeoFactory factory;
  QORBody* line = Shapes::Polyline(&factory, {{0, 0, 0}, {10, 0, 0}});
  // The wall stands at x = 17, across the way of the line, so the line grows from 10 to 17.
  QORBody* wall = Shapes::Sheet(&factory, {17, -5, -5}, {0, 10, 0}, {0, 0, 10});
  std::unique_ptr<QORTopExtrapolWireOpe> longer(QORCreateTopExtrapolWireOpe(&factory, QORTopData(), line));
  longer->SetExtrapolation(Shapes::VertexAt(line, {10, 0, 0}), wall);
  longer->Run();
  EXPECT_NEAR(Measures::Length(longer->GetResult()), 17, 1e-6);
  // Each attempt gets an operator of its own, so no extrapolation is left over from the one
  // before.
  longer.reset(QORCreateTopExtrapolWireOpe(&factory, QORTopData(), line));
  longer->SetExtrapolation(Shapes::VertexAt(line, {0, 0, 0}), wall);
  EXPECT_THROW(longer->Run(), QORError*) << "the wall lies the other way";
  longer.reset(QORCreateTopExtrapolWireOpe(&factory, QORTopData(), line));
  // A length of zero is an error and not a wire that stays as it is.
  longer->SetExtrapolation(Shapes::VertexAt(line, {0, 0, 0}), 0.);
  EXPECT_THROW(longer->Run(), QORError*);
}

// Flat up to x = 30, then a quarter turn of radius 3 and upwards to the limit at z = 10, which lies 5 above the turn.
TEST(Wire, OnASkinItFollowsTheBendUpToALimit) {
  OneRun run;
  QORBody *sheet = Shapes::BentSheet(&run.factory), *line = Shapes::Polyline(&run.factory, {{5, 10, 2}, {20, 10, 2}}),
          *limit = Shapes::Sheet(&run.factory, {0, 0, 10}, {50, 0, 0}, {0, 20, 0});
  auto* const longer = QORCreateTopExtrapolWireOpe(&run.factory, run.data, line, sheet);
  longer->SetMode(2);
  longer->SetExtrapolation(Shapes::VertexAt(line, {20, 10, 2}), limit);
  QORBody* const result = run.Result(longer);
  // 15 is the line itself, 10 the flat part up to x = 30, 3 * pi / 2 the turn and 5 the rise from
  // z = 5 to 10, together about 34.71.
  EXPECT_NEAR(Measures::Length(result), 15 + 10 + M_PI / 2 * 3 + 5, 1e-3);
  EXPECT_TRUE(Shapes::VertexAt(result, {33, 10, 10}));
}

TEST(Wire, NoWireIsLongerThanAModel) {
  OneRun run;
  QORBody* const line = Shapes::Polyline(&run.factory, {{0, 0, 0}, {10, 0, 0}});
  QORVertex* const end = Shapes::VertexAt(line, {10, 0, 0});
  // NaN compares false with everything, so a check such as "length > limit" alone would let it
  // pass. Infinity and 1e12 are caught by such a check.
  for (const double length : {std::nan(""), std::numeric_limits<double>::infinity(), 1e12}) {
    auto* const longer = QORCreateTopExtrapolWireOpe(&run.factory, run.data, line);
    longer->SetExtrapolation(end, length);
    EXPECT_TRUE(QORTry([&] { run.Result(longer); })) << length;
    // The same lengths must fail for a wire led over a shell and, below, for a straight line from
    // a point.
    auto* const over =
        QORCreateExtrapolOpWireOnShell(&run.factory, run.data, line, Shapes::Rectangle(&run.factory, 20, 20));
    over->Append(end, length);
    EXPECT_TRUE(QORTry([&] { run.Result(over); })) << length;
    QORBody* const start = QORCreateVertex(&run.factory, run.data, QORMathPoint());
    EXPECT_TRUE(QORTry([&] {
      run.Result(QORCreateTopLineFromDirection(&run.factory, run.data, start, QORMathDirection(1, 0, 0), length));
    })) << length;
  }
}

TEST(Wire, StraightOnOverTheEdgesOfAShell) {
  // From the middle of the bottom of an open box over a wall to its upper border: 5 + 10 towards the wall. Laid flat
  // the way is straight: it goes sideways by 1 for each 4.
  QORGeoFactory factory;
  QORBody* box = Shapes::OpenBox(&factory);
  QORBody* start = QORCreateVertex(&factory, QORTopData(), {5, 5, 0});
  std::unique_ptr<QORTopOperator> walk(QORCreateExtrapDirOnShell(&factory, QORTopData(), start, {4, 1, 0}, box));
  walk->Run();
  QORBody* way = walk->GetResult();
  ASSERT_TRUE(way);
  // One edge on the bottom and one on the wall, as the way is split where it crosses the edge
  // between them.
  EXPECT_EQ(Edges(way), 2);
  // 15 ahead and 15 / 4 sideways make 15 * sqrt(1 + 1 / 16), which is 15 * sqrt(17) / 4, about
  // 15.46.
  EXPECT_NEAR(Measures::Length(way), 15 * std::sqrt(17.) / 4, 1e-5);
  EXPECT_NEAR(Measures::Distance(way, {10, 5 + 15 / 4., 10}), 0, 1e-5);
}

TEST(Wire, ASmoothCurveBetweenTwoLines) {
  QORGeoFactory factory;
  // Both lines run along +x but lie 5 apart in y, so the curve between them has to swing over and
  // come back to the same direction.
  QORBody* left = Shapes::Polyline(&factory, {{-10, 0, 0}, {0, 0, 0}});
  QORBody* right = Shapes::Polyline(&factory, {{10, 5, 0}, {20, 5, 0}});
  QORBody* from = QORCreateVertex(&factory, QORTopData(), {0, 0, 0});
  QORBody* to = QORCreateVertex(&factory, QORTopData(), {10, 5, 0});
  QORVUXJournalList journal;
  std::unique_ptr<QORTopologicalBlendCurve> blend(
      QORCreateTopologicalBlendCurve(&factory, QORTopData(nullptr, &journal), left, right, from, to));
  int sense = 0;
  blend->GetSense(2, sense);
  EXPECT_EQ(sense, -1);  // off its start
  blend->Run();
  QORBody* curve = blend->GetResult();
  ASSERT_TRUE(curve);
  QORMathVector tangents[2];
  QORVertex *start, *end;
  curve->GetDomain(1)->CastToWire()->GetExtremities(start, end, &tangents[0], &tangents[1]);
  // Both ends must run along +x like the lines they touch. A curve that left one of them backwards
  // would give -1 here.
  for (const QORMathVector& tangent : tangents) EXPECT_NEAR(tangent[0], 1, 1e-9);
  EXPECT_TRUE(JournalIsComplete({from, to}, curve, &journal));
}

TEST(ReflectLine, RunsWhereTheOutwardNormalHasTheAngle) {
  // A sphere of radius 5 seen from above: its outward normal makes 60° with the axis on a circle of radius 5 sin 60°
  // at height 5 cos 60°, and 90° on the equator. A cone of radii 5 and 2 over a height of 3 has 45° everywhere.
  const QORMathDirection up(0, 0, 1);
  QORGeoFactory factory;
  // The operator is gone when this returns, yet the body is still used by the caller: it lives in
  // the factory. Null means that no line was found.
  auto lines = [&](QORBody* body, const QORMathDirection& direction, double angle) {
    std::unique_ptr<QORTopOperator> reflect(
        QORCreateTopReflectLine(&factory, QORTopData(), body->GetFaces(), direction, angle));
    reflect->Run();
    return reflect->GetResult();
  };
  QORBody* ball = Shapes::Sphere(&factory, 5);
  QORBody* circle = lines(ball, up, M_PI / 3);
  ASSERT_TRUE(circle);
  EXPECT_NEAR(Measures::Length(circle), 2 * M_PI * 5 * std::sin(M_PI / 3), 1e-4);
  EXPECT_NEAR(Measures::Distance(circle, {0, 5 * std::sin(M_PI / 3), 2.5}), 0, 1e-5);
  // The circle must come back as one wire, even where a border of the ball's faces cuts it.
  EXPECT_EQ(circle->GetNbDomains(), 1);
  QORBody* equator = lines(ball, up, M_PI / 2);
  ASSERT_TRUE(equator);
  EXPECT_NEAR(Measures::Length(equator), 2 * M_PI * 5, 1e-4);
  // The radius falls by 3 over a height of 3, so the whole side has the angle of 45° and no single
  // line stands out: the result is null.
  EXPECT_FALSE(lines(Shapes::Cone(&factory, 5, 2, 3), up, M_PI / 4));
  // Close by the poles of a small free-form ball, wherever the borders of its faces run.
  for (const QORMathDirection& direction :
       {QORMathDirection(1, 0, 0), QORMathDirection(-1, 0, 0), QORMathDirection(0, 1, 0), QORMathDirection(0, -1, 0)}) {
    // The circle lies 0.025 off a great circle as seen from the centre, so its radius is 0.6 *
    // cos(0.025).
    QORBody* beside = lines(Shapes::SplineBall(&factory, 0.6), direction, M_PI / 2 - 0.025);
    ASSERT_TRUE(beside);
    EXPECT_NEAR(Measures::Length(beside), 2 * M_PI * 0.6 * std::cos(0.025), 1e-4);
  }

  // A cylinder from the side: two straight lines of its height.
  QORBody* sides = lines(Shapes::Cylinder(&factory, 5, 10), QORMathDirection(1, 0, 0), M_PI / 2);
  ASSERT_TRUE(sides);
  // The two flat ends have normals at 90° to the direction too, but all over. They add no lines,
  // otherwise the length would be more than 2 * 10.
  EXPECT_NEAR(Measures::Length(sides), 20, 1e-5);
  EXPECT_EQ(sides->GetNbDomains(), 2);
  EXPECT_NEAR(Measures::Distance(sides, {0, -5, 5}), 0, 1e-6);
  // From 60° off its axis, nothing faces the direction more than by 30°.
  EXPECT_FALSE(lines(Shapes::Cylinder(&factory, 5, 10), QORMathDirection(std::sin(M_PI / 3), 0, .5), M_PI / 9));
}

// Close by the poles of a ball its parameters turn within no way at all: lines that pass there are whole circles all
// the same, of any size.
TEST(ReflectLine, PassesThePolesOfABall) {
  QORGeoFactory factory;
  for (const double radius : {5., 1000.}) {
    QORBody* const ball = Shapes::Sphere(&factory, radius);
    for (const double angle : {M_PI / 2, M_PI / 3})
      for (const double beside : {0., 1e-7, 1e-5, 1e-3, 0.02})  // how far off the pole, as an angle
        for (const double turn : {0., 0.3, M_PI / 2, 4.}) {
          // The circle lies at the given angle around the direction. Tilting the direction by just
          // that angle leads the circle through the pole, and the small addition moves it past the
          // pole by as much. Turning the direction about the axis changes where it comes in among
          // the parameters.
          const double off = angle + beside;
          const QORMathDirection direction(std::sin(off) * std::cos(turn), std::sin(off) * std::sin(turn),
                                           std::cos(off));
          std::unique_ptr<QORTopOperator> reflect(
              QORCreateTopReflectLine(&factory, QORTopData(), ball->GetFaces(), direction, angle));
          reflect->Run();
          ASSERT_TRUE(reflect->GetResult());
          // The tolerance grows with the circle: at radius 1000 and 90° it is about 0.06 of 6283.
          // A piece lost near the pole would show as a missing length.
          const double circle = 2 * M_PI * radius * std::sin(angle);
          EXPECT_NEAR(Measures::Length(reflect->GetResult()), circle, 1e-5 * circle)
              << radius << " " << angle << " " << beside << " " << turn;
        }
  }
}

TEST(Wire, OverAShellToItsBordersOrByALength) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::Rectangle(&factory, 20, 20);
  QORBody* line = Shapes::Polyline(&factory, {{5, 10, 0}, {10, 10, 0}});
  // Without a length nothing is appended, and the wire runs on at both ends to the borders of the
  // plate, 20 in all. With 3 appended at one end, only that end moves: 5 + 3 = 8.
  for (double length : {0., 3.}) {
    std::unique_ptr<QORExtrapolOpWireOnShell> extrapol(
        QORCreateExtrapolOpWireOnShell(&factory, QORTopData(), line, plate));
    if (length > 0) extrapol->Append(Shapes::VertexAt(line, {10, 10, 0}), length);
    extrapol->Run();
    ASSERT_TRUE(extrapol->GetResult());
    EXPECT_NEAR(Measures::Length(extrapol->GetResult()), length > 0 ? 8 : 20, 1e-6);
  }
}
