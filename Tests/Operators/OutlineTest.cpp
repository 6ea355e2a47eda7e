// What bodies show from outside. Lengths, radii and volumes are computed by hand.
#include "Operators/Outline.h"

#include <gtest/gtest.h>

#include <cmath>

#include "Operators/Assemble.h"
#include "Operators/Domains.h"
#include "Operators/FeatureRecognition.h"
#include "Operators/Fillet.h"
#include "Operators/Sweep.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/RoundedBox.h"
#include "Support/Shapes.h"
#include "Support/ThinParts.h"

namespace {

constexpr double kTurn = 2 * QORPI;

struct Seen {
  int wires;
  double length;
};

template <class Setting>
Seen SilhouetteOf(QORBody* iBody, const Setting& iSet) {
  QORVUXJournalList journal;
  const std::unique_ptr<QORTopSilhouette> outline(
      QORCreateTopSilhouette(iBody->GetFactory(), QORTopData(nullptr, &journal), iBody));
  iSet(*outline);
  outline->Run();
  if (!outline->GetResult()) return {0, 0};
  EXPECT_TRUE(JournalIsComplete({}, outline->GetResult(), &journal, {iBody}));
  EXPECT_EQ(outline->GetResult()->GetNbDomains(), outline->GetNumberOfWires());
  return {outline->GetNumberOfWires(), Measures::Length(outline->GetResult())};
}

/// 20 x 10 x 8 with rounds of 1 on its edges along x and along z, mitred where these meet.
QORBody* MitredBox(QORGeoFactory* iFactory) {
  QORBody* const upright = Shapes::RoundedBox(iFactory, 1, 0, 0, {20, 10, 8});
  QORBody* const standing = Shapes::RoundedBox(iFactory, 1, 0, 0, {8, 10, 20});
  QORBody* const lying = Shapes::Moved(iFactory, standing, {4, 0, 4}, QORMathDirection(0, 1, 0), QORPI / 2);
  return OneRun().Result(QORPGMCreateDynBoolean(iFactory, QORTopData(), 2, upright, lying));
}

QORBody* Joined(QORGeoFactory* iFactory, QORBody* iFirst, QORBody* iSecond) {
  return OneRun().Result(QORPGMCreateDynBoolean(iFactory, QORTopData(), 1, iFirst, iSecond));
}

/// With the edges at these places rounded.
QORBody* Rounded(QORBody* iBody, const std::vector<QORMathPoint>& iPlaces, double iRadius) {
  QORListPtrQOREdge edges;
  for (const QORMathPoint& place : iPlaces) edges.AppendUnique(Shapes::EdgeAt(iBody, place));
  QORDynFilletRadius radius(iRadius);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(edges, radii, 1, {});
  QORDynAdvancedFillet fillet(iBody->GetFactory(), QORTopData(), iBody);
  fillet.Append(&ribbon);
  fillet.Run();
  return fillet.GetResult();
}

}  // namespace

TEST(Outline, SilhouetteOfRoundBodies) {
  QORGeoFactory factory;
  const auto along = [](const QORMathDirection& direction) {
    return [direction](QORTopSilhouette& outline) { outline.SetViewDirection(direction); };
  };
  QORBody* const ball = Shapes::Sphere(&factory, 10);
  for (const QORMathDirection& direction : {QORMathK, QORMathI, QORMathDirection(1, 2, 3)}) {
    const Seen seen = SilhouetteOf(ball, along(direction));
    EXPECT_EQ(seen.wires, 1);
    EXPECT_NEAR(seen.length, kTurn * 10, 1e-3);
  }
  // From a point 20 away the circle seen has the radius 10 cos 30°.
  const Seen near = SilhouetteOf(ball, [](QORTopSilhouette& outline) { outline.SetViewPoint({0, 0, 20}); });
  EXPECT_NEAR(near.length, kTurn * 10 * std::cos(QORPI / 6), 1e-3);

  const Seen post = SilhouetteOf(Shapes::Cylinder(&factory, 5, 20), along(QORMathI));
  EXPECT_EQ(post.wires, 2);
  EXPECT_NEAR(post.length, 40, 1e-3);

  const Seen ring = SilhouetteOf(Shapes::Torus(&factory, 10, 3), along(QORMathK));
  EXPECT_EQ(ring.wires, 2);
  EXPECT_NEAR(ring.length, kTurn * (13 + 7), 1e-3);
  const Seen outer =
      SilhouetteOf(Shapes::Torus(&factory, 10, 3), [](QORTopSilhouette& outline) { outline.SetOuterOnly(1); });
  EXPECT_EQ(outer.wires, 1);
  EXPECT_NEAR(outer.length, kTurn * 13, 1e-3);
}

TEST(Outline, SilhouetteOverEdgesAndBehindMatter) {
  QORGeoFactory factory;
  QORBody* const box = Shapes::Box(&factory, 20, 10, 5);
  EXPECT_EQ(SilhouetteOf(box, [](QORTopSilhouette&) {}).wires, 0);
  EXPECT_NEAR(SilhouetteOf(box, [](QORTopSilhouette& outline) { outline.SetSharpEdges(1); }).length, 60, 1e-3);
  // Seen along (1, 0, 1): the outline has two edges each of 20 and 5, and two of 10.
  const auto aslant = [](QORTopSilhouette& outline) {
    outline.SetSharpEdges(1);
    outline.SetViewDirection(QORMathDirection(1, 0, 1));
    outline.SetOutputPlane(QORMathPlane({0, 0, 50}, QORMathDirection(1, 0, 1)));
  };
  EXPECT_NEAR(SilhouetteOf(box, aslant).length, 2 * 10 + 2 * (20 + 5) / std::sqrt(2), 1e-3);

  // A ball of radius 5 behind one of radius 10 shows when hidden lines are asked for.
  QORListPtrQORBody balls;
  balls.Append(Shapes::Sphere(&factory, 10));
  balls.Append(Shapes::Sphere(&factory, 5, {0, 0, 30}));
  for (const bool hidden : {false, true}) {
    const std::unique_ptr<QORTopSilhouette> outline(QORCreateTopSilhouette(&factory, QORTopData(), balls));
    outline->SetHiddenLines(hidden);
    outline->Run();
    EXPECT_NEAR(Measures::Length(outline->GetResult()), kTurn * (hidden ? 15 : 10), 1e-3);
  }
}

// Two bars 30 x 4 that cross one above the other, seen from above: the lines of both go over into each other where they
// cross, twelve in all round a plus.
TEST(Outline, OutermostLinesOnAPlaneClose) {
  OneRun run;
  QORListPtrQORBody bars;
  bars.Append(Shapes::Box(&run.factory, 30, 4, 3, {0, 13, 0}));
  bars.Append(Shapes::Box(&run.factory, 4, 30, 3, {13, 0, 10}));
  auto* const outline = QORCreateTopSilhouette(&run.factory, run.data, bars);
  outline->SetSharpEdges(1), outline->SetOuterOnly(1);
  outline->SetOutputPlane(QORMathPlane({0, 0, -5}, {1, 0, 0}, {0, 1, 0}));
  QORBody* const seen = run.Result(outline);
  ASSERT_TRUE(seen);
  EXPECT_EQ(outline->GetNumberOfWires(), 1);
  EXPECT_NEAR(Measures::Length(seen), 120, 1e-4);
  QORListPtrQORCell edges, corners;
  seen->GetCells(1, edges), seen->GetCells(0, corners);
  EXPECT_EQ(edges.Size(), 12);
  EXPECT_EQ(corners.Size(), 12);
}

// A ring from the side is a half circle at either end and two lines. Its inner rim touches them at a flat angle.
TEST(Outline, OutermostLinesCloseWhereTheyTouch) {
  QORGeoFactory factory;
  const Seen ring = SilhouetteOf(Shapes::Torus(&factory, 10, 3), [](QORTopSilhouette& outline) {
    outline.SetViewDirection(QORMathDirection(0, 1, 0));
    outline.SetOutputPlane(QORMathPlane({0, 0, 0}, QORMathDirection(0, 1, 0)));
    outline.SetOuterOnly(1);
  });
  EXPECT_EQ(ring.wires, 1);
  EXPECT_NEAR(ring.length, kTurn * 3 + 2 * 20, 1e-2);
}

// Of a rounded rib, of a step and of a web seen aslant, lines pass each other at flat angles, run out under others, and
// leave slits far narrower than what a picture shows.
TEST(Outline, OutermostLinesCloseWhereTheyPassClosely) {
  for (QORBody* (*const create)(QORGeoFactory*) :
       {Shapes::BlockWithRoundedRib, Shapes::SteppedRoundPlate, Shapes::TubeOnWeb}) {
    OneRun run;
    auto* const outline = QORCreateTopSilhouette(&run.factory, run.data, create(&run.factory));
    outline->SetSharpEdges(1), outline->SetOuterOnly(1);
    outline->SetViewDirection(QORMathDirection(-2, 1, 4));
    outline->SetOutputPlane(QORMathPlane({0, 0, 0}, QORMathDirection(-2, 1, 4)));
    QORBody* const seen = run.Result(outline);
    EXPECT_EQ(outline->GetNumberOfWires(), 1);
    QORListPtrQORCell edges, corners;
    seen->GetCells(1, edges), seen->GetCells(0, corners);
    EXPECT_EQ(edges.Size(), corners.Size());
  }
}

// Walls that a picture of the part does not show: the borders of the holes are no outermost lines.
TEST(Outline, OutermostLinesOfThinTubes) {
  for (const double wall : {3., 0.05, 0.01}) {
    OneRun run;
    auto* const outline = QORCreateTopSilhouette(&run.factory, run.data, Shapes::Tube(&run.factory, 10, 10 - wall, 5));
    outline->SetSharpEdges(1), outline->SetOuterOnly(1);
    outline->SetOutputPlane(QORMathPlane({0, 0, 0}, QORMathK));
    EXPECT_NEAR(Measures::Length(run.Result(outline)), 2 * QORPI * 10, 1e-3);
  }
}

// An angle of two plates 40 and 20 wide is a line there, which ends without a gap. Behind a block, 10 of it stand out.
TEST(Outline, OutermostLinesOfSkinsSeenEdgeOn) {
  QORGeoFactory factory;
  QORListPtrQORBody bodies;
  bodies.Append(Shapes::Plate(&factory, {0, 0, 0}, {40, 0, 0}, {0, 30, 0}));
  bodies.Append(Shapes::Plate(&factory, {10, 0, 0}, {0, 30, 0}, {0, 0, 20}));
  for (const double length : {60., 2 * (40 + 10) + 10.}) {
    const std::unique_ptr<QORTopSilhouette> outline(QORCreateTopSilhouette(&factory, QORTopData(), bodies));
    outline->SetSharpEdges(1), outline->SetOuterOnly(1);
    outline->SetViewDirection(QORMathJ);
    outline->SetOutputPlane(QORMathPlane({0, 0, 0}, QORMathJ));
    outline->Run();
    ASSERT_TRUE(outline->GetResult());
    EXPECT_NEAR(Measures::Length(outline->GetResult()), length, 1e-3);
    EXPECT_FALSE(std::unique_ptr<QORTopOpInError>(outline->GetWarning()));
    bodies.Append(Shapes::Box(&factory, 40, 30, 10));
  }
}

// 50 teeth 20, 20.5 and 21 high in turn, 100 wide in all. The slits between them are narrower than what a picture
// shows, and end at a height of 5. They are found where rays pass through them; else they stay gaps.
TEST(Outline, OutermostLinesOfACombLeadThroughItsSlits) {
  for (const double slit : {0.2, 0.02}) {
    OneRun run;
    std::vector<QORMathPoint> profile{{0, 0, 0}, {100, 0, 0}};
    for (int i = 49; i >= 0; i--) {
      const double left = 2 * i + (i ? slit : 0), top = 20 + i % 3 * 0.5;
      profile.insert(profile.end(), {{2. * i + 2, 0, top}, {left, 0, top}});
      if (i) profile.insert(profile.end(), {{left, 0, 5}, {2. * i, 0, 5}});
    }
    auto* const outline =
        QORCreateTopSilhouette(&run.factory, run.data, Shapes::Bar(&run.factory, profile, {0, 10, 0}));
    outline->SetSharpEdges(1), outline->SetOuterOnly(1);
    outline->SetViewDirection(QORMathJ);
    outline->SetOutputPlane(QORMathPlane({0, 0, 0}, QORMathJ));
    QORBody* const seen = run.Result(outline);
    ASSERT_TRUE(seen);
    const double around = 2 * 100 + 20 + 20.5, inside = 2 * 49 * 15 + 0.5 * (48 + 49);
    if (slit > 0.1)
      EXPECT_NEAR(Measures::Length(seen), around + inside, 1e-3);
    else
      EXPECT_NEAR(Measures::Length(seen), around - 49 * slit, 1e-3);
  }
}

// Seen square to its poles, it turns away along lines on which one parameter stays the same.
TEST(Outline, SilhouetteFromPoleToPole) {
  QORGeoFactory factory;
  const Seen ball = SilhouetteOf(Shapes::SplineBall(&factory, 5),
                                 [](QORTopSilhouette& outline) { outline.SetViewDirection(QORMathI); });
  EXPECT_EQ(ball.wires, 1);
  EXPECT_NEAR(ball.length, kTurn * 5, 1e-3);
}

// All along the border the top is seen, but not behind the bulge in its middle, which is steeper than the view.
TEST(Outline, SilhouetteOfABulgeInsideAFace) {
  QORGeoFactory factory;
  const auto look = [](QORTopSilhouette& outline) { outline.SetViewDirection(QORMathDirection(1, 0, 0.1)); };
  EXPECT_GT(SilhouetteOf(Shapes::BulgedBlock(&factory, 5), look).wires, 0);
}

// From the side, lines on roundings begin where these leave flat faces, along lines that the view follows, too.
TEST(Outline, SilhouetteOfRoundingsSeenFromTheSide) {
  QORGeoFactory factory;
  QORBody* const post = Rounded(Shapes::Cylinder(&factory, 10, 20), {{0, 10, 20}}, 2);
  const Seen smooth = SilhouetteOf(post, [](QORTopSilhouette& outline) { outline.SetViewDirection(QORMathI); });
  EXPECT_EQ(smooth.wires, 1);  // up, round, along half of the upper circle, and down again
  EXPECT_NEAR(smooth.length, 2 * 18 + kTurn / 2 * 2 + kTurn / 2 * 8, 1e-3);

  const auto picture = [](QORTopSilhouette& outline) {
    outline.SetViewDirection(QORMathI);
    outline.SetSharpEdges(1);
    outline.SetOuterOnly(1);
    outline.SetOutputPlane(QORMathPlane({50, 0, 0}, QORMathI));
  };
  const Seen outer = SilhouetteOf(post, picture);
  EXPECT_EQ(outer.wires, 1);
  EXPECT_NEAR(outer.length, 20 + 2 * 18 + kTurn / 2 * 2 + 16, 1e-3);
  // Three quarters of a ring: its upper and lower circles pass the section behind the axis and end on a border that is
  // such a line, too.
  QORBody* const end = Shapes::Cylinder(&factory, 3, 1, {10, 0, 0});
  const std::unique_ptr<QORTopOperator> bend(QORCreateTopRevol(&factory, QORTopData(),
                                                               Shapes::Copy(&factory, Shapes::FaceAt(end, {10, 0, 0})),
                                                               QORMathAxis(QORMathPoint(), QORMathJ), 0, 270));
  bend->Run();
  const Seen bent = SilhouetteOf(bend->GetResult(), [](QORTopSilhouette& outline) {
    outline.SetViewDirection(QORMathI);
    outline.SetHiddenLines(1);
  });
  EXPECT_NEAR(bent.length, 2 * .75 * kTurn * 10 + kTurn * 3, 1e-3);

  // A ring: its upper and lower circles are seen as lines, there and back. What is outermost is told by a picture,
  // which lets lines run on a little.
  EXPECT_NEAR(SilhouetteOf(Shapes::Torus(&factory, 10, 3), picture).length, kTurn * 3 + 2 * 20, 1.5);
}

// A frame with walls of 0.1 and four unlike sides, 5 high: in all, one line runs along each side of its outline and of
// its hole, over or under it, and two of the four corners of both are seen as lines.
TEST(Outline, SilhouetteOverNarrowRims) {
  OneRun run;
  QORBody* const block = Shapes::Bar(&run.factory, {{0, 0, 0}, {50, 0, 0}, {20, 40, 0}, {0, 40, 0}}, {0, 0, 5});
  QORBody* const hole =
      Shapes::Bar(&run.factory, {{.1, .1, -1}, {49.8, .1, -1}, {19.95, 39.9, -1}, {.1, 39.9, -1}}, {0, 0, 7});
  const Seen seen =
      SilhouetteOf(run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, 3, block, hole)), [](auto& outline) {
        outline.SetSharpEdges(1);
        outline.SetHiddenLines(1);
        outline.SetViewDirection(QORMathDirection(1, 2, 3));
      });
  EXPECT_NEAR(seen.length, (50 + 50 + 20 + 40) + (49.7 + 49.75 + 19.85 + 39.8) + 4 * 5, 1e-6);
}

TEST(Outline, PartingLineRunsRoundTheLargestSection) {
  QORGeoFactory factory;
  struct Case {
    const char* name;
    QORBody* body;
    double length;
  };
  const std::vector<QORMathPoint> drafted{{0, 0, 0}, {20, 0, 0}, {18, 0, 10}, {2, 0, 10}};
  const double miter = 1.9100989;  // a quarter of an ellipse: 1 high, √2 wide
  for (const Case& given : {Case{"ball", Shapes::Sphere(&factory, 10), kTurn * 10},
                            Case{"drafted", Shapes::Cone(&factory, 10, 8, 15), kTurn * 10},
                            Case{"upright walls", Shapes::Box(&factory, 20, 10, 5), 60},
                            Case{"drafted bar", Shapes::Bar(&factory, drafted, {0, 30, 0}), 100},
                            Case{"mitred rounds", MitredBox(&factory), 2 * 18 + 2 * 8 + 4 * miter}}) {
    // Parts from files stand a little askew: walls still run along the view, and roundings begin on them.
    for (const double askew : {0., 1e-7}) {
      SCOPED_TRACE(std::string(given.name) + (askew ? ", askew" : ""));
      QORVUXJournalList journal, second;
      const std::unique_ptr<QORTopPartingLine> parting(
          QORCreateTopPartingLine(&factory, QORTopData(nullptr, &journal), given.body));
      parting->SetViewDirection(QORMathDirection(2 * askew, -askew, 1));
      parting->SetJournalList(second);
      parting->Run();
      ASSERT_TRUE(parting->GetResult());
      EXPECT_EQ(parting->GetResult()->GetNbDomains(), 1);
      EXPECT_FALSE(std::unique_ptr<QORTopOpInError>(parting->GetWarning()));  // it has no gap
      EXPECT_NEAR(Measures::Length(parting->GetResult()), given.length, 1e-3);
      EXPECT_TRUE(JournalIsComplete({}, parting->GetResult(), &journal, {given.body}));
      EXPECT_TRUE(JournalIsComplete({}, parting->GetResult(), &second, {given.body}));
    }
  }
  const std::unique_ptr<QORTopPartingLine> parting(
      QORCreateTopPartingLine(&factory, QORTopData(), Shapes::Box(&factory, 20, 10, 5)));
  parting->Run();
  QORListPtrQORFace faces;
  QORRawCollint sides;
  parting->GetListOfFacesAndSides(faces, sides);
  int count[3] = {0, 0, 0};
  for (int i = 1; i <= sides.Size(); i++) count[sides[i] + 1]++;
  EXPECT_EQ(count[0], 1);
  EXPECT_EQ(count[1], 4);
  EXPECT_EQ(count[2], 1);
}

TEST(Outline, TurningEnvelopeHoldsTheBodyWhileItTurns) {
  QORGeoFactory factory;
  const auto profile = [&](const std::vector<QORBody*>& bodies, const QORMathPoint& origin) {
    QORVUXJournalList journal;
    const auto blank = QORMaxTurningEnvelop::Create(&factory, QORTopData(nullptr, &journal));
    for (QORBody* body : bodies) blank->AddInputBody(body, QORTopMainInput);
    blank->SetRotationAxis(QORMathLine(origin, QORMathVector(0, 0, 1)));
    blank->SetOutputPlane(QORMathPlane(origin, QORMathI, QORMathK));
    blank->Run();
    EXPECT_TRUE(JournalIsComplete({}, blank->GetResult(), &journal, bodies));
    return blank->GetResult();
  };
  const double reach = std::sqrt(10 * 10 + 5 * 5);
  QORBody* const box = profile({Shapes::Box(&factory, 20, 10, 30)}, {10, 5, 0});
  EXPECT_NEAR(Measures::Length(box), 30 + 2 * reach, 1e-6);
  EXPECT_NEAR(Measures::Distance(box, QORMathPoint(10 + reach, 5, 15)), 0, 1e-6);
  EXPECT_NEAR(Measures::Distance(box, QORMathPoint(10 + reach, 5, 30)), 0, 1e-6);
  // A disc with a shaft: the step stays where it is.
  QORBody* const shaft = profile({Shapes::Cylinder(&factory, 10, 4), Shapes::Cylinder(&factory, 3, 20)}, {});
  EXPECT_NEAR(Measures::Length(shaft), 10 + 4 + 7 + 16 + 3, 1e-4);
  QORBody* const ball = profile({Shapes::Sphere(&factory, 10)}, {});
  EXPECT_NEAR(Measures::Length(ball), QORPI * 10, 0.05);
  // A ring that turns about its diameter takes up a ball: one arc, not the steps of its triangles.
  QORBody* const ring = profile({Shapes::Moved(&factory, Shapes::Torus(&factory, 10, 3), {}, QORMathI, QORPI / 2)}, {});
  QORListPtrQORCell pieces;
  ring->GetCells(1, pieces);
  EXPECT_LE(pieces.Size(), 4);
  EXPECT_NEAR(Measures::Length(ring), QORPI * 13, 0.05);
  // Beside nothing there is no blank.
  QORBody* const apart = profile({Shapes::Cylinder(&factory, 2, 5), Shapes::Cylinder(&factory, 2, 5, {0, 0, 9})}, {});
  EXPECT_EQ(apart->GetNbDomains(), 2);
}

TEST(Outline, LowestLinesLieWhereTheGroundRisesToBothSides) {
  QORGeoFactory factory;
  struct Case {
    const char* name;
    QORBody* body;
    double length;
    QORMathPoint on;
  };
  const std::vector<QORMathPoint> gutter{{-10, 0, 8}, {0, 0, 0}, {10, 0, 8}, {10, 0, 10}, {0, 0, 2}, {-10, 0, 10}};
  for (const Case& given : {Case{"solid gutter", Shapes::Bar(&factory, gutter, {0, 30, 0}), 30, {0, 15, 2}},
                            Case{"round trough", Shapes::Trough(&factory, 3, 12), 12, {0, 6, 0}}}) {
    SCOPED_TRACE(given.name);
    const auto lines = QORLowestLine::Create(&factory, QORTopData());
    lines->AddInputBody(given.body, QORTopMainInput);
    lines->Run();
    ASSERT_EQ(lines->GetNumberOfResults(), 1);
    lines->BeginningResult();
    lines->NextResult();
    EXPECT_NEAR(Measures::Length(lines->GetResult()), given.length, 1e-3);
    EXPECT_NEAR(Measures::Distance(lines->GetResult(), given.on), 0, 1e-3);
  }
}

TEST(Outline, ThickSheetTakenOutOfABlock) {
  QORGeoFactory factory;
  QORVUXJournalList journal;
  // The sheet is 2 thick then and reaches 10 deep into the block, over 12 of its width.
  QORBody* const block = Shapes::Box(&factory, 20, 20, 20);
  QORBody* const sheet = Shapes::Plate(&factory, {4, 10, 10}, {12, 0, 0}, {0, 0, 15});
  const std::unique_ptr<QORTrimByThick> slot(
      QORCreateTrimByThick(QORTopData(nullptr, &journal), sheet, block, nullptr, 1, -1));
  slot->Run();
  EXPECT_NEAR(Measures::Volume(slot->GetResult()), 8000 - 2 * 12 * 10, 1e-6);
  EXPECT_TRUE(JournalIsComplete({sheet, block}, slot->GetResult(), &journal));
  QORListPtrQORFace one, other;
  EXPECT_EQ(slot->GetOffsetMappings(Shapes::FaceAt(sheet, {10, 10, 12}), one, other), S_OK);
  ASSERT_EQ(one.Size(), 1);
  ASSERT_EQ(other.Size(), 1);
  EXPECT_NEAR(Measures::Distance(one[1], other[1]), 2, 1e-6);
  EXPECT_EQ(slot->CheckOutputOffsetMappings(), S_OK);

  slot->SetSideToKeep(-1);
  slot->Run();
  EXPECT_NEAR(Measures::Volume(slot->GetResult()), 2 * 12 * 10, 1e-6);
}

// A side of a bar, half round with a radius of 3, cannot be 5 thick inwards.
TEST(Outline, TellsWhereASheetCannotBeThick) {
  QORGeoFactory factory;
  QORBody* const bar = Shapes::Cylinder(&factory, 3, 10);
  QORListPtrQORCell side;
  side.Append(Shapes::FaceAt(bar, {3, 0, 5}));
  const std::unique_ptr<QORTopOperator> extract(QORCreateExtractCellsOpe(&factory, QORTopData(), bar, side));
  extract->Run();
  QORBody* const sheet = extract->GetResult();
  const std::unique_ptr<QORTrimByThick> slot(
      QORCreateTrimByThick(QORTopData(), sheet, Shapes::Box(&factory, 20, 20, 20), nullptr, 0, 5));
  EXPECT_TRUE(QORTry([&] { slot->Run(); }));
  QORListPtrQORCell tricky, others;
  QORRawCollint dimensions;
  slot->GetTrickyCellsToThick(tricky, dimensions), slot->GetTrickyCellsToTrim(others, dimensions);
  ASSERT_EQ(tricky.Size(), 1);
  EXPECT_EQ(dimensions[1], 2);
  EXPECT_NEAR(Measures::Area(tricky[1]), M_PI * 3 * 10, 1e-6);
  EXPECT_EQ(others.Size(), 0);
}

TEST(Outline, SideOfTheThickSheetFollowsItsSupport) {
  QORGeoFactory factory;
  // The sheet ends at x = 4 on a wall inclined by 45°: over 2 of thickness the mean width stays 12.
  QORBody* const block = Shapes::Box(&factory, 20, 20, 20);
  QORBody* const sheet = Shapes::Plate(&factory, {4, 10, 10}, {12, 0, 0}, {0, 0, 15});
  QORBody* const wall = Shapes::Plate(&factory, {0, 6, 0}, {8, 8, 0}, {0, 0, 30});
  const std::unique_ptr<QORTrimByThick> slot(QORCreateTrimByThick(QORTopData(), sheet, block, wall, 0, 2));
  slot->Run();
  const double shift = Measures::Volume(slot->GetResult()) - (8000 - 2 * 12 * 10);
  EXPECT_NEAR(std::abs(shift), 2 * 2 / 2. * 10, 1e-6);
}

TEST(Outline, RibsAndBosses) {
  QORGeoFactory factory;
  struct Case {
    const char* name;
    QORBody* body;
    size_t ribs, bosses;
  };
  QORBody* const plate = Shapes::Box(&factory, 60, 40, 3);
  QORBody* const rib = Shapes::Box(&factory, 30, 2, 10, {15, 19, 3});
  QORBody* const stud = Shapes::Cylinder(&factory, 4, 8, {10, 10, 3});
  for (const Case& given :
       {Case{"plate", plate, 0, 0}, Case{"rib", Joined(&factory, plate, rib), 1, 0},
        Case{"stud", Joined(&factory, plate, stud), 0, 1},
        Case{"both", Joined(&factory, Joined(&factory, plate, stud), rib), 1, 1},
        Case{"rib with a round foot",
             Rounded(Joined(&factory, plate, rib), {{30, 19, 3}, {30, 21, 3}, {15, 20, 3}, {45, 20, 3}}, 1), 1, 0},
        Case{"stud with a round foot", Rounded(Joined(&factory, plate, stud), {{10, 14, 3}, {10, 6, 3}}, 1), 0, 1},
        Case{"ribs from side to side", Shapes::RibbedPlate(&factory, 3), 3, 0},
        Case{"bracket", Shapes::LBracket(&factory), 0, 0}}) {
    SCOPED_TRACE(given.name);
    const auto analyser = QORRibsBossesAnalyserOper::Create(&factory, QORTopData());
    analyser->AddInputBody(given.body, QORTopMainInput);
    analyser->Run();
    std::vector<QORListPtrQORFace> ribs, bosses;
    analyser->GetRibs(ribs);
    analyser->GetBosses(bosses);
    EXPECT_EQ(ribs.size(), given.ribs);
    EXPECT_EQ(bosses.size(), given.bosses);
  }
}

TEST(Outline, UselessInputIsRefused) {
  QORGeoFactory factory;
  QORBody* const wire = Shapes::Circle(&factory, 5);
  QORBody* const box = Shapes::Box(&factory, 10, 10, 10);
  QORBody* const far = Shapes::Plate(&factory, {50, 0, 0}, {5, 0, 0}, {0, 5, 0});
  const auto keyOf = [](QORTopOperator* operation) {
    const std::unique_ptr<QORTopOperator> owned(operation);
    const auto error = QORTry([&] { owned->Run(); });
    return std::string(error ? error->GetKey() : "");
  };
  const auto blank = [&] { return QORMaxTurningEnvelop::Create(&factory, QORTopData()); };
  auto crossed = blank();
  crossed->AddInputBody(box, QORTopMainInput);
  crossed->SetOutputPlane(QORMathPlane({}, QORMathK));
  EXPECT_EQ(keyOf(QORCreateTopSilhouette(&factory, QORTopData(), wire)), std::string(QOROutlineNothingToSee));
  EXPECT_EQ(keyOf(QORCreateTopPartingLine(&factory, QORTopData(), far)), std::string(QOROutlineNoSide));
  EXPECT_EQ(keyOf(blank().release()), std::string(QOROutlineNothingToTurn));
  EXPECT_EQ(keyOf(crossed.release()), std::string(QOROutlineAxisOffPlane));
  EXPECT_EQ(keyOf(QORLowestLine::Create(&factory, QORTopData()).release()), std::string(QOROutlineNothingToDrain));
  EXPECT_EQ(keyOf(QORCreateTrimByThick(QORTopData(), far, box, nullptr, 1, 1)),
            std::string(QOROutlineNothingToThicken));
  EXPECT_EQ(keyOf(QORCreateTrimByThick(QORTopData(), far, box, nullptr, 1, -1)), std::string(QOROutlineApart));
  EXPECT_EQ(keyOf(QORRibsBossesAnalyserOper::Create(&factory, QORTopData()).release()),
            std::string(QORRibsBossesNoSolid));
  EXPECT_FALSE(QORCreateTopSilhouette(&factory, QORTopData(), static_cast<QORBody*>(nullptr)));
  EXPECT_FALSE(QORLowestLine::Create(nullptr, QORTopData()));
}
