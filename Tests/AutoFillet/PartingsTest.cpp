// Skins that cut a part in two, each half of which is rounded as if it stood alone.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <memory>

#include "Geometry/Surfaces.h"
#include "Operators/Assemble.h"
#include "QORAutoFilletMessages.h"
#include "QORTopAutoFillet.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Polyhedra.h"
#include "Support/Replay.h"
#include "Support/Shapes.h"
#include "Topology/Objects.h"

namespace {

using Factory = QORGeoFactory;
using Skin = std::function<QORBody*(Factory*)>;

constexpr double kSide = 1 - M_PI / 4;      // of the square on a radius, cut off along an edge
constexpr double kTip = 5. / 3 - M_PI / 2;  // of its cube, cut off twice where two of these meet

QORBody* Cube(Factory* iFactory) { return Shapes::Box(iFactory, 20, 20, 20); }

QORTopAutoFillet* RoundCube(OneRun& ioRun, const std::vector<Skin>& iPartings) {
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&ioRun.factory, ioRun.data, Cube(&ioRun.factory), 2, 2);
  for (const Skin& make : iPartings) {
    const std::unique_ptr<QORPGMTopAutoFilletParting> parting(QORCreateTopAutoFilletCrossParting(make(&ioRun.factory)));
    fillet->AddPartingElement(parting.get());
  }
  return fillet;
}

Skin Plane(const QORMathPoint& iCorner, const QORMathVector& iU, const QORMathVector& iV) {
  return [=](Factory* f) { return Shapes::Plate(f, iCorner, iU, iV); };
}
Skin Level(double iHeight) { return Plane({-15, -15, iHeight}, {50, 0, 0}, {0, 50, 0}); }

/// Level 5 below, 13 above x = 10.
QORBody* Step(Factory* iFactory) {
  QORListPtrQORBody sheets;
  sheets.Append(Shapes::Plate(iFactory, {-5, -5, 5}, {15, 0, 0}, {0, 30, 0}));
  sheets.Append(Shapes::Plate(iFactory, {10, -5, 5}, {0, 0, 8}, {0, 30, 0}));
  sheets.Append(Shapes::Plate(iFactory, {10, -5, 13}, {20, 0, 0}, {0, 30, 0}));
  const std::unique_ptr<QORTopOperator> join(QORCreateTopAssemble(iFactory, QORTopData(), sheets));
  join->Run();
  return join->GetResult();
}

}  // namespace

// Across the fillets, along them within their strips, and through a corner: twelve strips and eight balls.
TEST(Partings, FilletsGoOnWithoutASeam) {
  const std::pair<const char*, std::vector<Skin>> cases[] = {
      {"across", {Level(10)}},
      {"along", {Level(19)}},
      {"leaning", {Plane({-5, -5, 17}, {30, 0, -10}, {0, 30, 0})}},
      {"through a corner", {Plane({-10, -10, 29}, {40, 0, -20}, {0, 40, -20})}},
      {"stepped", {Step}},
      {"round", {[](Factory* f) {
         return Shapes::Sphere(f, 14, {10, 10, -4});
       }}},
      {"two", {Level(10), Plane({10, -5, -5}, {0, 30, 0}, {0, 0, 30})}},
  };
  for (const auto& [name, skins] : cases) {
    SCOPED_TRACE(name);
    OneRun run;
    QORBody* const rounded = run.Result(RoundCube(run, skins));
    EXPECT_NEAR(Measures::Volume(rounded), 7804.70, 5e-3);
    EXPECT_EQ(rounded->GetFaces().Size(), 26);
    EXPECT_EQ(run.operation->GetWarning(), nullptr);
  }
}

TEST(Partings, OfATurnedPartChangeNothing) {
  OneRun run;
  QORTopAutoFillet* const fillet =
      QORCreateTopAutoFillet(&run.factory, run.data, Shapes::Cylinder(&run.factory, 10, 20), 2, 2);
  const std::unique_ptr<QORPGMTopAutoFilletParting> parting(
      QORCreateTopAutoFilletCrossParting(Level(10)(&run.factory)));
  fillet->AddPartingElement(parting.get());
  EXPECT_NEAR(Measures::Volume(run.Result(fillet)), 6180.13, 5e-3);
}

// The skin goes through two upright edges of the cube. At their ends the strips beside them meet in a mitre.
TEST(Partings, EdgesOnThemStaySharp) {
  OneRun run;
  QORBody* const rounded = run.Result(RoundCube(run, {Plane({-5, -5, -5}, {30, 30, 0}, {0, 0, 30})}));
  const double corner = (2 - M_PI / 2) * kSide + M_PI / 4 * kTip;
  EXPECT_NEAR(Measures::Volume(rounded), 8000 - 4 * kSide * 200 + 8 * 4 * (corner + kTip), 1e-3);
  EXPECT_EQ(run.operation->GetWarning(), nullptr);  // nobody wanted them round
}

// Two halves of a mould, each with its own draft: the waist between them stays sharp, and the ridges across it are
// round on both sides, as on each half alone. The slighter the kink, the farther one strip would run on under the
// other. Zone by zone, no other than the corner knows that both end in a mitre there.
TEST(Partings, TheWaistOfADraftedPartStaysSharp) {
  struct Draft {
    double x, y;  // how far the sides come in over a height of 10
  };
  const std::pair<Draft, Draft> cases[] = {
      {{1, 1}, {2, 2}},           {{0.2, 0.2}, {0.2, 0.2}},     {{0.1, 0.1}, {0.2, 0.2}},
      {{0.05, 0.05}, {0.5, 0.5}}, {{-0.1, -0.1}, {-0.5, -0.5}}, {{0.2, 0}, {0.4, 0}},
      {{-0.2, 0}, {-0.3, 0}},
  };
  const auto check = [](const Draft& above, const Draft& below, bool byZones) {
    SCOPED_TRACE(testing::Message() << above.x << " " << above.y << " " << below.x << (byZones ? " by zones" : ""));
    OneRun run;
    const auto half = [&](double top, const Draft& in) {
      const std::unique_ptr<QORTopOperator> common(QORPGMCreateDynBoolean(
          &run.factory, QORTopData(), 2,
          Shapes::Bar(&run.factory, {{0, -5, 0}, {20, -5, 0}, {20 - in.x, -5, top}, {in.x, -5, top}}, {0, 30, 0}),
          Shapes::Bar(&run.factory, {{-5, 0, 0}, {-5, 20, 0}, {-5, 20 - in.y, top}, {-5, in.y, top}}, {30, 0, 0})));
      common->Run();
      return common->GetResult();
    };
    const std::unique_ptr<QORTopOperator> join(
        QORPGMCreateDynBoolean(&run.factory, QORTopData(), 1, half(10, above), half(-10, below)));
    join->Run();
    QORBody* const part = join->GetResult();
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 2, 2);
    const std::unique_ptr<QORPGMTopAutoFilletParting> parting(
        QORCreateTopAutoFilletCrossParting(Level(0)(&run.factory)));
    fillet->AddPartingElement(parting.get());
    if (byZones) fillet->ForceAutoFilletV1();
    QORBody* const rounded = run.Result(fillet);
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_TRUE(JournalIsComplete({part}, rounded, &run.journal));
    EXPECT_EQ(fillet->GetWarning(), nullptr);
    EXPECT_EQ(rounded->GetFaces().Size(), part->GetFaces().Size() + 2 * (8 + 4));
    for (const QORMathPoint& middle : {QORMathPoint(10, 0, 0), QORMathPoint(0, 10, 0)})
      EXPECT_LT(Measures::Distance(rounded, middle), 1e-6);
    // The ridges are those of balls against both sides: near the waist, and under the top.
    for (const double z : {-7.5, -0.7, 0.7, 7.5}) {
      const Draft& in = z > 0 ? above : below;
      const auto centre = [&](double way) { return way / 10 * std::abs(z) + 2 * std::hypot(1, way / 10); };
      const QORMathPoint ball(centre(in.x), centre(in.y), z);
      const QORMathVector out(-std::sqrt(2.), -std::sqrt(2.), 0);
      const QORMathVector along(in.x / 10, in.y / 10, z > 0 ? 1 : -1);
      const QORMathVector square = out - along * (out * along / along.SquareNorm());
      EXPECT_NEAR(Measures::Distance(rounded, ball + square * (2.5 / square.Norm())), 0.5, 1e-5) << z;
    }
  };
  for (const auto& [above, below] : cases)
    for (const bool byZones : {false, true}) check(above, below, byZones);
}

// Three ridges lead to a triangular waist, each to a corner of its own: no ball closes what lies between them.
TEST(Partings, ThreeRidgesEndInMitresAtAWaist) {
  for (const bool byZones : {false, true}) {
    SCOPED_TRACE(byZones);
    OneRun run;
    std::vector<QORMathPoint> corners;
    for (const auto& [height, size] : {std::pair{-10., 0.98}, {0., 1.}, {10., 0.99}})
      for (const auto& [x, y] : {std::pair{-15., -9.}, {15., -9.}, {0., 17.}})
        corners.emplace_back(size * x, size * y, height);
    QORBody* const part = Shapes::Polyhedron(&run.factory, corners,
                                             {{{0, 2, 1}},
                                              {{6, 7, 8}},
                                              {{0, 1, 4, 3}},
                                              {{1, 2, 5, 4}},
                                              {{2, 0, 3, 5}},
                                              {{3, 4, 7, 6}},
                                              {{4, 5, 8, 7}},
                                              {{5, 3, 6, 8}}});
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 2, 2);
    const std::unique_ptr<QORPGMTopAutoFilletParting> parting(
        QORCreateTopAutoFilletCrossParting(Plane({-30, -30, 0}, {60, 0, 0}, {0, 60, 0})(&run.factory)));
    fillet->AddPartingElement(parting.get());
    if (byZones) fillet->ForceAutoFilletV1();
    QORBody* const rounded = run.Result(fillet);
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_EQ(rounded->GetFaces().Size(), 8 + 2 * (6 + 3));  // on each half six strips and three balls
    EXPECT_EQ(fillet->GetWarning(), nullptr);
  }
}

// The ridges draw together towards a top that is narrower than two radii; their strips alone would leave it pointed.
TEST(Partings, ASmallTopIsRoundedAboveAWaist) {
  OneRun run;
  const std::unique_ptr<QORTopOperator> common(QORPGMCreateDynBoolean(
      &run.factory, QORTopData(), 2,
      Shapes::Bar(&run.factory, {{0, -5, 0}, {1, -5, -30}, {19, -5, -30}, {20, -5, 0}, {15, -5, 20}, {5, -5, 20}},
                  {0, 30, 0}),
      Shapes::Bar(&run.factory, {{-5, 0, 0}, {-5, 1, -30}, {-5, 19, -30}, {-5, 20, 0}, {-5, 15, 20}, {-5, 5, 20}},
                  {30, 0, 0})));
  common->Run();
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, common->GetResult(), 6, 6);
  const std::unique_ptr<QORPGMTopAutoFilletParting> parting(QORCreateTopAutoFilletCrossParting(Level(0)(&run.factory)));
  fillet->AddPartingElement(parting.get());
  QORBody* const rounded = run.Result(fillet);
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_EQ(fillet->GetWarning(), nullptr);
  EXPECT_EQ(rounded->GetFaces().Size(), 10 + 16 + 8);
  const double in = 14. / 4 + 6 * std::hypot(1, 0.25);  // the ball in a corner of the top
  EXPECT_NEAR(Measures::Distance(rounded, QORMathPoint(in, in, 14) + QORMathVector(-2, -3, 6)), 7 - 6, 1e-4);
}

TEST(Partings, MustCutThePartInTwo) {
  const std::pair<const char*, Skin> cases[] = {
      {"beside", Level(25)},
      {"on a face", Level(20)},
      {"at an edge", Plane({-5, 5, -5}, {10, -10, 0}, {0, 0, 30})},
      {"ends inside", Plane({-5, -5, 10}, {15, 0, 0}, {0, 30, 0})},
  };
  for (const auto& [name, skin] : cases) {
    SCOPED_TRACE(name);
    OneRun run;
    QORTopAutoFillet* const fillet = RoundCube(run, {skin});
    const auto error = QORTry([&] { run.Result(fillet); });
    ASSERT_TRUE(error);
    EXPECT_STREQ(error->GetKey(), QORFilletPartingBeside);
  }
}

// Two sheets 40 wide that meet at a right angle: pi / 2 r takes the place of 2 r.
TEST(Partings, CutSkinsToo) {
  for (const auto& [x, cuts] : {std::pair(20, true), {45, false}}) {
    OneRun run;
    QORListPtrQORBody sheets;
    sheets.Append(Shapes::Sheet(&run.factory, {0, 0, 0}, {40, 0, 0}, {0, 30, 0}));
    sheets.Append(Shapes::Sheet(&run.factory, {0, 0, 0}, {40, 0, 0}, {0, 0, 20}));
    const std::unique_ptr<QORTopOperator> joining(QORCreateTopAssemble(&run.factory, QORTopData(), sheets));
    joining->Run();
    QORBody* const skin = joining->GetResult();
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, skin, 2, 2);
    const std::unique_ptr<QORPGMTopAutoFilletParting> parting(
        QORCreateTopAutoFilletCrossParting(Plane({double(x), -5, -5}, {0, 50, 0}, {0, 0, 50})(&run.factory)));
    fillet->AddPartingElement(parting.get());
    const auto error = QORTry([&] { run.Result(fillet); });
    ASSERT_EQ(!error, cuts);
    if (!cuts) continue;
    EXPECT_EQ(fillet->GetResult()->GetFaces().Size(), 3);  // without a seam
    EXPECT_NEAR(Measures::Area(fillet->GetResult()), 40 * (30 + 20 - 4 + M_PI), 1e-2);
    EXPECT_TRUE(JournalIsComplete({skin}, fillet->GetResult(), &run.journal));
  }
}

// A step all round, as high as the resolution, holds nothing together.
TEST(Partings, CutLowStepsToo) {
  OneRun run;
  const std::unique_ptr<QORTopOperator> joining(
      QORPGMCreateDynBoolean(&run.factory, QORTopData(), 1, Shapes::Box(&run.factory, 20, 10, 10),
                             Shapes::Box(&run.factory, 5, 10.002, 10.002, {-5, -.001, -.001})));
  joining->Run();
  QORBody* const bar = joining->GetResult();
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, bar, 1, 1);
  const std::unique_ptr<QORPGMTopAutoFilletParting> parting(QORCreateTopAutoFilletCrossParting(Level(6)(&run.factory)));
  fillet->AddPartingElement(parting.get());
  QORBody* const rounded = run.Result(fillet);
  EXPECT_TRUE(Measures::IsValid(rounded));
  // As a box 25 x 10 x 10: along each edge what a cylinder leaves, at each corner what a ball leaves.
  EXPECT_NEAR(Measures::Volume(rounded), 2500 - 4 * (23 + 8 + 8) * kSide - 8 * (1 - M_PI / 6), 0.5);
}

TEST(Partings, AreRecorded) {
  OneRun run;
  const std::unique_ptr<QORTopAutoFillet> fillet(RoundCube(run, {Plane({-5, -5, -5}, {30, 30, 0}, {0, 0, 30})}));
  EXPECT_TRUE(ReplaysAlike(*fillet));
  EXPECT_TRUE(ReplaysAlike(*fillet, 2));
}
