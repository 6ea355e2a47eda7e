// What the steps of a run ask about edges and faces of the part.
#include <gtest/gtest.h>

#include <cmath>

#include "Ground/GeoUtil.h"
#include "Ground/SortUtil.h"
#include "Operators/Fillet.h"
#include "Run/Operation.h"
#include "ThinSolids.h"
#include "Walls/AnalyzeUtil.h"
#include "Walls/BodyAnalyzer.h"
#include "Walls/FacesGroup.h"
#include "Walls/Pairing.h"

using GeoUtil = QORAutoMidSurfaceGeoUtil;
using AnalyzeUtil = QORAutoMidSurfaceAnalyzeUtil;

namespace {

/// A part, and the context of a run on it.
struct Asked {
  // iMake is a plain function pointer, so a lambda passed here must not capture anything. Bodies
  // that need extra input are built inside the lambda.
  explicit Asked(QORBody* (*iMake)(QORGeoFactory*)) : part(iMake(&factory)), run(&factory, part, nullptr) {}
  QOREdge* EdgeAt(const QORMathPoint& iPoint) const { return Shapes::EdgeAt(part, iPoint); }
  QORFace* FaceAt(const QORMathPoint& iPoint) const { return Shapes::FaceAt(part, iPoint); }
  // Keeps the order of the points. These lists count from 1, so the edge of the first point is
  // [1].
  QORListPtrQOREdge EdgesAt(std::initializer_list<QORMathPoint> iPoints) const {
    QORListPtrQOREdge edges;
    for (const QORMathPoint& point : iPoints) edges.Append(EdgeAt(point));
    return edges;
  }
  // Members are initialised in the order they are declared: the part is made with the factory, run
  // takes both, and context is read from run. Reordering them would use a member before it exists.
  QORGeoFactory factory;
  QORBody* part;
  QORAutoMidSurfaceOpeImpl run;
  QORkyvAutoMidSurfaceContext* context = run.GetContext();
};

// The profile lies in the xz plane and is drawn along y. It is taken by value because its first
// point is appended again to close it, so it must not be empty. With the default length of 30,
// points at y = 15 lie halfway along the bar.
QORBody* BarOf(QORGeoFactory* iFactory, std::vector<QORMathPoint> iProfile, double iLength = 30) {
  iProfile.push_back(iProfile.front());
  return Shapes::Bar(iFactory, iProfile, {0, iLength, 0});
}
// A block 9 wide and 5 high whose groove runs from x = 4 to 6 and from z = 3 up to the top.
QORBody* Grooved(QORGeoFactory* iFactory) {
  return BarOf(iFactory, {{0, 0, 0}, {9, 0, 0}, {9, 0, 5}, {6, 0, 5}, {6, 0, 3}, {4, 0, 3}, {4, 0, 5}, {0, 0, 5}});
}
// The top lies at z = 3 up to x = 5 and at z = 5 beyond it, so the riser is 2 high.
QORBody* Stepped(QORGeoFactory* iFactory) {
  return BarOf(iFactory, {{0, 0, 0}, {9, 0, 0}, {9, 0, 5}, {5, 0, 5}, {5, 0, 3}, {0, 0, 3}});
}
// The angles are 90 degrees at (9, 0) and 45 degrees at the other two corners.
QORBody* Prism(QORGeoFactory* iFactory) { return BarOf(iFactory, {{0, 0, 0}, {9, 0, 0}, {9, 0, 9}}); }

// Edges and faces are given by a point on each; edges[i] borders faces[i]. Both edges may be the
// same one, which then asks how its two faces meet.
struct TurnCase {
  const char* name;
  QORBody* (*make)(QORGeoFactory*);
  QORMathPoint edges[2], faces[2];
  int convexity;
  bool isStep;
};
// Groove and Step both expect FreeForm, so only isStep tells them apart. Groove and Walls use the
// same body: the first takes the tops on either side, the second the facing walls with the edges
// at their feet.
const TurnCase turnCases[] = {
    {"Edge", ThinSolids::Bracket, {{0, 15, 0}, {0, 15, 0}}, {{25, 15, 0}, {0, 15, 20}}, GeoUtil::Convex, false},
    {"Corner", ThinSolids::Bracket, {{2, 15, 2}, {2, 15, 2}}, {{25, 15, 2}, {2, 15, 20}}, GeoUtil::Concave, false},
    {"Groove", Grooved, {{4, 15, 5}, {6, 15, 5}}, {{2, 15, 5}, {8, 15, 5}}, GeoUtil::FreeForm, false},
    {"Walls", Grooved, {{4, 15, 3}, {6, 15, 3}}, {{4, 15, 4}, {6, 15, 4}}, GeoUtil::Undetermined, false},
    {"Step", Stepped, {{5, 15, 3}, {5, 15, 5}}, {{2, 15, 3}, {8, 15, 5}}, GeoUtil::FreeForm, true},
};

}  // namespace

class TurnOf : public testing::TestWithParam<TurnCase> {};
TEST_P(TurnOf, FacesIsKnown) {
  const TurnCase& expected = GetParam();
  const Asked asked(expected.make);
  QORListPtrQOREdge edges[2];
  QORListPtrQORFace faces[2];
  for (const int i : {0, 1})
    edges[i].Append(asked.EdgeAt(expected.edges[i])), faces[i].Append(asked.FaceAt(expected.faces[i]));
  int convexity = -1;
  short isStep;
  // The assertion ends the test on failure, so convexity and isStep are compared only after the
  // call has returned S_OK.
  ASSERT_EQ(GeoUtil::ComputeConvexity(asked.context, edges[0], faces[0], edges[1], faces[1], convexity, nullptr, false,
                                      &isStep),
            S_OK);
  EXPECT_EQ(convexity, expected.convexity);
  EXPECT_EQ(isStep, expected.isStep);
}
// The case name becomes part of the test name, so it must be unique and made of letters and
// digits.
INSTANTIATE_TEST_SUITE_P(AutoMidSurface, TurnOf, testing::ValuesIn(turnCases),
                         [](const auto& iCase) { return iCase.param.name; });

TEST(EdgesOfThePart, TellHowTheyTurn) {
  const Asked asked(ThinSolids::Bracket);
  int convexity;
  EXPECT_EQ(GeoUtil::ComputeEdgesConvexity(asked.context, asked.EdgesAt({{0, 15, 0}, {50, 15, 0}}), convexity), S_OK);
  EXPECT_EQ(convexity, GeoUtil::Convex);
  // One convex and one concave edge have no common answer, which is expected as Undetermined with
  // S_OK, not as an error.
  EXPECT_EQ(GeoUtil::ComputeEdgesConvexity(asked.context, asked.EdgesAt({{0, 15, 0}, {2, 15, 2}}), convexity), S_OK);
  EXPECT_EQ(convexity, GeoUtil::Undetermined);
  double angle, distance = -1;
  EXPECT_EQ(GeoUtil::ComputeMaxEdgeAngle(asked.context, asked.EdgesAt({{2, 15, 2}}), angle), S_OK);
  EXPECT_NEAR(angle, QORPIBY2, 1e-6);
  // A lone right angle yields S_FALSE, and the -1 set above must survive: the output is left alone
  // when there is nothing to report.
  EXPECT_EQ(GeoUtil::ComputeMinEdgeAngle(asked.context, asked.EdgesAt({{0, 15, 0}}), 2, distance), S_FALSE);
  EXPECT_EQ(distance, -1);
  const Asked sharp(Prism);
  // The edge at x = 9 has 90 degrees, the one at x = 0 has 45. The sharper one decides: 2 /
  // tan(22.5 degrees) is about 4.83, the distance from the edge at which a circle of radius 2
  // touches both faces.
  EXPECT_EQ(GeoUtil::ComputeMinEdgeAngle(sharp.context, sharp.EdgesAt({{9, 15, 0}, {0, 15, 0}}), 2, distance), S_OK);
  EXPECT_NEAR(distance, 2 / std::tan(QORPI / 8), 1e-6);
}

TEST(EdgesOfThePart, FormChains) {
  const Asked asked(ThinSolids::Plate);
  const QORListPtrQOREdge row = asked.EdgesAt({{50, 60, 0}, {50, 0, 0}, {0, 30, 0}});  // the last one lies between
  QORListPtrQOREdge chain;
  QORListPtrQORVertex ends;
  ASSERT_EQ(GeoUtil::SortEdgesAndGetExtremities(row, chain, ends), S_OK);
  // The two long edges share no vertex, so the short one must move from third to second place to
  // link them.
  EXPECT_EQ(chain[2], asked.EdgeAt({0, 30, 0}));
  QORVertex *start, *end;
  ASSERT_EQ(GeoUtil::GetChainEndVertices(chain, start, end), S_OK);
  EXPECT_EQ(start, ends[1]);
  EXPECT_EQ(end, ends[2]);
  // The fourth edge of the lower face closes the loop, which leaves no end vertices to return.
  chain.Append(asked.EdgeAt({100, 30, 0}));
  EXPECT_EQ(GeoUtil::GetChainEndVertices(chain, start, end), E_FAIL);  // closed

  const QORListPtrQOREdge apart = asked.EdgesAt({{50, 0, 0}, {50, 60, 0}, {50, 0, 2}});
  // The chain still holds four edges. Emptying it lets the size check show that a failed sort adds
  // nothing.
  chain.RemoveAll();
  EXPECT_EQ(GeoUtil::SortEdgesByConnexity(apart, chain), E_FAIL);
  EXPECT_EQ(chain.Size(), 0);
  // Of all pairs only the two of one side face lie 2 apart.
  QORListPtrListPOfQOREdge ones, others;
  const QORListPtrQOREdge below = asked.EdgesAt({{50, 0, 0}, {50, 60, 0}}), above = asked.EdgesAt({{50, 0, 2}});
  // below[1] lies 2 under the edge above, while below[2] is about 60 away. With 3 passed as the
  // distance, one group on each side is expected.
  ASSERT_EQ(GeoUtil::FindConnectedEdgeGroups(asked.context, below, above, 3, ones, others), S_OK);
  ASSERT_EQ(ones.Size(), 1);
  EXPECT_EQ((*ones[1])[1], below[1]);
  // The inner lists are held by pointer and are deleted here by the caller.
  delete ones[1], delete others[1];
  double distance;
  EXPECT_EQ(GeoUtil::ComputeDistanceBetweenFaces(asked.context, below, asked.EdgesAt({{50, 0, 0}}), distance), E_FAIL);
}

TEST(EdgesOfThePart, KnowTheWayIntoTheirFaces) {
  const Asked asked(ThinSolids::Plate);
  // Takes both large faces and three edges of each. Adding out to the middle of the face gives a
  // point on the edge, so out also tells the way from inside to that edge.
  for (const QORMathPoint& inside : {QORMathPoint(50, 30, 0), QORMathPoint(50, 30, 2)})
    for (const QORMathVector& out : {QORMathVector(50, 0, 0), QORMathVector(-50, 0, 0), QORMathVector(0, 30, 0)}) {
      QOREdge* const edge = asked.EdgeAt(inside + out);
      QORCrvParam place;
      QORMathPoint point;
      QORMathVector way;
      edge->GetParam(1, place);
      ASSERT_EQ(GeoUtil::ComputeDirectionInFaceAtEdge(asked.context, place, edge, asked.FaceAt(inside), point, way),
                S_OK);
      // The sum vanishes only if way is opposite to out: at (100, 30, 0) out points along (1, 0,
      // 0), so way must be (-1, 0, 0).
      EXPECT_NEAR((way + QORMathDirection(out)).Norm(), 0, 1e-9);
    }
}

TEST(FacesOfThePart, FaceEachOther) {
  const Asked wedge(ThinSolids::Wedge);
  QORListPtrQORFace sides;
  sides.Append(wedge.FaceAt({50, 30, 1.5})), sides.Append(wedge.FaceAt({50, 30, -1.5}));
  AnalyzeUtil::Facing facing;
  ASSERT_EQ(AnalyzeUtil::ComputePairingType(wedge.context, sides[1], sides[2], wedge.part, facing), S_OK);
  EXPECT_EQ(facing.type, QORAutoMidSurfacePairing::Mirror);
  // The sides lie at z = 1.5 and -1.5 here, so the plane between them is z = 0. Any origin in that
  // plane describes it, hence (7, 7, 0).
  EXPECT_EQ(AnalyzeUtil::ComparePlanes(wedge.context, facing.plane, QORMathPlane({7, 7, 0}, QORMathK)), 1);
  // The sides mirror each other but are not parallel, so the answer is S_FALSE, a plain no and not
  // an error.
  EXPECT_EQ(AnalyzeUtil::IsExactPair(wedge.context, sides[1], sides[2], wedge.part), S_FALSE);
  EXPECT_EQ(AnalyzeUtil::ComputePairingType(wedge.context, sides[1], wedge.FaceAt({100, 30, 0}), wedge.part, facing),
            E_FAIL);
}

TEST(FacesOfThePart, AreFilletsOrPlanes) {
  const Asked sheet(Shapes::BentSheet);
  int fillets = 0, planes = 0;
  for (QORFace* face : sheet.part->GetFaces()) {
    double radius, other;
    int convexity;
    QORListPtrQORFace supports[2];
    if (AnalyzeUtil::IsFillet(sheet.context, sheet.part, face, radius, other, &convexity, supports)) {
      fillets++;
      // The sheet is 2 thick, so the bend has radius 3 inside and 3 + 2 = 5 outside. A positive
      // convexity marks the outer one.
      EXPECT_NEAR(radius, convexity > 0 ? 5 : 3, 1e-6);
      EXPECT_EQ(supports[0].Size() + supports[1].Size(), 2);
    }
    planes += AnalyzeUtil::IsPlanarFace(sheet.context, sheet.part, face);
  }
  EXPECT_EQ(fillets, 2);
  // Together with the two fillets this accounts for every face of the sheet.
  EXPECT_EQ(planes, sheet.part->GetFaces().Size() - 2);
}

TEST(FacesOfThePart, AreTheEndsOfAProfile) {
  struct {
    QORBody* (*make)(QORGeoFactory*);
    int trust;
  } const cases[] = {
      // An angle drawn along its length, the same with a boss at one side, and a plate.
      {[](QORGeoFactory* iFactory) {
         return BarOf(iFactory, {{0, 0, 0}, {50, 0, 0}, {50, 0, 2}, {2, 0, 2}, {2, 0, 40}, {0, 0, 40}}, 200);
       },
       3},
      {[](QORGeoFactory* iFactory) {
         // The angle has a section of 50 x 2 + 2 x 38 = 176, which over 200 gives 35200. The box
         // adds 20 x 60 x 10 = 12000, and the expected trust drops from 3 to 2.
         return Shapes::Combined(
             iFactory, 1, BarOf(iFactory, {{0, 0, 0}, {50, 0, 0}, {50, 0, 2}, {2, 0, 2}, {2, 0, 40}, {0, 0, 40}}, 200),
             Shapes::Box(iFactory, 20, 60, 10, {10, 60, -10}));  // 12000 beside 35200
       },
       2},
      {ThinSolids::Plate, 0},
  };
  for (const auto& expected : cases) {
    const Asked asked(expected.make);
    bool yes;
    int trust;
    QORAutoMidSurfaceBodyAnalyzer::IsProfiled(asked.context, asked.part, 2, asked.part->GetFaces(), yes, trust);
    // A trust of 0 stands for a part that is not profiled, so yes needs no column of its own.
    EXPECT_EQ(yes, expected.trust > 0);
    EXPECT_EQ(trust, expected.trust);
  }
}

TEST(FacesOfThePart, AreRoundingsWithTheirRadius) {
  const Asked asked([](QORGeoFactory* iFactory) {
    QORBody* const plate = ThinSolids::Plate(iFactory);
    QORListPtrQOREdge corners;
    corners.Append(Shapes::EdgeAt(plate, {0, 0, 1})), corners.Append(Shapes::EdgeAt(plate, {100, 60, 1}));
    // The radius and the ribbon are handed over by address, so both stay in scope until Run has
    // finished.
    QORDynFilletRadius radius(7);
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&radius);
    QORDynEdgeFilletRibbon ribbon(corners, radii, 1, {});
    const std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(iFactory, QORTopData(), plate));
    fillet->Append(&ribbon);
    fillet->Run();
    // The result is fetched before the operator is destroyed at the end of the lambda; the body is
    // used long after that.
    return fillet->GetResult();
  });
  int roundings = 0;
  for (QORFace* face : asked.part->GetFaces()) {
    int convexity;
    short hasRadius;
    double radius;
    // This overload takes the persistent body and tells through hasRadius whether radius holds a
    // value.
    if (!AnalyzeUtil::IsFillet(asked.context, asked.context->GetInputPersistentBody(), face, convexity, hasRadius,
                               radius, nullptr))
      continue;
    roundings++;
    EXPECT_TRUE(hasRadius);
    EXPECT_NEAR(radius, 7, 1e-6);
    EXPECT_GT(convexity, 0);
  }
  EXPECT_EQ(roundings, 2);
}

TEST(FacesOfThePart, ComeInTheOrderOfTheirArea) {
  const Asked asked(ThinSolids::Plate);  // 100 x 60 x 2
  const auto faces = [&](std::initializer_list<QORMathPoint> iPoints) {
    QORListPtrQORFace found;
    for (const QORMathPoint& point : iPoints) found.Append(asked.FaceAt(point));
    return found;
  };
  // The areas are 6000 for top, 200 for front and 200 + 120 = 320 for sides, which shows that a
  // list counts with its sum.
  const QORListPtrQORFace top = faces({{50, 30, 2}}), sides = faces({{50, 0, 1}, {0, 30, 1}}),
                          front = faces({{50, 0, 1}});
  const auto compare = [&](const QORListPtrQORFace& iOnes, const QORListPtrQORFace& iOthers, double iMargin = 1) {
    return QORAutoMidSurfaceSortUtil::CompareFacesByArea(asked.context, iOnes, iOthers, iMargin);
  };
  EXPECT_EQ(compare(top, sides), 1);
  EXPECT_EQ(compare(front, sides), -1);
  // The difference of 120 is within the margin of 121, so the two count as equal.
  EXPECT_EQ(compare(front, sides, 121), 0);  // 200 and 320
  // An empty list is accepted and ranks below one with faces.
  EXPECT_EQ(compare({}, front), -1);
}

TEST(WallsOfThePart, KnowTheirOutlineAndWhatIsBeside) {
  const struct {
    QORBody* (*make)(QORGeoFactory*);
    QORMathPoint sides[2];
    int outer, inner, hasBeside;
  } cases[] = {
      {ThinSolids::Plate, {{50, 30, 0}, {50, 30, 2}}, 4, 0, 0},
      {[](QORGeoFactory* iFactory) {
         // The box is as thick as the plate and cuts a hole through it, which gives each side four
         // inner edges. The hole covers (50, 30), so the sides are picked at x = 20.
         return Shapes::Combined(iFactory, 3, ThinSolids::Plate(iFactory),
                                 Shapes::Box(iFactory, 10, 10, 2, {45, 25, 0}));
       },
       {{20, 30, 0}, {20, 30, 2}},
       4,
       4,
       0},
      {Shapes::BentSheet, {{25, 5, 0}, {25, 5, 2}}, 4, 0, 1},
  };
  for (const auto& [make, sides, outer, inner, hasBeside] : cases) {
    const Asked asked(make);
    QORListPtrQORAutoMidSurfacePairing pairings, found;
    auto* const pairing =
        QORAutoMidSurfacePairing::CreateExact(asked.context, asked.FaceAt(sides[0]), asked.FaceAt(sides[1]), 2, 1);
    pairings.Append(pairing);
    QORAutoMidSurfaceFacesGroup* wall = nullptr;
    QORAutoMidSurfaceFacesGroup::CreateFacesGroup(asked.context, pairings, {}, wall);
    ASSERT_TRUE(wall);
    EXPECT_EQ(wall->ComputeSmoothFaceBorders(true, 3), S_OK);
    for (const int side : {1, 2}) {
      QORListPtrQOREdge outside, inside;
      wall->GetSmoothFaceBorders(side, outside, inside);
      EXPECT_EQ(outside.Size(), outer);
      EXPECT_EQ(inside.Size(), inner);
    }
    EXPECT_TRUE(wall->AreSidesConnected());
    // Only the bent sheet has smooth neighbours: its flat sides run on into the bend.
    EXPECT_EQ(wall->HasSmoothAdjacentFaces(), hasBeside);

    const QORAutoMidSurfacePairing* const copy = pairing->Clone();
    EXPECT_EQ(copy->GetAverageDistance(), 2);
    // The clone counts as a second pairing of the same face, so two are found. The next call, with
    // true, gives one in the same list, so the list is refilled and not appended to.
    QORAutoMidSurfacePairing::GetListOfPairings(asked.context, asked.FaceAt(sides[0]), found);
    EXPECT_EQ(found.Size(), 2);
    QORAutoMidSurfacePairing::GetListOfPairings(asked.context, asked.FaceAt(sides[0]), found, true);
    EXPECT_EQ(found.Size(), 1);
  }
}

// Its first face also belongs to another pairing.
TEST(WallsOfThePart, AreOffsetFromTheFaceThatIsTheirOwn) {
  const Asked asked(ThinSolids::Plate);
  QORFace *const below = asked.FaceAt({50, 30, 0}), *const top = asked.FaceAt({50, 30, 2});
  QORListPtrQORAutoMidSurfacePairing pairings;
  auto* const round = QORAutoMidSurfacePairing::CreateFillet(asked.context, below, top, 2, 2, 2);
  pairings.Append(round);
  pairings.Append(new QORAutoMidSurfacePairingWork(asked.context, below, asked.FaceAt({0, 30, 1}), 1));
  QORAutoMidSurfaceFacesGroup* wall = nullptr;
  QORAutoMidSurfaceFacesGroup::CreateFacesGroup(asked.context, pairings, {}, wall);
  ASSERT_TRUE(wall);
  // The face below was passed first and is shared with the second pairing. That leaves top, the
  // second face, as the one to offset from.
  EXPECT_EQ(round->GetSidePreference(wall, true), QORAutoMidSurfacePairing::Side2);
}

TEST(Bodies, KnowHowFarApartTheyAre) {
  const Asked asked([](QORGeoFactory* iFactory) { return Shapes::Box(iFactory, 10, 10, 10); });
  QORGeoFactory* const factory = asked.context->GetFactory();
  QORBody* const ball = Shapes::Sphere(factory, 2, {15, 5, 5});
  double distance;
  QORMathPoint onBox, onBall;
  QORCell *ofBox, *ofBall;
  ASSERT_EQ(GeoUtil::ComputeDistance(asked.context, asked.part, ball, distance, onBox, onBall, &ofBox, &ofBall), S_OK);
  // The centre is at x = 15, the radius is 2 and the box ends at x = 10, so the gap is 15 - 2 - 10
  // = 3, between (10, 5, 5) and (13, 5, 5).
  EXPECT_NEAR(distance, 3, 1e-6);
  EXPECT_NEAR(onBox.DistanceTo({10, 5, 5}), 0, 1e-4);
  EXPECT_NEAR(onBall.DistanceTo({13, 5, 5}), 0, 1e-4);
  EXPECT_EQ(ofBox, asked.FaceAt({10, 5, 5}));

  QORMathPoint corners[] = {{0, 0, 0}, {6, 0, 0}, {0, 3, 0}}, centre, sameCentre;
  QORListPtrQORMathPoint places;
  QORListPtrQORPoint points;
  // The loop variable must be a reference: places stores addresses, which have to point into
  // corners and not at a copy that ends with each pass.
  for (QORMathPoint& corner : corners) places.Append(&corner), points.Append(factory->CreatePoint(corner));
  EXPECT_EQ(GeoUtil::ComputeBarycenter(places, &centre), S_OK);
  EXPECT_EQ(GeoUtil::ComputeBarycenter(points, &sameCentre), S_OK);
  // Both overloads must give the mean of the corners: (6 / 3, 3 / 3, 0) = (2, 1, 0).
  for (const QORMathPoint& one : {centre, sameCentre}) EXPECT_NEAR(one.DistanceTo({2, 1, 0}), 0, 1e-9);
}

// One made of two, and the next of that one.
TEST(Bodies, KnowTheirOrigins) {
  const Asked asked(ThinSolids::Plate);
  QORPersistentBody* bodies[4];
  for (QORPersistentBody*& body : bodies)
    body = asked.context->GetPersistentCellInfra().CreatePersistentBodyWithNoInfo(
        ThinSolids::Plate(asked.context->GetFactory()));
  QORListPtrQORPersistentBody first, second, origins;
  first.Append(bodies[0]), first.Append(bodies[1]);
  second.Append(bodies[2]);
  asked.context->RegisterBodyOrigins(bodies[2], first);
  asked.context->RegisterBodyOrigins(bodies[3], second);
  asked.context->GetBodyOrigins(bodies[3], origins);
  // Origins are followed to their start: bodies[3] comes from bodies[2], which comes from the
  // first two, so those two are expected and not bodies[2].
  EXPECT_EQ(origins, first);
}
