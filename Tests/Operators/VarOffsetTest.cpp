/*
 * Moves skins by values that hold for whole faces, run along wires or come from guide faces, and
 * checks the geometry that results. A skin is assembled from sheets or picked out of a larger
 * body; a bridge is made on it, gets its values and switches, and only then runs. Results are
 * compared with places and areas worked out from the input, and in many cases the journal is
 * checked for completeness as well. Where no result is possible, an error is expected, in some
 * cases together with the faces that stand in the way.
 */
#include "Operators/VarOffset.h"

#include <gtest/gtest.h>

#include <cmath>

#include "Geometry/Surfaces.h"
#include "Maths/Constants.h"
#include "Operators/Assemble.h"
#include "Operators/Domains.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"

namespace {

// The test framework builds a new fixture for each test, so no test sees the factory or journal of
// another. Within one test, all bridges from Make write to the same journal.
class VarOffset : public testing::Test {
 protected:
  // Takes over the operator and deletes it on return, so the body handed back has to live on
  // without it.
  QORBody* Result(QORTopOperator* iOperation) {
    const std::unique_ptr<QORTopOperator> operation(iOperation);
    operation->Run();
    return operation->GetResult();
  }
  // A point stands for the face it lies on. Several points may hit the same face, hence
  // AppendUnique: a caller can name more points than there are faces.
  QORBody* FacesAt(QORBody* iBody, const std::vector<QORMathPoint>& iPoints) {
    QORListPtrQORCell faces;
    for (const QORMathPoint& point : iPoints) faces.AppendUnique(Shapes::FaceAt(iBody, point));
    return Result(QORCreateExtractCellsOpe(&factory, QORTopData(), iBody, faces));
  }
  // The bridge gets the address of the journal, which as a member of the fixture outlives it. The
  // two lists at the end stay empty, as the values follow through the Append calls.
  std::unique_ptr<QORTopVarOffsetBridge> Make(QORBody* iSkin) {
    return std::unique_ptr<QORTopVarOffsetBridge>(
        QORTopVarOffsetBridge::Create(&factory, QORTopData(nullptr, &journal), iSkin, {}, {}));
  }
  QORGeoFactory factory;
  QORVUXJournalList journal;
};

}  // namespace

TEST_F(VarOffset, KeepsSharpEdgesSharp) {
  // A floor and a wall that look into the room between them: 2 along their common edge, 4 and 6 at their far borders.
  QORListPtrQORBody walls;
  walls.Append(Shapes::Sheet(&factory, {0, 0, 0}, {100, 0, 0}, {0, 60, 0}));
  walls.Append(Shapes::Sheet(&factory, {0, 0, 0}, {0, 60, 0}, {0, 0, 100}));
  QORBody* const room = Result(QORCreateTopAssemble(&factory, QORTopData(), walls));
  const auto offset = Make(room);
  // The same number for both ends keeps the value constant along the wire; the change happens
  // across the faces, from one wire to the next.
  auto hold = [&](const QORMathPoint& from, const QORMathPoint& to, double value) {
    offset->AppendVariableWire(Shapes::Polyline(&factory, {from, to}), value, value);
  };
  hold({0, 0, 0}, {0, 60, 0}, 2), hold({100, 0, 0}, {100, 60, 0}, 4), hold({0, 0, 100}, {0, 60, 100}, 6);
  offset->Run();
  QORBody* const result = offset->GetResult();
  ASSERT_TRUE(result);
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_NEAR(Measures::Distance(result, {100, 30, 4}), 0, 1e-3);
  EXPECT_NEAR(Measures::Distance(result, {6, 30, 100}), 0, 1e-3);
  // If the values grew evenly, the floor would be 2 + 2 * 2 / 100 = 2.04 high at x = 2 and the
  // wall 2.08 out at z = 2. The moved edge need not lie exactly at (2, 2), so 0.1 is allowed.
  EXPECT_NEAR(Measures::Distance(result, {2, 30, 2}), 0, 0.1);
  EXPECT_TRUE(JournalIsComplete({room}, result, &journal));
}

TEST_F(VarOffset, MovesFacesWithOneValueExactly) {
  // Half a tube: 2 on its one half, and from there to 3 at the far border.
  QORBody* const tube = Shapes::Tube(&factory, 60, 50, 100);
  QORBody* const half = FacesAt(tube, {{0, 50, 50}});
  const auto offset = Make(half);
  QORListPtrQORFace all;
  all.Append(Shapes::FaceAt(half, {0, 50, 50}));
  offset->AppendConstantFaces(all, 2);
  offset->Run();
  ASSERT_TRUE(offset->GetResult());
  // Half a cylinder of radius r and height 100 has the area pi * r * 100, so the radius of 50 must
  // have become 52.
  EXPECT_NEAR(Measures::Area(offset->GetResult()), QORPI * 52 * 100, 1e-3);
}

TEST_F(VarOffset, FacesWithOneValueStayPlanesBesideOthers) {
  // A strip of 4 leads from 2 to 4. Wires along its open sides ask for a slope from end to end, which cannot go over
  // smoothly into the faces beside it: there its own field has their values only nearly.
  QORListPtrQORBody sheets;
  for (const auto& [from, to] : {std::pair(0., 30.), {30., 34.}, {34., 100.}})
    sheets.Append(Shapes::Sheet(&factory, {from, 0, 0}, {to - from, 0, 0}, {0, 60, 0}));
  QORBody* const skin = Result(QORCreateTopAssemble(&factory, QORTopData(), sheets));
  const auto offset = Make(skin);
  for (const auto& [x, value] : {std::pair(10., 2.), {90., 4.}}) {
    QORListPtrQORFace face;
    face.Append(Shapes::FaceAt(skin, {x, 30, 0}));
    offset->AppendConstantFaces(face, value);
  }
  // From 2 to 4 over a width of 4 is a slope of 0.5 right up to both borders, while the faces
  // beside it stay level.
  for (const double y : {0., 60.})
    offset->AppendVariableWire(Shapes::Polyline(&factory, {{30, y, 0}, {34, y, 0}}), 2, 4);
  offset->Run();
  QORBody* const result = offset->GetResult();
  ASSERT_TRUE(result);
  EXPECT_TRUE(Measures::IsValid(result));
  // The middle of each outer face must be found at its own value, and the cast gives null if the
  // plane has turned into another kind of surface.
  for (const QORMathPoint& point : {QORMathPoint(10, 30, 2), {90, 30, 4}})
    EXPECT_TRUE(dynamic_cast<QORPlane*>(Shapes::FaceAt(result, point)->GetSurface()));
}

TEST_F(VarOffset, SeesNoFoldAtThePolesOfABall) {
  QORBody* const half = FacesAt(Shapes::Sphere(&factory, 10), {{0, 10, 0}});
  // Positive values go inwards here: -9, -3 and 3 lead to the radii 19, 13 and 7, and half a ball
  // has the area 2 * pi * r * r.
  for (const double value : {-9., -3., 3.}) {
    const auto offset = Make(half);
    offset->AppendConstantFaces(half->GetFaces(), value);
    offset->Run();
    ASSERT_TRUE(offset->GetResult()) << value;
    EXPECT_NEAR(Measures::Area(offset->GetResult()), 2 * QORPI * std::pow(10 - value, 2), 1e-3) << value;
  }
}

TEST_F(VarOffset, NamesOrLeavesOutWhatWouldFold) {
  // The inner side of a sheet with a bend of radius 3, moved in by 4 and 5: its sides meet in a corner.
  QORBody* const sheet = Shapes::BentSheet(&factory);
  // Leads to the point half way round the bend, whose axis runs through x = 30, z = 5: about 2.12
  // from it in both directions.
  const double diagonal = 3 * std::sqrt(0.5);
  QORBody* const inner = FacesAt(sheet, {{10, 10, 2}, {30 + diagonal, 10, 5 - diagonal}, {33, 10, 15}});
  ASSERT_EQ(inner->GetNbDomains(), 1);
  QORFace* const bend = Shapes::FaceAt(inner, {30 + diagonal, 10, 5 - diagonal});
  for (bool dropsFolds : {false, true}) {
    const auto offset = Make(inner);
    // On this skin negative values lead into the bend: the floor goes from z = 2 to 6 and the wall
    // from x = 33 to 28. A radius of 3 has room for neither 4 nor 5.
    offset->AppendVariableWire(Shapes::Polyline(&factory, {{0, 0, 2}, {0, 20, 2}}), -4, -4);
    offset->AppendVariableWire(Shapes::Polyline(&factory, {{33, 0, 25}, {33, 20, 25}}), -5, -5);
    offset->SetLocalRegularization(dropsFolds);
    const auto error = QORTry([&] { offset->Run(); });
    QORListPtrQORFace faces;
    // The two runs answer through different lists: the one that fails names the face in the way,
    // the other the face it has left out. Either way it must be the bend of the input, not a face
    // of the result.
    if (!dropsFolds) {
      EXPECT_TRUE(error);
      offset->GetTrickyFaces(faces);
    } else {
      ASSERT_FALSE(error) << error->GetShortMessage();
      EXPECT_TRUE(Measures::IsValid(offset->GetResult()));
      EXPECT_NEAR(Measures::Distance(offset->GetResult(), {0, 10, 6}), 0, 1e-3);
      EXPECT_NEAR(Measures::Distance(offset->GetResult(), {28, 10, 25}), 0, 1e-3);
      EXPECT_TRUE(JournalIsComplete({inner}, offset->GetResult(), &journal));
      offset->GetVanishedFaces(faces);
    }
    ASSERT_EQ(faces.Size(), 1);
    EXPECT_EQ(faces[1], bend);
  }
}

TEST_F(VarOffset, NamesARingThatWouldTurnInsideOut) {
  // A ring 0.1 wide between a hole of radius 10 and a slope. The wall of the hole moves past it, whichever of the two
  // borders of the ring comes first.
  const std::vector<QORMathPoint> profile = {{10, 0, 0}, {10.1, 0, 0}, {20, 0, -5}, {10, 0, -5}};
  for (const auto& corners : {profile, {profile.rbegin(), profile.rend()}}) {
    QORBody* const skin = FacesAt(Shapes::Turned(&factory, corners),
                                  {{0, 10, -2}, {0, -10, -2}, {10.05, 0, 0}, {0, 15.05, -2.5}, {0, -15.05, -2.5}});
    const auto offset = Make(skin);
    // The wall of the hole goes from radius 10 to 10.2, but the border between ring and slope only
    // to about 10.05. The ring would have to run backwards from one to the other.
    offset->AppendConstantFaces(skin->GetFaces(), 0.2);
    EXPECT_TRUE(QORTry([&] { offset->Run(); }));
    QORListPtrQORFace faces;
    offset->GetTrickyFaces(faces);
    // Other faces may be named as well; the ring must be among them.
    EXPECT_TRUE(faces.Locate(Shapes::FaceAt(skin, {10.05, 0, 0})));
  }
}

TEST_F(VarOffset, GoesAllTheWayWhereFacesVanishOneAfterTheOther) {
  // A floor, a bend of radius 3 by 45 degrees, a strip 2 wide and a wall, moved in by 5. The bend vanishes at 3, the
  // strip at 3.9: at last the floor meets the wall.
  const double diagonal = 3 * std::sqrt(0.5), wall = diagonal + std::sqrt(2), foot = std::sqrt(2) - diagonal;
  QORListPtrQORBody sheets;
  sheets.Append(Shapes::Sheet(&factory, {-20, 0, -3}, {20, 0, 0}, {0, 10, 0}));
  sheets.Append(Shapes::TurnedSheet(&factory, {{0, 0, -3}, {0, 10, -3}}, {0, -1, 0}, QORPI / 4));
  sheets.Append(Shapes::Sheet(&factory, {diagonal, 0, -diagonal}, {std::sqrt(2), 0, std::sqrt(2)}, {0, 10, 0}));
  sheets.Append(Shapes::Sheet(&factory, {wall, 0, foot}, {0, 0, 20 - foot}, {0, 10, 0}));
  QORBody* const skin = Result(QORCreateTopAssemble(&factory, QORTopData(), sheets));
  const auto offset = Make(skin);
  // Only the two far borders are given a value. Bend and strip lie between wires that both say 5,
  // so the whole skin moves by 5.
  offset->AppendVariableWire(Shapes::Polyline(&factory, {{-20, 0, -3}, {-20, 10, -3}}), 5, 5);
  offset->AppendVariableWire(Shapes::Polyline(&factory, {{wall, 0, 20}, {wall, 10, 20}}), 5, 5);
  offset->SetLocalRegularization(true);
  offset->Run();
  ASSERT_TRUE(offset->GetResult());
  // The floor comes to z = 2 and the wall to x = wall - 5, about -1.46. That leaves 18.54 of floor
  // and 18 of wall, both 10 wide: about 365.4.
  EXPECT_NEAR(Measures::Area(offset->GetResult()), 10 * (20 + wall - 5 + 20 - 2), 1e-3);
}

TEST_F(VarOffset, OpenBordersRunOverMovedFacesToTheMitre) {
  // A quarter of a round tray: the floor from radius 10 to 20, the wall 30 high.
  QORBody* const tray = Shapes::TurnedSheet(&factory, {{10, 0, 0}, {20, 0, 0}, {20, 0, 30}}, {0, 0, 1}, QORPI / 2);
  std::vector<double> areas;
  for (double value : {1., -1.}) {
    const auto offset = Make(tray);
    offset->AppendConstantFaces(tray->GetFaces(), value);
    offset->Run();
    ASSERT_TRUE(offset->GetResult());
    EXPECT_TRUE(Measures::IsValid(offset->GetResult()));
    areas.push_back(Measures::Area(offset->GetResult()));
  }
  // Sorted, so that the check does not depend on which sign leads inwards.
  std::sort(areas.begin(), areas.end());
  // A quarter of a ring from radius 10 outwards and a quarter of a cylinder. The open borders stay
  // at radius 10 and at z = 30, so a floor that rises by 1 leaves 29 of the wall, and one that
  // sinks by 1 makes it 31.
  auto areaTo = [](double radius, double height) {
    return QORPI / 4 * (radius * radius - 100) + QORPI / 2 * radius * height;
  };
  EXPECT_NEAR(areas[0], areaTo(19, 29), 1e-2);
  EXPECT_NEAR(areas[1], areaTo(21, 31), 1e-2);
}

TEST_F(VarOffset, AShortEdgeMayBeUsedUpByTheMitreBesideIt) {
  // A floor with a corner cut off by 0.3, just where the wall ends; both move in by 1.
  QORBody* const bar =
      Shapes::Bar(&factory, {{0, 0, 0}, {50, 0, 0}, {50, 20, 0}, {0.3, 20, 0}, {0, 19.7, 0}}, {0, 0, 30});
  QORBody* const skin = FacesAt(bar, {{25, 10, 0}, {0, 10, 15}});
  const auto offset = Make(skin);
  // The wall comes to x = 1, beyond the 0.3 that the cut takes from the end of the floor, so
  // nothing is left of the short edge.
  offset->AppendConstantFaces(skin->GetFaces(), 1);
  offset->Run();
  ASSERT_TRUE(offset->GetResult());
  EXPECT_TRUE(Measures::IsValid(offset->GetResult()));
  EXPECT_EQ(offset->GetResult()->GetNbDomains(), 1);
  // 49 * 20 and 29 * 19.7 give 980 + 571.3. What becomes of the cut corner changes this only a
  // little, which the 5 allows for.
  EXPECT_NEAR(Measures::Area(offset->GetResult()), 49 * 20 + 29 * 19.7, 5);
  EXPECT_NEAR(Measures::Distance(offset->GetResult(), {1, 10, 1}), 0, 1e-6);
}

TEST_F(VarOffset, GivesTheSameInAWorker) {
  QORBody* const strip = Shapes::Sheet(&factory, {0, 0, 0}, {100, 0, 0}, {0, 60, 0});
  std::vector<double> areas;
  for (double seconds : {0., 30.}) {
    // Each run has a journal of its own, so that neither check can pass thanks to entries from the
    // other run.
    QORVUXJournalList told;
    const std::unique_ptr<QORTopVarOffsetBridge> offset(
        QORTopVarOffsetBridge::Create(&factory, QORTopData(nullptr, &told), strip, {}, {}));
    offset->AppendVariableWire(Shapes::Polyline(&factory, {{0, 0, 0}, {0, 60, 0}}), 2, 2);
    offset->AppendVariableWire(Shapes::Polyline(&factory, {{100, 0, 0}, {100, 60, 0}}), 5, 8);
    offset->SetWorker(seconds);
    offset->Run();
    ASSERT_TRUE(offset->GetResult());
    areas.push_back(Measures::Area(offset->GetResult()));
    EXPECT_TRUE(JournalIsComplete({strip}, offset->GetResult(), &told));
  }
  // Compared without a tolerance: the number given to SetWorker is all that differs between the
  // runs, and it must not change even the last digit.
  EXPECT_EQ(areas[0], areas[1]);
}

TEST_F(VarOffset, EndsFacesWhereGuidesTell) {
  // A wall on a floor, and another wall below that touches both in one corner only.
  QORListPtrQORBody sheets;
  sheets.Append(Shapes::Sheet(&factory, {0, 0, 0}, {0, 20, 0}, {0, 0, 30}));
  sheets.Append(Shapes::Sheet(&factory, {0, 0, 0}, {40, 0, 0}, {0, 20, 0}));
  QORBody* const room = Result(QORCreateTopAssemble(&factory, QORTopData(), sheets));
  const auto offset = Make(room);
  auto only = [&](const QORMathPoint& place) {
    QORListPtrQORFace faces;
    faces.Append(Shapes::FaceAt(room, place));
    return faces;
  };
  offset->AppendConstantFaces(only({0, 10, 15}), 2);
  // The floor as a guide tells where the wall ends, 1 above its old place, but does not come out
  // as a face itself.
  offset->AppendGuideFaces(only({20, 10, 0}), 1);
  offset->Run();
  QORBody* const result = offset->GetResult();
  ASSERT_TRUE(result);
  EXPECT_EQ(result->GetFaces().Size(), 1);
  // The moved wall loses what the guide has risen, 20 * 29 = 580, and its foot lies at x = 2, z =
  // 1.
  EXPECT_NEAR(Measures::Area(result), 20 * (30 - 1), 1e-6);
  EXPECT_NEAR(Measures::Distance(result, {2, 10, 1}), 0, 1e-6);
  EXPECT_TRUE(JournalIsComplete({room}, result, &journal));
}

TEST_F(VarOffset, BordersThatPassEachOtherEndWhereTheyCross) {
  // A hole leaves a web of 0.7 beside a wall. The top sinks by 1, and all round it ends 0.5 from the walls: the hole
  // opens to the side there.
  QORBody* const block = Result(QORPGMCreateDynBoolean(&factory, QORTopData(), 3, Shapes::Box(&factory, 20, 20, 10),
                                                       Shapes::Cylinder(&factory, 2, 12, {2.7, 10, 5})));
  QORBody* const skin = FacesAt(block, {{10, 10, 10},
                                        {0, 10, 5},
                                        {20, 10, 5},
                                        {10, 0, 5},
                                        {10, 20, 5},
                                        {4.7, 10, 7},
                                        {0.7, 10, 7},
                                        {2.7, 8, 7},
                                        {2.7, 12, 7},
                                        {2.7, 10, 5}});
  const auto offset = Make(skin);
  QORListPtrQORFace top, walls;
  // Sorts the skin into the one face that moves and all others, which only bound it.
  for (QORFace* face : skin->GetFaces()) (face == Shapes::FaceAt(skin, {10, 10, 10}) ? top : walls).Append(face);
  offset->AppendConstantFaces(top, 1), offset->AppendGuideFaces(walls, 0.5);
  offset->SetLocalRegularization(1);
  const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { offset->Run(); }));
  ASSERT_FALSE(error) << error->GetMessageText().CastToCharPtr();
  QORBody* const result = offset->GetResult();
  ASSERT_TRUE(result);
  EXPECT_TRUE(Measures::IsValid(result));
  // The hole grows to 2.5 and the wall comes to 2.2 from its axis, so the circle reaches 0.3 past
  // the wall. That segment, about 0.48, lies outside the top of 19 x 19 and must not be taken off
  // it: 361 - (19.63 - 0.48) is about 341.85.
  const double radius = 2.5, toWall = 2.2,
               beyond =
                   radius * radius * std::acos(toWall / radius) - toWall * std::sqrt(radius * radius - toWall * toWall);
  EXPECT_NEAR(Measures::Area(result), 19 * 19 - (QORPI * radius * radius - beyond), 1e-3);
  EXPECT_TRUE(JournalIsComplete({skin}, result, &journal));
}

TEST_F(VarOffset, FacesThatRunThroughEachOtherAreNoResult) {
  // A hook in section: its last wall hangs down to 3 above the floor, which rises by 5. The short slope vanishes.
  const QORMathPoint corners[] = {{0, 0, 0}, {38, 0, 0}, {40, 0, 2}, {40, 0, 30}, {10, 0, 30}, {10, 0, 3}};
  QORListPtrQORBody sheets;
  for (int i = 0; i < 5; i++)
    sheets.Append(Shapes::Sheet(&factory, corners[i], corners[i + 1] - corners[i], {0, 20, 0}));
  QORBody* const hook = Result(QORCreateTopAssemble(&factory, QORTopData(), sheets));
  const auto offset = Make(hook);
  // The last wall goes from x = 10 to 15 and still hangs down to z = 3, while the floor rises to z
  // = 5, so the two cross.
  offset->AppendConstantFaces(hook->GetFaces(), 5);
  offset->SetLocalRegularization(1);
  const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { offset->Run(); }));
  QORBody* const result = offset->GetResult();
  // An error or a result will do, but never both and never neither.
  EXPECT_NE(bool(error), bool(result));
  if (result) {
    // This place is on the stretch of the moved wall that hangs beneath the moved floor. A result
    // must have no face near it.
    EXPECT_GT(Measures::Distance(result, {15, 10, 4}), 0.5);
  }
}

TEST_F(VarOffset, ALowFacePassesBeneathAHigherOneUntilTheyMeet) {
  // A ridge 0.4 wide rises by 0.1, as the slope on its left. The right one rises by 0.3, so that they meet far over it.
  const double angle = 10 * QORPI / 180;
  const QORMathVector down(10 * std::cos(angle), 0, -10 * std::sin(angle)), across(0, 20, 0);
  QORListPtrQORBody sheets;
  // Built from its foot up to the ridge at x = 0, as the mirror image of the right slope, so that
  // all three sheets run from left to right.
  sheets.Append(Shapes::Sheet(&factory, {-down[0], 0, down[2]}, {down[0], 0, -down[2]}, across));
  sheets.Append(Shapes::Sheet(&factory, {0, 0, 0}, {0.4, 0, 0}, across));
  sheets.Append(Shapes::Sheet(&factory, {0.4, 0, 0}, down, across));
  QORBody* const roof = Result(QORCreateTopAssemble(&factory, QORTopData(), sheets));
  QORListPtrQORFace low, high;
  low.Append(Shapes::FaceAt(roof, {-5, 10, -5 * std::tan(angle)})), low.Append(Shapes::FaceAt(roof, {0.2, 10, 0}));
  high.Append(Shapes::FaceAt(roof, {5.4, 10, -5 * std::tan(angle)}));
  const auto offset = Make(roof);
  offset->AppendConstantFaces(low, 0.1), offset->AppendConstantFaces(high, 0.3);
  offset->SetCrossing(1);
  const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { offset->Run(); }));
  ASSERT_FALSE(error) << error->GetMessageText().CastToCharPtr();
  QORBody* const result = offset->GetResult();
  ASSERT_TRUE(result);
  EXPECT_TRUE(Measures::IsValid(result));
  // Left slope and ridge both move by 0.1, so their common edge goes along the bisector to about
  // -0.009. The right slope, moved by 0.3, comes down to the height of 0.1 only at 0.4 + (0.3 -
  // 0.0985) / 0.1736, about 1.56. The ridge, 0.4 wide before, grows to about 1.57.
  const double start = -0.1 * std::tan(angle / 2), end = 0.4 + (0.3 - 0.1 * std::cos(angle)) / std::sin(angle);
  EXPECT_NEAR(Measures::Area(Shapes::FaceAt(result, {0.8, 10, 0.1})), 20 * (end - start), 1e-3);
  EXPECT_TRUE(JournalIsComplete({roof}, result, &journal));
}

TEST_F(VarOffset, ASlopeJoinsFacesThatWouldMeetTooFarAway) {
  // A roof with a gable. Its left side rises by 3, the right one, 5 degrees lower, by 1: they would meet 23 off the
  // ridge, where the roof has ended. The slope begins over the ridge, ends 2 beside it, and runs into the gable.
  const double angle = 5 * QORPI / 180, x = std::cos(angle), z = -std::sin(angle);
  const QORMathPoint left(-10, 0, 0), top(0, 0, 0), right(10 * x, 0, 10 * z);
  QORListPtrQORBody sides;
  sides.Append(Shapes::FlatFace(&factory, {left, top, {0, 20, 0}, {-10, 20, 0}}));
  sides.Append(Shapes::FlatFace(&factory, {top, right, {10 * x, 20, 10 * z}, {0, 20, 0}}));
  sides.Append(Shapes::FlatFace(&factory, {{-10, 0, -10}, {10 * x, 0, -10}, right, top, left}));
  QORBody* const house = Result(QORCreateTopAssemble(&factory, QORTopData(), sides));
  const auto offset = Make(house);
  // Each face is found by a point in its middle part: left side, right side, gable.
  const std::pair<QORMathPoint, double> values[] = {{{-5, 10, 0}, 3}, {{5 * x, 10, 5 * z}, 1}, {{0, 0, -5}, 0.5}};
  for (const auto& [place, value] : values) {
    QORListPtrQORFace one;
    one.Append(Shapes::FaceAt(house, place));
    offset->AppendConstantFaces(one, value);
  }
  offset->SetLocalRegularization(1), offset->SetWalls(1);
  offset->Run();
  QORBody* const result = offset->GetResult();
  ASSERT_TRUE(result);
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_EQ(result->GetFaces().Size(), 4);
  // In section, (x, z) runs down the right side and (-z, x) stands upright on it. The slope starts
  // 3 above the ridge and ends 2 along that side and 1 out from it.
  const QORMathPoint start(0, 10, 3), end(2 * x - z, 10, 2 * z + x);
  // The gable moves out by 0.5, so everything that was 20 long becomes 20.5. The slope itself is
  // about 3.01 wide.
  EXPECT_NEAR(Measures::Area(Shapes::FaceAt(result, start + (end - start) * 0.5)), 20.5 * start.DistanceTo(end), 1e-3);
  EXPECT_NEAR(Measures::Area(Shapes::FaceAt(result, {-5, 10, 3})), 20.5 * 10, 1e-3);
  // The slope has used up 2 of the 10 on this side.
  EXPECT_NEAR(Measures::Area(Shapes::FaceAt(result, {5 * x - z, 10, 5 * z + x})), 20.5 * 8, 1e-3);
  QORListPtrQORCell edges;
  result->GetCells(1, edges);
  int open = 0;
  // An edge that only one face uses lies on an open border.
  for (QORCell* edge : edges) open += edge->CastToEdge()->GetNbUses(result) == 1;
  EXPECT_EQ(open, 8);  // two of each side of the roof, one of the slope, three of the gable
  EXPECT_TRUE(JournalIsComplete({house}, result, &journal));
}

TEST_F(VarOffset, TheLastValueOfAFaceCountsAndSomeMayHaveNone) {
  QORListPtrQORBody sheets;
  sheets.Append(Shapes::Sheet(&factory, {0, 0, 0}, {100, 0, 0}, {0, 60, 0}));
  sheets.Append(Shapes::Sheet(&factory, {0, 0, 0}, {0, 60, 0}, {0, 0, 100}));
  QORBody* const room = Result(QORCreateTopAssemble(&factory, QORTopData(), sheets));
  QORListPtrQORFace floor, wall;
  floor.Append(Shapes::FaceAt(room, {50, 30, 0})), wall.Append(Shapes::FaceAt(room, {0, 30, 50}));
  for (const bool both : {true, false}) {
    const auto offset = Make(room);
    // The second call must replace the first, not add to it: the floor is expected at 2, not at 1
    // or 3.
    offset->AppendConstantFaces(floor, 1), offset->AppendConstantFaces(floor, 2);
    // In the second round the wall gets no value from anyone. The bridge is a new one, so the 3 of
    // the first round is gone, and the floor must still come out at 2.
    if (both) offset->AppendConstantFaces(wall, 3);
    offset->SetCrossing(1);
    offset->Run();
    ASSERT_TRUE(offset->GetResult());
    EXPECT_TRUE(Measures::IsValid(offset->GetResult()));
    EXPECT_NEAR(Measures::Distance(offset->GetResult(), {50, 30, 2}), 0, 1e-6);
    if (both) {
      EXPECT_NEAR(Measures::Distance(offset->GetResult(), {3, 30, 50}), 0, 1e-6);
    }
  }
}

TEST_F(VarOffset, GuidesAloneAreAnError) {
  QORBody* const strip = Shapes::Sheet(&factory, {0, 0, 0}, {100, 0, 0}, {0, 60, 0});
  const auto offset = Make(strip);
  offset->AppendGuideFaces(strip->GetFaces(), 2);
  // A guide only tells where other faces end. With no face that has a value of its own, Run must
  // fail and leave no result.
  EXPECT_TRUE(QORTry([&] { offset->Run(); }));
  EXPECT_FALSE(offset->GetResult());
}

TEST_F(VarOffset, BendsFourFacesToOneCorner) {
  // A pyramid whose sides move by 1.2, 1, 1 and 1: no point lies so high over all four.
  QORListPtrQORBody sides;
  const QORMathPoint tip(0, 0, 20), base[] = {{20, 20, 0}, {-20, 20, 0}, {-20, -20, 0}, {20, -20, 0}};
  for (int i = 0; i < 4; i++) sides.Append(Shapes::FlatFace(&factory, {tip, base[i], base[(i + 1) % 4]}));
  QORBody* const pyramid = Result(QORCreateTopAssemble(&factory, QORTopData(), sides));
  // Two sides that face each other fix the height of a common corner by the sum of their values.
  // Here the sums are 2.2 and 2, so nothing fits. If each side gives way by 0.05, they become 1.15
  // + 0.95 and 1.05 + 1.05, both 2.1. So 0 and 0.04 are too little and 0.06 is enough.
  for (const double mostBend : {0., 0.04, 0.06}) {  // each face must give way by a quarter of 0.2
    const auto offset = Make(pyramid);
    int rank = 0;
    for (QORFace* face : pyramid->GetFaces()) {
      QORListPtrQORFace one;
      one.Append(face);
      // The rank is 0 for the first face only, which thus gets 1.2. Which side that is makes no
      // difference, as the pyramid is square.
      offset->AppendConstantFaces(one, rank++ ? 1 : 1.2);
    }
    offset->SetMostBend(mostBend), offset->SetNbMaxTries(0);
    const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { offset->Run(); }));
    EXPECT_EQ(bool(offset->GetResult()), mostBend > 0.05) << mostBend;
    // For the two smaller limits the missing result is what is wanted, so the loop goes on instead
    // of failing.
    if (!offset->GetResult()) continue;
    EXPECT_TRUE(Measures::IsValid(offset->GetResult()));
    EXPECT_EQ(offset->GetResult()->GetNbDomains(), 1);
  }
}
