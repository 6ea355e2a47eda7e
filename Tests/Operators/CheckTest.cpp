// Propagation, measures, positions, simplification and checks.
#include "Operators/Check.h"

#include <gtest/gtest.h>

#include <cmath>

#include "Base/Run.h"
#include "Operators/Assemble.h"
#include "Operators/Domains.h"
#include "Operators/GeneralFuse.h"
#include "Operators/Heal.h"
#include "Operators/Intersect.h"
#include "Operators/LayerContacts.h"
#include "Operators/Measure.h"
#include "Operators/Position.h"
#include "Operators/Propagation.h"
#include "Operators/Simplify.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"

namespace {

// A null body counts as having no cells. An operation that gives no result therefore shows up as a
// wrong count in the expectation, and not as a crash.
int CountCells(QORBody* iBody, int iDimension) {
  QORListPtrQORCell cells;
  if (iBody) iBody->GetCells(iDimension, cells);
  return cells.Size();
}

// List has to be named by the caller, while Cell is deduced from the argument. So
// One<QORListPtrQORCell>(edge) takes a QOREdge* and leaves the conversion to the list's element
// type to Append.
template <class List, class Cell>
List One(Cell* iCell) {
  List list;
  list.Append(iCell);
  return list;
}

// Builds a body whose single domain has dimension 0 and holds one vertex, so that a mere place can
// go into operators that take bodies. The cell goes into the domain, the domain into the body, and
// Complete comes last.
QORBody* Point(QORGeoFactory* iFactory, const QORMathPoint& iPlace) {
  QORBody* body = iFactory->CreateBody();
  QORDomain* domain = body->CreateDomain(0);
  domain->AddCell(body->CreateVertex(iFactory->CreatePoint(iPlace)));
  body->AddDomain(domain);
  body->Complete();
  return body;
}

/// Domains of several bodies side by side, nothing merged.
QORBody* Together(QORGeoFactory* iFactory, const std::vector<QORBody*>& iBodies) {
  QORBody* all = iFactory->CreateBody();
  // Domains count from 1, hence the loop runs up to and including GetNbDomains(). Faces that meet
  // in space stay separate cells here. Tests that need a common edge or corner go through
  // QORCreateTopAssemble instead.
  for (QORBody* body : iBodies)
    for (int i = 1; i <= body->GetNbDomains(); i++) all->AddDomain(body->GetDomain(i));
  all->Complete();
  return all;
}

}  // namespace

// The edge between the front and the top of the box meets the others at right angles, so the chain
// does not go beyond its seed: one edge, not closed.
TEST(Propagation, AnEdgeOfABoxIsAlone) {
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QOREdge* edge = Shapes::EdgeAt(box, {5, 0, 10});
  auto* chain = QORCreatePropagationEdge(&run.factory, run.data, box, One<QORListPtrQORCell>(edge));
  // The chain is still read after run.Result, so it has to outlive that call. Its getters fill the
  // lists handed to them.
  run.Result(chain);
  QORListPtrQORCell edges;
  QORRawColldouble angles;
  QORTopSharpness sharpness;
  chain->GetResult(edges);
  chain->GetAngles(angles);
  chain->GetSharpness(sharpness);
  ASSERT_EQ(edges.Size(), 1);
  // These collections count from 1: angles[1] belongs to the first and only edge.
  EXPECT_DOUBLE_EQ(angles[1], M_PI);
  EXPECT_EQ(sharpness.kind, 1);
  EXPECT_EQ(sharpness.convexity, 1);
  EXPECT_FALSE(chain->IsClosed());
}

TEST(Propagation, TheRimOfACylinderClosesWithItsFacesOnEitherSide) {
  // Closed faces are split in two: the rim has two edges.
  OneRun run;
  QORBody* cylinder = Shapes::Cylinder(&run.factory, 5, 10);
  QORFace* top = Shapes::FaceAt(cylinder, {0, 0, 10});
  QORListPtrQORCell rim;
  top->GetCells(1, rim);
  // Only one of the two rim edges is given as a seed. That the result has as many edges as the rim
  // shows that the propagation found the other one by itself.
  auto* chain = QORCreatePropagationEdge(&run.factory, run.data, cylinder, One<QORListPtrQORCell>(rim[1]));
  run.Result(chain);
  QORListPtrQORCell edges;
  QORListPtrQORFace left, right;
  chain->GetResult(edges);
  chain->GetLeftFaces(left);
  chain->GetRightFaces(right);
  // Left and right are meant along the chain, not along each edge. The top has to turn up twice on
  // one side and not at all on the other, even if the two edges run in opposite directions
  // themselves.
  ASSERT_EQ(edges.Size(), rim.Size());
  EXPECT_TRUE(chain->IsClosed());
  EXPECT_EQ(chain->GetStartVertex(), chain->GetEndVertex());
  // All of the top lies on one side, all of the wall on the other.
  EXPECT_EQ(left.NbOccur(top) + right.NbOccur(top), rim.Size());
  EXPECT_TRUE(left.NbOccur(top) == 0 || right.NbOccur(top) == 0);
}

// The circle of radius 5 round (10, 10) touches the line x = 15 at (15, 10), where the ends of
// four pieces share one tangent. Smoothness alone cannot tell there which one goes on: the circle
// has to stay on the circle, and the line on the line.
TEST(Propagation, ARimGoesOnPastALineThatTouchesIt) {
  // A square divided by a line and by a circle, in one piece or in two, that touches it: all edges there go straight
  // on.
  for (const bool isDivided : {false, true}) {
    OneRun run;
    QORBody* sheet = Shapes::Rectangle(&run.factory, 20, 20);
    std::vector<QORBody*> lines{Shapes::Polyline(&run.factory, {{15, 0, 0}, {15, 20, 0}}),
                                Shapes::Circle(&run.factory, 5, {10, 10, 0})};
    // This line ends on the circle at (5, 10) and puts a second vertex on it, opposite the
    // touching point. The circle then has two edges instead of one.
    if (isDivided) lines.push_back(Shapes::Polyline(&run.factory, {{0, 10, 0}, {5, 10, 0}}));
    // Each line is drawn on the result of the one before, so the last sheet carries them all.
    for (QORBody* line : lines) sheet = run.Result(QORCreateTopDisconnect(&run.factory, run.data, sheet, line));
    // The first two places are the lowest and the highest point of the circle: one edge, or two
    // when it is divided, and closed either way. The last two lie on the halves of x = 15, which
    // the touching point splits: two edges with open ends, whichever half is the seed.
    const struct {
      QORMathPoint start;
      int edges, isClosed;
    } cases[] = {
        {{10, 5, 0}, 1 + isDivided, 1}, {{10, 15, 0}, 1 + isDivided, 1}, {{15, 5, 0}, 2, 0}, {{15, 15, 0}, 2, 0}};
    for (const auto& [start, count, isClosed] : cases) {
      auto* chain =
          QORCreatePropagationEdge(&run.factory, run.data, sheet, One<QORListPtrQORCell>(Shapes::EdgeAt(sheet, start)));
      run.Result(chain);
      QORListPtrQORCell edges;
      chain->GetResult(edges);
      EXPECT_EQ(edges.Size(), count);
      EXPECT_EQ(chain->IsClosed(), isClosed);
    }
  }
}

// A box has only right angles, so each face stays alone. The bent sheet has chains of three faces
// that pass smoothly into each other.
TEST(Propagation, FacesGoOnThroughSmoothEdges) {
  // The inner side of a bent sheet: flat, quarter turn, upright.
  OneRun run;
  QORBody* sheet = Shapes::BentSheet(&run.factory);
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  for (auto [body, count] : {std::pair(box, 1), std::pair(sheet, 3)}) {
    QORListPtrQORCell faces;
    body->GetCells(2, faces);
    // The spread is tried from each face, and the largest one counts. The sheet also has faces
    // that are bounded by sharp edges and reach fewer, so a single seed would say less.
    int largest = 0;
    for (QORCell* face : faces) {
      auto* spread = QORCreatePropagationFace(&run.factory, run.data, body, One<QORListPtrQORFace>(face->CastToFace()));
      run.Result(spread);
      QORListPtrQORFace reached;
      spread->GetResultFaces(reached);
      largest = std::max(largest, reached.Size());
    }
    EXPECT_EQ(largest, count);
  }
  // With a limit just above a right angle the sharp edges of the box let the spread pass as well:
  // from the top to the four sides, and from these to the bottom, six faces in all.
  QORListPtrQORFace all, seeds = One<QORListPtrQORFace>(Shapes::FaceAt(box, {5, 5, 10}));
  EXPECT_EQ(QORGMLumoShapeSelectFacesWithAnglePropagation(box, seeds, M_PI / 2 + 0.01, all), 0);
  EXPECT_EQ(all.Size(), 6);
}

// Two steps of a stair: from the tread up to the riser over a concave edge, down over a convex one.
TEST(Propagation, FacesAreReachedUpToLimits) {
  OneRun run;
  // The profile is an L in the xz plane, drawn out by 20 along y. It gives six faces round it and
  // two ends, eight altogether.
  QORBody* stair =
      Shapes::Bar(&run.factory, {{0, 0, 0}, {10, 0, 0}, {10, 0, 5}, {5, 0, 5}, {5, 0, 10}, {0, 0, 10}}, {0, 20, 0});
  QORFace *tread = Shapes::FaceAt(stair, {7, 10, 5}), *riser = Shapes::FaceAt(stair, {5, 10, 7}),
          *front = Shapes::FaceAt(stair, {10, 10, 2}), *foot = Shapes::FaceAt(stair, {5, 10, 0});
  // A right angle plus 0.01 radians, so that rounding cannot push the stair's edges beyond the
  // limit.
  const double square = M_PI / 2 + 0.01;
  // Convex edges closed, concave ones open: the tread reaches the riser, whose other edges are all
  // convex, so 2. The other way round the spread goes from the tread over front and ends, and
  // comes to the riser from an end, so all 8. With both limits at 0 only the tread is left.
  for (auto [convex, concave, count] : {std::tuple(0., square, 2), {square, 0., 8}, {0., 0., 1}}) {
    QORListPtrQORFace reached;
    EXPECT_EQ(QORGMLumoShapeSelectFacesWithAngleByConvexityPropagation(stair, tread, convex, concave, reached), 0);
    EXPECT_EQ(reached.Size(), count);
  }
  // The front touches the tread, but the foot does so only by way of the front. The result of
  // three is the tread itself and both candidates. The riser adjoins the tread too, yet stays out
  // because it is no candidate.
  QORListPtrQORFace candidates = One<QORListPtrQORFace>(front), reached;
  candidates.Append(foot);
  auto* among = QORCreateLumoSelectFaceBasicOpe(run.data, stair, One<QORListPtrQORFace>(tread), 0, candidates);
  run.Result(among);
  among->GetFaceListResult(reached);
  EXPECT_EQ(reached.Size(), 3);
  EXPECT_FALSE(reached.Locate(riser));

  // Both halves of a ringed post lie on one surface, the sides of a bent sheet do not.
  QORBody *post = Shapes::RingedCylinder(&run.factory, 5, 10), *bent = Shapes::BentSheet(&run.factory);
  // A smooth passage is not enough for AreAllOnStartSurface. From the flat side of the bent sheet
  // the spread also runs smoothly into the quarter turn, which lies on another surface, so the
  // answer there is false.
  for (auto [body, place, isOne] : {std::tuple(post, QORMathPoint(0, 5, 2), true), {bent, {15, 10, 0}, false}}) {
    auto* spread =
        QORCreatePropagationFace(&run.factory, run.data, body, One<QORListPtrQORFace>(Shapes::FaceAt(body, place)));
    run.Result(spread);
    EXPECT_EQ(spread->AreAllOnStartSurface(), isOne);
  }
}

// The input goes to JournalIsComplete as its last argument here, with an empty first list. The
// tests of operators that replace a body, such as those of simplification, pass it as the first
// one.
TEST(Propagation, PickedCellsAreKeptAndTheBodyGoesOn) {
  OneRun run;
  QORBody* box = Shapes::OpenBox(&run.factory);
  QORBody* rim = run.Result(QORCreateTopBoundary(&run.factory, run.data, box));
  EXPECT_TRUE(JournalIsComplete({}, rim, &run.journal, {box}));
  // A second OneRun brings its own journal, so that each check looks at the entries of one
  // operation only.
  OneRun other;
  QORBody* cylinder = Shapes::Cylinder(&other.factory, 5, 10);
  QORBody* chain = other.Result(
      QORCreateTopEdgePropagation(&other.factory, other.data, cylinder, Shapes::EdgeAt(cylinder, {5, 0, 10})));
  EXPECT_TRUE(JournalIsComplete({}, chain, &other.journal, {cylinder}));
}

TEST(Measure, DistancesOfBodies) {
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  struct Case {
    const char* name;
    QORBody* other;
    double distance;
  };
  // The box ends at 10. One at x = 13 is 3 away; one at (13, 14) is off by 3 and 4, and the root
  // of 9 + 16 is 5. A body within the box, or a line through it, counts as 0, so volumes are taken
  // as full and not as mere skins.
  const Case cases[] = {{"beside", Shapes::Box(&run.factory, 1, 1, 1, {13, 0, 0}), 3},
                        {"corner to corner", Shapes::Box(&run.factory, 1, 1, 1, {13, 14, 0}), 5},
                        {"touching", Shapes::Box(&run.factory, 1, 1, 1, {10, 4, 4}), 0},
                        {"inside", Shapes::Box(&run.factory, 1, 1, 1, {5, 5, 5}), 0},
                        {"crossing", Shapes::Polyline(&run.factory, {{5, 5, -5}, {5, 5, 15}}), 0},
                        {"point over the middle", Point(&run.factory, {5, 5, 12}), 2}};
  for (const Case& expected : cases) {
    SCOPED_TRACE(expected.name);
    // With the last argument given as 0 the distance is asked for without a call of Run. Further
    // down that argument is left out, and Run comes before the getter.
    auto* distance = QORCreateDistanceMinTopo(&run.factory, run.data, box, expected.other, 0);
    EXPECT_NEAR(distance->GetDistance(), expected.distance, 1e-9);
    // Being within 1e-9 is not enough where 0 is expected: contact has to give exactly 0, and a
    // real gap anything else.
    EXPECT_EQ(distance->GetDistance() == 0, expected.distance == 0);  // callers divide by it
    run.operation.reset(distance);
  }
  QORCell *first = nullptr, *second = nullptr;
  // cases[5] is the point over the middle of the top. It is picked by its index, so new cases
  // belong at the end of the table. Its nearest cell is the top face itself, and not one of the
  // edges round it.
  auto* distance = QORCreateDistanceMinTopo(&run.factory, run.data, box, cases[5].other);
  distance->Run();
  distance->GetSupportCells(first, second);
  EXPECT_EQ(first, Shapes::FaceAt(box, {5, 5, 10}));
  run.operation.reset(distance);
}

TEST(Measure, PointsAndLengths) {
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  auto* distance = QORCreateDistancePointBody(box, run.data);
  run.operation.reset(distance);
  // The distance has a sign: 2 below the top and inside the box is -2, and 3 above it is +3. The
  // last point is off by 3 and 4 from the upright edge at (10, 10), which makes 5.
  for (auto [place, expected] : {std::pair(QORMathPoint(5, 5, 8), -2.), std::pair(QORMathPoint(5, 5, 13), 3.),
                                 std::pair(QORMathPoint(13, 14, 5), 5.)}) {
    distance->SetPoint(place);
    distance->Run();
    EXPECT_NEAR(distance->GetDistance(), expected, 1e-9);
  }
  // The operator is used again for each point, so this is the answer for the last one. The edge at
  // (10, 10) matches only as long as (13, 14, 5) ends the list.
  EXPECT_EQ(distance->GetClosestCell(), Shapes::EdgeAt(box, {10, 10, 5}));
  // Measured along the wire, the first point lies at 10 + 4 = 14 and the second at 3. The result
  // is the way from the first to the second, 3 - 14 = -11, so its sign tells the direction.
  QORBody* wire = Shapes::Polyline(&run.factory, {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}});
  QORLengthFromBodyOnWire length(&run.factory, Point(&run.factory, {10, 4, 0}), Point(&run.factory, {3, 0, 0}), wire,
                                 0);
  EXPECT_NEAR(length.GetDistance(0, 0), -11, 1e-9);
}

// The block has a volume of 10 x 20 x 30 = 6000. The bite takes 2 x 3 x 5 = 30 out of a corner,
// and the boss adds 2 x 3 x 4 = 24 on the top at z = 30. Code 3 takes away and code 1 joins, as
// the signs of both changes show.
TEST(Measure, ChangesOfVolume) {
  OneRun run;
  QORBody* const block = Shapes::Box(&run.factory, 10, 20, 30, {100, 0, 0});
  QORBody* const bite = Shapes::Box(&run.factory, 2, 3, 5, {100, 0, 0});
  QORBody* const boss = Shapes::Box(&run.factory, 2, 3, 4, {104, 5, 30});
  QORBody* const bitten = run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, 3, block, bite));
  const std::unique_ptr<QORTopOperator> join(QORPGMCreateDynBoolean(&run.factory, run.data, 1, bitten, boss));
  join->Run();
  EXPECT_NEAR(QORVolumeChange(block, bitten), -30, 1e-9);
  EXPECT_NEAR(QORVolumeChange(bitten, join->GetResult()), 24, 1e-9);
  EXPECT_NEAR(QORVolumeChange(block, boss), 24 - 6000, 1e-9);  // nothing in common
  // The same body on both sides has to give exactly 0, without any rounding left over.
  EXPECT_EQ(QORVolumeChange(block, block), 0);
}

TEST(Measure, VolumesAreKnownInARunWhereverTheSolidLies) {
  QORGeoFactory factory;
  const double ball = 4 * M_PI / 3;  // of radius 1
  const struct {
    QORBody* solid;
    // The hollow ball has 10³ - 5³ = 875 times the unit ball, and the hollow box 20³ = 8000 less a
    // ball of radius 5. The torus has 2π² · 20 · 3² = 360π². The second ball lies far from the
    // origin, where large terms have to cancel out.
    double volume;
  } cases[] = {{Shapes::Sphere(&factory, 5), 125 * ball},
               {Shapes::Sphere(&factory, 5, {300, -200, 7}), 125 * ball},
               {Shapes::HollowBall(&factory, 10, 5), 875 * ball},
               {Shapes::HollowBox(&factory), 8000 - 125 * ball},
               {Shapes::Torus(&factory, 20, 3), 360 * M_PI * M_PI}};
  // The value from QORBeginRun has to go back to QOREndRun. Within this bracket all solids are
  // asked twice, first new and then known. The loop uses EXPECT and not ASSERT, as a return from
  // its middle would leave the run open.
  const unsigned outside = QORBeginRun();
  for (const bool isKnown : {false, true})
    for (const auto& [solid, volume] : cases)
      EXPECT_NEAR(Measures::RoughVolume(solid), volume, 1e-7 * volume) << isKnown;
  QOREndRun(outside);
}

TEST(Measure, FlatAndRoundFacesByHand) {
  OneRun run;
  // This cube has a volume of 1 and stands in as the old body below. The change from it to another
  // body is then that body's volume less 1, which makes QORVolumeChange a measure of whole
  // volumes.
  QORBody* const unit = Shapes::Box(&run.factory, 1, 1, 1);
  // Of the hole between y = x² and y = 10 / 3: half its width, its section, the length of its arc.
  const double half = std::sqrt(10. / 3), section = 4. / 3 * std::pow(half, 3);
  // The parabola runs from -half to half, with half about 1.826. Twice the integral of √(1 + 4x²)
  // from 0 to half gives this formula, about 7.92. The section is about 8.11.
  const double arc = half * std::sqrt(1 + 4 * half * half) + std::asinh(2 * half) / 2;
  // The cone has ends of 9π and π, and a slant height of √(2² + 4²) = √20. Its volume is π · 4 / 3
  // · (9 + 3 + 1). The tube has a ring of 9 - 4 = 5 times π at each end, and walls with radii of 3
  // + 2 = 5 together. The last body is a block of 8 x 8 x 10: the hole takes its section from both
  // ends, and adds a wall as long as arc and chord.
  const struct {
    QORBody* body;
    double area, volume;
  } cases[] = {
      {Shapes::Cone(&run.factory, 3, 1, 4, {40, -30, 20}), M_PI * (10 + 4 * std::sqrt(20)), M_PI * 4 / 3 * 13},
      {Shapes::Tube(&run.factory, 3, 2, 5), M_PI * (2 * 5 + 2 * 5 * 5), M_PI * 5 * 5},
      {Shapes::BoxWithParabolicHole(&run.factory), 2 * (64 - section) + 10 * (32 + arc + 2 * half),
       10 * (64 - section)},
  };
  for (const auto& [body, area, volume] : cases) {
    EXPECT_NEAR(QORMassProperties3DAPP(body).GetArea(), area, 1e-7 * area);
    EXPECT_NEAR(QORVolumeChange(unit, body), volume - 1, 1e-7 * volume);
  }
}

TEST(Position, OnFacesAndInVolumes) {
  OneRun run;
  QORBody* plate = Shapes::RectangleWithHole(&run.factory);
  QORFace* face = Shapes::FaceAt(plate, {1, 1, 0});
  QORTopologicalOperator tools(&run.factory, run.data);
  for (auto [corner, expected] : {std::pair(QORMathPoint(1, 1, 0), QORLocationInner),
                                  std::pair(QORMathPoint(10, 10, 0), QORLocationOuter),  // in the hole
                                  std::pair(QORMathPoint(0, 5, 0), QORLocationOn)}) {
    // Parameters of a plane are lengths; a vertex there gives them.
    QORSurParam place;
    QORBody* point = Point(&run.factory, corner);
    QORListPtrQORCell vertices;
    point->GetCells(0, vertices);
    // An ASSERT, as a failed call would leave the parameters without a meaning for the question
    // after it.
    ASSERT_EQ(vertices[1]->CastToVertex()->GetParamOnFace(face, place), 0);
    EXPECT_EQ(tools.CalculatePosition(face, place), expected);
  }
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORListPtrQORCell volumes;
  box->GetCells(3, volumes);
  QORPositionPtClientVol position;
  position.SetVolume(volumes[1]->CastToVolume());
  // Here the answers are written as plain codes: -1 for the point within the box, 2 for the one on
  // its top at z = 10, and 1 for the one above.
  for (auto [z, expected] : {std::pair(5., -1), std::pair(10., 2), std::pair(11., 1)}) {
    position.SetPoint({5, 5, z});
    position.Run();
    EXPECT_EQ(position.GetPosition(), expected);
  }
}

// A tube of radius 5 round a hole of 1, asked all round: close to its walls and far from them.
TEST(Position, BesideRoundWalls) {
  OneRun run;
  QORListPtrQORCell volumes;
  Shapes::Tube(&run.factory, 5, 1, 10)->GetCells(3, volumes);
  QORPositionPtClientVol position;
  position.SetVolume(volumes[1]->CastToVolume());
  // No radius is exactly 1 or 5, so no point lies on a wall and the answer is either inner or
  // outer. The closest ones are 0.002 off a wall, on both sides of it. At z = 5 the ends of the
  // tube are far away.
  for (const double radius : {0., 0.9, 0.998, 1.002, 1.1, 3., 4.9, 4.998, 5.002, 5.1, 9.})
    for (int turn = 0; turn < 24; turn++) {
      position.SetPoint({radius * std::cos(turn), radius * std::sin(turn), 5});
      position.Run();
      EXPECT_EQ(position.GetPosition(), radius > 1 && radius < 5 ? QORLocationInner : QORLocationOuter) << radius;
    }
}

// A hollow ball of radius 100, its wall thinner than any mesh is exact. The hollow had counted as inside here and
// there.
TEST(Position, InTheHollowBehindAThinWall) {
  OneRun run;
  QORBody* const ball = run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, 3, Shapes::Sphere(&run.factory, 100),
                                                          Shapes::SplineBall(&run.factory, 99.98)));
  QORListPtrQORCell volumes;
  ball->GetCells(3, volumes);
  QORPositionPtClientVol position;
  position.SetVolume(volumes[1]->CastToVolume());
  // Counts how many of 200 points on a sphere of the given radius get the expected answer, so that
  // a failure tells how many went wrong, not just that one did.
  const auto count = [&](double radius, int expected) {
    int right = 0;
    for (int turn = 0; turn < 200; turn++) {
      // The heights go from -0.995 to 0.995 in steps of 0.01, and round is the radius of the unit
      // sphere at that height. Equal steps in height cut a sphere into bands of equal area, so the
      // points are spread evenly and miss the poles.
      const double height = turn * 0.01 - 0.995, round = std::sqrt(1 - height * height);
      position.SetPoint({radius * round * std::cos(turn), radius * round * std::sin(turn), radius * height});
      position.Run();
      right += position.GetPosition() == expected;
    }
    return right;
  };
  // The wall reaches from 99.98 to 100. A radius of 50 is deep in the hollow, 99.99 is the middle
  // of the wall, and 1e10 is far beyond the ball. Hollow and far outside both have to count as
  // outer.
  EXPECT_EQ(count(50, QORLocationOuter), 200);
  EXPECT_EQ(count(99.99, QORLocationInner), 200);
  EXPECT_EQ(count(1e10, QORLocationOuter), 200);
}

TEST(Simplify, CoplanarFacesMerge) {
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORBody* line = Shapes::Polyline(&run.factory, {{4, 0, 10}, {4, 10, 10}});
  // The preparing step gets a QORTopData of its own. The journal of the run then belongs to the
  // simplification alone, and can be checked with marked as its input.
  QORBody* marked = run.Result(QORCreateTopDisconnect(&run.factory, QORTopData(), box, line));
  ASSERT_EQ(CountCells(marked, 2), 7);
  QORBody* simple = run.Result(QORCreateTopSimplify(&run.factory, run.data, marked));
  ASSERT_TRUE(simple);
  // The line has split the top, and also the two edges of the box on which it ends: 7 faces and 15
  // edges. Back at 6 and 12, the operator has merged the halves of those edges too, which the
  // count of faces alone would not show.
  EXPECT_EQ(CountCells(simple, 2), 6);
  EXPECT_EQ(CountCells(simple, 1), 12);
  EXPECT_TRUE(JournalIsComplete({marked}, simple, &run.journal));
  // Nothing to merge: a new body all the same, of the same cells.
  QORBody* same = run.Result(QORCreateTopSimplify(&run.factory, QORTopData(), simple));
  ASSERT_TRUE(same);
  EXPECT_NE(same, simple);
  EXPECT_TRUE(same->Contains(Shapes::FaceAt(simple, {5, 5, 10})));
  // What is protected stays.
  auto* kept = QORCreateTopSimplify(&run.factory, QORTopData(), marked);
  kept->SetCellsToProtect(One<QORListPtrQORCell>(Shapes::EdgeAt(marked, {4, 5, 10})));
  EXPECT_EQ(CountCells(run.Result(kept), 2), 7);
}

TEST(Simplify, AHoleCloses) {
  OneRun run;
  QORBody* plate = Shapes::RectangleWithHole(&run.factory);
  QORListPtrQORCell edges;
  plate->GetCells(1, edges);
  QORListPtrQOREdge hole;
  // The edges of the hole are 5 away from its centre and the sides of the plate 10, so a limit of
  // 6 picks the hole without knowing into how many edges it is split.
  for (QORCell* edge : edges)
    if (Measures::Distance(edge, {10, 10, 0}) < 6) hole.Append(edge->CastToEdge());
  auto* removal = QORCreateRemoveEdgePlusOpe(&run.factory, run.data, plate);
  removal->Append(hole);
  QORBody* plain = run.Result(removal);
  ASSERT_TRUE(plain);
  // The area is the full 20 x 20, without the π · 25 that the hole had taken out. The four sides
  // are the only edges left.
  EXPECT_NEAR(Measures::Area(plain), 400, 1e-9);
  EXPECT_EQ(CountCells(plain, 1), 4);
  QORListPtrQOREdge left;
  removal->GetAllTrickyEdges(left);
  EXPECT_EQ(left.Size(), 0);
  EXPECT_TRUE(JournalIsComplete({plate}, plain, &run.journal));
}

TEST(Simplify, SmoothEdgesOfAWireBecomeOne) {
  OneRun run;
  // The first two pieces lie on one line and become a single edge of 10. The corner at (10, 0) is
  // not smooth and stays, so there are 2 edges, and the length is still 10 + 5 = 15.
  QORBody* wire = Shapes::Polyline(&run.factory, {{0, 0, 0}, {3, 0, 0}, {10, 0, 0}, {10, 5, 0}});
  QORBody* clean = run.Result(QORCreateTopCleanCrvOperator(&run.factory, run.data, wire));
  ASSERT_TRUE(clean);
  EXPECT_EQ(CountCells(clean, 1), 2);
  EXPECT_NEAR(Measures::Length(clean), 15, 1e-9);
  EXPECT_TRUE(JournalIsComplete({wire}, clean, &run.journal));
}

TEST(Check, RealPartsAreSound) {
  for (const std::string& part : Parts::List()) {
    SCOPED_TRACE(part);
    OneRun run;
    auto* checker = QORCreateBodyChecker(&run.factory, run.data, Parts::Read(&run.factory, part));
    run.Result(checker);
    // A true result means that this checker finds the body sound. With the intersection checkers
    // below it is the other way round: true means that they have found something.
    EXPECT_TRUE(checker->GetLogicalResult()) << checker->GetNbDiagnoses() << " faults";
  }
  // With no parts the loop above does nothing, and the test would pass without a single check. It
  // reports itself as skipped instead.
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
}

TEST(Check, FacesThatMeetWhereTheyShouldNot) {
  OneRun run;
  QORBody* floor = Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0});
  struct Case {
    const char* name;
    QORBody* other;
    int type;  // 0 = none
  };
  // The floor lies at z = 0. The plate through it reaches from z = -5 to 5, and type 2 holds as
  // well when the cut ends within the floor. A plate that begins at z = 0 only touches it with its
  // edge, type 3. The last one shares a square of 5 x 5 with it in the same plane, type 7.
  const Case cases[] = {{"apart", Shapes::Plate(&run.factory, {0, 0, 1}, {10, 0, 0}, {0, 10, 0}), 0},
                        {"through", Shapes::Plate(&run.factory, {5, 0, -5}, {0, 10, 0}, {0, 0, 10}), 2},
                        {"through, ending inside", Shapes::Plate(&run.factory, {5, 4, -5}, {0, 2, 0}, {0, 0, 10}), 2},
                        {"standing on it", Shapes::Plate(&run.factory, {5, 0, 0}, {0, 10, 0}, {0, 0, 10}), 3},
                        {"overlapping", Shapes::Plate(&run.factory, {5, 5, 0}, {10, 0, 0}, {0, 10, 0}), 7}};
  for (const Case& expected : cases) {
    SCOPED_TRACE(expected.name);
    auto* checker =
        QORCreateShellIntersectionChecker(&run.factory, run.data, Together(&run.factory, {floor, expected.other}));
    // Has to be set before the run: the body that comes back, checked at the end of the loop, is
    // asked for here.
    checker->SetTopologicalResultMode(1);
    QORBody* places = run.Result(checker);
    EXPECT_EQ(checker->GetLogicalResult(), expected.type != 0);
    ASSERT_EQ(checker->GetNbDiagnoses(), expected.type ? 1 : 0);
    // Diagnoses count from 0, unlike the cells in lists. The plates that lie apart have none, so
    // there is nothing to ask for at index 0.
    if (!expected.type) continue;
    EXPECT_EQ(checker->GetDiagnosis(0)->GetType(), expected.type);
    EXPECT_TRUE(checker->GetDiagnosis(0)->IsKind(4));
    EXPECT_TRUE(places);
  }
}

// A plate goes through the floor from one of its corners on. A wall that joins both there makes it their common one.
TEST(Check, FacesWithACommonCornerAreNotDisjoint) {
  OneRun run;
  for (const bool isJoined : {false, true}) {
    QORListPtrQORBody plates;
    plates.Append(Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0}));
    // This plate runs along the diagonal and rises by 5 on its way, while it reaches down by 10.
    // It cuts the floor from (0, 0, 0) to (5, 5, 0), so the cut begins right at the corner. The
    // third plate has an edge in common with each of the two, which is what makes the corner a
    // single vertex.
    plates.Append(Shapes::Plate(&run.factory, {0, 0, 0}, {5, 5, 5}, {0, 0, -10}));
    if (isJoined) plates.Append(Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 0, -10}));
    QORBody* const body = run.Result(QORCreateTopAssemble(&run.factory, QORTopData(), plates));
    for (const bool onlyDisjoint : {false, true}) {
      auto* checker = QORCreateShellIntersectionChecker(&run.factory, run.data, body);
      checker->SetOnlyDisjoinFaces(onlyDisjoint);
      run.Result(checker);
      // Only the joined pair is left out, and only when disjoint faces alone are asked for. In the
      // other three cases the crossing is reported, even where both faces share the corner.
      EXPECT_EQ(checker->GetNbDiagnoses(), isJoined && onlyDisjoint ? 0 : 1) << isJoined << onlyDisjoint;
    }
  }
}

// Two plates go through the floor. Asked about the first and about one beside the floor, the checker tells of the
// first.
TEST(Check, OnlyPairsThatAreAskedFor) {
  OneRun run;
  QORListPtrQORBody plates;
  plates.Append(Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0}));
  // All three stand from z = -1 to 1. Those at x = 3 and 6 cut the floor, which ends at 10, and
  // the one at 12 misses it.
  for (const double x : {3., 6., 12.}) plates.Append(Shapes::Plate(&run.factory, {x, 2, -1}, {0, 5, 0}, {0, 0, 2}));
  QORBody* const body = run.Result(QORCreateTopAssemble(&run.factory, QORTopData(), plates));
  const auto faceAt = [&](double x, double z) { return Shapes::FaceAt(body, {x, 4, z}); };
  auto* checker = QORCreateShellIntersectionChecker(&run.factory, run.data, body);
  // The faces are looked up in the assembled body, as the checker works on its cells. The crossing
  // at x = 6 is named in no pair and must not be reported. The pair with x = 12 is asked about but
  // does not meet.
  for (const double x : {3., 12.}) checker->AddPair(faceAt(1, 0), faceAt(x, .5));
  run.Result(checker);
  ASSERT_EQ(checker->GetNbDiagnoses(), 1);
  QORCell* cells[2];
  checker->GetDiagnosis(0)->GetCells(cells[0], cells[1]);
  // Which of the two cells comes first in a diagnosis is left open, so both places are looked at.
  EXPECT_TRUE(cells[0] == faceAt(3, .5) || cells[1] == faceAt(3, .5));
}

// A pin of a fifth of a micrometre close above a plate: the mesher takes no sag as small as would suit it.
TEST(Check, TinyFacesNearOthers) {
  OneRun run;
  QORBody* const plate = Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0});
  for (const bool isThrough : {false, true}) {
    // The pin is 2e-4 high. Begun at -1e-4 it ends at 1e-4 and passes through the plate, and begun
    // at 2e-3 it stays clear of it.
    QORBody* const pin = Shapes::Cylinder(&run.factory, 1e-4, 2e-4, {5, 5, isThrough ? -1e-4 : 2e-3});
    auto* checker = QORCreateShellIntersectionChecker(&run.factory, run.data, Together(&run.factory, {plate, pin}));
    run.Result(checker);
    EXPECT_EQ(checker->GetLogicalResult(), isThrough);
  }
}

// A plate from below reaches the lowest line of a trough, or ends a micrometre before it: near enough for a close look
// at both.
TEST(Check, PlatesThatJustReachASplineFace) {
  OneRun run;
  QORBody* const trough = Shapes::Trough(&run.factory, 1, 4);
  for (const double top : {-1e-3, 1e-3}) {
    // The plate begins at top - 1 and is 1 high, so its upper edge lies at z = top: 0.001 below
    // the lowest line, or 0.001 above it and through the face.
    QORBody* const plate = Shapes::Plate(&run.factory, {-.5, 2, top - 1}, {1, 0, 0}, {0, 0, 1});
    auto* checker = QORCreateShellIntersectionChecker(&run.factory, run.data, Together(&run.factory, {trough, plate}));
    run.Result(checker);
    EXPECT_EQ(checker->GetLogicalResult(), top > 0);
  }
}

// A plate stands on a corner of a trough. Its lower edge leaves that one upwards, and passes through the face again
// after four fifths of its way: the corner that both share tells nothing of it.
TEST(Check, AnEdgeThatLeavesACornerAndComesBack) {
  OneRun run;
  const QORMathVector along(1.5, 2, -.6);
  // The lower edge meets the face again at 0.8 of the full way. Cut off at 0.7 it has only the
  // corner in common with it, while at its full length it goes beyond that place.
  for (const double share : {.7, 1.}) {
    QORListPtrQORBody sheets;
    sheets.Append(Shapes::Trough(&run.factory, 1, 4));
    // This plate shares a side with the trough and an upright edge with the next plate, and so
    // joins the two at their corner. The trough has 4 vertices, and each plate adds 2, which makes
    // the 8 asserted below. A corner that was not merged would give more.
    sheets.Append(Shapes::Plate(&run.factory, {-1, 0, .5}, {0, 4, 0}, {0, 0, 1}));
    sheets.Append(Shapes::Plate(&run.factory, {-1, 0, .5}, along * share, {0, 0, 1}));
    QORBody* const body = run.Result(QORCreateTopAssemble(&run.factory, QORTopData(), sheets));
    ASSERT_EQ(CountCells(body, 0), 8);  // the corner is one of all three
    auto* checker = QORCreateShellIntersectionChecker(&run.factory, run.data, body);
    run.Result(checker);
    EXPECT_EQ(checker->GetLogicalResult(), share == 1);
  }
}

// Two kites pass through each other along their long diagonal. Its ends are corners of both, as two triangles join them
// there, and no edge meets the other kite.
TEST(Check, FacesThatCrossFromCornerToCorner) {
  OneRun run;
  const QORMathPoint first(0, 0, 0), last(10, 0, 0), side(5, -5, 0), below(5, 0, -5);
  QORListPtrQORBody sheets;
  sheets.Append(Shapes::FlatFace(&run.factory, {first, side, last, {5, 5, 0}}));
  sheets.Append(Shapes::FlatFace(&run.factory, {first, below, last, {5, 0, 5}}));
  // Each triangle has one edge in common with either kite, which makes the end a single vertex of
  // both. The six vertices are the two ends, side, below, and the one remaining tip of each kite.
  for (const QORMathPoint& end : {first, last}) sheets.Append(Shapes::FlatFace(&run.factory, {end, side, below}));
  QORBody* const body = run.Result(QORCreateTopAssemble(&run.factory, QORTopData(), sheets));
  ASSERT_EQ(CountCells(body, 0), 6);
  auto* checker = QORCreateShellIntersectionChecker(&run.factory, run.data, body);
  run.Result(checker);
  ASSERT_EQ(checker->GetNbDiagnoses(), 1);
  // The same type as for plates that go right through each other, although no edge of one kite
  // passes through the other.
  EXPECT_EQ(checker->GetDiagnosis(0)->GetType(), 2);
}

// A plate leans over a face with a bulge in its middle, from a corner of both on, and lies 4.25 above it there. A bulge
// four ninths as high as its volume passes through the plate in a closed line, which no edge tells of.
TEST(Check, ABulgeThroughAPlateOnTheSameCorner) {
  OneRun run;
  const QORMathPoint corner(0, 0, 10), beside(17, 0, 10), above(17, 0, 14.25);
  // Four ninths of 8 are about 3.6, which stays below the plate at 4.25. Four ninths of 12 are
  // about 5.3, and the bulge comes out above it. The 10 in the expectation only tells these two
  // cases apart.
  for (const double bulge : {8., 12.}) {
    QORListPtrQORBody sheets;
    QORBody* const block = Shapes::BulgedBlock(&run.factory, bulge);
    sheets.Append(Shapes::Copy(&run.factory, Shapes::FaceAt(block, {1, 1, 10})));
    // This upright triangle has an edge in common with the face and another with the leaning
    // plate, so that the corner becomes one vertex of both. The face brings 4 vertices and the two
    // flat sheets 3 more, 7 in all.
    sheets.Append(Shapes::FlatFace(&run.factory, {corner, beside, above}));
    sheets.Append(Shapes::FlatFace(&run.factory, {corner, above, {17, 17, 18.5}, {0, 17, 14.25}}));
    QORBody* const body = run.Result(QORCreateTopAssemble(&run.factory, QORTopData(), sheets));
    ASSERT_EQ(CountCells(body, 0), 7);
    auto* checker = QORCreateShellIntersectionChecker(&run.factory, run.data, body);
    run.Result(checker);
    EXPECT_EQ(checker->GetLogicalResult(), bulge > 10);
  }
}

TEST(Check, AFoldIsFoundAlthoughTheFacesAreNeighbours) {
  OneRun run;
  QORBody* floor = Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0});
  QORBody* flap = Shapes::Plate(&run.factory, {0, 0, 0}, {5, 0, 0}, {0, 10, 0});
  QORListPtrQORBody both;
  both.Append(floor);
  both.Append(flap);
  QORBody* folded = run.Result(QORCreateTopAssemble(&run.factory, QORTopData(), both));
  // One domain means that the two plates were joined along x = 0. From this edge both lie in the
  // same plane on the same side, the flap over half of the floor. Without the common edge they
  // would be no neighbours, and the test would ask something else.
  ASSERT_EQ(folded->GetNbDomains(), 1);
  auto* checker = QORCreateBodyChecker(&run.factory, run.data, folded);
  run.Result(checker);
  EXPECT_FALSE(checker->GetLogicalResult());
}

TEST(Check, CrossingWires) {
  OneRun run;
  // The first and the third piece cross at (5, 5), between their ends, while each piece also meets
  // the next one at a corner. A single diagnosis means that the corners do not count.
  QORBody* bow = Shapes::Polyline(&run.factory, {{0, 0, 0}, {10, 10, 0}, {10, 0, 0}, {0, 10, 0}});
  auto* checker = QORPGMCreateWireIntersectionChecker(&run.factory, run.data, bow);
  run.Result(checker);
  ASSERT_EQ(checker->GetNbDiagnoses(), 1);
  EXPECT_EQ(checker->GetDiagnosis(0)->GetLocationCode(), 2);
  EXPECT_TRUE(checker->GetDiagnosis(0)->IsKind(3));
  // A closed triangle: its last piece ends where the first begins. That is a corner like the
  // others and no crossing.
  checker = QORPGMCreateWireIntersectionChecker(
      &run.factory, run.data, Shapes::Polyline(&run.factory, {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 0, 0}}));
  run.Result(checker);
  EXPECT_FALSE(checker->GetLogicalResult());
}

TEST(Check, SmallRadiiAndSmallHoles) {
  OneRun run;
  QORBody* tube = Shapes::Cylinder(&run.factory, 2, 10);
  // This checker comes from Create and goes back through Remove, and not to the run like the
  // operators above.
  QORBodyChecker* checker = QORBodyChecker::Create(&run.factory, run.data, tube);
  QORRawCollint checks;
  checks.Append(2);
  checker->SetChecks(checks);
  // The cylinder has a radius of 2. A limit of 1.9 lets it pass, and 2.1 reports it. Run returns 0
  // both times, so the finding has to be read from GetNumberOfProblems.
  for (auto [radius, problems] : {std::pair(1.9, 0), std::pair(2.1, 1)}) {
    checker->GetChecker2()->SetRules({radius});
    EXPECT_EQ(checker->Run(), 0);
    EXPECT_EQ(checker->GetNumberOfProblems(), problems);
  }
  QORBodyChecker::Remove(checker);
  QORBody* plate = Shapes::RectangleWithHole(&run.factory);  // radius 5
  // Run tells here by its own result whether there is a hole. The limit of 6 lies between the
  // radius of 5 and the diameter of 10, so finding the hole shows that the radius is what is
  // compared.
  EXPECT_EQ(QORDetectMicroHoles(&run.factory, nullptr, plate, 1).Run(), 0);
  EXPECT_EQ(QORDetectMicroHoles(&run.factory, nullptr, plate, 6).Run(), 1);
}

TEST(Simplify, ARibGoes) {
  // The plate is 60 x 40 x 3; one of its three ribs, 2 x 40 x 10, is taken away, the others stay as they are.
  OneRun run;
  QORBody* part = Shapes::RibbedPlate(&run.factory, 3);
  double volume = Measures::Volume(part);
  QORFace* top = Shapes::FaceAt(part, {30, 20, 13});
  QORListPtrQORFace rib;
  // The top stays in the list when its neighbours are added to it. It is one of the three faces
  // counted below, beside the two flanks.
  rib.Append(top);
  top->GetNeighbours(part, rib);
  // Its ends lie in the sides of the plate: only the top and both flanks belong to the rib alone.
  QORListPtrQORFace flanks;
  for (QORFace* face : rib) {
    QORMathVector normal;
    QORSurParam place;
    face->GetInnerParam(place);
    face->EvalNormal(place, normal);
    // The ends face along y and drop out here. The flanks face along x and the top along z, so
    // their normals have hardly any part in y.
    if (std::abs(normal.GetY()) < 0.5) flanks.Append(face);
  }
  ASSERT_EQ(flanks.Size(), 3);
  auto* removal = new QORTopRemoveFace(&run.factory, run.data, part, flanks);
  QORBody* plain = run.Result(removal);
  ASSERT_TRUE(plain);
  EXPECT_NEAR(Measures::Volume(plain), volume - 2 * 40 * 10, 1e-6);
  QORListPtrQORFace left;
  removal->GetRemainingFaces(left);
  EXPECT_EQ(left.Size(), 0);
  EXPECT_TRUE(JournalIsComplete({part}, plain, &run.journal));
}

TEST(Simplify, WhatCannotGoKeepsNothingElse) {
  // Two of three ribs, each 2 x 40 x 10, and the bottom, without which nothing closes.
  OneRun run;
  QORBody* part = Shapes::RibbedPlate(&run.factory, 3);
  const double volume = Measures::Volume(part);
  QORListPtrQORFace faces;
  // The bottom comes first on purpose of the last expectation, which finds it as faces[1], since
  // lists count from 1. After it come the top and both flanks of the ribs at x = 15 and x = 45.
  // The rib at x = 30 is not named.
  for (const QORMathPoint& place :
       {QORMathPoint(30, 20, 0), {15, 20, 13}, {14, 20, 8}, {16, 20, 8}, {45, 20, 13}, {44, 20, 8}, {46, 20, 8}})
    faces.Append(Shapes::FaceAt(part, place));
  auto* removal = new QORTopRemoveFace(&run.factory, run.data, part, faces);
  QORBody* plain = run.Result(removal);
  ASSERT_TRUE(plain);
  // Both ribs go, 2 x 800 = 1600, although the bottom in the same request cannot. One face that
  // has to stay does not hold back the others.
  EXPECT_NEAR(Measures::Volume(plain), volume - 2 * 2 * 40 * 10, 1e-6);
  QORListPtrQORFace left;
  removal->GetRemainingFaces(left);
  ASSERT_EQ(left.Size(), 1);
  EXPECT_EQ(left[1], faces[1]);
}

TEST(Simplify, ABossGoesFromItsPlate) {
  // The plate is 20 x 20 x 5, the boss 10 x 10 x 5; in the second case a hole of radius 2 runs from below up into it.
  for (const bool drilled : {false, true}) {
    SCOPED_TRACE(drilled);
    OneRun run;
    auto combined = [&](int type, QORBody* one, QORBody* other) {
      return run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), type, one, other));
    };
    QORBody* part = combined(1, Shapes::Box(&run.factory, 20, 20, 5), Shapes::Box(&run.factory, 10, 10, 5, {5, 5, 5}));
    // The hole begins at the bottom and ends at z = 8, so 3 of its 8 lie within the boss. Its wall
    // and its end are not among the faces to remove, yet have to be cut back with the boss.
    if (drilled) part = combined(3, part, Shapes::Cylinder(&run.factory, 2, 8, {10, 10, 0}));
    QORListPtrQORFace boss;
    for (const QORMathPoint& place : {QORMathPoint(10, 10, 10), {5, 10, 7}, {15, 10, 7}, {10, 5, 7}, {10, 15, 7}})
      boss.Append(Shapes::FaceAt(part, place));
    QORBody* plain = run.Result(new QORTopRemoveFace(&run.factory, run.data, part, boss));
    ASSERT_TRUE(plain);
    // The plate alone has 20 x 20 x 5 = 2000. When drilled, the hole now goes right through its
    // thickness of 5 and takes 4π · 5, about 62.8.
    EXPECT_NEAR(Measures::Volume(plain), 2000 - (drilled ? 4 * M_PI * 5 : 0), 1e-6);
    EXPECT_TRUE(Measures::IsValid(plain));
    EXPECT_TRUE(drilled || plain->Contains(Shapes::FaceAt(part, {0, 10, 2})));  // untouched
    EXPECT_TRUE(JournalIsComplete({part}, plain, &run.journal));
  }
}

TEST(Heal, GapsOfRealPartsClose) {
  int wide = 0;
  for (const std::string& part : Parts::List()) {
    SCOPED_TRACE(part);
    OneRun run;
    QORBody* solid = Parts::Read(&run.factory, part);
    std::unique_ptr<QORComputeGap> before(QORCreateComputeGap(&run.factory, run.data, solid));
    before->Run();
    auto* heal = QORCreateTopHealOperator(&run.factory, run.data, solid);
    QORBody* healed = run.Result(heal);
    ASSERT_TRUE(healed);
    // When no gap is wider than the resolution, the operator hands back the input itself and not a
    // copy. Such parts are not counted as wide, and the checks below do not apply to them.
    if (before->GetMaxEdgeGap() <= run.factory.GetResolution()) {
      EXPECT_EQ(healed, solid);
      continue;
    }
    wide++;
    QORListPtrQOREdge open;
    QORRawColldouble gaps;
    heal->GetEdgesWithGap(open, gaps);
    std::unique_ptr<QORComputeGap> after(QORCreateComputeGap(&run.factory, run.data, healed));
    after->Run();
    // If all edges were closed, the widest gap has to be within the resolution. If some stay open
    // their gaps remain, and it is only asked that the widest has not grown.
    EXPECT_LT(after->GetMaxEdgeGap(), open.Size() ? before->GetMaxEdgeGap() + 1e-9 : run.factory.GetResolution());
    // A few edges lie on no common curve: their faces touch smoothly side by side, or one ends before it meets the
    // other.
    EXPECT_LE(open.Size(), 4);
    EXPECT_TRUE(Measures::IsValid(healed));
    EXPECT_TRUE(JournalIsComplete({solid}, healed, &run.journal));
  }
  if (!wide) GTEST_SKIP() << "no parts with gaps here";
}

TEST(Check, LayersInContact) {
  // A floor of two faces; a wall through one of them, a wall standing on the other.
  OneRun run;
  QORBody* floor = Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0});
  QORBody* through = Shapes::Plate(&run.factory, {3, 0, -5}, {0, 10, 0}, {0, 0, 10});
  QORBody* standing = Shapes::Plate(&run.factory, {7, 0, 0}, {0, 10, 0}, {0, 0, 10});
  auto* layers = QORCreateTopVoBLayerOperator(&run.factory, run.data,
                                              Together(&run.factory, {floor, through, standing}), QORVUXVoBTool());
  run.Result(layers);
  ASSERT_EQ(layers->GetResults().size(), 2u);
  for (const QORVUXVoBLayerResult& result : layers->GetResults()) {
    QORListPtrQORCell faces;
    result.GetCells(faces);
    EXPECT_TRUE(faces.Locate(Shapes::FaceAt(floor, {5, 5, 0})));
    // Locate gives a position from 1 on, or 0 when the face is absent. The order of the results is
    // left open, so each one tells by its faces which wall it is about.
    bool crossing = faces.Locate(Shapes::FaceAt(through, {3, 5, 1})) > 0;
    EXPECT_EQ(result.GetValidity(), crossing);
    ASSERT_EQ(result.GetContacts().size(), 1u);
    EXPECT_EQ(result.GetContacts().begin()->first,
              crossing ? QORVUXVoBLayerResult::Crossing : QORVUXVoBLayerResult::FaceOnEdge);
    // Either wall meets the floor along a line over its whole depth of 10 in y, whether it passes
    // through or stands on it.
    EXPECT_NEAR(Measures::Length(result.GetContacts().begin()->second), 10, 1e-6);
  }
}

TEST(Heal, ACreaseIsSmoothed) {
  // Two plates with a crease of 4 degrees between them. Bent, they meet smoothly; with the first one frozen, too.
  double rise = 10 * std::tan(4 * M_PI / 180);
  for (bool frozen : {false, true}) {
    OneRun run;
    QORListPtrQORBody plates;
    plates.Append(Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0}));
    plates.Append(Shapes::Plate(&run.factory, {10, 0, 0}, {10, 0, rise}, {0, 10, 0}));
    QORBody* roof = run.Result(QORCreateTopAssemble(&run.factory, QORTopData(), plates));
    QOREdge* crease = Shapes::EdgeAt(roof, {10, 5, 0});
    QORFace* first = Shapes::FaceAt(roof, {5, 5, 0});
    QORHealing* healing = QORCreateHealing(&run.factory, run.data, roof);
    healing->Add(crease, 1);
    if (frozen) healing->SetFrozenFaces(One<QORListPtrQORFace>(first));
    QORBody* smooth = run.Result(healing);
    ASSERT_TRUE(smooth);
    EXPECT_LT(healing->GetG1MaxError(), 0.01);
    EXPECT_LT(healing->GetG0MaxError(), 1e-4);
    bool done = false;
    EXPECT_EQ(healing->GetEdgeStatus(crease, done), 0);
    EXPECT_TRUE(done);
    EXPECT_TRUE(Measures::IsValid(smooth));
    // Compares the surfaces themselves: a frozen face keeps the very same one, and a face that was
    // bent has another.
    EXPECT_EQ(Shapes::FaceAt(smooth, {5, 5, 0})->GetSurface() == first->GetSurface(), frozen);
    // With the first plate frozen the second one has to take up the whole crease alone, so its far
    // end may move further.
    EXPECT_NEAR(Measures::Distance(smooth, {20, 5, rise}), 0, frozen ? 1 : 0.5);  // nearly where it was
    EXPECT_TRUE(JournalIsComplete({roof}, smooth, &run.journal));
  }
}

// At the far end of the second plate stands a wall. It is no part of the crease, and holds its edge.
TEST(Heal, AWallBesideACreaseStaysJoined) {
  OneRun run;
  const double rise = 10 * std::tan(4 * M_PI / 180);
  QORListPtrQORBody plates;
  plates.Append(Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0}));
  plates.Append(Shapes::Plate(&run.factory, {10, 0, 0}, {10, 0, rise}, {0, 10, 0}));
  plates.Append(Shapes::Plate(&run.factory, {20, 0, rise}, {0, 0, 10}, {0, 10, 0}));
  QORBody* const roof = run.Result(QORCreateTopAssemble(&run.factory, QORTopData(), plates));
  QORHealing* const healing = QORCreateHealing(&run.factory, run.data, roof);
  healing->Add(Shapes::EdgeAt(roof, {10, 5, 0}), 1);
  QORBody* const smooth = run.Result(healing);
  ASSERT_TRUE(smooth);
  EXPECT_LT(healing->GetG1MaxError(), 0.5);
  // Still one domain: the wall has not come off the plate that was bent beside it.
  EXPECT_EQ(smooth->GetNbDomains(), 1);
  EXPECT_TRUE(Measures::IsValid(smooth));
  QORFace* const wall = Shapes::FaceAt(smooth, {20, 5, rise + 5});
  // The wall is still found at its old place with its full 10 x 10, so it was neither moved nor
  // trimmed.
  EXPECT_NEAR(Measures::Area(wall), 100, 1e-6);
  // The bent plate has to pass through both ends and the middle of the common edge. A plate that
  // met the wall at its corners only, and sagged between them, would fail at y = 5.
  for (const double y : {0., 5., 10.})
    EXPECT_LT(Measures::Distance(Shapes::FaceAt(smooth, {15, 5, rise / 2}), {20, y, rise}), 0.01);
  EXPECT_TRUE(JournalIsComplete({roof}, smooth, &run.journal));
}

// Its edges are either smooth or corners. It took minutes, and real parts for ever.
TEST(Heal, WhereNothingIsToBeBentTheBodyStays) {
  OneRun run;
  QORBody* const sheet = Shapes::BentSheet(&run.factory);
  QORHealing* const healing = QORCreateHealing(&run.factory, run.data, sheet);
  healing->Add(sheet->GetEdges(), 1);
  // The same body comes back and not a copy, unlike with QORCreateTopSimplify, which gives a new
  // one even if there is nothing to merge.
  EXPECT_EQ(run.Result(healing), sheet);
  bool done = false;
  EXPECT_EQ(healing->GetEdgeStatus(Shapes::EdgeAt(sheet, {30, 10, 0}), done), 0);  // where the bend begins
  // An edge that was smooth from the start counts as done, although nothing was bent for it.
  EXPECT_TRUE(done);
}

TEST(Heal, ACornerStaysACorner) {
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  auto* healing = new QORAdvGenericHealing(box);
  // The two faces meet at a right angle in this edge. It is not smoothed: the volume stays at
  // 1000, and the edge is reported as open, which is how a caller learns that it was left as it
  // is.
  healing->AddEdge(Shapes::EdgeAt(box, {5, 0, 10}));
  QORBody* same = run.Result(healing);
  ASSERT_TRUE(same);
  EXPECT_NEAR(Measures::Volume(same), 1000, 1e-9);
  QORListPtrQOREdge open;
  healing->GetOpenEdges(open);
  EXPECT_EQ(open.Size(), 1);
}
