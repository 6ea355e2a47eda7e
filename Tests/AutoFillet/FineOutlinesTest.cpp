#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <string>

#include "Operators/Assemble.h"
#include "QORTopAutoFillet.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"
#include "Topology/Queries.h"

namespace {

constexpr double kDepth = 3;

QORBody* Engrave(QORGeoFactory* iFactory, QORBody* iPart, const std::vector<QORMathPoint>& iOutline) {
  const std::unique_ptr<QORTopOperator> cut(
      QORPGMCreateDynBoolean(iFactory, QORTopData(), 3, iPart, Shapes::Bar(iFactory, iOutline, {0, 0, 2 * kDepth})));
  cut->Run();
  return cut->GetResult();
}

/// An I, with strokes of 3 mm.
QORBody* EngraveI(QORGeoFactory* iFactory, QORBody* iPart, double iX = 35) {
  return Engrave(iFactory, iPart, {{iX, 15, 7}, {iX + 3, 15, 7}, {iX + 3, 24, 7}, {iX, 24, 7}});
}

QORBody* EngraveH(QORGeoFactory* iFactory, QORBody* iPart, double iX = 20) {
  return Engrave(iFactory, iPart,
                 {{iX, 15, 7},
                  {iX + 3, 15, 7},
                  {iX + 3, 18, 7},
                  {iX + 6, 18, 7},
                  {iX + 6, 15, 7},
                  {iX + 9, 15, 7},
                  {iX + 9, 24, 7},
                  {iX + 6, 24, 7},
                  {iX + 6, 21, 7},
                  {iX + 3, 21, 7},
                  {iX + 3, 24, 7},
                  {iX, 24, 7}});
}

/// The edges that a message about fine outlines names.
int CountFine(QORTopOperator& iFillet) {
  const std::unique_ptr<QORTopOpInError> warning(iFillet.GetWarning());
  QORListPtrQORVUXDiagnosis messages;
  if (warning) warning->GetDiagnosisList(messages);
  int count = 0;
  for (QORVUXDiagnosis* message : messages) {
    QORListPtrQORBody places, context;
    message->GetLocation(places, context);
    if (std::string(message->GetMessageText().CastToCharPtr()).ends_with("too fine for 2 mm."))
      for (QORBody* place : places) count += place->GetEdges().Size();
    message->Release();
  }
  return count;
}

/// How large the ball was that has rounded a square edge there: its arc passes the edge at sqrt(2) - 1 of its radius.
double RadiusAt(QORBody* iRounded, const QORMathPoint& iOnEdge) {
  double least = QORMathInfinite;
  for (QORFace* face : iRounded->GetFaces()) least = std::min(least, Measures::Distance(face, iOnEdge));
  return least / (M_SQRT2 - 1);
}

bool IsSmooth(QORBody* iRounded) {
  return std::ranges::all_of(iRounded->GetEdges(), [&](QOREdge* edge) {
    QORListPtrQORFace sides;
    QORTopSharpness sharpness;
    TopologicalBasic::GetBnddFaces(edge, iRounded, sides);
    if (sides.Size() != 2) return true;
    edge->GetSharpness(QORTopData(), sides[1], sides[2], sharpness);
    return sharpness.kind != 1;
  });
}

}  // namespace

// Balls of 2 mm would make something else of an H with strokes of 3 mm. It gets 1.3 mm, and the I beside it, too. With
// a spandrel s = (1 - pi/4) 1.3^2, either letter has s (4 * 3 mm - 4 pi/2 * 1.3 * 0.4468) more matter: four corners
// more turn one way than the other, and there the fillet at the foot has the shorter way.
TEST(AutoFillet, LettersKeepTheirShape) {
  OneRun run;
  QORBody* const plate = EngraveI(&run.factory, EngraveH(&run.factory, Shapes::Box(&run.factory, 60, 40, 10)));
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, plate, 2, 2);
  QORBody* const rounded = run.Result(fillet);
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(JournalIsComplete({plate}, rounded, &run.journal));
  EXPECT_NEAR(Measures::Volume(rounded), 23633.015 - 189 - 81 + 2 * 3.0286, 0.01);
  EXPECT_EQ(CountFine(*fillet), 36 + 12);
}

// On the floor of each I, 3 x 9 mm, balls of 1.3 mm leave a line as much farther in on each side, however many wide
// pockets there are besides the letters.
TEST(AutoFillet, PreviewHasTheRadiiOfLetters) {
  for (const int pockets : {0, 6}) {
    SCOPED_TRACE(pockets);
    OneRun run;
    QORBody* plate = Shapes::Box(&run.factory, 125, 80, 10);
    for (const double x : {5., 20.}) plate = EngraveH(&run.factory, plate, x);
    for (const double x : {35., 45.}) plate = EngraveI(&run.factory, plate, x);
    for (int i = 0; i < pockets; i++)
      for (const double y : {45., 65.}) {
        const double x = 3 + 20 * i;
        plate = Engrave(&run.factory, plate, {{x, y, 7}, {x + 12, y, 7}, {x + 12, y + 12, 7}, {x, y + 12, 7}});
      }
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, plate, 2, 2);
    fillet->SetPreviewOnly();
    run.Result(fillet);
    const std::unique_ptr<QORAutoFilletScan> tracks(fillet->GetFilletTracksPolyLines());
    double onFloor = 0;
    for (int row = 1; row <= tracks->GetNumberOfScans(); row++)
      for (int i = 2; i <= tracks->GetNumberOfPointsInScan(row); i++) {
        std::array<QORMathPoint, 2> ends;
        QORMathVector normal;
        for (const int k : {0, 1}) tracks->GetPoint(row, i - 1 + k, ends[size_t(k)], normal);
        const auto isOnFloor = [](const QORMathPoint& one) {
          return one.GetX() > 35 && one.GetY() < 40 && std::abs(one.GetZ() - 7) < 1e-6;
        };
        if (std::ranges::all_of(ends, isOnFloor)) onFloor += ends[0].DistanceTo(ends[1]);
      }
    EXPECT_NEAR(onFloor, 2 * (2 * (3 + 9) - 8 * 1.3), 1e-3);
  }
}

// Two Ls with strokes of 3 mm, 6 deep. Balls of 2 mm have room at their rims, but where the foot of the first comes
// within 3 mm of the second: there the rims share what is between them.
TEST(AutoFillet, RimsOfDeepLettersHaveTheirRadius) {
  OneRun run;
  QORBody* plate = Shapes::Box(&run.factory, 80, 50, 10);
  for (const double x : {20., 37.})
    plate = Engrave(&run.factory, plate,
                    {{x, 15, 4}, {x + 14, 15, 4}, {x + 14, 18, 4}, {x + 3, 18, 4}, {x + 3, 35, 4}, {x, 35, 4}});
  QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, plate, 2, 2));
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(JournalIsComplete({plate}, rounded, &run.journal));
  EXPECT_TRUE(IsSmooth(rounded));
  for (const QORMathPoint& rim : {QORMathPoint(20, 25, 10), QORMathPoint(23, 28, 10), QORMathPoint(26, 15, 10),
                                  QORMathPoint(37, 28, 10), QORMathPoint(46, 18, 10)})
    EXPECT_NEAR(RadiusAt(rounded, rim), 2, 1e-3);
  EXPECT_NEAR(RadiusAt(rounded, {34, 16.5, 10}), 1.45, 0.15);
  EXPECT_NEAR(RadiusAt(rounded, {20, 25, 4}), 1.3, 1e-3);
}

// Two pockets come within 3 mm of the side of a plate. One of the rims gets narrower there, without a step, and
// nowhere else.
TEST(AutoFillet, ARimGetsNarrowerOnlyWhereItLacksRoom) {
  OneRun run;
  QORBody* plate = Shapes::Bar(
      &run.factory,
      {{0, 0, 0}, {100, 0, 0}, {100, 40, 0}, {70, 40, 0}, {70, 50, 0}, {30, 50, 0}, {30, 40, 0}, {0, 40, 0}},
      {0, 0, 10});
  for (const double x : {15., 75.})
    plate = Engrave(&run.factory, plate, {{x, 3, 4}, {x + 10, 3, 4}, {x + 10, 30, 4}, {x, 30, 4}});
  QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, plate, 2, 2));
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(JournalIsComplete({plate}, rounded, &run.journal));
  EXPECT_TRUE(IsSmooth(rounded));
  for (const QORMathPoint& rim : {QORMathPoint(50, 0, 10), QORMathPoint(0, 25, 10), QORMathPoint(15, 17, 10),
                                  QORMathPoint(85, 17, 10), QORMathPoint(20, 30, 10)})
    EXPECT_NEAR(RadiusAt(rounded, rim), 2, 1e-3);
  for (const double x : {20., 80.})
    EXPECT_NEAR(RadiusAt(rounded, {x, 0, 10}) + RadiusAt(rounded, {x, 3, 10}), 2.85, 0.15);
}

// A window in the front of a block comes near to its rim. Above it the two fillets share what is between them; to the
// left and right of it the rim has its radius.
TEST(AutoFillet, ARimGetsNarrowerOnlyAboveAWindow) {
  const struct { double length, height, width, depth, between; } cases[] = {{60, 8, 3, 6, 1.5}, {40, 6, 6, 10, 2}};
  for (const auto& [length, height, width, depth, between] : cases) {
    OneRun run;
    const std::unique_ptr<QORTopOperator> cut(QORPGMCreateDynBoolean(
        &run.factory, QORTopData(), 3, Shapes::Box(&run.factory, length, 20, height),
        Shapes::Box(&run.factory, width, 2 * depth, height, {(length - width) / 2, -depth, -between})));
    cut->Run();
    QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, cut->GetResult(), 2, 2));
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_TRUE(IsSmooth(rounded));
    for (const double share : {0.1, 0.25, 0.75, 0.9})
      EXPECT_NEAR(RadiusAt(rounded, {share * length, 0, height}), 2, 1e-3) << share << " of " << length;
    EXPECT_NEAR(RadiusAt(rounded, {length / 2, 0, height}), between / 2, 0.05 * between);
  }
}

// What stands out beside engraved letters is none: it has its radius at its feet.
TEST(AutoFillet, ARibBesideLettersIsNone) {
  OneRun run;
  const std::unique_ptr<QORTopOperator> join(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 1,
                                                                    Shapes::Box(&run.factory, 60, 40, 10),
                                                                    Shapes::Box(&run.factory, 12, 3, 9, {44, 18, 9})));
  join->Run();
  QORBody* const plate = EngraveI(&run.factory, EngraveH(&run.factory, join->GetResult()));
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, plate, 2, 2);
  EXPECT_TRUE(Measures::IsValid(run.Result(fillet)));
  EXPECT_EQ(CountFine(*fillet), 36 + 12);
}

// Alone, an I is a slot whose floor a fillet can close over, be its rim round already or not.
TEST(AutoFillet, ASlotIsNoLetter) {
  for (const bool onlyInside : {false, true}) {
    OneRun run;
    QORBody* const plate = EngraveI(&run.factory, Shapes::Box(&run.factory, 60, 40, 10));
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, plate, 2, 2);
    for (const QORMathPoint& inside : {QORMathPoint(36.5, 19, 7), QORMathPoint(35, 19, 8), QORMathPoint(38, 19, 8),
                                       QORMathPoint(36.5, 15, 8), QORMathPoint(36.5, 24, 8)})
      if (onlyInside) fillet->AddOnlyFace(Shapes::FaceAt(plate, inside));
    EXPECT_TRUE(Measures::IsValid(run.Result(fillet)));
    EXPECT_EQ(CountFine(*fillet), 0);
  }
}

// A raised cross, its bars 6 mm wide and 1 high: balls of 2 mm have room on both grounds. Along its walls two arcs meet
// halfway up, each reaches w = sqrt(4 - 1.5^2) = 1.3229 mm from them and takes or gives the area
// a = 2 w - (1.5 w + 4 asin(w / 2)) / 2, whose moment about the wall is m = w a - w^2 + (8 - 1.5^3) / 3. Four more of
// its corners turn out than in, and each takes (4 - pi) 1 mm - pi m.
TEST(AutoFillet, AWideMarkIsNoLetter) {
  OneRun run;
  QORBody* const cross = Shapes::Bar(&run.factory,
                                     {{27, 12, 9},
                                      {33, 12, 9},
                                      {33, 17, 9},
                                      {38, 17, 9},
                                      {38, 23, 9},
                                      {33, 23, 9},
                                      {33, 28, 9},
                                      {27, 28, 9},
                                      {27, 23, 9},
                                      {22, 23, 9},
                                      {22, 17, 9},
                                      {27, 17, 9}},
                                     {0, 0, 2});
  const std::unique_ptr<QORTopOperator> join(
      QORPGMCreateDynBoolean(&run.factory, QORTopData(), 1, Shapes::Box(&run.factory, 60, 40, 10), cross));
  join->Run();
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, join->GetResult(), 2, 2);
  QORBody* const rounded = run.Result(fillet);
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_FALSE(std::unique_ptr<QORTopOpInError>(fillet->GetWarning()));
  EXPECT_NEAR(Measures::Volume(rounded), 23633.015 + 156 - 2.5918, 0.01);
}

// A pin of 3 x 3 mm and a cross of such ribs, 8 mm high. Their ridges share the 3 mm evenly, but for 1.1 thousandths of
// the radius that stay flat; all notches have room for 2 mm. A spandrel of the radius r, with the area S and the moment
// M about its wall, turns with the outline at its corners, which are as round as the fillets of the uprights: a
// outside, r inside.
TEST(AutoFillet, RibsAreAsRoundOnBothSides) {
  struct Case {
    const char* name;
    std::vector<QORMathPoint> outline;
    double area, length;
    int outside, inside;  // corners
  };
  const Case cases[] = {{"pin", {{28.5, 18.5, 9}, {31.5, 18.5, 9}, {31.5, 21.5, 9}, {28.5, 21.5, 9}}, 9, 12, 4, 0},
                        {"cross",
                         {{28.5, 8.5, 9},
                          {31.5, 8.5, 9},
                          {31.5, 18.5, 9},
                          {41.5, 18.5, 9},
                          {41.5, 21.5, 9},
                          {31.5, 21.5, 9},
                          {31.5, 31.5, 9},
                          {28.5, 31.5, 9},
                          {28.5, 21.5, 9},
                          {18.5, 21.5, 9},
                          {18.5, 18.5, 9},
                          {28.5, 18.5, 9}},
                         129,
                         92,
                         8,
                         4}};
  constexpr double r = 2, a = 1.5 * (1 - 1.1e-3 / 2), height = 8;
  const auto areaOf = [](double radius) { return (1 - M_PI / 4) * radius * radius; };
  const auto momentOf = [](double radius) { return (5. / 6 - M_PI / 4) * radius * radius * radius; };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    OneRun run;
    const std::unique_ptr<QORTopOperator> join(
        QORPGMCreateDynBoolean(&run.factory, QORTopData(), 1, Shapes::Box(&run.factory, 60, 40, 10),
                               Shapes::Bar(&run.factory, one.outline, {0, 0, height + 1})));
    join->Run();
    QORBody* const rounded = run.Result(QORCreateTopAutoFillet(&run.factory, run.data, join->GetResult(), r, r));
    EXPECT_TRUE(Measures::IsValid(rounded));
    const double straight = one.length - one.outside * 2 * a - one.inside * 2 * r, turn = M_PI / 2;
    const double section = one.area - one.outside * areaOf(a) + one.inside * areaOf(r);
    const double top = straight * areaOf(a) + one.outside * turn * (a * areaOf(a) - momentOf(a)) +
                       one.inside * turn * (r * areaOf(a) + momentOf(a));
    const double foot = straight * areaOf(r) + one.outside * turn * (a * areaOf(r) + momentOf(r)) +
                        one.inside * turn * (r * areaOf(r) - momentOf(r));
    EXPECT_NEAR(Measures::Volume(rounded), 23633.015 + section * height - top + foot, 0.01);
  }
}
