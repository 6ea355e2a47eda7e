// Faces that span wires, openings closed.
#include "Operators/Fill.h"
#include "Operators/Fillet.h"

#include <gtest/gtest.h>

#include <cmath>
#include <ctime>
#include <memory>
#include <string>

#include "Operators/Assemble.h"
#include "Operators/Domains.h"
#include "Operators/GeneralFuse.h"
#include "Operators/Primitives.h"
#include "Operators/Sweep.h"
#include "Support/Crevices.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"
#include "Support/Slowdown.h"

namespace {

QORListPtrQORBody List(std::initializer_list<QORBody*> iBodies) {
  QORListPtrQORBody list;
  for (QORBody* body : iBodies) list.Append(body);
  return list;
}

}  // namespace

TEST(Fill, AnOctantOfASphereBetweenItsThreeArcs) {
  QORGeoFactory factory;
  // From x to y, from y to z, from z to x: each arc on a plane of its own.
  QORMathVector axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  QORListPtrQORBody borders;
  for (int i = 0; i < 3; i++) {
    QORPlane* plane = factory.CreatePlane(QORMathPoint(), axes[i], axes[(i + 1) % 3]);
    QORCurve* arc = factory.CreatePArc(plane, plane->CreateParam(0, 0), 10, 0, M_PI / 2);
    std::unique_ptr<QORTopWire> wire(QORCreateTopWire(&factory, QORTopData(), 1, &arc, 0, 0));
    wire->Run();
    EXPECT_NEAR(Measures::Length(wire->GetResult()), 5 * M_PI, 1e-6);
    borders.Append(wire->GetResult());
  }
  QORVUXJournalList journal;
  std::unique_ptr<QORTopologicalAutomaticFill> fill(QORCreateTopologicalAutomaticFill(
      &factory, QORTopData(nullptr, &journal), borders, List({0, 0, 0}), QORTopologicalFill::QORAutomaticFill));
  fill->Run();
  ASSERT_TRUE(fill->GetResult());
  EXPECT_NEAR(Measures::Area(fill->GetResult()), 4 * M_PI * 100 / 8, 1e-3);
  EXPECT_LE(fill->GetDeviation(), factory.GetResolution());
  EXPECT_TRUE(JournalIsComplete({borders[1], borders[2], borders[3]}, fill->GetResult(), &journal));
}

TEST(Fill, TheFaceLiesOnTheLeftOfTheFirstBorder) {
  QORGeoFactory factory;
  for (double side : {10., -10.}) {  // run one way round and the other
    QORBody* square = Shapes::Polyline(&factory, {{0, 0, 0}, {side, 0, 0}, {side, 10, 0}, {0, 10, 0}, {0, 0, 0}});
    std::unique_ptr<QORTopologicalAutomaticFill> fill(QORCreateTopologicalAutomaticFill(
        &factory, QORTopData(), List({square}), List({0}), QORTopologicalFill::QORAutomaticFill));
    fill->Run();
    QORFace* face = Shapes::FaceAt(fill->GetResult(), {side / 2, 5, 0});
    QORMathVector normal;
    QORSurParam inside;
    face->GetInnerParam(inside);
    face->EvalNormal(inside, normal);
    short orientation = 1;
    fill->GetResult()->GetDomain(1)->Locate(face, &orientation);
    EXPECT_NEAR(normal[2] * orientation, side > 0 ? 1 : -1, 1e-9);
  }
}

TEST(Fill, AStarWithCornersAtTwoHeights) {
  QORGeoFactory factory;
  for (const int count : {8, 10, 16}) {
    std::vector<QORMathPoint> corners;
    for (int i = 0; i <= count; i++) {
      const double angle = 2 * M_PI * (i % count) / count, radius = i % 2 ? 80 : 100;
      corners.push_back({radius * std::cos(angle), radius * std::sin(angle), i % 2 ? 10. : 0.});
    }
    QORBody* const star = Shapes::Polyline(&factory, corners);
    QORVUXJournalList journal;
    const std::unique_ptr<QORPowerFill> fill(QORCreatePowerFill(&factory, QORTopData(nullptr, &journal), List({star})));
    fill->Run();
    ASSERT_TRUE(fill->GetResult());
    // It stays near its border: level it would have this area, and rising evenly to the corners hardly more.
    const double level = count * 80 * 100 * std::sin(2 * M_PI / count) / 2;
    EXPECT_GT(Measures::Area(fill->GetResult()), level);
    EXPECT_LT(Measures::Area(fill->GetResult()), 1.05 * level);
    EXPECT_TRUE(Measures::IsValid(fill->GetResult()));
    EXPECT_TRUE(JournalIsComplete({star}, fill->GetResult(), &journal));
  }
}

TEST(Fill, AFlatContourWithAHole) {
  QORGeoFactory factory;
  QORBody* square = Shapes::Polyline(&factory, {{0, 0, 0}, {20, 0, 0}, {20, 20, 0}, {0, 20, 0}, {0, 0, 0}});
  QORBody* hole = Shapes::Circle(&factory, 5, {10, 10, 0});
  QORVUXJournalList journal;
  std::unique_ptr<QORPowerFill> fill(QORCreatePowerFill(&factory, QORTopData(nullptr, &journal), List({square})));
  fill->AppendInnerBoundary(List({hole}), List({0}), QORRawCollint());
  fill->Run();
  EXPECT_NEAR(Measures::Area(fill->GetResult()), 400 - 25 * M_PI, 1e-6);
  EXPECT_TRUE(JournalIsComplete({square, hole}, fill->GetResult(), &journal));
}

TEST(Fill, ASkewContourIsSpannedByOnePatch) {
  // A quarter turn about the middle, and down for up, takes the contour to itself: the middle lies half way up.
  QORGeoFactory factory;
  QORBody* skew = Shapes::Polyline(&factory, {{0, 0, 3}, {10, 0, 0}, {10, 10, 3}, {0, 10, 0}, {0, 0, 3}});
  QORVUXJournalList journal;
  std::unique_ptr<QORPowerFill> fill(QORCreatePowerFill(&factory, QORTopData(nullptr, &journal), List({skew})));
  fill->Run();
  QORBody* patch = fill->GetResult();
  ASSERT_TRUE(patch);
  EXPECT_NEAR(Measures::Length(patch), 4 * std::hypot(10., 3.), 1e-4);
  EXPECT_LT(Measures::Distance(patch, {5, 5, 1.5}), factory.GetResolution());
  EXPECT_TRUE(JournalIsComplete({skew}, patch, &journal));
  const unsigned filledPatch = 0x60E0004, spline = 0x6070004;
  QORSurface* surface = Shapes::FaceAt(patch, {5, 5, 1.5})->GetSurface();
  EXPECT_TRUE(surface->IsATypeOf(filledPatch) && surface->IsATypeOf(spline));
}

TEST(Fill, AQuickFillTakesPatchesBetweenFourWiresOnly) {
  QORGeoFactory factory;
  const std::vector<QORMathPoint> corners = {{0, 0, 3}, {10, 0, 0}, {10, 10, 3}, {0, 10, 0}, {0, 0, 3}};
  QORListPtrQORBody sides;
  for (size_t i = 0; i < 4; i++) sides.Append(Shapes::Polyline(&factory, {corners[i], corners[i + 1]}));
  for (const bool isOneWire : {true, false}) {
    std::unique_ptr<QORPowerFill> fill(
        QORCreatePowerFill(&factory, QORTopData(), isOneWire ? List({Shapes::Polyline(&factory, corners)}) : sides));
    fill->SetQuick(true);
    EXPECT_EQ(QORTry([&] { fill->Run(); }) != nullptr, isOneWire);
    EXPECT_EQ(fill->GetResult() != nullptr, !isOneWire);
    if (!isOneWire) {
      EXPECT_LT(Measures::Distance(fill->GetResult(), {5, 5, 1.5}), factory.GetResolution());
    }
  }
}

TEST(Fill, AnOpenWireIsRefused) {
  QORGeoFactory factory;
  QORBody* open = Shapes::Polyline(&factory, {{0, 0, 0}, {20, 0, 0}, {20, 20, 0}});
  std::unique_ptr<QORPowerFill> fill(QORCreatePowerFill(&factory, QORTopData(), List({open})));
  EXPECT_THROW(fill->Run(), QORError*);
  EXPECT_FALSE(fill->GetResult());
}

TEST(Fill, OpeningsOfASkinAreClosedAndJoined) {
  QORGeoFactory factory;
  struct Case {
    QORBody* skin;
    QORMathPoint onBorder;
    double area;
    int faces;
  };
  for (const Case& test : {Case{Shapes::OpenBox(&factory), {5, 0, 10}, 600, 6},                // flat, over sharp edges
                           Case{Shapes::RectangleWithHole(&factory), {15, 10, 0}, 400, 2}}) {  // the plate goes on
    QORVUXJournalList journal;
    std::unique_ptr<QORAutoSkinFillerOpe> filler(
        QORCreateAutoSkinFillerOpe(&factory, QORTopData(nullptr, &journal), test.skin));
    QORListPtrQOREdge edges;
    edges.Append(Shapes::EdgeAt(test.skin, test.onBorder));
    filler->SetBorderEdges(edges);
    filler->Run();
    QORBody* result = filler->GetResult();
    ASSERT_TRUE(result);
    int vertices, count, faces, volumes;
    result->GetNbCells(vertices, count, faces, volumes);
    EXPECT_EQ(faces, test.faces);
    EXPECT_NEAR(Measures::Area(result), test.area, 1e-6);
    EXPECT_EQ(result->GetNbDomains(), 1);  // sharing the edges of the opening
    EXPECT_EQ(filler->GetUnfilledBorderEdges().Size(), 0);
    EXPECT_TRUE(JournalIsComplete({test.skin}, result, &journal));
  }
}

// A plate with 400 round holes, of which only the top and the sides are left. All openings are closed in a second; it
// took seven while the plate's triangles were found by OCCT's own search.
TEST(Fill, ManyHolesAreClosedInTime) {
  constexpr int kRows = 20;
  OneRun run;
  QORBody* const pins = run.factory.CreateBody();
  for (int i = 0; i < kRows * kRows; i++)
    pins->AddDomain(Shapes::Cylinder(&run.factory, 2, 7, {i % kRows * 10. + 5, i / kRows * 10. + 5, -1})->GetDomain(1));
  FreezeQORBody(pins);
  QORBody* const plate =
      run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 3, Shapes::Box(&run.factory, 200, 200, 5), pins));
  QORListPtrQORCell faces;
  for (const QORMathPoint& place : {QORMathPoint(10, 10, 5), {0, 10, 2}, {200, 10, 2}, {10, 0, 2}, {10, 200, 2}})
    faces.Append(Shapes::FaceAt(plate, place));
  const std::unique_ptr<QORTopOperator> skin(QORCreateExtractCellsOpe(&run.factory, QORTopData(), plate, faces));
  skin->Run();
  const std::clock_t start = std::clock();
  QORBody* const closed = run.Result(QORCreateCloseOperator(&run.factory, run.data, skin->GetResult()));
  EXPECT_LT(double(std::clock() - start) / CLOCKS_PER_SEC, 3 * kSlowdown);
  EXPECT_NEAR(Measures::Volume(closed), 200 * 200 * 5, 1e-3);
}

TEST(Fill, AWallRoundAnArcIsACylinder) {
  // A hoof: what a level plane and one at 45 degrees through its diameter leave of a round bar of radius 10. Its round
  // wall has the area 2 r^2; all its edges are sharp. Half a disc and half an ellipse, longer by the root of 2, remain.
  OneRun run;
  QORBody* const wedge = Shapes::Bar(&run.factory, {{-20, 0, 0}, {-20, 20, 0}, {-20, 20, 20}}, {40, 0, 0});
  QORBody* const hoof = run.Result(
      QORPGMCreateDynBoolean(&run.factory, QORTopData(), 2, Shapes::Cylinder(&run.factory, 10, 30, {0, 0, -5}), wedge));
  ASSERT_TRUE(hoof);
  QORFace* const wall = Shapes::FaceAt(hoof, {0, 10, 5});
  QORListPtrQORCell faces, edges;
  hoof->GetCells(2, faces);
  faces.RemoveValue(wall);
  ASSERT_EQ(faces.Size(), 2);
  QORBody* const open = run.Result(QORCreateExtractCellsOpe(&run.factory, QORTopData(), hoof, faces));
  wall->GetCells(1, edges);
  QORListPtrQOREdge border;
  for (QORCell* edge : edges) border.Append(edge->CastToEdge());
  auto* const fill = QORCreateAutoSkinFillerOpe(&run.factory, run.data, open);
  fill->SetBorderEdges(border);
  QORBody* const closed = run.Result(fill);
  ASSERT_TRUE(closed);
  EXPECT_NEAR(Measures::Area(closed), 200 + 50 * M_PI * (1 + std::sqrt(2.)), 1e-4);
  EXPECT_TRUE(Measures::IsValid(closed));
  EXPECT_TRUE(JournalIsComplete({open}, closed, &run.journal));
}

TEST(Fill, AWallRoundTwoArcsIsATorus) {
  // A quarter of a ring, its lower half: between a quarter of a flat ring and two half discs lies a wall of the area
  // π² r R / 2.
  constexpr double kRadius = 20, kTube = 5;
  OneRun run;
  QORBody* const quarter = Shapes::Box(&run.factory, 30, 30, 10, {0, 0, -10});
  QORBody* const gutter = run.Result(
      QORPGMCreateDynBoolean(&run.factory, QORTopData(), 2, Shapes::Torus(&run.factory, kRadius, kTube), quarter));
  ASSERT_TRUE(gutter);
  const double slant = kRadius / std::sqrt(2.);
  QORFace* const wall = Shapes::FaceAt(gutter, {slant, slant, -kTube});
  QORListPtrQORCell faces, edges;
  gutter->GetCells(2, faces);
  faces.RemoveValue(wall);
  ASSERT_EQ(faces.Size(), 3);
  QORBody* const open = run.Result(QORCreateExtractCellsOpe(&run.factory, QORTopData(), gutter, faces));
  wall->GetCells(1, edges);
  QORListPtrQOREdge border;
  for (QORCell* edge : edges) border.Append(edge->CastToEdge());
  auto* const fill = QORCreateAutoSkinFillerOpe(&run.factory, run.data, open);
  fill->SetBorderEdges(border);
  QORBody* const closed = run.Result(fill);
  ASSERT_TRUE(closed);
  const double flat = M_PI * kRadius * kTube + M_PI * kTube * kTube;
  EXPECT_NEAR(Measures::Area(closed), flat + M_PI * M_PI * kTube * kRadius / 2, 1e-4);
  EXPECT_TRUE(Measures::IsValid(closed));
  EXPECT_TRUE(JournalIsComplete({open}, closed, &run.journal));
}

// Three walls of 10 x 10, each of which lacks the square of 4 next to the corner where they would meet.
TEST(Fill, FacesRoundAnOpeningGoOnToItsCentre) {
  struct Case {
    QORMathPoint centre;
    std::vector<QORMathPoint> onEdges;
    double area;
    int unfilled;
  };
  const Case cases[] = {{{0, 0, 0}, {{4, 2, 0}}, 300, 0},
                        {{4, 0, 0}, {{4, 2, 0}}, 300 - 3 * 16, 6},  // on the border nothing is left to span
                        {{0, 0, 0}, {{4, 2, 0}, {10, 5, 0}}, 300 - 3 * 16, 2}};  // the outer border is another opening
  for (const auto& [centre, onEdges, area, unfilled] : cases) {
    OneRun run;
    const QORMathVector axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    QORListPtrQORBody walls;
    for (int i = 0; i < 3; i++) {
      std::vector<QORMathPoint> corners;
      for (const auto& [u, v] : {std::pair{4, 0}, {10, 0}, {10, 10}, {0, 10}, {0, 4}, {4, 4}})
        corners.push_back(QORMathPoint() + axes[i] * u + axes[(i + 1) % 3] * v);
      walls.Append(Shapes::FlatFace(&run.factory, corners));
    }
    QORBody* const open = run.Result(QORCreateTopAssemble(&run.factory, QORTopData(), walls));
    const std::unique_ptr<QORAutoSkinFillerOpe> filler(QORCreateAutoSkinFillerOpe(&run.factory, run.data, open));
    QORListPtrQOREdge border;
    for (const QORMathPoint& place : onEdges) border.Append(Shapes::EdgeAt(open, place));
    filler->SetBorderEdges(border);
    filler->SetCentre(centre);
    filler->Run();
    EXPECT_NEAR(Measures::Area(filler->GetResult()), area, 1e-6);
    EXPECT_EQ(filler->GetUnfilledBorderEdges().Size(), unfilled);
    EXPECT_TRUE(JournalIsComplete({open}, filler->GetResult(), &run.journal));
  }
}

TEST(Fill, AShellWithFlatOpeningsBecomesASolid) {
  QORGeoFactory factory;
  QORBody* open = Shapes::OpenBox(&factory);
  QORVUXJournalList journal;
  std::unique_ptr<QORTopOperator> close(QORCreateCloseOperator(&factory, QORTopData(nullptr, &journal), open));
  close->Run();
  ASSERT_TRUE(close->GetResult());
  EXPECT_NEAR(Measures::Volume(close->GetResult()), 1000, 1e-6);
  EXPECT_TRUE(JournalIsComplete({open}, close->GetResult(), &journal));

  close.reset(QORCreateCloseOperator(&factory, QORTopData(), Shapes::SplineFace(&factory)));
  close->Run();
  EXPECT_FALSE(close->GetResult()) << "its border is not flat";
}

// Two boxes, both without a lid, become two solids, a box within another one a void; a sheet with a hole has two
// borders, but no inside.
TEST(Fill, EachSkinBoundsItsOwnMatter) {
  OneRun run;
  const auto close = [&](std::initializer_list<QORBody*> parts) {
    QORListPtrQORBody skins;
    for (QORBody* part : parts) {
      QORListPtrQORCell faces;
      part->GetCells(2, faces);
      skins.Append(run.Result(QORCreateExtractCellsOpe(&run.factory, run.data, part, faces)));
    }
    QORBody* const skin = run.Result(QORCreateGMMultiBodyMergerOpe(&run.factory, run.data, skins));
    return run.Result(QORCreateCloseOperator(&run.factory, run.data, skin));
  };
  const auto volumes = [](QORBody* body) {
    QORListPtrQORCell solids;
    body->GetCells(3, solids);
    return solids.Size();
  };
  QORBody* const open = Shapes::OpenBox(&run.factory);
  QORBody* const beside = close({open, Shapes::Moved(&run.factory, open, {20, 0, 0}, QORMathDirection(0, 0, 1), M_PI)});
  ASSERT_TRUE(beside);
  EXPECT_EQ(volumes(beside), 2);
  EXPECT_NEAR(Measures::Volume(beside), 2000, 1e-6);
  QORBody* const hollow = close({open, Shapes::Box(&run.factory, 4, 4, 4, {3, 3, 3})});
  ASSERT_TRUE(hollow);
  EXPECT_EQ(volumes(hollow), 1);
  EXPECT_NEAR(Measures::Volume(hollow), 1000 - 64, 1e-6);
  EXPECT_FALSE(close({Shapes::RectangleWithHole(&run.factory)}));
}

// The end of a tube has two borders and one face between them. Without both ends its skin is in two pieces.
TEST(Fill, OneRingClosesTwoBordersInAPlane) {
  const std::vector<QORMathPoint> ends = {{4, 0, 9}, {4, 0, 0}};
  for (const size_t open : {1, 2}) {
    SCOPED_TRACE(open);
    OneRun run;
    QORBody* const tube = Shapes::Tube(&run.factory, 5, 3, 9);
    QORListPtrQORCell gone;
    for (size_t i = 0; i < open; i++) gone.Append(Shapes::FaceAt(tube, ends[i]));
    QORBody* const skin = run.Result(QORCreateRemoveFacesInShell(&run.factory, run.data, tube, gone));
    QORVUXJournalList journal;
    QORBody* const closed = run.Result(QORCreateCloseOperator(&run.factory, {nullptr, &journal}, skin));
    ASSERT_TRUE(closed);
    EXPECT_NEAR(Measures::Volume(closed), M_PI * (25 - 9) * 9, 1e-6);
    EXPECT_NEAR(Measures::Area(closed), 2 * M_PI * ((5 + 3) * 9 + 25 - 9), 1e-6) << "no lid over the bore";
    EXPECT_TRUE(JournalIsComplete({skin}, closed, &journal));

    const auto fill = new QORAutoSkinFillerOpe(&run.factory, run.data, skin);
    QORListPtrQOREdge border;
    for (QOREdge* edge : skin->GetEdges())
      if (edge->GetNbBoundedCells(skin) == 1) border.Append(edge);
    fill->SetBorderEdges(border);
    EXPECT_NEAR(Measures::Area(run.Result(fill)), Measures::Area(tube), 1e-6);
  }
}

// Two skins that both look outwards, as pipes from two files: the ring between them makes one tube of them.
TEST(Fill, OneRingJoinsSkinsWhicheverWayTheyAreTurned) {
  OneRun run;
  QORListPtrQORBody skins;
  for (const double radius : {5., 3.}) {
    QORBody* const post = Shapes::Cylinder(&run.factory, radius, 9);
    QORListPtrQORCell ends;
    ends.Append(Shapes::FaceAt(post, {0, 0, 0})), ends.Append(Shapes::FaceAt(post, {0, 0, 9}));
    skins.Append(run.Result(QORCreateRemoveFacesInShell(&run.factory, run.data, post, ends)));
  }
  QORBody* const pipes = run.Result(QORCreateGMMultiBodyMergerOpe(&run.factory, run.data, skins));
  QORBody* const tube = run.Result(QORCreateCloseOperator(&run.factory, run.data, pipes));
  ASSERT_TRUE(tube);
  EXPECT_NEAR(Measures::Volume(tube), M_PI * (25 - 9) * 9, 1e-6);
  EXPECT_TRUE(Measures::IsValid(tube));
}

// All borders of a plate with a hole: only that is an opening.
TEST(Fill, TheHoleOfAPlateIsFilledWhenItsOutlineIsNamedToo) {
  OneRun run;
  QORBody* const plate = Shapes::RectangleWithHole(&run.factory);
  const auto fill = new QORAutoSkinFillerOpe(&run.factory, run.data, plate);
  fill->SetBorderEdges(plate->GetEdges());
  EXPECT_NEAR(Measures::Area(run.Result(fill)), 400, 1e-6);
  EXPECT_EQ(fill->GetUnfilledBorderEdges().Size(), 4);
}

TEST(Fill, AnOpeningWhoseLidWouldCrossTheSkinIsLocated) {
  // The skin begins on a circle of radius 10 at z = 0, turns back at z = 5 and passes through that circle.
  OneRun run;
  QORBody* skin =
      Shapes::TurnedSheet(&run.factory, {{10, 0, 0}, {12, 0, 5}, {4, 0, -5}}, QORMathDirection(0, 0, 1), 2 * M_PI);
  std::unique_ptr<QORTopOperator> close(QORCreateCloseOperator(&run.factory, run.data, skin));
  QORError* error = VUXTkCompatCtx::Run([&] { close->Run(); });
  ASSERT_TRUE(error);
  QORListPtrQORVUXDiagnosis diagnoses;
  dynamic_cast<QORTopOpInError&>(*error).GetDiagnosisList(diagnoses);
  QORListPtrQORBody places, context;
  diagnoses[1]->GetLocation(places, context);
  for (QORVUXDiagnosis* diagnosis : diagnoses) diagnosis->Release();
  ASSERT_EQ(places.Size(), 1);
  EXPECT_NEAR(Measures::Distance(places[1], {8, 0, 0}) * Measures::Distance(places[1], {-8, 0, 0}), 0, 1e-6);
  error->Flush();
}

// A closed skin has no opening that a lid could close wrongly. It bounds its solid as it is, also where a pit is a
// little too deep and comes out below: files bring such parts.
TEST(Fill, AClosedSkinIsTakenAsItIs) {
  OneRun run;
  const QORMathPoint pit(5, 5, -0.5), rim[] = {{0, 0, 10}, {10, 0, 10}, {10, 10, 10}, {0, 10, 10}};
  QORListPtrQORBody skins;
  skins.Append(Shapes::OpenBox(&run.factory));
  for (int i = 0; i < 4; i++) skins.Append(Shapes::FlatFace(&run.factory, {rim[i], rim[(i + 1) % 4], pit}));
  QORBody* const skin = run.Result(QORCreateTopAssemble(&run.factory, run.data, skins));
  EXPECT_NEAR(Measures::Volume(run.Result(QORCreateCloseOperator(&run.factory, run.data, skin))), 1000 - 100 * 10.5 / 3,
              1e-6);
}

TEST(Fill, ASkinWithAWallInsideBoundsNoSolid) {
  OneRun run;
  QORBody* twins = Shapes::TwinBoxes(&run.factory);
  QORListPtrQORCell faces;
  twins->GetCells(2, faces);
  QORBody* skin = run.Result(QORCreateExtractCellsOpe(&run.factory, run.data, twins, faces));
  std::unique_ptr<QORTopOperator> close(QORCreateCloseOperator(&run.factory, run.data, skin));
  const auto error = QORTry([&] { close->Run(); });
  ASSERT_TRUE(error);
  EXPECT_NE(std::string(error->GetMessageText().CastToCharPtr()).find("wall inside"), std::string::npos);
}

// Two boxes whose skins run through each other, as one skin: four faces meet at the edges where they cross. At the edge
// where two boxes only touch there are four as well, and the skin bounds both.
TEST(Fill, SkinsThatCrossBoundNoSolid) {
  OneRun run;
  auto close = [&](const QORMathPoint& corner) {
    QORListPtrQORBody skins;
    for (QORBody* box : {Shapes::Box(&run.factory, 10, 10, 10), Shapes::Box(&run.factory, 10, 10, 10, corner)}) {
      QORListPtrQORCell faces;
      box->GetCells(2, faces);
      skins.Append(run.Result(QORCreateExtractCellsOpe(&run.factory, run.data, box, faces)));
    }
    QORBody* const skin = run.Result(QORCreateGMMultiBodyMergerOpe(&run.factory, run.data, skins));
    return run.Result(QORCreateCloseOperator(&run.factory, run.data, skin));
  };
  const auto error = QORTry([&] { close({5, 5, 5}); });
  ASSERT_TRUE(error);
  EXPECT_NE(std::string(error->GetMessageText().CastToCharPtr()).find("wall inside"), std::string::npos);
  QORBody* const touching = close({10, 10, 0});
  ASSERT_TRUE(touching);
  EXPECT_NEAR(Measures::Volume(touching), 2000, 1e-6);
}

TEST(Fill, AnOpeningBetweenRoundCornersIsClosed) {
  // A box 20 x 20 x 20 with all its edges rounded by 5: each strip is a quarter of a cylinder, 10 long, between two
  // eighths of a sphere. A pole of these spheres is a corner of some of the strips.
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 20, 20, 20);
  QORDynFilletRadius radius(5);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(box->GetEdges(), radii, 1, {});
  std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(&factory, QORTopData(), box));
  fillet->Append(&ribbon);
  fillet->Run();
  QORBody* round = fillet->GetResult();
  ASSERT_TRUE(round);
  QORListPtrQORCell faces;
  round->GetCells(2, faces);
  int strips = 0;
  for (QORCell* face : faces) {
    if (std::abs(Measures::Area(face) - 25 * M_PI) > 1e-3) continue;
    strips++;
    QORListPtrQORCell gone, edges;
    gone.Append(face);
    face->GetCells(1, edges);
    std::unique_ptr<QORTopOperator> remove(QORCreateRemoveFacesInShell(&factory, QORTopData(), round, gone));
    remove->Run();
    std::unique_ptr<QORAutoSkinFillerOpe> filler(
        QORCreateAutoSkinFillerOpe(&factory, QORTopData(), remove->GetResult()));
    QORListPtrQOREdge border;
    for (QORCell* edge : edges) border.Append(edge->CastToEdge());
    filler->SetBorderEdges(border);
    filler->Run();
    EXPECT_EQ(filler->GetUnfilledBorderEdges().Size(), 0);
    EXPECT_NEAR(Measures::Area(filler->GetResult()) - Measures::Area(remove->GetResult()), 25 * M_PI, .05);
  }
  EXPECT_EQ(strips, 12);
}

TEST(Fill, AFlatSheetHasNoOpening) {
  QORGeoFactory factory;
  QORBody* sheet = Shapes::Rectangle(&factory, 10, 20);
  std::unique_ptr<QORTopOperator> close(QORCreateCloseOperator(&factory, QORTopData(), sheet));
  close->Run();
  EXPECT_FALSE(close->GetResult()) << "its solid would hold nothing";
  std::unique_ptr<QORAutoSkinFillerOpe> filler(QORCreateAutoSkinFillerOpe(&factory, QORTopData(), sheet));
  filler->SetBorderEdges(sheet->GetEdges());
  filler->Run();
  EXPECT_EQ(filler->GetUnfilledBorderEdges().Size(), 4);
  EXPECT_TRUE(filler->GetWarning()) << "it says why";
}

// A rounding of radius 1, 20 long, begins in the direction of the block's side beside it, and bends away from it.
TEST(Fill, AWallThatTouchesItsNeighbourIsNoFold) {
  OneRun run;
  QORBody* const block = Shapes::BlockBesideRoundedCap(&run.factory);
  QORListPtrQORCell round, edges;
  round.Append(Shapes::FaceAt(block, {19 + std::sqrt(.5), 10, 9 + std::sqrt(.5)}));
  round[1]->GetCells(1, edges);
  QORBody* const open = run.Result(QORCreateRemoveFacesInShell(&run.factory, QORTopData(), block, round));
  auto* const fill = QORCreateAutoSkinFillerOpe(&run.factory, run.data, open);
  QORListPtrQOREdge border;
  for (QORCell* edge : edges) border.Append(edge->CastToEdge());
  fill->SetBorderEdges(border);
  QORBody* const closed = run.Result(fill);
  EXPECT_EQ(fill->GetUnfilledBorderEdges().Size(), 0);
  EXPECT_NEAR(Measures::Area(closed) - Measures::Area(open), 10 * M_PI, 1e-4);
  EXPECT_TRUE(JournalIsComplete({open}, closed, &run.journal));
}

TEST(Fill, APartOfABorderIsClosedByALine) {
  // Two neighbouring sides of the open top, 10 x 10: half of it.
  QORGeoFactory factory;
  QORBody* open = Shapes::OpenBox(&factory);
  std::unique_ptr<QORAutoSkinFillerOpe> filler(QORCreateAutoSkinFillerOpe(&factory, QORTopData(), open));
  QORListPtrQOREdge edges;
  edges.Append(Shapes::EdgeAt(open, {5, 0, 10}));
  edges.Append(Shapes::EdgeAt(open, {0, 5, 10}));
  filler->SetBorderEdges(edges);
  filler->SetAllowOpenBoundary(1);
  filler->SetBoundaryClosureContinuity(0);
  filler->Run();
  ASSERT_TRUE(filler->GetResult());
  EXPECT_NEAR(Measures::Area(filler->GetResult()), 550, 1e-6);
}

// A pipe with three straight sides, 12, 20 and 12 wide, and a half-round one, which stays open behind the line.
TEST(Fill, ALineCutsOffTheRestOfABorder) {
  OneRun run;
  const auto raised = [&](QORBody* wire) {
    return run.Result(QORCreateTopPrism(&run.factory, QORTopData(), wire, {0, 0, 1}, 0, 5));
  };
  const QORListPtrQORBody sides =
      List({raised(Shapes::Polyline(&run.factory, {{-10, 0, 0}, {-10, -12, 0}, {10, -12, 0}, {10, 0, 0}})),
            raised(Shapes::HalfCircle(&run.factory, 10))});
  QORBody* const pipe = run.Result(QORCreateGMMultiBodyMergerOpe(&run.factory, QORTopData(), sides));
  auto* const filler = QORCreateAutoSkinFillerOpe(&run.factory, run.data, pipe);
  QORListPtrQOREdge edges;
  for (const QORMathPoint& midway : {QORMathPoint(-10, -6, 5), {0, -12, 5}, {10, -6, 5}})
    edges.Append(Shapes::EdgeAt(pipe, midway));
  filler->SetBorderEdges(edges);
  filler->SetAllowOpenBoundary(1);
  filler->SetBoundaryClosureContinuity(0);
  EXPECT_NEAR(Measures::Area(run.Result(filler)), (44 + 10 * M_PI) * 5 + 20 * 12, 1e-4);
}

// A floor of 20 x 10 with a wall across its midst, and beside that a notch in the floor, 2 wide there and 3 deep.
TEST(Fill, AnOpeningMayEndAtAWall) {
  OneRun run;
  const auto face = [&](std::vector<QORMathPoint> corners) {
    corners.push_back(corners.front());
    return run.Result(QORCreatePowerFill(&run.factory, QORTopData(), List({Shapes::Polyline(&run.factory, corners)})));
  };
  const QORListPtrQORBody parts =
      List({face({{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}}),
            face({{10, 0, 0}, {20, 0, 0}, {20, 10, 0}, {10, 10, 0}, {10, 6, 0}, {13, 5, 0}, {10, 4, 0}}),
            face({{10, 0, 0}, {10, 10, 0}, {10, 10, 8}, {10, 0, 8}})});
  QORBody* const skin = run.Result(QORCreateGMMultiBodyMergerOpe(&run.factory, QORTopData(), parts));
  auto* const filler = QORCreateAutoSkinFillerOpe(&run.factory, run.data, skin);
  QORListPtrQOREdge edges;
  for (const double y : {4.5, 5.5}) edges.Append(Shapes::EdgeAt(skin, {11.5, y, 0}));
  filler->SetBorderEdges(edges);
  QORBody* const closed = run.Result(filler);
  EXPECT_EQ(filler->GetUnfilledBorderEdges().Size(), 0);
  EXPECT_NEAR(Measures::Area(closed), 200 + 80, 1e-6);
  EXPECT_EQ(closed->GetEdges().Size(), skin->GetEdges().Size());  // it ends in the edge at the wall
  EXPECT_TRUE(JournalIsComplete({skin}, closed, &run.journal));
}
