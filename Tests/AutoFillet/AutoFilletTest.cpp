#include "QORTopAutoFillet.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <filesystem>
#include <functional>
#include <memory>
#include <ranges>
#include <unordered_set>

#include "AutoBase/CheckData.h"
#include "Base/Configuration.h"
#include "Base/Trace.h"
#include "Geometry/Surfaces.h"
#include "Harness/Record.h"
#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "QORAutoBaseMessages.h"
#include "QORAutoFilletMessages.h"
#include "QORTopAutoFilletImpl.h"
#include "QORTopFilletAssistant.h"
#include "SideFaces.h"
#include "Support/Combined.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Parts.h"
#include "Support/Replay.h"
#include "Support/Shapes.h"
#include "Support/Warnings.h"
#include "Topology/Queries.h"

namespace {

int CountFaces(QORBody* iBody) {
  QORListPtrQORCell faces;
  iBody->GetCells(2, faces);
  return faces.Size();
}

std::string KeyOf(const std::function<void()>& iCall) {
  const auto error = QORTry(iCall);
  return error ? error->GetKey() : "";
}

/// Two plates 10 thick at a right angle: 40 x 40 x 20 over all.
QORBody* Bracket(QORGeoFactory* iFactory) {
  return Shapes::Bar(iFactory, {{0, 0, 0}, {40, 0, 0}, {40, 0, 10}, {10, 0, 10}, {10, 0, 40}, {0, 0, 40}}, {0, 20, 0});
}

}  // namespace

// What a box loses: along each edge the corner of a square without its quarter of a circle, at each vertex the corner
// of a cube without its eighth of a ball.
TEST(AutoFillet, RoundsSimpleSolidsExactly) {
  struct Case {
    const char* name;
    QORBody* (*make)(QORGeoFactory*);
    double radius, volume;
    int faces;
  };
  const Case cases[] = {
      {"box", [](QORGeoFactory* f) { return Shapes::Box(f, 10, 20, 30); }, 1, 5949.835, 26},
      {"cylinder", [](QORGeoFactory* f) { return Shapes::Cylinder(f, 10, 20); }, 2, 6180.13, 8},
      {"cube", [](QORGeoFactory* f) { return Shapes::Box(f, 20, 20, 20); }, 2, 7804.70, 26},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    OneRun run;
    QORBody* const solid = one.make(&run.factory);
    QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, solid, one.radius, one.radius));
    EXPECT_NEAR(Measures::Volume(rounded), one.volume, 5e-3);
    EXPECT_EQ(CountFaces(rounded), one.faces);
    EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
    EXPECT_EQ(run.operation->GetWarning(), nullptr);
  }
}

TEST(AutoFillet, RoundsAllSolidsOfABody) {
  OneRun run;
  const std::unique_ptr<QORTopOperator> join(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 1,
                                                                    Shapes::Box(&run.factory, 10, 20, 30),
                                                                    Shapes::Box(&run.factory, 10, 20, 30, {50, 0, 0})));
  join->Run();
  auto* const fillet = QORCreateTopQWTAutoFillet(&run.factory, run.data, join->GetResult(), 1, 1);
  QORBody* const rounded = run.Result(fillet);
  const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
  ASSERT_TRUE(warning);
  EXPECT_STREQ(warning->GetKey(), QORFilletSeveralShells);
  EXPECT_NEAR(Measures::Volume(rounded), 11899.67, 1e-2);
  EXPECT_EQ(CountFaces(rounded), 52);
  // A strip for each edge and a ball for each corner.
  QORQWTAutoBaseCheckData expected;
  expected.SetNumberOfSuccessfullyBuiltSpheres(2 * 8);
  expected.SetNumberOfCreatedHardZones(2 * 8);
  expected.SetNumberOfCreatedLinearZones(2 * 12);
  const auto* counted =
      dynamic_cast<const QORQWTAutoBaseCheckData*>(rounded->GetAttribute(&QORQWTAutoBaseCheckData::_UAID));
  ASSERT_TRUE(counted);
  EXPECT_TRUE(expected.CheckResultCheckData(*counted, &run.factory));
}

// Nobody sees them from outside.
TEST(AutoFillet, TellsOfVoids) {
  OneRun run;
  QORTopAutoFillet* const fillet =
      QORCreateTopAutoFillet(&run.factory, run.data, Shapes::HollowBox(&run.factory), 2, 2);
  const double sides = (1 - M_PI / 4) * 4 * 12 * 16, corners = (1 - M_PI / 6) * 64, ball = 4. / 3 * M_PI * 125;
  EXPECT_NEAR(Measures::Volume(run.Result(fillet)), 8000 - ball - sides - corners, 1e-2);
  const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
  ASSERT_TRUE(warning);
  EXPECT_STREQ(warning->GetKey(), QORFilletSeveralShells);
}

TEST(AutoFillet, OnlyEdgesBetweenTheFacesChosen) {
  OneRun run;
  QORBody* const bracket = Bracket(&run.factory);
  auto* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, bracket, 3, 3);
  fillet->AddOnlyFace(Shapes::FaceAt(bracket, {25, 10, 10}));
  fillet->AddOnlyFace(Shapes::FaceAt(bracket, {10, 10, 25}));
  EXPECT_NEAR(Measures::Volume(run.Result(fillet)), 14000 + 20 * 9 * (1 - M_PI / 4), 1e-3);  // 14038.63
  EXPECT_EQ(CountFaces(fillet->GetResult()), 9);
}

// The side of a cylinder comes in halves. One of them stands for both, so that one whole rim becomes round.
TEST(AutoFillet, HalfOfAClosedFaceStandsForAll) {
  for (const bool keeps : {false, true}) {
    OneRun run;
    QORBody* const cylinder = Shapes::Cylinder(&run.factory, 10, 20);
    QORFace *half = nullptr, *end = nullptr;
    for (QORFace* face : cylinder->GetFaces()) (dynamic_cast<QORCylinder*>(face->GetSurface()) ? half : end) = face;
    auto* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, cylinder, 2, 2);
    if (keeps) {
      fillet->AddKeepFace(half);
      EXPECT_EQ(KeyOf([&] { run.Result(fillet); }), std::string(QORFilletNoSharpEdge));
      continue;
    }
    fillet->AddOnlyFace(half);
    fillet->AddOnlyFace(end);
    EXPECT_NEAR(Measures::Volume(run.Result(fillet)), (2000 * M_PI + 6180.13) / 2, 5e-3);  // one rim of two
  }
}

// So do edges: a rim of radius 10 loses 113.222 by a radius of 3, and 51.526 by one of 2.
TEST(AutoFillet, TheRadiusOfHalfARimIsThatOfAllOfIt) {
  OneRun run;
  QORBody* const cylinder = Shapes::Cylinder(&run.factory, 10, 20);
  QORListValQORAutoFilletRadiusData radii;
  radii.Append(QORAutoFilletRadiusData(Shapes::EdgeAt(cylinder, {0, 10, 20}), 3));
  QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, cylinder, 2, 2, radii));
  EXPECT_NEAR(Measures::Volume(rounded), 2000 * M_PI - 113.222 - 51.526, 5e-3);
  EXPECT_EQ(CountFaces(rounded), 8);
}

// What two equal pipes have in common has edges from pole to pole. They share their ends, and yet are no halves of one:
// in the plane of the axes, where two sides meet at a right angle, a ball stays r (√2 - 1) off the corner.
TEST(AutoFillet, EdgesWithBothEndsInCommonAreNoHalves) {
  OneRun run;
  QORBody* const upright = Shapes::Cylinder(&run.factory, 10, 40, {0, 0, -20});
  QORBody* const lying = Shapes::Moved(&run.factory, upright, {}, {0, 1, 0}, M_PI / 2);
  QORBody* const across = Shapes::Moved(&run.factory, lying, {}, {0, 0, 1}, M_PI / 2);
  QORBody* const common = run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, 2, lying, across));
  const std::unique_ptr<QORTopOperator> boolean = std::move(run.operation);
  QORListValQORAutoFilletRadiusData radii;
  radii.Append(QORAutoFilletRadiusData(Shapes::EdgeAt(common, {-10, -10, 0}), 2));
  QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, common, 1, 1, radii));
  EXPECT_NEAR(Measures::Distance(rounded, {-10, -10, 0}), 2 * (M_SQRT2 - 1), 1e-3);
  for (const QORMathPoint& other : {QORMathPoint(-10, 10, 0), QORMathPoint(10, -10, 0), QORMathPoint(10, 10, 0)})
    EXPECT_NEAR(Measures::Distance(rounded, other), M_SQRT2 - 1, 1e-3);
}

TEST(AutoFillet, RefusesWhatCannotBeRounded) {
  OneRun run;
  const auto keyFor = [&](QORBody* body, double radius) {
    return KeyOf([&] { run.Result(QORCreateTopAutoFillet(&run.factory, run.data, body, radius, radius)); });
  };
  EXPECT_EQ(keyFor(Shapes::Box(&run.factory, 10, 10, 10), 0), std::string(QORFilletRadiusTooSmall));
  EXPECT_TRUE(QORTry([&] { run.Result(QORCreateTopMetaAutoFillet(&run.factory, run.data, nullptr, 1, 1)); }));
  for (const bool inSteps : {false, true}) {
    QORBody* const ball = Shapes::Sphere(&run.factory, 10);
    EXPECT_EQ(KeyOf([&] {
                run.Result(inSteps ? QORCreateTopMetaAutoFillet(&run.factory, run.data, ball, 1, 1)
                                   : QORCreateTopAutoFillet(&run.factory, run.data, ball, 1, 1));
              }),
              std::string(QORFilletNoSharpEdge))
        << inSteps;
  }
}

// The largest that fits, however large: in a cube half its size, as if that had been asked for. It becomes a ball. A
// hollow inside changes nothing.
TEST(AutoFillet, TooLargeARadiusBecomesTheLargestThatFits) {
  for (const bool isHollow : {false, true})
    for (const double share : {.5, .55, .7, .85, 500., 1e7}) {
      SCOPED_TRACE(testing::Message() << isHollow << " " << share);
      const double size = isHollow ? 20 : 10, radius = share * size, hollow = isHollow ? 500 * M_PI / 3 : 0;
      OneRun run;
      QORBody* const cube = isHollow ? Shapes::HollowBox(&run.factory) : Shapes::Box(&run.factory, 10, 10, 10);
      QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, cube, radius, radius);
      const double ball = size * size * size * M_PI / 6;
      EXPECT_NEAR(Measures::Volume(run.Result(fillet)), ball - hollow, 2e-4 * ball);
      EXPECT_EQ(std::ranges::count(WarningsOf(*fillet), std::string(QORFilletRadiusReduced)), share > .5 ? 1 : 0);
    }
}

static double GetLeastRadius(QORBody* iRounded) {
  double least = QORMathInfinite;
  for (QORFace* face : iRounded->GetFaces())
    if (const auto* const strip = dynamic_cast<QORFilletSurface*>(face->GetSurface()); strip && strip->HasRadius())
      least = std::min(least, strip->GetRadius());
  return least;
}

// From the first radius that no edge has room for on, each gets its share of what there is. Where a ball touches all
// sides of a bar, its fillets are what that ball rolls over. Of walls, the least fillet is half.
TEST(AutoFillet, AllRadiiWithoutAnyRoomLeadToOneResult) {
  struct Case {
    const char* name;
    std::function<QORBody*(QORGeoFactory*)> make;
    std::vector<double> radii;
    double ball = 0, way = 0, wall = 0;
  };
  const auto cut = [](QORGeoFactory* f, QORBody* block, double size, const QORMathPoint& corner) {
    return Shapes::Combined(f, 3, block, Shapes::Box(f, size, 20, 30, corner));
  };
  const double inWedge = (20 + 10 - std::sqrt(500)) / 2;  // between the sides of a right triangle
  const Case cases[] = {
      {"cylinder", [](QORGeoFactory* f) { return Shapes::Cylinder(f, 10, 30); }, {10.1, 14, 36.6, 1e8}, 10, 10},
      {"wedge",
       [](QORGeoFactory* f) {
         return Shapes::Bar(f, {{0, 0, 0}, {20, 0, 0}, {0, 10, 0}}, {0, 0, 15});
       },
       {3.81966, 3.9, 8, 25, 1e7},  // the first fits, and leaves less than 1e-6 of the ends
       inWedge,
       15 - 2 * inWedge},
      {"bracket", Shapes::LBracket, {15, 1e8}, 0, 0, 4},
      {"four pockets",
       [&](QORGeoFactory* f) {
         QORBody* block = Shapes::Box(f, 60, 60, 20);
         for (const double x : {5., 35.})
           for (const double y : {5., 35.}) block = cut(f, block, 20, {x, y, 5});
         return block;
       },
       {16, 50},
       0,
       0,
       5},
      {"slot",
       [&](QORGeoFactory* f) {
         return cut(f, Shapes::Box(f, 40, 20, 20), 10, {15, 0, 10});
       },
       {11, 1e8},
       0,
       0,
       10},
      {"hexagon", Shapes::HexagonHead, {6.1, 1e8}},
      {"chamfered", Shapes::ChamferedBox, {13, 1e8}},
      {"plate with ribs", [](QORGeoFactory* f) { return Shapes::RibbedPlate(f); }, {36.6, 51.3}},
      {"tee", Shapes::Tee, {10, 1e8}},
  };
  for (const Case& one : cases) {
    double volume = one.ball * one.ball * M_PI * (one.way + 4 * one.ball / 3);
    for (const double radius : one.radii) {
      SCOPED_TRACE(testing::Message() << one.name << " " << radius);
      OneRun run;
      QORTopAutoFillet* const fillet =
          QORCreateTopAutoFillet(&run.factory, run.data, one.make(&run.factory), radius, radius);
      QORBody* const rounded = run.Result(fillet);
      EXPECT_TRUE(Measures::IsValid(rounded));
      EXPECT_GE(std::ranges::count(WarningsOf(*fillet), std::string(QORFilletRadiusReduced)),
                radius > one.ball ? 1 : 0);
      const double found = Measures::Volume(rounded);
      if (volume == 0) volume = found;
      EXPECT_NEAR(found, volume, (one.ball > 0 ? 1e-3 : 1e-9) * volume);
      if (one.wall > 0) {
        EXPECT_NEAR(2 * GetLeastRadius(rounded), one.wall, .02);
      }
    }
  }
}

// Where some edges have room for their radius and others have not, these get half of the wall between them, whatever
// was asked for.
TEST(AutoFillet, WhatLacksRoomGetsItsShareBesideWhatHasIt) {
  struct Case {
    const char* name;
    std::function<QORBody*(QORGeoFactory*)> make;
    std::vector<double> radii;
    double wall;
  };
  const Case cases[] = {
      {"two pockets",
       [](QORGeoFactory* f) {
         QORBody* block = Shapes::Box(f, 60, 30, 20);
         for (const double x : {5., 35.}) block = Shapes::Combined(f, 3, block, Shapes::Box(f, 20, 20, 30, {x, 5, 10}));
         return block;
       },
       {5, 10, 12},
       5},
      {"bracket", Shapes::LBracket, {2.5, 3, 5, 10}, 4},
      {"crossing bars",
       [](QORGeoFactory* f) {
         return Shapes::Combined(f, 1, Shapes::Box(f, 40, 10, 10, {0, 15, 0}), Shapes::Box(f, 10, 40, 10, {15, 0, 0}));
       },
       {6, 8, 10, 12},
       10},
  };
  for (const Case& one : cases)
    for (const double radius : one.radii) {
      SCOPED_TRACE(testing::Message() << one.name << " " << radius);
      OneRun run;
      QORTopAutoFillet* const fillet =
          QORCreateTopAutoFillet(&run.factory, run.data, one.make(&run.factory), radius, radius);
      EXPECT_NEAR(2 * GetLeastRadius(run.Result(fillet)), one.wall, .02);
    }
}

// Two plates, 4 thick, meet at a right angle: far too large a radius leaves their edges half of that.
TEST(AutoFillet, ThinPlatesKeepTheirFullRoundsWithFarTooLargeRadii) {
  for (const double radius : {16., 21.}) {
    OneRun run;
    QORTopAutoFillet* const fillet =
        QORCreateTopAutoFillet(&run.factory, run.data, Shapes::LBracket(&run.factory), radius, radius);
    EXPECT_NEAR(GetLeastRadius(run.Result(fillet)), 2, 0.01) << radius;
  }
}

// A block 30 wide with a pocket: the edges of its ends get half of that at most, from 15 on for any radius. With less
// no fillet is wider than what was asked for, be there room or not.
TEST(AutoFillet, EdgesBesideAPocketGetHalfTheBlockAtMost) {
  double volume = 0;
  for (const double radius : {14., 15., 15.1, 1e8}) {
    SCOPED_TRACE(radius);
    OneRun run;
    QORBody* const block = Shapes::Combined(&run.factory, 3, Shapes::Box(&run.factory, 40, 30, 20),
                                            Shapes::Box(&run.factory, 20, 12, 20, {10, 9, 10}));
    QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, block, radius, radius));
    EXPECT_TRUE(Measures::IsValid(rounded));
    double widest = 0;
    for (QORFace* face : rounded->GetFaces())
      if (const auto* const strip = dynamic_cast<QORFilletSurface*>(face->GetSurface()))
        widest = std::max(widest, strip->GetRadius());
    EXPECT_LE(widest, std::min(radius, 15.) + 1e-6);
    if (radius < 15) continue;
    EXPECT_NEAR(widest, 15, 1e-3);
    if (volume == 0) volume = Measures::Volume(rounded);
    EXPECT_NEAR(Measures::Volume(rounded), volume, 1e-6 * volume);
  }
}

// Where none of its edges has room, each gets half of what there is, the same for all radii: 10 at the corners of a
// plate 20 wide, and 5 round its border. That is a ball of 5 that rolls over all of a flat shape with round ends.
TEST(AutoFillet, AllTooLargeRadiiOfAPlateMakeTheSameFullRound) {
  const double flat = 10 * 10 + 25 * M_PI, border = 2 * 10 + 10 * M_PI;
  for (const double radius : {10., 14., 15., 1e8}) {
    OneRun run;
    QORTopAutoFillet* const fillet =
        QORCreateTopAutoFillet(&run.factory, run.data, Shapes::Box(&run.factory, 20, 30, 10), radius, radius);
    QORBody* const result = run.Result(fillet);
    EXPECT_NEAR(Measures::Volume(result), 10 * flat + 12.5 * M_PI * border + 500 * M_PI / 3, 1e-2) << radius;
    EXPECT_TRUE(Measures::IsValid(result)) << radius;
    EXPECT_EQ(std::ranges::count(WarningsOf(*fillet), std::string(QORFilletRadiusReduced)), 1) << radius;
  }
}

// Of exactly half its thickness, the fillets of a plate meet in full rounds, also round its corners: no sliver of its
// sides is left.
TEST(AutoFillet, HalfAPlatesThicknessIsAFullRound) {
  for (const double r : {2., 5.}) {
    OneRun run;
    QORTopAutoFillet* const fillet =
        QORCreateTopAutoFillet(&run.factory, run.data, Shapes::Box(&run.factory, 20, 30, 2 * r), r, r);
    QORBody* const result = run.Result(fillet);
    const double a = 20 - 2 * r, b = 30 - 2 * r;
    EXPECT_NEAR(Measures::Volume(result), a * b * 2 * r + M_PI * r * r * (a + b) + 4 * M_PI / 3 * r * r * r, 1e-3);
    EXPECT_EQ(CountFaces(result), 2 + 2 * (4 + 4));  // each round in two halves
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_EQ(WarningsOf(*fillet), Warnings());
  }
}

// A wall stands on the middle of a floor, and may have a roof to one side: only the edge below the roof gets a fillet.
TEST(AutoFillet, TellsOfEdgesBetweenMoreThanTwoFaces) {
  for (const auto& [hasRoof, inSteps] : {std::pair{false, false}, {false, true}, {true, false}, {true, true}}) {
    SCOPED_TRACE(testing::Message() << hasRoof << inSteps);
    OneRun run;
    QORGeoFactory* const factory = &run.factory;
    QORListPtrQORBody sheets;
    for (const double side : {-20, 20}) sheets.Append(Shapes::Sheet(factory, {0, 0, 0}, {side, 0, 0}, {0, 20, 0}));
    sheets.Append(Shapes::Sheet(factory, {0, 0, 0}, {0, 0, 20}, {0, 20, 0}));
    if (hasRoof) sheets.Append(Shapes::Sheet(factory, {0, 0, 20}, {20, 0, 0}, {0, 20, 0}));
    QORBody* const skin = run.Result(QORCreateNewTopAssemble(factory, run.data, sheets));
    const std::unique_ptr<QORTopOperator> assembly = std::move(run.operation);
    QORTopAutoFillet* const fillet = inSteps ? QORCreateTopMetaAutoFillet(factory, run.data, skin, 2, 2)
                                             : QORCreateTopAutoFillet(factory, run.data, skin, 2, 2);
    const auto error = QORTry([&] { run.Result(fillet); });
    ASSERT_EQ(error == nullptr, hasRoof);
    const std::unique_ptr<QORTopOpInError> warning(hasRoof ? fillet->GetWarning() : nullptr);
    const auto* const told = hasRoof ? warning.get() : dynamic_cast<const QORTopOpInError*>(error.get());
    ASSERT_NE(told, nullptr);
    EXPECT_STREQ(told->GetKey(), QORFilletNonManifold);
    EXPECT_EQ(hasRoof ? CountFaces(fillet->GetResult()) : 0, hasRoof ? 4 + 1 : 0);
  }
}

// At once, and in the midst of the work: nothing stays in the factory, and the next run is like the first one.
TEST(AutoFillet, EndsWhenInterrupted) {
  static int calls;
  for (const bool byZones : {false, true})
    for (const int last : {0, 5}) {
      SCOPED_TRACE(testing::Message() << last << (byZones ? " by zones" : ""));
      OneRun run;
      QORBody* const box = Shapes::Box(&run.factory, 10, 20, 30);
      const unsigned newest = run.factory.GetNewestTag();
      QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, box, 1, 1);
      run.operation.reset(fillet);
      if (byZones) fillet->ForceAutoFilletV1();
      calls = last;
      fillet->EnableInterrupt([](int, int) -> unsigned char { return --calls < 0; });
      QORError* const error = VUXTkCompatCtx::Run([&] { fillet->Run(); });
      fillet->EnableInterrupt(nullptr);
      ASSERT_TRUE(error);
      EXPECT_EQ(error->GetId(), 110);
      error->Flush();
      for (unsigned tag = newest + 1; tag <= run.factory.GetNewestTag(); tag++)
        EXPECT_FALSE(dynamic_cast<QORBody*>(run.factory.FindObjectFromTag(tag)));
      EXPECT_EQ(fillet->Run(), 0);
      EXPECT_NEAR(Measures::Volume(fillet->GetResult()), 5949.835, 5e-3);
    }
}

// Such as those of a former version of the part.
TEST(AutoFillet, TellsOfCellsThatAreNotOfThePart) {
  OneRun run;
  QORTopAutoFillet* const fillet =
      QORCreateTopAutoFillet(&run.factory, run.data, Shapes::Box(&run.factory, 10, 20, 30), 1, 1);
  fillet->AddKeepFace(Shapes::FaceAt(Shapes::Box(&run.factory, 10, 20, 30), {5, 10, 30}));
  EXPECT_NEAR(Measures::Volume(run.Result(fillet)), 5949.835, 5e-3);
  const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
  ASSERT_TRUE(warning);
  EXPECT_STREQ(warning->GetKey(), QORFilletForeignCells);
}

TEST(AutoFillet, PreviewShowsWhereFilletsWillEnd) {
  OneRun run;
  QORBody* const box = Shapes::Box(&run.factory, 10, 20, 30);
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, box, 1, 1);
  fillet->SetPreviewOnly();
  EXPECT_EQ(CountFaces(run.Result(fillet)), 0);
  const std::unique_ptr<QORAutoFilletScan> tracks(fillet->GetFilletTracksPolyLines());
  ASSERT_TRUE(tracks);
  EXPECT_EQ(tracks->GetNumberOfScans(), 6);
  double length = 0;
  for (int row = 1; row <= tracks->GetNumberOfScans(); row++) {
    QORMathPoint first, former, point;
    QORMathVector normal;
    tracks->GetPoint(row, 1, first, normal);
    former = first;
    for (int i = 2; i <= tracks->GetNumberOfPointsInScan(row); i++, former = point) {
      tracks->GetPoint(row, i, point, normal);
      length += (point - former).Norm();
    }
    EXPECT_LT((former - first).Norm(), 1e-6) << row;
  }
  EXPECT_NEAR(length, 2 * (2 * (8 + 18) + 2 * (8 + 28) + 2 * (18 + 28)), 1e-3);
  EXPECT_EQ(fillet->GetFilletTracksPolyLines(), nullptr);  // it was handed out
}

static double LengthOf(QORAutoFilletScan* iGiven, double iAbove = -QORMathInfinite) {
  const std::unique_ptr<QORAutoFilletScan> scan(iGiven);
  double length = 0;
  for (int row = 1; row <= scan->GetNumberOfScans(); row++) {
    QORMathPoint former, point;
    QORMathVector normal;
    scan->GetPoint(row, 1, former, normal);
    for (int i = 2; i <= scan->GetNumberOfPointsInScan(row); i++, former = point) {
      scan->GetPoint(row, i, point, normal);
      if (std::min(former.GetZ(), point.GetZ()) > iAbove) length += former.DistanceTo(point);
    }
  }
  return length;
}

/// From the lines of a preview to a place.
static double DistanceTo(const QORAutoFilletScan& iScan, const QORMathPoint& iPlace) {
  double least = QORMathInfinite;
  for (int row = 1; row <= iScan.GetNumberOfScans(); row++) {
    QORMathPoint from, to;
    QORMathVector normal;
    iScan.GetPoint(row, 1, from, normal);
    for (int i = 2; i <= iScan.GetNumberOfPointsInScan(row); i++, from = to) {
      iScan.GetPoint(row, i, to, normal);
      const QORMathVector way = to - from;
      const double share = std::clamp((iPlace - from) * way / std::max(way.SquareNorm(), 1e-12), 0., 1.);
      least = std::min(least, (from + way * share).DistanceTo(iPlace));
    }
  }
  return least;
}

// The top of the box stays as it is: the fillets of the uprights run out on it.
TEST(AutoFillet, PreviewShowsWhatStaysSharp) {
  OneRun run;
  QORBody* const box = Shapes::Box(&run.factory, 10, 20, 30);
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, box, 1, 1);
  fillet->AddKeepFace(Shapes::FaceAt(box, {5, 10, 30}));
  fillet->SetPreviewOnly();
  run.Result(fillet);
  const double round = 2 * (8 + 18);  // what fillets leave of the edges of the top, or of the bottom
  EXPECT_NEAR(LengthOf(fillet->GetFilletTracksPolyLines()), 2 * round + 4 * 2 * 29, 1e-3);
  EXPECT_NEAR(LengthOf(fillet->GetNonFilletBordersPolyLines()), 2 * round + 2 * M_PI, 0.01);
}

// Without the chamfer the part is a box again, and so are the lines of its fillets.
TEST(AutoFillet, PreviewHasNoFacesThatAreToGo) {
  OneRun run;
  QORBody* const part =
      Shapes::Bar(&run.factory, {{0, 0, 0}, {10, 0, 0}, {10, 0, 27}, {7, 0, 30}, {0, 0, 30}}, {0, 20, 0});
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 1, 1);
  fillet->AddRemoveFace(Shapes::FaceAt(part, {8.5, 10, 28.5}));
  fillet->SetPreviewOnly();
  run.Result(fillet);
  EXPECT_NEAR(LengthOf(fillet->GetFilletTracksPolyLines()), 2 * (2 * (8 + 18) + 2 * (8 + 28) + 2 * (18 + 28)), 1e-3);
  EXPECT_EQ(fillet->GetWarning(), nullptr);
}

// A ball of 1 mm passes a chamfer of 0.2 mm: its lines are those of the box.
TEST(AutoFillet, PreviewPassesNarrowChamfers) {
  OneRun run;
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(
      &run.factory, run.data,
      Shapes::Bar(&run.factory, {{0, 0, 0}, {10, 0, 0}, {10, 0, 29.8}, {9.8, 0, 30}, {0, 0, 30}}, {0, 20, 0}), 1, 1);
  fillet->SetPreviewOnly();
  run.Result(fillet);
  EXPECT_NEAR(LengthOf(fillet->GetFilletTracksPolyLines()), 2 * (2 * (8 + 18) + 2 * (8 + 28) + 2 * (18 + 28)), 1e-3);
}

// A block whose sides lean in by 1 in 5, above a shelf 0.6 mm wide and below a band 1 mm high. A ball of 1 mm would
// pass the band, but has no place beside the wall on the shelf then. So the band stays, and the ridge below it has a
// ball of its own: its lines are as far away as the tangent of half the angle.
TEST(AutoFillet, PreviewKeepsNarrowFacesThatHoldABall) {
  OneRun run;
  const auto bar = [&](double half, const QORMathVector& across, const QORMathVector& along) {
    const std::array<std::array<double, 2>, 5> right{
        {{half - 2, -10}, {half, 0}, {half, 1}, {half - 0.6, 1}, {half - 2.6, 11}}};
    std::vector<QORMathPoint> outline;
    const auto add = [&](double x, double z) { outline.push_back(QORMathPoint(0, 0, z) + across * x - along / 2); };
    for (const auto& [x, z] : right) add(x, z);
    for (const auto& [x, z] : right | std::views::reverse) add(-x, z);
    return Shapes::Bar(&run.factory, outline, along);
  };
  QORBody* const block = run.Result(QORPGMCreateDynBoolean(
      &run.factory, QORTopData(), 2, bar(20, {1, 0, 0}, {0, 80, 0}), bar(15, {0, 1, 0}, {80, 0, 0})));
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, block, 1, 1);
  fillet->SetPreviewOnly();
  run.Result(fillet);
  const std::unique_ptr<QORAutoFilletScan> scan(fillet->GetFilletTracksPolyLines());
  const double angle = std::atan(0.2), reach = std::tan(angle / 2);
  EXPECT_LT(DistanceTo(*scan, {20, 0, reach}), 1e-3);
  EXPECT_LT(DistanceTo(*scan, {20 - reach * std::sin(angle), 0, -reach * std::cos(angle)}), 1e-3);
}

// Notches 1 mm deep have no room beside the ridges on both sides. These get their fillets first, and the ball of the
// notch lies on both: its axis is two radii away from theirs, and the top ends in an arc round it.
TEST(AutoFillet, NotchesWithoutRoomLieOnTheFilletsBesideThem) {
  const int notches = 3;
  for (const double radius : {1.2, 1.5}) {  // the walls of the notch are wider and narrower than that
    SCOPED_TRACE(radius);
    OneRun run;
    std::vector<QORMathPoint> outline{{0, 0, 0}, {10, 0, 0}};
    for (int i = 1; i <= notches; i++)
      for (const int k : {-1, 0, 1}) outline.push_back({k == 0 ? 9. : 10., 8. * i + k, 0});
    const double length = 8 * (notches + 1);
    outline.push_back({10, length, 0}), outline.push_back({0, length, 0});
    QORBody* const part = Shapes::Bar(&run.factory, outline, {0, 0, 20});

    const double ridge = 1 + radius * std::tan(M_PI / 8);  // from the middle of a notch to the axes beside it
    const double arc = 4 * radius * std::asin(ridge / (2 * radius));
    const double top = 2 * (10 + length - 4 * radius) + notches * (arc - 2 * ridge);
    QORTopAutoFillet* const preview = QORCreateTopAutoFillet(&run.factory, run.data, part, radius, radius);
    preview->SetPreviewOnly();
    run.Result(preview);
    EXPECT_NEAR(LengthOf(preview->GetFilletTracksPolyLines(), 19.999), top, 0.02);
    QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, part, radius, radius));
    QORListPtrQORCell border;
    Shapes::FaceAt(rounded, {5, 5, 20})->GetCells(1, border);
    double made = 0;
    for (QORCell* edge : border) made += edge->CastToEdge()->GetLength();
    EXPECT_NEAR(made, top, 1e-3);
  }
}

// Feet 1 mm high and 2 mm wide, and balls of 2 mm. Those at the inner side of a foot touch each other across it, and
// each lies half of the way beside that wall. Nothing is left of the foot for the ball at the outer side: it lies on
// that in the notch.
TEST(AutoFillet, PreviewHasBallsThatLieOnThoseOfLowWalls) {
  const double radius = 2, height = 1, width = 2, outer = 10;
  OneRun run;
  QORBody* const part = Shapes::Bar(&run.factory,
                                    {{-outer, 0, 0},
                                     {width - outer, 0, 0},
                                     {width - outer, 0, height},
                                     {outer - width, 0, height},
                                     {outer - width, 0, 0},
                                     {outer, 0, 0},
                                     {outer, 0, 20},
                                     {-outer, 0, 20}},
                                    {0, 100, 0});
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, radius, radius);
  fillet->SetPreviewOnly();
  run.Result(fillet);
  const double apart = std::sqrt(4 * radius * radius - std::pow(2 * radius - height, 2));
  const double aside = outer - radius - (outer - width - apart / 2);  // from the notch's ball to the outer one
  const double top = height - radius + std::sqrt(4 * radius * radius - aside * aside);
  const std::unique_ptr<QORAutoFilletScan> tracks(fillet->GetFilletTracksPolyLines());
  EXPECT_LT(DistanceTo(*tracks, {outer, 50, top}), 1e-3);
  EXPECT_GT(DistanceTo(*tracks, {outer, 50, radius}), 0.1);
}

// A bar 0.95 mm high that ends half a millimetre before the border of its plate. The balls along its top have their
// place, 1 mm from the wall, and those in the notches lie on them, with their centres 2 mm away, all along the bar.
TEST(AutoFillet, PreviewHasBallsThatLieOnOthersToTheEnds) {
  const double height = 0.95;
  OneRun run;
  QORBody* const part = run.Result(
      QORPGMCreateDynBoolean(&run.factory, QORTopData(), 1, Shapes::Box(&run.factory, 60, 60, 10, {-30, -30, -10}),
                             Shapes::Box(&run.factory, 5, 39.5, 5 + height, {0, -29.5, -5})));
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 1, 1);
  fillet->SetPreviewOnly();
  run.Result(fillet);
  const std::unique_ptr<QORAutoFilletScan> scan(fillet->GetFilletTracksPolyLines());
  const double apart = std::sqrt(2 * 2 - (2 - height) * (2 - height));  // seen from above
  for (const double y : {-27, -20, -10, 0, 7}) EXPECT_LT(DistanceTo(*scan, {4 + apart, y, 0}), 1e-3) << y;
}

// Bosses 1 mm high: balls of 1 mm above and below touch each other, √3/2 mm from the wall. A coin 1 mm thick has one
// ball of half of that round its rim.
TEST(AutoFillet, PreviewHasTheBallsOfLowWalls) {
  OneRun run;
  const auto draw = [&](QORBody* part) {
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 1, 1);
    fillet->SetPreviewOnly();
    run.Result(fillet);
    return fillet->GetFilletTracksPolyLines();
  };
  QORBody* plate = Shapes::Box(&run.factory, 60, 40, 10);
  for (const QORMathPoint& base : {QORMathPoint(10, 10, 9), QORMathPoint(45, 12, 9), QORMathPoint(25, 30, 9)})
    plate = run.Result(
        QORPGMCreateDynBoolean(&run.factory, QORTopData(), 1, plate, Shapes::Cylinder(&run.factory, 5, 2, base)));
  EXPECT_NEAR(LengthOf(draw(plate), 10.5), 3 * 2 * M_PI * (5 - std::sqrt(.75)), .1);
  EXPECT_NEAR(LengthOf(draw(Shapes::Cylinder(&run.factory, 10, 1))), 2 * 2 * M_PI * 9.5, .1);
}

// A lead stands out of the top of a housing, and ends there. The ball at its foot has its place, 2 mm from the wall;
// that above rolls over it, with its centre 4 mm away. Where the lead lies across all of the housing, the ball below
// rolls over that above.
TEST(AutoFillet, PreviewHasBallsThatRollOverOthers) {
  const struct {
    double height, end;
    bool isBelowFirst;
  } cases[] = {{1, 0, true}, {0.3, 0, true}, {1, 35, false}};
  for (const auto& [height, end, isBelowFirst] : cases) {
    OneRun run;
    QORBody* const housing = Shapes::Box(&run.factory, 60, 40, 10, {-30, -20, -10});
    QORBody* const lead = Shapes::Box(&run.factory, 10, 35 + end, 7 + height, {-5, -35, -7});
    QORBody* const part = run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 1, housing, lead));
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 2, 2);
    fillet->SetPreviewOnly();
    run.Result(fillet);
    const std::unique_ptr<QORAutoFilletScan> scan(fillet->GetFilletTracksPolyLines());
    const double apart = std::sqrt(4 * 4 - (4 - height) * (4 - height));  // of the two balls, seen from above
    const double below = isBelowFirst ? 7 : 3 + apart;
    EXPECT_LT(DistanceTo(*scan, {below, -8, 0}), 1e-3) << height << " " << end;
    EXPECT_LT(DistanceTo(*scan, {below - apart, -8, height}), 1e-3) << height << " " << end;
  }
}

// A bar 3 mm high lies on a plate, as far as to its border. Its corners are laid first, and so the ball along its top
// has its place, 2 mm from the wall.
TEST(AutoFillet, PreviewLeavesRidgesOfBarsTheirPlace) {
  OneRun run;
  QORBody* const part = run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 1,
                                                          Shapes::Box(&run.factory, 60, 40, 10, {-30, -20, -10}),
                                                          Shapes::Box(&run.factory, 14, 25, 8, {-7, -20, -5})));
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 2, 2);
  fillet->SetPreviewOnly();
  run.Result(fillet);
  const std::unique_ptr<QORAutoFilletScan> scan(fillet->GetFilletTracksPolyLines());
  for (const double x : {-5, 5}) EXPECT_LT(DistanceTo(*scan, {x, -10, 3}), 1e-3) << x;
}

// Two grooves 1.6 mm wide that meet in a T. Balls of 2 mm do not fit in, but those of 0.7 mm do, side by side: nine
// tenths of half the width, in steps of a twentieth of the radius.
TEST(AutoFillet, PreviewHasSmallerBallsInGrooves) {
  OneRun run;
  QORBody* part = Shapes::Box(&run.factory, 60, 40, 10, {-30, -20, -10});
  for (QORBody* const groove :
       {Shapes::Box(&run.factory, 1.6, 20, 8, {-.8, -10, -5}), Shapes::Box(&run.factory, 20, 1.6, 8, {-10, -10, -5})})
    part = run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 3, part, groove));
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 2, 2);
  fillet->SetPreviewOnly();
  run.Result(fillet);
  const std::unique_ptr<QORAutoFilletScan> scan(fillet->GetFilletTracksPolyLines());
  for (const QORMathPoint& place : {QORMathPoint(.1, 0, -5), QORMathPoint(.8, 0, -4.3)})
    EXPECT_LT(DistanceTo(*scan, place), 1e-3) << place.GetX();
}

// A pin 2 mm thick stands out of a block. Balls of 1.05 mm lack hardly anything, but none closes over one side of the
// pin alone: all four get nine tenths of half its width, in steps of a twentieth of the radius.
TEST(AutoFillet, PreviewHasSmallerBallsOnPins) {
  OneRun run;
  QORBody* const part = run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 1,
                                                          Shapes::Box(&run.factory, 60, 40, 30, {-30, 0, -15}),
                                                          Shapes::Box(&run.factory, 2, 30, 2, {-1, -25, -1})));
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 1.05, 1.05);
  fillet->SetPreviewOnly();
  run.Result(fillet);
  const std::unique_ptr<QORAutoFilletScan> scan(fillet->GetFilletTracksPolyLines());
  const double radius = 17 * 1.05 / 20;
  for (const QORMathPoint& place : {QORMathPoint(1, -15, 1 - radius), QORMathPoint(1 - radius, -15, 1)})
    EXPECT_LT(DistanceTo(*scan, place), 1e-3) << place.GetX();
}

// An angle that leans by 3 in 4. In its inner corner the ball of the top rolls round that of the notch: 4 mm from the
// middle of that one, which leans, too, and 2 mm below the top. The place is half way round.
TEST(AutoFillet, PreviewGoesRoundLeaningCorners) {
  OneRun run;
  QORBody* const part = Shapes::Bar(
      &run.factory, {{0, 0, 0}, {30, 0, 0}, {30, 10, 0}, {10, 10, 0}, {10, 30, 0}, {0, 30, 0}}, {15, 0, 20});
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 2, 2);
  fillet->SetPreviewOnly();
  run.Result(fillet);
  const QORMathVector along(.6, 0, .8), walls = QORMathVector(.8, 0, -.6) + QORMathVector(0, 1, 0);  // normals, out
  const QORMathPoint beside = QORMathPoint(10, 10, 0) + walls * (2 - 4 / std::sqrt(2));
  const QORMathPoint centre = beside + along * ((18 - beside.GetZ()) / .8);
  EXPECT_LT(DistanceTo(*std::unique_ptr<QORAutoFilletScan>(fillet->GetFilletTracksPolyLines()),
                       centre + QORMathVector(0, 0, 2)),
            0.01);
}

// The same where the angle leans by 12 in 5, towards the place between its walls. The way round is a long ellipse now,
// and all of it lies on the lines within a hundredth of the radius.
TEST(AutoFillet, PreviewKeepsToTheWayRoundSteepCorners) {
  OneRun run;
  QORBody* const part = Shapes::Bar(
      &run.factory, {{0, 0, 0}, {60, 0, 0}, {60, 20, 0}, {30, 20, 0}, {30, 50, 0}, {0, 50, 0}}, {-36, 0, 15});
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 2, 2);
  fillet->SetPreviewOnly();
  run.Result(fillet);
  const std::unique_ptr<QORAutoFilletScan> scan(fillet->GetFilletTracksPolyLines());
  const QORMathVector along(-12. / 13, 0, 5. / 13), first(5. / 13, 0, 12. / 13), second(0, 1, 0);  // normals, out
  for (double angle = .1; angle < 1.5; angle += .05) {
    const QORMathPoint beside =
        QORMathPoint(30, 20, 0) + (first + second) * 2 - (first * std::cos(angle) + second * std::sin(angle)) * 4;
    const QORMathPoint centre = beside + along * ((13 - beside.GetZ()) * 13 / 5);
    EXPECT_LT(DistanceTo(*scan, centre + QORMathVector(0, 0, 2)), .02) << angle;
  }
}

// A cone with a flat side, whose chamfer on top gives way to the ball. The part without it has the rim of the floor
// anew. The side leans by 3 in 4, so that the ball touches the floor two radii from the rim.
TEST(AutoFillet, PreviewKeepsEdgesThatComeAnew) {
  OneRun run;
  QORBody* const cone = Shapes::Turned(&run.factory, {{0, 0, 0}, {10, 0, 0}, {4.15, 0, 7.8}, {3.85, 0, 8}, {0, 0, 8}});
  QORBody* const part = run.Result(
      QORPGMCreateDynBoolean(&run.factory, QORTopData(), 3, cone, Shapes::Box(&run.factory, 20, 40, 20, {3, -20, -5})));
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 1, 1);
  fillet->SetPreviewOnly();
  run.Result(fillet);
  const std::unique_ptr<QORAutoFilletScan> scan(fillet->GetFilletTracksPolyLines());
  for (const double y : {-8, 8}) EXPECT_LT(DistanceTo(*scan, {0, y, 0}), 0.01);
}

// A sheet thinner than two balls gets smaller ones. Nothing is left of its sides then, but a run by zones is possible.
TEST(AutoFillet, PreviewOfZonesHasLinesOnThinSheets) {
  OneRun run;
  QORTopAutoFillet* const fillet =
      QORCreateTopAutoFillet(&run.factory, run.data, Shapes::Box(&run.factory, 40, 30, 1.5), 1, 1);
  fillet->SetPreviewOnly();
  fillet->ForceAutoFilletV1();
  run.Result(fillet);
  const std::unique_ptr<QORAutoFilletScan> lines(fillet->GetFilletTracksPolyLines());
  ASSERT_TRUE(lines);
  EXPECT_EQ(lines->GetNumberOfScans(), 2);
}

// Ribs 2 mm thick: both their sides are told as soon as two fillets have no room between them.
TEST(AutoFillet, PreviewTellsOfThinWalls) {
  for (const auto& [radius, sides] : {std::pair(0.9, 0), {1.2, 6}}) {
    SCOPED_TRACE(radius);
    OneRun run;
    QORTopAutoFillet* const fillet =
        QORCreateTopAutoFillet(&run.factory, run.data, Shapes::RibbedPlate(&run.factory, 3), radius, radius);
    fillet->SetPreviewOnly();
    run.Result(fillet);
    const std::unique_ptr<QORTopOpInError> warnings(fillet->GetWarning());
    QORListPtrQORVUXDiagnosis messages;
    if (warnings) warnings->GetDiagnosisList(messages);
    EXPECT_EQ(messages.Size(), sides > 0);
    for (QORVUXDiagnosis* message : messages) {
      QORListPtrQORBody places, context;
      EXPECT_STREQ(message->GetKey(), QORAutoFacingFaces);
      message->GetLocation(places, context);
      int faces = 0;
      for (QORBody* place : places) faces += place->GetFaces().Size();
      EXPECT_EQ(faces, sides);
      message->Release();
    }
  }
}

// A plate of 3 mm takes no ball of 2 mm at the edges of its thin sides; its corners are sharp all the same.
TEST(AutoFillet, WhatDoesNotFitGetsLessAndIsTold) {
  OneRun run;
  QORBody* const step =
      Shapes::Bar(&run.factory, {{0, 0, 0}, {40, 0, 0}, {40, 0, 3}, {20, 0, 3}, {20, 0, 20}, {0, 0, 20}}, {0, 20, 0});
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, step, 2, 2);
  run.Result(fillet);
  ASSERT_TRUE(fillet->GetResult());
  EXPECT_TRUE(Measures::IsValid(fillet->GetResult()));
  const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
  ASSERT_TRUE(warning);
  EXPECT_TRUE(QORFilletRadiusReduced == warning->GetKey() || QORFilletEdgesStaySharp == warning->GetKey());
  fillet->Run();
  const std::unique_ptr<QORTopOpInError> again(fillet->GetWarning());
  ASSERT_TRUE(again);
  QORListPtrQORVUXDiagnosis before, now;
  warning->GetDiagnosisList(before);
  again->GetDiagnosisList(now);
  EXPECT_EQ(now.Size(), before.Size());  // not told twice
  EXPECT_TRUE(std::ranges::any_of(before, [](QORVUXDiagnosis* message) {
    return std::string(message->GetMessageText().CastToCharPtr()).ends_with("too narrow for two fillets of 2 mm.");
  }));
  for (const QORListPtrQORVUXDiagnosis& messages : {before, now})
    for (QORVUXDiagnosis* message : messages) message->Release();
}

/// Another fillet finds no sharp edge.
static void ExpectSmooth(OneRun& ioRun, QORBody* iRounded, double iRadius) {
  EXPECT_TRUE(Measures::IsValid(iRounded));
  const std::string key =
      KeyOf([&] { ioRun.Result(QORCreateTopAutoFillet(&ioRun.factory, ioRun.data, iRounded, iRadius, iRadius)); });
  EXPECT_STREQ(key.c_str(), QORFilletNoSharpEdge);
}

// Half a degree counts as smooth, and 0.01 rad is a little more. What a file says of an edge between the two kept it
// sharp, though the automatic fillet had found it.
TEST(AutoFillet, EdgesThatAFileCallsSmoothAreRound) {
  OneRun run;
  QORBody* const box = Shapes::Bar(
      &run.factory, {{0, 0, 0}, {10, 0, 0}, {20, 10 * std::tan(0.0095), 0}, {20, 10, 0}, {0, 10, 0}}, {0, 0, 10});
  QORBody* const rounded =
      run.Result(QORCreateTopAutoFillet(&run.factory, run.data, Parts::ReadAgain(&run.factory, box), 1, 1));
  EXPECT_EQ(WarningsOf(*run.operation), Warnings());
  ExpectSmooth(run, rounded, 0.1);
}

// The rim of the pocket leads past both poles of its sphere, where the way of the fillet turns round within its radius.
TEST(AutoFillet, RimsPastThePolesOfASphereAreRound) {
  for (const double radius : {0.1, 0.4}) {
    SCOPED_TRACE(radius);
    OneRun run;
    QORBody* const cut = Shapes::Combined(&run.factory, 3, Shapes::Box(&run.factory, 60, 120, 120, {0, -60, -70}),
                                          Shapes::Sphere(&run.factory, 37.5));
    QORBody* const part = Parts::ReadAgain(&run.factory, cut);
    ExpectSmooth(run, run.Result(QORCreateTopAutoFillet(&run.factory, run.data, part, radius, radius)), 0.1 * radius);
  }
}

// A wall or a groove 0.012 wide has room for two fillets of 0.006. That is a fifth of the radius, as it would be on a
// part a hundred times as large.
TEST(AutoFillet, ThinWallsOfTinyPartsAreRound) {
  for (const bool isGroove : {false, true}) {
    SCOPED_TRACE(isGroove);
    OneRun run;
    QORBody* const both = Shapes::Combined(&run.factory, isGroove ? 3 : 1, Shapes::Box(&run.factory, 2, 2, 0.3),
                                           Shapes::Box(&run.factory, 1, 0.012, 0.5, {0.5, 1, 0.2}));
    ExpectSmooth(run, run.Result(QORCreateTopAutoFillet(&run.factory, run.data, both, 0.03, 0.03)), 0.003);
  }
}

// A knob of 1 mm is too low for the balls of 2 mm at its top and its foot: two arcs meet half-way up its wall. What
// the upper one takes off the section inside the wall, the lower one adds outside. How many faces the part has
// elsewhere changes nothing.
TEST(AutoFillet, LowStepsAreRoundOnLargePartsToo) {
  const auto changeOn = [](QORBody* (*make)(QORGeoFactory*)) {
    OneRun run;
    const std::unique_ptr<QORTopOperator> join(QORPGMCreateDynBoolean(
        &run.factory, QORTopData(), 1, make(&run.factory), Shapes::Cylinder(&run.factory, 12, 3, {35, 35, -6})));
    join->Run();
    QORBody* const part = join->GetResult();
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 2, 2);
    for (const QORMathPoint& on :
         {QORMathPoint(5, 5, -5), QORMathPoint(35, 35, -6), QORMathPoint(35, 47, -5.5), QORMathPoint(35, 23, -5.5)})
      fillet->AddOnlyFace(Shapes::FaceAt(part, on));
    QORBody* const rounded = run.Result(fillet);
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_EQ(fillet->GetWarning(), nullptr);
    return Measures::Volume(rounded) - Measures::Volume(part);
  };
  const double radius = 2, high = 1.5, wide = std::sqrt(radius * radius - high * high);  // of half the step
  const double moment = radius * wide * wide / 2 -
                        wide * (wide * high + radius * radius * std::asin(wide / radius)) / 2 +
                        (std::pow(radius, 3) - std::pow(high, 3)) / 3;  // about the wall, of what lies below an arc
  const double change = 4 * M_PI * moment;
  EXPECT_NEAR(changeOn([](QORGeoFactory* f) { return Shapes::Box(f, 70, 70, 5, {0, 0, -5}); }), change, 1e-3);
  EXPECT_NEAR(changeOn([](QORGeoFactory* f) { return Shapes::StuddedPlate(f, 7); }), change, 1e-3);
}

// The sides of a tooth stand at 30 degrees to each other, 0.4 mm apart at its top. A ball of 1 mm between them would
// lie 2.1 mm below it, so that both edges share the top instead: each fillet takes the corner between its tangents, 0.2
// long and at 75 degrees, without its sector.
TEST(AutoFillet, TeethKeepTheirHeight) {
  const double turn = 75 * M_PI / 180, radius = 0.2 / std::tan(turn / 2), slope = std::tan(M_PI / 12);
  const double low = 20 - 0.2 / slope;
  for (const bool alone : {false, true}) {
    SCOPED_TRACE(alone);
    OneRun run;
    QORBody* const tooth =
        Shapes::Bar(&run.factory, {{-20 * slope, 0, 0}, {20 * slope, 0, 0}, {0.2, 0, low}, {-0.2, 0, low}}, {0, 40, 0});
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, tooth, 1, 1);
    if (alone) fillet->ForceAutoFilletV1();
    for (const QORMathPoint& place :
         {QORMathPoint(0, 20, low), QORMathPoint(-10 * slope, 20, 10), QORMathPoint(10 * slope, 20, 10)})
      fillet->AddOnlyFace(Shapes::FaceAt(tooth, place));
    QORBody* const rounded = run.Result(fillet);
    EXPECT_TRUE(Measures::IsValid(rounded));
    const double most = 40 * 2 * radius * radius * (std::tan(turn / 2) - turn / 2);
    const double taken = Measures::Volume(tooth) - Measures::Volume(rounded);
    EXPECT_LT(taken, 1.001 * most);
    EXPECT_GT(taken, 0.8 * most);  // the radius of the kernel's fillets is searched for
    const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
    ASSERT_TRUE(warning);
    EXPECT_TRUE(QORFilletRadiusReduced == warning->GetKey());
  }
}

// The tip of a wedge of 20 degrees draws back by more than four radii. That is no lost piece of the part.
TEST(AutoFillet, SharpTipsDrawBack) {
  OneRun run;
  const double angle = M_PI / 9;
  QORBody* const wedge = Shapes::Bar(&run.factory, {{0, 0, 0}, {50, 0, 0}, {50, 0, 50 * std::tan(angle)}}, {0, 20, 0});
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, wedge, 1, 1);
  QORBody* const rounded = run.Result(fillet);
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_EQ(fillet->GetWarning(), nullptr);
  QORMathBox box;
  rounded->GetBox(box);
  EXPECT_NEAR(box.GetLow()[0], 1 / std::tan(angle / 2) - 1, 1e-3);
}

// A blade of 6 degrees draws back by 18 radii. The chamfer below it goes with the fillets, so that the part has a face
// less: with what was taken for a lost piece, the fillets of all edges had been given up.
TEST(AutoFillet, BladesAreRound) {
  constexpr double kRadius = 0.3, kAngle = M_PI / 30;
  const double high = 50 * std::tan(kAngle);
  OneRun run;
  QORBody* const blade = Shapes::Bar(
      &run.factory,
      {{0, 0, 0}, {20, 0, 0}, {20, 0, -9.95}, {20.05, 0, -10}, {60, 0, -10}, {60, 0, high}, {50, 0, high}}, {0, 20, 0});
  QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, blade, kRadius, kRadius));
  ExpectSmooth(run, rounded, 0.1 * kRadius);
  QORMathBox box;
  rounded->GetBox(box);
  EXPECT_NEAR(box.GetLow()[0], kRadius / std::tan(kAngle / 2) - kRadius, 1e-3);
}

// A round cut that is tangent to two sides of a block leaves a cusp at each: its ball lies between the side and the
// cut, 2 sqrt(R r) before the end.
TEST(AutoFillet, CuspsAreRound) {
  constexpr double kCut = 10, kRadius = 0.2;
  OneRun run;
  QORBody* const cut = Shapes::Combined(&run.factory, 3, Shapes::Box(&run.factory, kCut, kCut, 10),
                                        Shapes::Cylinder(&run.factory, kCut, 12, {kCut, kCut, -1}));
  QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, cut, kRadius, kRadius));
  EXPECT_TRUE(Measures::IsValid(rounded));
  QORMathBox box;
  rounded->GetBox(box);
  for (int axis : {0, 1}) EXPECT_NEAR(box.GetHigh()[axis], kCut - 2 * std::sqrt(kCut * kRadius) + kRadius, 1e-3);
}

// A spire on a plate, steep enough for the balls on its ridges to meet far below its tip, where a patch closes it. The
// chamfer of the plate goes with the fillets, and that tip is no lost piece.
TEST(AutoFillet, SpiresCostNoOtherEdge) {
  OneRun run;
  const auto combine = [&](int how, QORBody* one, QORBody* other) {
    return Shapes::Combined(&run.factory, how, one, other);
  };
  QORBody* const plate = Shapes::Bar(
      &run.factory, {{-20, -20, 0}, {20, -20, 0}, {20, 20, 0}, {-19.95, 20, 0}, {-20, 19.95, 0}}, {0, 0, 10});
  QORBody* const spire = combine(2, Shapes::Bar(&run.factory, {{-5, -5, 9}, {5, -5, 9}, {0, -5, 60}}, {0, 10, 0}),
                                 Shapes::Bar(&run.factory, {{-5, -5, 9}, {-5, 5, 9}, {-5, 0, 60}}, {10, 0, 0}));
  QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, combine(1, plate, spire), 1, 1));
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_EQ(std::ranges::count(WarningsOf(*run.operation), std::string(QORFilletEdgesStaySharp)), 0);
  EXPECT_NEAR(Measures::Distance(rounded, QORMathPoint(0, -20, 0)), std::sqrt(2) - 1, 1e-3);
}

// A block cut through its hexagonal socket, half a radius beside a corner of that: what is left of one side is a narrow
// strip, whose edges run side by side down to the floor. No patch may close over them and the sides next to it.
TEST(AutoFillet, PatchesTakeNoWallsAlong) {
  constexpr double kRadius = 0.03, kSide = 1.155, kDepth = 1.155, kTurn = 35 * M_PI / 180;
  OneRun run;
  const auto cut = [&](QORBody* one, QORBody* other) { return Shapes::Combined(&run.factory, 3, one, other); };
  std::vector<QORMathPoint> corners;
  for (int i = 0; i < 6; i++) {
    const double angle = kTurn + i * M_PI / 3;
    corners.push_back({kSide * std::cos(angle), kSide * std::sin(angle), -kDepth});
  }
  QORBody* const block = cut(cut(Shapes::Box(&run.factory, 3, 3, 1.65, {-1.5, -1.5, -1.65}),
                                 Shapes::Bar(&run.factory, corners, {0, 0, 2 * kDepth})),
                             Shapes::Cone(&run.factory, kSide - 0.6, kSide + 0.3, 0.9, {0, 0, -0.6}));
  const double end = corners[1][0] + kRadius / 2;
  QORBody* const half = cut(block, Shapes::Box(&run.factory, 4, 4, 4, {end, -2, -2}));
  QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, half, kRadius, kRadius));
  EXPECT_TRUE(Measures::IsValid(rounded));
  // Beside the narrow strip, and near the next corner.
  for (const double share : {0.1, 0.9}) {
    const QORMathPoint onSide = corners[1] + (corners[2] - corners[1]) * share + QORMathVector(0, 0, kDepth / 2);
    EXPECT_LT(Measures::Distance(rounded, onSide), 1e-3) << share;
  }
}

// A slice of a disc of radius 4: its two sharp edges have 27 degrees, but its round side bends towards the flat one,
// and the ball lies a twelfth farther off than between their tangents. The chamfer on the bar below goes with the
// fillets, so that the part has a face less.
TEST(AutoFillet, TipsBetweenRoundFacesDrawBackFarther) {
  constexpr double kRadius = 0.07, kDisc = 4, kFlat = 3.55, kLong = 5;
  OneRun run;
  const auto combine = [&](int how, QORBody* one, QORBody* other) {
    return Shapes::Combined(&run.factory, how, one, other);
  };
  QORBody* const slice = combine(2, Shapes::Cylinder(&run.factory, kDisc, kLong),
                                 Shapes::Box(&run.factory, 2, 10, 2 * kLong, {kFlat, -5, -1}));
  QORBody* const bar = Shapes::Bar(
      &run.factory, {{3, -0.5, 0}, {kFlat, -0.5, 0}, {kFlat, 0.5, 0}, {3.02, 0.5, 0}, {3, 0.48, 0}}, {0, 0, kLong});
  QORBody* const rounded =
      run.Result(QORCreateTopAutoFillet(&run.factory, run.data, combine(1, slice, bar), kRadius, kRadius));
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_EQ(WarningsOf(*run.operation), Warnings());
  // The middle of the ball is its radius away from the flat side and from the round one.
  const double middle = std::sqrt(std::pow(kDisc - kRadius, 2) - std::pow(kFlat + kRadius, 2));
  QORMathBox box;
  rounded->GetBox(box);
  EXPECT_NEAR(box.GetHigh()[1], middle + kRadius, 1e-3);
}

// A rod cut off at 14 degrees: its rim is that sharp at its tip only, which draws back by seven radii. The step in its
// foot goes with the fillets, so that the part has a face less.
TEST(AutoFillet, NeedlesAreRound) {
  constexpr double kRadius = 0.5, kRod = 5, kFirst = 10, kStep = 0.05;
  const double angle = 14 * M_PI / 180, rise = 1 / std::tan(angle), last = kFirst + 2 * kRod * rise;
  OneRun run;
  QORBody* const below = Shapes::Bar(
      &run.factory,
      {{-6, -6, 0}, {0, -6, 0}, {0, -6, kStep}, {6, -6, kStep}, {6, -6, last + rise}, {-6, -6, kFirst - rise}},
      {0, 12, 0});
  QORBody* const needle =
      run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, 2, Shapes::Cylinder(&run.factory, kRod, 60), below));
  QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, needle, kRadius, kRadius));
  ASSERT_TRUE(Measures::IsValid(rounded));
  QORMathBox box;
  rounded->GetBox(box);
  EXPECT_NEAR(box.GetHigh()[2], last - kRadius / std::tan(angle / 2) + kRadius, 1e-3);
}

// As by a wrong unit. Beside such a ball the small one of the inner corner went on for ever.
TEST(AutoFillet, ARadiusBeyondAllSizeComesToAnEnd) {
  OneRun run;
  QORBody* const bracket = Shapes::LBracket(&run.factory);
  QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, bracket, 1e9, 1));
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(run.operation->GetWarning());
}

// The fillets beside an edge that can't have its radius keep theirs. On the box it is one edge that is to have 25 mm,
// on the step the three above and the three below at the end of a plate too thin for both.
TEST(AutoFillet, OneRadiusTooLargeCostsNoOther) {
  struct Case {
    const char* name;
    std::function<QORBody*(QORGeoFactory*)> make;
    std::vector<QORMathPoint> large;
    size_t reduced;
    double radius = 25;
  };
  const auto makeStep = [](QORGeoFactory* f) {
    return Shapes::Bar(f, {{0, 0, 0}, {40, 0, 0}, {40, 0, 3}, {20, 0, 3}, {20, 0, 20}, {0, 0, 20}}, {0, 20, 0});
  };
  const Case cases[] = {
      {"box", [](QORGeoFactory* f) { return Shapes::Box(f, 40, 30, 20); }, {{20, 0, 20}}, 1},
      {"five times the edge", [](QORGeoFactory* f) { return Shapes::Box(f, 20, 30, 40); }, {{10, 0, 0}}, 1, 100},
      {"step", makeStep, {}, 6},
      {"turned step",
       [&](QORGeoFactory* f) {
         return Shapes::Moved(f, makeStep(f), {}, {0, 0, 1}, M_PI / 2);
       },
       {},
       6},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    OneRun run;
    QORBody* const solid = one.make(&run.factory);
    QORListValQORAutoFilletRadiusData own;
    for (const QORMathPoint& place : one.large)
      own.Append(QORAutoFilletRadiusData(Shapes::EdgeAt(solid, place), one.radius));
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, 2, 2, own);
    EXPECT_TRUE(Measures::IsValid(run.Result(fillet)));
    const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
    ASSERT_TRUE(warning);
    QORListPtrQORVUXDiagnosis messages;
    warning->GetDiagnosisList(messages);
    size_t named = 0;
    for (QORVUXDiagnosis* message : messages) {
      QORListPtrQORBody places, others;
      message->GetLocation(places, others);
      for (QORBody* place : places) {
        QORListPtrQORCell edges;
        place->GetCells(1, edges);
        if (QORFilletRadiusReduced == message->GetKey()) named += size_t(edges.Size());
      }
      EXPECT_FALSE(QORFilletEdgesStaySharp == message->GetKey());
      message->Release();
    }
    EXPECT_EQ(named, one.reduced);
  }
}

// A ball that rolls along a rim without corners keeps its radius; an edge of this rim may have one of its own all the
// same.
TEST(AutoFillet, AnEdgeWithinASmoothRimHasItsOwnRadius) {
  for (const double own : {0.5, 2.}) {
    SCOPED_TRACE(own);
    OneRun run;
    QORBody* const box = Shapes::Box(&run.factory, 40, 30, 20);
    QORTopAutoFillet* const sides = QORCreateTopAutoFillet(&run.factory, run.data, box, 5, 5);
    for (const QORMathPoint& place :
         {QORMathPoint(20, 0, 10), QORMathPoint(20, 30, 10), QORMathPoint(0, 15, 10), QORMathPoint(40, 15, 10)})
      sides->AddOnlyFace(Shapes::FaceAt(box, place));
    QORBody* const block = run.Result(sides);
    const std::unique_ptr<QORTopOperator> owner(std::move(run.operation));
    QORVUXJournalList journal;
    QORListValQORAutoFilletRadiusData radii;
    radii.Append(QORAutoFilletRadiusData(Shapes::EdgeAt(block, {20, 0, 20}), own));
    QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, {nullptr, &journal}, block, 1, 1, radii));
    // Nothing is told but that the fillets meet at a step.
    const std::unique_ptr<QORTopOpInError> warning(run.operation->GetWarning());
    EXPECT_TRUE(!warning || QORFilletsCross == warning->GetKey()) << warning->GetKey();
    EXPECT_TRUE(JournalIsComplete({block}, rounded, &journal));
    // Half-way round its quarter of a circle.
    const auto radiusAt = [&](const QORMathPoint& point) {
      const auto* const strip = dynamic_cast<QORFilletSurface*>(Shapes::FaceAt(rounded, point)->GetSurface());
      return strip ? strip->GetRadius() : 0;
    };
    const auto gap = [](double radius) { return radius * (1 - std::sqrt(.5)); };
    EXPECT_NEAR(radiusAt({20, gap(own), 20 - gap(own)}), own, 1e-6);
    EXPECT_NEAR(radiusAt({20, 30 - gap(1), 20 - gap(1)}), 1, 1e-6);
    EXPECT_NEAR(radiusAt({gap(1), 15, 20 - gap(1)}), 1, 1e-6);
  }
}

// The arc of a rim is too short for the fillets beside it to change in it, so they get narrower before: to the radius
// that was asked for there, which is nothing to be told.
TEST(AutoFillet, PassingToTheRadiusOfAShortEdgeIsAsItShouldBe) {
  OneRun run;
  QORBody* const box = Shapes::Box(&run.factory, 40, 30, 20);
  QORTopAutoFillet* const upright = QORCreateTopAutoFillet(&run.factory, run.data, box, 2, 2);
  for (const QORMathPoint& place : {QORMathPoint(20, 0, 10), QORMathPoint(0, 15, 10)})
    upright->AddOnlyFace(Shapes::FaceAt(box, place));
  QORBody* const block = run.Result(upright);
  const std::unique_ptr<QORTopOperator> owner(std::move(run.operation));
  const double gap = 2 * (1 - std::sqrt(.5));
  QORListValQORAutoFilletRadiusData own;
  own.Append(QORAutoFilletRadiusData(Shapes::EdgeAt(block, {gap, gap, 20}), 0.5));
  auto* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, block, 1.5, 1.5, own);
  for (const QORMathPoint& place :
       {QORMathPoint(20, 0, 10), QORMathPoint(0, 15, 10), QORMathPoint(gap, gap, 10), QORMathPoint(20, 15, 20)})
    fillet->AddOnlyFace(Shapes::FaceAt(block, place));
  QORBody* const rounded = run.Result(fillet);
  const auto isChanging = [](QORFace* face) {
    const auto* const strip = dynamic_cast<QORFilletSurface*>(face->GetSurface());
    return strip && !strip->IsConstant();
  };
  EXPECT_EQ(std::ranges::count_if(rounded->GetFaces(), isChanging), 2);
  EXPECT_EQ(fillet->GetWarning(), nullptr);
}

// The top of a bar is 20 wide, and only 1 at its end. There the ball has no room for its radius of 2: the fillet gets
// narrower just before, and says so. It takes (1 - pi/4) r^2 for each unit of length, so between 4 times 34 and 40 of
// it.
TEST(AutoFillet, OnlyTheEndGetsNarrowerWhereThereIsNoRoom) {
  OneRun run;
  QORBody* const bar = Shapes::Bar(
      &run.factory, {{0, 0, 0}, {40, 0, 0}, {40, 1, 0}, {39.3, 1, 0}, {39.3, 20, 0}, {0, 20, 0}}, {0, 0, 10});
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, bar, 2, 2);
  for (const QORMathPoint& place : {QORMathPoint(20, 0, 5), QORMathPoint(20, 10, 10)})
    fillet->AddOnlyFace(Shapes::FaceAt(bar, place));
  QORBody* const rounded = run.Result(fillet);
  EXPECT_TRUE(Measures::IsValid(rounded));
  const double taken = Measures::Volume(bar) - Measures::Volume(rounded), strip = 4 - std::acos(-1.);
  EXPECT_GT(taken, 34 * strip);
  EXPECT_LT(taken, 40 * strip);
  const std::unique_ptr<QORTopOpInError> warning(run.operation->GetWarning());
  ASSERT_TRUE(warning);
  EXPECT_STREQ(warning->GetKey(), QORFilletGetsNarrower);
}

// The same end, on a part that has a notch elsewhere. Its edge is to have just the radius that the end is left with,
// but that is no reason for the end to have it: only a radius that was asked for right behind it would be.
TEST(AutoFillet, AnEndThatGetsNarrowerIsToldWhateverOtherEdgesAreToHave) {
  constexpr double kLeft = 0.95;  // nearly all of the 1 that there is room for
  OneRun run;
  QORBody* const bar = Shapes::Bar(
      &run.factory,
      {{0, 0, 0}, {40, 0, 0}, {40, 1, 0}, {39.3, 1, 0}, {39.3, 20, 0}, {20, 20, 0}, {20, 40, 0}, {0, 40, 0}},
      {0, 0, 10});
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, bar, 2, kLeft);
  for (const QORMathPoint& place :
       {QORMathPoint(20, 0, 5), QORMathPoint(15, 10, 10), QORMathPoint(20, 30, 5), QORMathPoint(30, 20, 5)})
    fillet->AddOnlyFace(Shapes::FaceAt(bar, place));
  double least = 2;
  for (QORFace* face : run.Result(fillet)->GetFaces()) {
    const auto* const strip = dynamic_cast<QORFilletSurface*>(face->GetSurface());
    QORListPtrQORCell corners;
    if (strip && !strip->IsConstant()) face->GetCells(0, corners);
    for (QORCell* corner : corners) {
      QORSurParam place;
      corner->CastToVertex()->GetParamOnFace(face, place);
      least = std::min(least, strip->GetRadius(place));
    }
  }
  EXPECT_NEAR(least, kLeft, 0.01 * kLeft);
  const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
  ASSERT_TRUE(warning);
  QORListPtrQORVUXDiagnosis messages;
  warning->GetDiagnosisList(messages);
  const auto isOfEnd = [&](QORVUXDiagnosis* message) {
    QORListPtrQORBody places, context;
    message->GetLocation(places, context);
    return QORFilletGetsNarrower == message->GetKey() && places.Size() == 1 &&
           places[1]->Contains(Shapes::EdgeAt(bar, {20, 0, 10}));
  };
  EXPECT_EQ(std::ranges::count_if(messages, isOfEnd), 1);
  for (QORVUXDiagnosis* message : messages) message->Release();
}

// Where both faces of an edge become tangent no ball lies between them. The fillet runs out there, on either side.
TEST(AutoFillet, AnEdgeIsRoundUpToWhereItIsSmooth) {
  OneRun run;
  QORBody* const block = Shapes::BlockWithFadingRidge(&run.factory);
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, block, 2, 2);
  for (const double x : {-5., 5.}) fillet->AddOnlyFace(Shapes::FaceAt(block, {x, 0, 10}));
  QORBody* const rounded = run.Result(fillet);
  ASSERT_TRUE(rounded);
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(JournalIsComplete({block}, rounded, &run.journal));
  for (const double y : {-15., -10., -5., 0., 10., 19.}) {
    const double half = std::atan(std::pow((y - 10) / 30, 2) / 2) / 2;  // of the angle by which the faces turn
    EXPECT_NEAR(Measures::Distance(rounded, {0, y, 10}), 2 * (1 / std::cos(half) - 1), 1e-4) << y;
  }
}

// A round wall ends in a lip that is 0.02 thick. No ball of 2 gets through there: a fillet runs out, and says so.
TEST(AutoFillet, AFilletThatRunsOutIsTold) {
  OneRun run;
  const double end = 40 - std::sqrt(40 * 40 - 20 * 20) + 0.02;
  QORBody* const block = Shapes::Bar(
      &run.factory, {{0, -5, 0}, {40, -5, 0}, {40, end, 0}, {37, end, 0}, {37, 20, 0}, {0, 20, 0}}, {0, 0, 10});
  QORBody* const bar = run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 2, block,
                                                         Shapes::Cylinder(&run.factory, 40, 20, {20, 40, -5})));
  EXPECT_TRUE(Measures::IsValid(run.Result(QORCreateTopAutoFillet(&run.factory, run.data, bar, 2, 2))));
  const std::unique_ptr<QORTopOpInError> warning(run.operation->GetWarning());
  ASSERT_TRUE(warning);
  QORListPtrQORVUXDiagnosis messages;
  warning->GetDiagnosisList(messages);
  const auto runsOut = [](QORVUXDiagnosis* message) {
    return QORFilletGetsNarrower == message->GetKey() &&
           std::string(message->GetMessageText().CastToCharPtr()).find("of 0 mm") != std::string::npos;
  };
  EXPECT_EQ(std::ranges::count_if(messages, runsOut), 1);
  for (QORVUXDiagnosis* message : messages) message->Release();
}

static void ExpectSmooth(QORBody* iRounded) {
  for (QOREdge* edge : iRounded->GetEdges()) {
    QORFace* sides[2];
    QORTopSharpness sharpness;
    if (!FindSideFaces(iRounded, edge, sides)) continue;
    edge->GetSharpness(QORTopData(), sides[0], sides[1], sharpness);
    EXPECT_NE(sharpness.kind, 1) << edge->GetLength();
  }
}

// Between two edges of different radii, the fillet of the upright edge has left an arc in the rim. It becomes round
// with one of them.
TEST(AutoFillet, NothingStaysSharpBetweenTwoRadii) {
  OneRun run;
  QORBody* const head = Shapes::HexagonHead(&run.factory);
  QORListValQORAutoFilletRadiusData own;
  own.Append(QORAutoFilletRadiusData(Shapes::EdgeAt(head, {-3 * std::sqrt(3.), -3, 0}), 0.5));
  QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, head, 1, 1, own));
  EXPECT_TRUE(Measures::IsValid(rounded));
  ExpectSmooth(rounded);
}

// A block with a slot 2 wide, its edges in turn to have 0.9, 0.45 and 1.35 mm: three radii meet at the corners. Side by
// side in the slot, 1.35 and 0.9 have no room. That must not leave steps between all the others.
TEST(AutoFillet, SeveralRadiiPassIntoEachOther) {
  for (const bool isTurned : {false, true}) {  // which changes the order of its edges
    SCOPED_TRACE(isTurned);
    OneRun run;
    QORBody* const block = Shapes::Bar(
        &run.factory,
        {{0, 0, 0}, {30, 0, 0}, {30, 0, 10}, {16, 0, 10}, {16, 0, 5}, {14, 0, 5}, {14, 0, 10}, {0, 0, 10}}, {0, 20, 0});
    QORBody* const part = isTurned ? Shapes::Moved(&run.factory, block, {}, {0, 0, 1}, M_PI / 2) : block;
    QORListValQORAutoFilletRadiusData own;
    for (QOREdge* edge : block->GetEdges()) {
      QORMathPoint at;
      QORTopTools::EvalMiddle(edge, at);
      if (isTurned) at = {-at.GetY(), at.GetX(), at.GetZ()};
      const double radius = std::array{0.9, 0.45, 1.35}[size_t(own.Size() % 3)];
      own.Append(QORAutoFilletRadiusData(Shapes::EdgeAt(part, at), radius));
    }
    QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, part, 0.9, 0.9, own));
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_TRUE(JournalIsComplete({part}, rounded, &run.journal));
    ExpectSmooth(rounded);
  }
}

// A comb with teeth 3, 6 and 3 thick is to be rounded by 9 mm. The balls of two edges share the 3 mm between them.
// Along the sides of the tooth in the middle, 6 high, 3 at the top and 3 at the foot leave nothing of the edges at both
// ends.
TEST(AutoFillet, WhatIsTooLargeForAllSharesTheRoom) {
  OneRun run;
  QORBody* const comb = Shapes::Bar(&run.factory,
                                    {{0, 0, 0},
                                     {30, 0, 0},
                                     {30, 0, 10},
                                     {27, 0, 10},
                                     {27, 0, 4},
                                     {18, 0, 4},
                                     {18, 0, 10},
                                     {12, 0, 10},
                                     {12, 0, 4},
                                     {3, 0, 4},
                                     {3, 0, 10},
                                     {0, 0, 10}},
                                    {0, 8, 0});
  QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, comb, 9, 9));
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(JournalIsComplete({comb}, rounded, &run.journal));
  double smallest = 9;
  for (QORFace* face : rounded->GetFaces())
    if (const auto* fillet = dynamic_cast<QORFilletSurface*>(face->GetSurface()); fillet && fillet->HasRadius())
      smallest = std::min(smallest, fillet->GetRadius());
  EXPECT_NEAR(smallest, 1.5, 0.01);
  const std::unique_ptr<QORTopOpInError> warning(run.operation->GetWarning());
  ASSERT_TRUE(warning);
  QORListPtrQORVUXDiagnosis messages;
  warning->GetDiagnosisList(messages);
  for (QORVUXDiagnosis* message : messages) {
    const char* const key = message->GetKey();
    EXPECT_TRUE(QORFilletRadiusReduced == key || QORFilletEdgesSwallowed == key || QORAutoFacingFaces == key) << key;
    message->Release();
  }
}

// All edges of a box get 2 mm, one gets 4.
TEST(AutoFillet, FilletsThatBendTooTightlyAreToldOrGivenUp) {
  struct Case {
    double told, fatal;
    const char* key;
    double volume;  // what is left of the box
  };
  const double all = 1 - QORPI / 4;  // of the square on a radius, cut off by a fillet
  for (const Case& one : {Case{2, 2, nullptr, 0}, Case{3, 0, QORAutoLowCurvature, 0},
                          Case{0, 3, QORFilletEdgesStaySharp, 40 * 30 * 20 - all * 16 * 40}}) {
    SCOPED_TRACE(testing::Message() << one.told << " " << one.fatal);
    OneRun run;
    QORBody* const box = Shapes::Box(&run.factory, 40, 30, 20);
    QORListValQORAutoFilletRadiusData radii;
    radii.Append(QORAutoFilletRadiusData(Shapes::EdgeAt(box, {20, 0, 20}), 4));
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, box, 2, 2, radii);
    if (one.told) fillet->SetMinRadiusForCheck(one.told);
    if (one.fatal) fillet->SetFatalMinRadiusForCheck(one.fatal);
    QORBody* const rounded = run.Result(fillet);
    EXPECT_TRUE(JournalIsComplete({box}, rounded, &run.journal));
    if (one.volume) {
      EXPECT_NEAR(Measures::Volume(rounded), one.volume, 1e-3);
    }
    const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
    ASSERT_EQ(bool(warning), bool(one.key));
    if (warning) {
      EXPECT_STREQ(warning->GetKey(), one.key);
    }
  }
}

// Only one edge of a box gets a radius as large as the least one allowed.
TEST(AutoFillet, ASingleFilletMayBeMuted) {
  OneRun run;
  QORBody* const box = Shapes::Box(&run.factory, 40, 30, 20);
  QORListValQORAutoFilletRadiusData radii;
  radii.Append(QORAutoFilletRadiusData(Shapes::EdgeAt(box, {20, 0, 20}), 4));
  QORTopSingleAutoFillet* const fillet = QORCreateTopSingleAutoFillet(&run.factory, run.data, box, 2, 2);
  fillet->SetRadData(radii);
  fillet->SetFatalMinRadiusForCheck(3);
  run.Result(fillet);
  EXPECT_EQ(WarningsOf(*fillet), Warnings{static_cast<const char*>(QORFilletEdgesStaySharp)});
  fillet->SetMute(2);
  fillet->Run();
  EXPECT_TRUE(WarningsOf(*fillet).empty());
}

// The upper front edge of a block 40 long is round along its first half. A ball of the same radius goes on from there;
// a slightly larger one meets the ledge at its end.
TEST(AutoFillet, GoesOnFromFilletsOfTheSameRadius) {
  for (const double present : {2., 1.9}) {
    SCOPED_TRACE(present);
    OneRun run;
    QORBody* const half = Shapes::Box(&run.factory, 20, 20, 10);
    const std::unique_ptr<QORTopAutoFillet> former(
        QORCreateTopAutoFillet(&run.factory, QORTopData(), half, present, present));
    for (const QORMathPoint& place : {QORMathPoint(10, 10, 10), QORMathPoint(10, 0, 5)})
      former->AddOnlyFace(Shapes::FaceAt(half, place));
    former->Run();
    const std::unique_ptr<QORTopOperator> join(QORPGMCreateDynBoolean(
        &run.factory, QORTopData(), 1, former->GetResult(), Shapes::Box(&run.factory, 20, 20, 10, {20, 0, 0})));
    join->Run();
    QORBody* const part = join->GetResult();
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 2, 2);
    for (const QORMathPoint& place :
         {QORMathPoint(10, 10, 10), QORMathPoint(30, 10, 10), QORMathPoint(10, 0, 5), QORMathPoint(30, 0, 5)})
      fillet->AddOnlyFace(Shapes::FaceAt(part, place));
    QORBody* const rounded = run.Result(fillet);
    const Warnings keys = WarningsOf(*fillet);
    if (present == 2) {
      EXPECT_NEAR(Measures::Volume(rounded), 8000 - 40 * 4 * (1 - M_PI / 4), 1e-3);
      EXPECT_EQ(keys, std::vector<std::string>{std::string(QORFilletsOfSameRadius)});
    } else {
      EXPECT_EQ(std::ranges::count(keys, std::string(QORFilletBesideNearlyRadius)), 1);
    }
  }
}

TEST(AutoFillet, IsRecorded) {
  OneRun run;
  QORBody* const bracket = Bracket(&run.factory);
  const std::unique_ptr<QORTopAutoFillet> fillet(QORCreateTopAutoFillet(&run.factory, run.data, bracket, 2, 3));
  fillet->AddKeepFace(Shapes::FaceAt(bracket, {20, 10, 0}));
  QORListValQORAutoFilletRadiusData radii;
  radii.Append(QORAutoFilletRadiusData(Shapes::EdgeAt(bracket, {40, 10, 10}), 1));
  fillet->SetRadData(radii);
  EXPECT_TRUE(ReplaysAlike(*fillet));
  fillet->AddKeepFace(Shapes::FaceAt(bracket, {20, 0, 5}));
  EXPECT_TRUE(ReplaysAlike(*fillet)) << "with an option that came after the first run";
  EXPECT_TRUE(ReplaysAlike(*fillet, 2)) << "radii of single edges grow with the part";
  fillet->SetPreviewOnly();
  EXPECT_TRUE(ReplaysAlike(*fillet, 2));
}

TEST(AutoFillet, RecordsOfOlderVersionsAreRead) {
  QORGeoFactory factory;
  QORBody* const box = Shapes::Box(&factory, 10, 20, 30);
  const auto read = [&](short version, int faces) {
    QORVUXStream written(1);
    written.WriteShort(version);
    for (int i = 0; i < 2 + (version >= 3) + (version >= 4); i++) written.WriteLong(faces);
    for (const double value : {2, 3, 0, 0, 0, 0, 0}) written.WriteDouble(value);  // radii come first
    for (const bool flag : {0, 0, 0, 0, 0, 0, 0, 1}) written.WriteBoolean(flag);  // the last one: SewOnlyOneByOne
    if (version >= 2) written.WriteBoolean(1);                                    // FitTrimRibbon
    const QORMathStreamBuffer buffer = written.GetBuffer();
    QORVUXStream stream(66, &buffer);
    QORRecordFields fields(stream, 2, false, nullptr, 10);
    const std::unique_ptr<QORTopAutoFillet> made(QORCreateTopAutoFillet(&factory, QORTopData(), box, 0, 0));
    auto& implementation = *static_cast<QORTopAutoFilletImpl*>(made->RequireExtensible());
    implementation.Describe(fields);
    return implementation.options;
  };
  for (const short version : {1, 2, 3, 4}) {
    SCOPED_TRACE(version);
    const AutoFilletOptions options = read(version, 0);
    EXPECT_EQ(options.convexRadius, 20);
    EXPECT_EQ(options.concaveRadius, 30);
    EXPECT_TRUE(options.sewsOneByOne);
    EXPECT_EQ(options.fitsTrimRibbon, version >= 2);
    EXPECT_TRUE(options.forcesParanoidMode);
    EXPECT_FALSE(options.checksCurvature || options.refusesCurvature);
  }
  for (const auto& [version, faces] : {std::pair(0, 0), {8, 0}, {4, -1}, {4, 1}})
    EXPECT_TRUE(QORTry([&] { read(short(version), faces); })) << version << " " << faces;
}

// On a real part with a radius as large as some of its steps: who looks for a sharp edge finds a message at it. Four
// arcs round uprights with two thirds of the radius have all of it, and are told to be covered by none.
TEST(AutoFillet, EveryEdgeThatIsNotRoundIsNamed) {
  const std::vector<std::string> parts = Parts::List();
  const auto path = std::ranges::find_if(parts, [](const std::string& one) { return one.ends_with("52890.stp"); });
  if (path == parts.end()) GTEST_SKIP() << "no parts here";
  OneRun run;
  QORBody* const part = Parts::Read(&run.factory, *path);
  QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, part, 0.252, 0.252));
  const std::unique_ptr<QORTopOpInError> warning(run.operation->GetWarning());
  ASSERT_TRUE(warning);
  QORListPtrQORVUXDiagnosis messages;
  warning->GetDiagnosisList(messages);
  std::unordered_set<QORGeometry*> named;
  int swallowed = 0;
  for (QORVUXDiagnosis* message : messages) {
    QORListPtrQORBody places, others;
    message->GetLocation(places, others);
    for (QORBody* place : places)
      for (QOREdge* edge : place->GetEdges()) {
        named.insert(edge);
        swallowed += QORFilletEdgesSwallowed == message->GetKey();
      }
    message->Release();
  }
  EXPECT_EQ(swallowed, 0);
  for (QOREdge* edge : rounded->GetEdges()) {
    QORFace* sides[2];
    QORTopSharpness sharpness;
    if (!FindSideFaces(rounded, edge, sides)) continue;
    edge->GetSharpness(QORTopData(), sides[0], sides[1], sharpness);
    if (sharpness.kind != 1) continue;
    QORListPtrQORGeometry origins;
    run.journal.FindFirsts(edge, origins);
    if (edge->IsIn(part)) origins.AppendUnique(edge);
    for (QORGeometry* origin : origins)
      if (dynamic_cast<QOREdge*>(origin)) {
        EXPECT_TRUE(named.count(origin)) << edge->GetPersistentTag();
      }
  }
}

// An angle of sheet, 1 mm thick: its rims get full rounds of 0.5 mm, which leave no strip of the fillets at its
// corners. Yet these have their 2 mm, in the plane of the sheet, and nobody is told otherwise.
TEST(AutoFillet, CornersOfASheetHaveTheirRadius) {
  OneRun run;
  QORBody* const sheet =
      Shapes::Bar(&run.factory, {{0, 0, 0}, {30, 0, 0}, {30, 10, 0}, {10, 10, 0}, {10, 30, 0}, {0, 30, 0}}, {0, 0, 1});
  QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, sheet, 2, 2));
  const QORMathPoint corner(10, 10, 0.5), onFillet(10 + 2 - M_SQRT2, 10 + 2 - M_SQRT2, 0.5);
  EXPECT_LT(Measures::Distance(rounded, onFillet), 1e-3);
  EXPECT_LT(Measures::Distance(rounded, corner), onFillet.DistanceTo(corner));  // beside it, the round rim is nearer
  const std::unique_ptr<QORTopOpInError> warning(run.operation->GetWarning());
  ASSERT_TRUE(warning);
  QORListPtrQORVUXDiagnosis messages;
  warning->GetDiagnosisList(messages);
  for (QORVUXDiagnosis* message : messages) {
    EXPECT_FALSE(QORFilletEdgesSwallowed == message->GetKey());
    message->Release();
  }
}

// From each edge of the chamfer, which is 1.41 wide, fillets of 2 mm reach 2 tan 22.5° = 0.83 far. It is convex all
// round; the wall below has a convex and a concave side, and stays.
TEST(AutoFillet, SliversThatWereSwallowedAreNamed) {
  OneRun run;
  QORBody* const part = Shapes::Bar(
      &run.factory, {{0, 0, 0}, {20, 0, 0}, {20, 0, 10}, {8, 0, 10}, {8, 0, 19}, {7, 0, 20}, {0, 0, 20}}, {0, 20, 0});
  QORFace* const chamfer = Shapes::FaceAt(part, {7.5, 10, 19.5});
  struct {
    double radius;
    bool isPreview, isToGo;
    int count;
  } const cases[] = {{1.5, true, false, 0}, {2, true, false, 1}, {2, true, true, 0}, {2, false, false, 1}};
  for (const auto& one : cases) {
    SCOPED_TRACE(testing::Message() << one.radius << " " << one.isPreview << " " << one.isToGo);
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, QORTopData(), part, one.radius, one.radius);
    fillet->SetPreviewOnly(one.isPreview);
    if (one.isToGo) fillet->AddRemoveFace(chamfer);
    run.Result(fillet);
    QORListPtrQORFace missing;
    fillet->GetPotentiallyMissingSliversAndCracks(missing);
    ASSERT_EQ(missing.Size(), one.count);
    if (one.count) {
      EXPECT_EQ(missing[1], chamfer);
    }
  }
}

TEST(AutoFillet, PreviewsHoldTheLinesOfTheLastRunAlone) {
  OneRun run;
  QORTopAutoFillet* const fillet =
      QORCreateTopAutoFillet(&run.factory, run.data, Shapes::Box(&run.factory, 10, 20, 30), 1, 1);
  fillet->SetPreviewOnly();
  run.Result(fillet);
  fillet->Run();
  QORListPtrQORAutoBaseScan scans;
  fillet->GetPreviewScans(scans);
  EXPECT_EQ(scans.Size(), 2);
  for (QORAutoBaseScan* scan : scans) delete scan;
  fillet->Run();
  fillet->SetPreviewOnly(0);
  fillet->Run();
  EXPECT_EQ(fillet->GetFilletTracksPolyLines(), nullptr);
}

// Across a plate 3 thick there is no room for two fillets of 2. Nor is there between its border and a hole 1 beside it:
// one of them gets narrower there.
TEST(AutoFillet, SingleFilletGivesAllOrNothing) {
  struct Case {
    double height, gap;
    bool isWhole;
  };
  for (const auto& [height, gap, isWhole] : {Case{30, 5, true}, {3, 5, false}, {30, 1, false}}) {
    SCOPED_TRACE(testing::Message() << height << " high, " << gap << " beside the hole");
    OneRun run;
    const std::unique_ptr<QORTopOperator> cut(
        QORPGMCreateDynBoolean(&run.factory, run.data, 3, Shapes::Box(&run.factory, 40, 40, height),
                               Shapes::Cylinder(&run.factory, 6, height + 2, {20, 6 + gap, -1})));
    cut->Run();
    QORTopSingleAutoFillet* const fillet = QORCreateTopSingleAutoFillet(&run.factory, run.data, cut->GetResult(), 2, 2);
    EXPECT_NE(run.Result(fillet), nullptr);
    fillet->SetFullSuccessOnly(1);
    // Of all runs that are recorded those that are not whole stay for a look.
    const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "AllOrNothing";
    std::filesystem::create_directories(folder);
    QORVUXReplayRecord::Start(folder.c_str(), "");
    fillet->Run();
    QORVUXReplayRecord::Stop();
    EXPECT_EQ(fillet->GetResult() != nullptr, isWhole);
    EXPECT_EQ(std::filesystem::is_empty(folder), isWhole);
    std::filesystem::remove_all(folder);
  }
}

TEST(AutoFillet, OldDataKeepTheFirstGeneration) {
  QORGeoFactory factory;
  QORBody* const box = Shapes::Box(&factory, 10, 20, 30);
  for (const auto& [level, isFirst] : {std::pair(short(3999), true), {short(4000), false}}) {
    QORSoftwareConfiguration configuration(level);
    const std::unique_ptr<QORTopAutoFillet> fillet(
        QORCreateTopAutoFillet(&factory, QORTopData(&configuration, nullptr), box, 1, 1));
    EXPECT_EQ(static_cast<QORTopAutoFilletImpl*>(fillet->RequireExtensible())->options.firstGeneration, isFirst);
    fillet->Run();
    EXPECT_NEAR(Measures::Volume(fillet->GetResult()), 5949.835, 5e-3);
  }
}

// Beside the side x = 60 of a block, nearer than the fillet reaches: a hole and a slot keep their walls all the way
// down, a pin its height.
TEST(AutoFillet, SmallFeaturesWithinReachOfABallStay) {
  struct Feature {
    const char* name;
    int boolean;  // 1 = added, 3 = cut away
    std::function<QORBody*(QORGeoFactory*)> make;
    QORMathPoint inside;  // half way down, or up
  };
  const Feature features[] = {{"hole",
                               3,
                               [](QORGeoFactory* f) {
                                 return Shapes::Cylinder(f, 1, 30, {58, 20, -5});
                               },
                               {58, 20, 7}},
                              {"slot",
                               3,
                               [](QORGeoFactory* f) {
                                 return Shapes::Box(f, 2, 10, 30, {57, 15, -5});
                               },
                               {58, 20, 7}},
                              {"pin",
                               1,
                               [](QORGeoFactory* f) {
                                 return Shapes::Cylinder(f, 1, 20, {58, 20, 0});
                               },
                               {58, 20, 18}}};
  for (const Feature& feature : features) {
    SCOPED_TRACE(feature.name);
    OneRun run;
    QORBody* const part =
        run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), feature.boolean,
                                          Shapes::Box(&run.factory, 60, 40, 14), feature.make(&run.factory)));
    QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, part, 3, 3));
    EXPECT_TRUE(Measures::IsValid(rounded));
    // A small cube there meets matter only where the feature is matter.
    QORBody* const probe = Shapes::Box(&run.factory, .2, .2, .2, feature.inside - QORMathVector(.1, .1, .1));
    const auto common = QORTry([&] {
      QORBody* const both = run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 2, rounded, probe));
      EXPECT_NEAR(both ? Measures::Volume(both) : 0, feature.boolean == 1 ? .008 : 0, 1e-6);
    });
    EXPECT_TRUE(!common || feature.boolean == 3);
  }
}

// The bore touches the wall of the step in a line: one edge is left there in a piece that is its end as well.
TEST(AutoFillet, ABoreMayTouchAWall) {
  OneRun run;
  const auto combine = [&](int type, QORBody* one, QORBody* other) {
    return run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), type, one, other));
  };
  QORBody* const step =
      combine(1, Shapes::Box(&run.factory, 40, 40, 10), Shapes::Box(&run.factory, 20, 40, 20, {20, 0, 0}));
  QORBody* const part = combine(3, step, Shapes::Cylinder(&run.factory, 5, 40, {15, 20, -1}));
  QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, part, 2, 2));
  EXPECT_TRUE(Measures::IsValid(rounded));
}

// A T bar with a web 3 thick: fillets of 2 have no room side by side on its top, and there get almost half of it each.
TEST(AutoFillet, ThinWallsAreRoundAroundAllCorners) {
  OneRun run;
  QORBody* const bar = Shapes::Bar(
      &run.factory,
      {{0, 0, 0}, {60, 0, 0}, {60, 0, 10}, {31, 0, 10}, {31, 0, 25}, {28, 0, 25}, {28, 0, 10}, {0, 0, 10}}, {0, 40, 0});
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, bar, 2, 2);
  QORBody* const rounded = run.Result(fillet);
  EXPECT_TRUE(Measures::IsValid(rounded));
  for (QOREdge* edge : rounded->GetEdges()) {
    QORListPtrQORFace sides;
    QORTopSharpness sharpness;
    TopologicalBasic::GetBnddFaces(edge, rounded, sides);
    edge->GetSharpness(QORTopData(), sides[1], sides[2], sharpness);
    EXPECT_NE(sharpness.kind, 1) << edge->GetLength();
  }
  QORListPtrQORVUXDiagnosis warnings;
  ASSERT_TRUE(fillet->GetWarning());
  fillet->GetWarning()->GetDiagnosisList(warnings);
  const auto isOfWalls = [](QORVUXDiagnosis* one) { return QORAutoFacingFaces == one->GetKey(); };
  const auto found = std::ranges::find_if(warnings, isOfWalls);
  ASSERT_NE(found, warnings.end());
  QORListPtrQORBody places, context;
  (*found)->GetLocation(places, context);
  int faces = 0;
  for (QORBody* place : places) faces += place->GetFaces().Size();
  EXPECT_EQ(faces, 2);  // both sides of the web
}

// A chamfer of 2, a groove and a hole, each beside an edge of a box that is round all over without them. The wall of a
// step cannot go: the floors that it joins are parallel. Nor can an end of the box, which keeps no hole from going.
TEST(AutoFillet, FacesToRemoveGoBeforeTheFillets) {
  struct Case {
    const char* name;
    std::function<QORBody*(QORGeoFactory*)> make;
    std::vector<QORMathPoint> faces;
    bool isBox, allGo;
  };
  const auto cut = [](QORGeoFactory* f, QORBody* tool) {
    const std::unique_ptr<QORTopOperator> cutting(
        QORPGMCreateDynBoolean(f, QORTopData(), 3, Shapes::Box(f, 40, 30, 20), tool));
    cutting->Run();
    return cutting->GetResult();
  };
  const Case cases[] = {
      {"chamfer",
       [](QORGeoFactory* f) {
         return Shapes::Bar(f, {{0, 0, 0}, {40, 0, 0}, {40, 0, 18}, {38, 0, 20}, {0, 0, 20}}, {0, 30, 0});
       },
       {{39, 15, 19}},
       true,
       true},
      {"groove",
       [&](QORGeoFactory* f) {
         return cut(f, Shapes::Box(f, 1, 40, 2, {38, -1, 19}));
       },
       {{38.5, 15, 19}, {38, 15, 19.5}, {39, 15, 19.5}},
       true,
       true},
      {"hole",
       [&](QORGeoFactory* f) {
         return cut(f, Shapes::Cylinder(f, 1, 30, {38, 15, -5}));
       },
       {{37, 15, 5}},
       true,
       true},
      {"hole and an end",
       [&](QORGeoFactory* f) {
         return cut(f, Shapes::Cylinder(f, 1, 30, {38, 15, -5}));
       },
       {{37, 15, 5}, {0, 15, 10}},
       true,
       false},
      {"step",
       [](QORGeoFactory* f) {
         return Shapes::Bar(f, {{0, 0, 0}, {40, 0, 0}, {40, 0, 10}, {20, 0, 10}, {20, 0, 20}, {0, 0, 20}}, {0, 30, 0});
       },
       {{20, 15, 15}},
       false,
       false}};
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    OneRun run;
    QORBody* const part = one.make(&run.factory);
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 2, 2);
    for (const QORMathPoint& place : one.faces) fillet->AddRemoveFace(Shapes::FaceAt(part, place));
    QORBody* const rounded = run.Result(fillet);
    EXPECT_TRUE(JournalIsComplete({part}, rounded, &run.journal));
    const double a = 36, b = 26, c = 16, r = 2;  // the box between the centres of its balls
    if (one.isBox) {
      EXPECT_NEAR(Measures::Volume(rounded),
                  a * b * c + 2 * r * (a * b + b * c + a * c) + M_PI * r * r * (a + b + c) + 4 * M_PI / 3 * r * r * r,
                  1e-3);
    }
    const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
    EXPECT_EQ(warning && QORFilletFacesStay == warning->GetKey(), !one.allGo);
  }
}

// Four chamfers that go, and a box 20 x 16 x 12 in their place. Nobody hears that fillets have closed over their edges.
TEST(AutoFillet, EdgesOfRemovedFacesAreNotSwallowed) {
  OneRun run;
  QORBody* const part = Shapes::ChamferedBox(&run.factory);
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 1, 1);
  for (QORFace* face : part->GetFaces())
    if (Measures::Area(face) < 60) fillet->AddRemoveFace(face);
  const double a = 18, b = 14, c = 10;  // between the centres of its balls
  EXPECT_NEAR(Measures::Volume(run.Result(fillet)),
              a * b * c + 2 * (a * b + b * c + a * c) + M_PI * (a + b + c) + 4 * M_PI / 3, 1e-3);
  EXPECT_EQ(std::unique_ptr<QORTopOpInError>(fillet->GetWarning()), nullptr);
}

// Without one of its walls a square hole is closed. That is told, and no edge there counts as swallowed by a fillet.
TEST(AutoFillet, FacesThatGoWithOthersAreNamed) {
  for (const bool isPreview : {false, true}) {
    OneRun run;
    const std::unique_ptr<QORTopOperator> cut(
        QORPGMCreateDynBoolean(&run.factory, QORTopData(), 3, Shapes::Box(&run.factory, 40, 30, 20),
                               Shapes::Box(&run.factory, 10, 10, 30, {15, 10, -5})));
    cut->Run();
    QORBody* const part = cut->GetResult();
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 1, 1);
    fillet->AddRemoveFace(Shapes::FaceAt(part, {20, 10, 10}));
    fillet->SetPreviewOnly(isPreview);
    QORBody* const result = run.Result(fillet);
    if (!isPreview) {
      const double a = 38, b = 28, c = 18;  // between the centres of its balls
      EXPECT_NEAR(Measures::Volume(result), a * b * c + 2 * (a * b + b * c + a * c) + M_PI * (a + b + c) + 4 * M_PI / 3,
                  1e-3);
    }
    const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
    ASSERT_TRUE(warning);
    QORListPtrQORVUXDiagnosis messages;
    warning->GetDiagnosisList(messages);
    ASSERT_EQ(messages.Size(), 1);
    EXPECT_STREQ(messages[1]->GetKey(), QORFilletFacesGoToo);
    QORListPtrQORBody places, context;
    messages[1]->GetLocation(places, context);
    QORListPtrQORCell faces;
    for (QORBody* place : places) place->GetCells(2, faces);
    for (const QORMathPoint& wall : {QORMathPoint(15, 15, 10), QORMathPoint(25, 15, 10), QORMathPoint(20, 20, 10)})
      EXPECT_TRUE(faces.Locate(Shapes::FaceAt(part, wall)));
    EXPECT_EQ(faces.Size(), 3);
    messages[1]->Release();
  }
}

// Both rims of a post are round. The fillet of the upper one, named by one of its halves, gives way to another, though
// the part has no sharp edge. Where that gets less than it should, the edges of the former are named.
TEST(AutoFillet, FilletsMayGiveWayToOthers) {
  const auto lost = [](double radius) {  // round a rim, by the way of the middle of the section
    return 2 * M_PI * (10 * (1 - M_PI / 4) - radius * (5. / 6 - M_PI / 4)) * radius * radius;
  };
  for (const double radius : {1., 12.}) {
    SCOPED_TRACE(radius);
    OneRun run;
    const std::unique_ptr<QORTopOperator> former(
        QORCreateTopAutoFillet(&run.factory, run.data, Shapes::Cylinder(&run.factory, 10, 20), 2, 2));
    former->Run();
    QORBody* const part = former->GetResult();
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, radius, radius);
    const double depth = 2 - std::sqrt(2.);  // of the middle of a section
    fillet->AddRemoveFace(Shapes::FaceAt(part, {0, 10 - depth, 20 - depth}));
    const double volume = Measures::Volume(run.Result(fillet));
    if (radius < 10) {
      EXPECT_NEAR(volume, M_PI * 2000 - lost(2) - lost(radius), 1e-3);
      EXPECT_TRUE(WarningsOf(*fillet).empty());
    } else {
      EXPECT_EQ(WarningsOf(*fillet), Warnings{static_cast<const char*>(QORFilletRadiusReduced)});
    }
  }
}

// What comes in the place of a chamfer is an edge like the others: no fillet that bends tighter than 3 is laid there.
TEST(AutoFillet, EdgesThatComeAnewKeepToTheLeastRadius) {
  OneRun run;
  QORBody* const part = Shapes::Bar(
      &run.factory, {{0, 0, 0}, {30, 0, 0}, {30, 0, 10}, {10, 0, 10}, {10, 0, 30}, {3, 0, 30}, {0, 0, 27}}, {0, 40, 0});
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 2, 4);
  fillet->AddRemoveFace(Shapes::FaceAt(part, {1.5, 20, 28.5}));
  fillet->SetFatalMinRadiusForCheck(3);
  EXPECT_NEAR(Measures::Volume(run.Result(fillet)), (30 * 10 + 10 * 20 + 4 * 4 * (1 - M_PI / 4)) * 40, 1e-3);
  EXPECT_EQ(WarningsOf(*fillet), Warnings{static_cast<const char*>(QORFilletEdgesStaySharp)});
}

// Two blocks meet in a step of 0.02. What is new beside it lies nearer to the old edges than the model can tell apart
// in a small part, but comes from none of them there, either.
TEST(AutoFillet, NothingStaysOfRoundEdgesInAnySize) {
  for (const double size : {0.1, 1., 10.}) {
    SCOPED_TRACE(size);
    OneRun run;
    QORBody* const part =
        Shapes::Combined(&run.factory, 1, Shapes::Box(&run.factory, 20 * size, 20 * size, 10 * size),
                         Shapes::Box(&run.factory, 20 * size, 20 * size, 10 * size, {20 * size, 0.02 * size, 0}));
    QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, part, size, size));
    for (QOREdge* edge : part->GetEdges()) {
      QORListPtrQORGeometry images;
      run.journal.FindLasts(edge, images);
      EXPECT_TRUE(std::ranges::none_of(images, [&](QORGeometry* image) {
        auto* const left = dynamic_cast<QOREdge*>(image);
        return left && left->IsIn(rounded);
      }));
    }
  }
}

// Without its flat sides this is a ball again: they go, though no edge is left to round.
TEST(AutoFillet, FacesToRemoveMayLeaveNoEdge) {
  for (const bool isPreview : {false, true}) {
    OneRun run;
    QORBody* const slice = Shapes::BallSlice(&run.factory, 10, -6, 6);
    const unsigned newest = run.factory.GetNewestTag();
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, slice, 1, 1);
    for (const double x : {-6, 6}) fillet->AddRemoveFace(Shapes::FaceAt(slice, {x, 0, 0}));
    fillet->SetPreviewOnly(isPreview);
    QORBody* const result = run.Result(fillet);
    EXPECT_EQ(std::unique_ptr<QORTopOpInError>(fillet->GetWarning()), nullptr);
    if (isPreview) {
      for (unsigned tag = newest + 1; tag <= run.factory.GetNewestTag(); tag++)
        EXPECT_TRUE(tag == result->GetPersistentTag() || !run.factory.FindObjectFromTag(tag));
      continue;
    }
    EXPECT_NEAR(Measures::Volume(result), 4 * M_PI / 3 * 1000, 1e-2);
    EXPECT_TRUE(JournalIsComplete({slice}, result, &run.journal));
  }
}

// A part that is smooth all over, but for a round that goes and comes back smaller: with no edge to count there is no
// score.
TEST(AutoFillet, NoScoreWithoutSharpEdges) {
  OneRun run;
  QORBody* const cylinder = Shapes::Cylinder(&run.factory, 10, 10);
  QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, cylinder, 2, 2));
  const std::unique_ptr<QORTopOperator> owner(std::move(run.operation));
  QORVUXJournalList journal;
  QORTopAutoFillet* const again = QORCreateTopAutoFillet(&run.factory, {nullptr, &journal}, rounded, 1, 1);
  const double middle = 8 + std::sqrt(2);  // of the upper round
  again->AddRemoveFace(Shapes::FaceAt(rounded, {middle, 0, middle}));
  QORVUXOutput told("", 3);
  QORVUXOutput* const former = QORVUXOutput::SetCurrent(&told);
  run.Result(again);
  QORVUXOutput::SetCurrent(former);
  const std::string text = told.Get();
  EXPECT_NE(text.find("SharpEdges in input = 0"), std::string::npos) << text;
  EXPECT_EQ(text.find("score"), std::string::npos) << text;
}
