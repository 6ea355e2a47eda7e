// Areas that move by one value each.
#include <algorithm>

#include "Base/Progress.h"
#include "Operators/Assemble.h"
#include "Skins.h"

namespace {

const double pi = std::acos(-1.);

class ConstantAreas : public testing::Test {
 protected:
  // Takes over the operator and deletes it on return, so callers pass a fresh one and keep only
  // the body.
  QORBody* Result(QORTopOperator* iOperation) {
    const std::unique_ptr<QORTopOperator> operation(iOperation);
    operation->Run();
    return operation->GetResult();
  }
  // Picks one face per point and extracts them together as one body. Two points on the same face
  // list it only once.
  QORBody* FacesAt(QORBody* iBody, const std::vector<QORMathPoint>& iPoints) {
    QORListPtrQORCell faces;
    for (const QORMathPoint& point : iPoints) faces.AppendUnique(Shapes::FaceAt(iBody, point));
    return Result(QORCreateExtractCellsOpe(&factory, QORTopData(), iBody, faces));
  }

  QORBody* Floor() { return Shapes::Sheet(&factory, {0, 0, 0}, {100, 0, 0}, {0, 60, 0}); }  // normal up
  // The order of the two directions sets the normal: (0, 60, 0) x (0, 0, 100) points to +x, over
  // the floor. Positive values thus move floor and wall into the corner between them, negative
  // ones away from it.
  QORBody* Wall() { return Shapes::Sheet(&factory, {0, 0, 0}, {0, 60, 0}, {0, 0, 100}); }   // normal along x
  /// Radius 50 and length 100, normal outwards.
  QORBody* HalfCylinder() { return FacesAt(Shapes::Tube(&factory, 60, 50, 100), {{0, 50, 50}}); }
  /// A plate 100 x 100 with half a ball of radius 3 taken out of its middle; its normal points into the matter below.
  QORBody* DimpledPlate() {
    // The ball's centre lies in the top plane, so its lower half cuts the block and the dimple is
    // deepest at z = 17. That point picks the dimple's face below, and (10, 10, 20) picks the flat
    // one around it.
    QORBody* const block = Result(QORPGMCreateDynBoolean(&factory, QORTopData(), 3, Shapes::Box(&factory, 100, 100, 20),
                                                         Shapes::Sphere(&factory, 3, {50, 50, 20})));
    return FacesAt(block, {{10, 10, 20}, {50, 50, 17}});
  }
  QORGeoFactory factory;
};

}  // namespace

TEST_F(ConstantAreas, APlateMovesAlongItsNormal) {
  Skin skin({Floor()});
  skin.Add(skin.base, 5);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  EXPECT_EQ(CountFaces(result), 1);
  // A flat sheet keeps its size when it moves: 100 x 60 = 6000, now at z = 5.
  EXPECT_NEAR(Measures::Area(result), 6000, 1e-6);
  EXPECT_NEAR(Measures::Distance(result, {50, 30, 5}), 0, 1e-9);
  EXPECT_TRUE(JournalIsComplete({skin.base}, result, &skin.journal));
}

TEST_F(ConstantAreas, ARoundSkinGrows) {
  Skin skin({HalfCylinder()});
  skin.Add(skin.base, 2);
  // Half a circumference at the new radius 50 + 2, times the length: pi * 52 * 100, about 16336.
  EXPECT_NEAR(Measures::Area(skin.Run()), pi * 52 * 100, 1e-3);
}

// There would be no room for more.
TEST_F(ConstantAreas, FillTheirRoomWithAThickSurface) {
  Skin skin({Shapes::TurnedSheet(&factory, {{3, 0, 0}, {3, 0, 20}}, QORMathDirection(0, 0, 1), pi)});
  // The sheet is half a cylinder of radius 3 round the z axis. The negative value moves it towards
  // the axis and leaves a radius of 3 - 2.92 = 0.08.
  skin.Add(skin.base, -2.92);
  skin.offset->SetThickSurfaceMode(1);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  // With a thick surface the result is the solid between skin and offset, here half a ring from
  // radius 0.08 to 3 and 20 high, about 282.5.
  EXPECT_NEAR(Measures::Volume(result), pi / 2 * (3 * 3 - 0.08 * 0.08) * 20, 1e-3);
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_TRUE(JournalIsComplete({skin.base}, result, &skin.journal));
}

TEST_F(ConstantAreas, DifferentValuesMeetInACorner) {
  Skin skin({Floor(), Wall()});
  skin.Add(skin.Part({{50, 30, 0}}), 2);
  skin.Add(skin.Part({{0, 30, 50}}), 3);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  EXPECT_EQ(CountFaces(result), 2);
  // The floor rises to z = 2 and the wall moves to x = 3, and each is cut where it meets the
  // other. The floor keeps x = 3 to 100, which is 97, and the wall z = 2 to 100, which is 98.
  EXPECT_NEAR(Measures::Area(result), 60 * (97 + 98), 1e-3);
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_TRUE(JournalIsComplete(skin.areas, result, &skin.journal));
}

// A rounding of 2 between floor and wall has no room 3 above them: they meet in an edge there.
TEST_F(ConstantAreas, MeetWhereARoundingVanishes) {
  Skin skin({Shapes::Sheet(&factory, {0, 0, -2}, {98, 0, 0}, {0, 60, 0}),
             Shapes::TurnedSheet(&factory, {{-2, 0, 0}, {-2, 60, 0}}, {0, -1, 0}, pi / 2),
             Shapes::Sheet(&factory, {-2, 0, 0}, {0, 60, 0}, {0, 0, 98})});
  // The rounding is hollow on the side it moves to, so its radius would become 2 - 3 = -1 and no
  // face is left of it. Floor and wall move from -2 to 1 and must be extended to each other across
  // the gap.
  skin.Add(skin.base, 3);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  EXPECT_EQ(CountFaces(result), 2);
  // Both start at the new edge x = 1, z = 1 and end at 98, which leaves 97 each.
  EXPECT_NEAR(Measures::Area(result), 60 * (97 + 97), 1e-3);
}

// A channel: floor, wall, ledge and another wall, which touch one after the other. In whatever order they are told, all
// four are offset together and meet.
TEST_F(ConstantAreas, MeetInAnyOrder) {
  // All normals point up or to -x, into the open side of the channel, so the same positive value
  // suits all four. Sheets and places below have the same order, as one index stands for both.
  const std::vector<QORBody*> sheets = {Floor(), Shapes::Sheet(&factory, {100, 0, 0}, {0, 0, 50}, {0, 60, 0}),
                                        Shapes::Sheet(&factory, {100, 0, 50}, {80, 0, 0}, {0, 60, 0}),
                                        Shapes::Sheet(&factory, {180, 0, 50}, {0, 0, 30}, {0, 60, 0})};
  const QORMathPoint places[] = {{50, 30, 0}, {100, 30, 25}, {140, 30, 50}, {180, 30, 65}};
  // Must start sorted: next_permutation stops after the last order in ascending sequence, so only
  // from here does the loop see all 24.
  std::vector<int> order = {0, 1, 2, 3};
  do {
    SCOPED_TRACE(testing::PrintToString(order));
    Skin skin(sheets);
    for (const int i : order) skin.Add(skin.Part({places[i]}), 2);
    QORBody* const result = skin.Run();
    ASSERT_TRUE(result);
    // A single domain shows that the four offsets hang together; the area alone could not tell
    // that.
    EXPECT_EQ(result->GetNbDomains(), 1);
    // The floor ends at the wall's new place x = 98. That wall runs from z = 2 to 52 and keeps its
    // 50, the ledge from x = 98 to 178 keeps its 80, and the last wall, from z = 52 to 80, has 28
    // left.
    EXPECT_NEAR(Measures::Area(result), 60 * (98 + 50 + 80 + 28), 1e-3);
  } while (std::next_permutation(order.begin(), order.end()));
}

TEST_F(ConstantAreas, OneAreaMayHaveACorner) {
  Skin skin({Floor(), Wall()});
  skin.Add(skin.base, -2);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  // Away from the corner both have to grow: the floor runs from x = -2 to 100 and the wall from z
  // = -2 to 100, so 102 + 102 = 204.
  EXPECT_NEAR(Measures::Area(result), 60 * 204, 1e-3);
  EXPECT_TRUE(JournalIsComplete({skin.base}, result, &skin.journal));
}

TEST_F(ConstantAreas, AreasThatLookTheOtherWayCount) {
  // The same corner; the wall was drawn with its normal outwards and says so.
  Skin skin({Floor(), Wall()});
  skin.Add(skin.Part({{50, 30, 0}}), 2);
  // The directions are swapped against Wall(), which turns the normal to -x. The -1 turns it back,
  // so that 3 still leads to x = 3 and the area is that of the corner with two values.
  skin.Add(Shapes::Sheet(&factory, {0, 0, 0}, {0, 0, 100}, {0, 60, 0}), 3, -1);
  EXPECT_NEAR(Measures::Area(skin.Run()), 60 * (97 + 98), 1e-3);
}

TEST_F(ConstantAreas, FillTheirRoomOnBothSidesOfAStep) {
  Skin skin({Floor(), Shapes::Sheet(&factory, {100, 0, 0}, {50, 0, 0}, {0, 60, 0})});
  // Both sheets lie in one plane and share the edge x = 100. Without this mode, different values
  // at such a smooth edge end in an error, as a later test shows.
  skin.offset->SetTangentMultiConstantAllowedMode(1);
  skin.Add(skin.Part({{50, 30, 0}}), 2);
  skin.Add(skin.Part({{120, 30, 0}}), 4);
  skin.offset->SetThickSurfaceMode(1);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  // Two slabs side by side, 100 long and 2 high, then 50 long and 4 high: 60 * 400 = 24000.
  EXPECT_NEAR(Measures::Volume(result), 60 * (100 * 2 + 50 * 4), 1e-3);
  EXPECT_TRUE(Measures::IsValid(result));
}

// All six sides of a cube, whose normals point inwards: 2 above its top, 1 elsewhere.
TEST_F(ConstantAreas, FillTheirRoomRoundAWholeBody) {
  const std::vector<QORMathPoint> sides = {{5, 5, 0}, {5, 0, 5}, {5, 10, 5}, {0, 5, 5}, {10, 5, 5}};
  std::vector<QORMathPoint> all = sides;
  all.push_back({5, 5, 10});
  Skin skin({FacesAt(Shapes::Box(&factory, 10, 10, 10), all)});
  skin.Add(skin.Part(sides), -1);
  skin.Add(skin.Part({{5, 5, 10}}), -2);
  skin.offset->SetThickSurfaceMode(1);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  // Negative values lead outwards here. The outer box is 10 + 1 + 1 = 12 wide and deep and 10 + 1
  // + 2 = 13 high; less the cube itself, 1872 - 1000 = 872 remain.
  EXPECT_NEAR(Measures::Volume(result), 12 * 12 * 13 - 1000, 1e-3);
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_TRUE(JournalIsComplete(skin.areas, result, &skin.journal));
}

TEST_F(ConstantAreas, FillTheirRoomAlsoWhenAllLookTheOtherWay) {
  Skin skin({Floor(), Wall()});
  // This floor looks down and the wall below looks to -x, both against the base. With -1 for each,
  // the value 2 still fills the inside of the corner.
  skin.Add(Shapes::Sheet(&factory, {0, 0, 0}, {0, 60, 0}, {100, 0, 0}), 2, -1);
  skin.Add(Shapes::Sheet(&factory, {0, 0, 0}, {0, 0, 100}, {0, 60, 0}), 2, -1);
  skin.offset->SetThickSurfaceMode(1);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  // The slab on the floor has the full length of 100 and the one on the wall only 98, since the 2
  // x 2 bar in the corner belongs to both and counts once.
  EXPECT_NEAR(Measures::Volume(result), 60 * 2 * (100 + 98), 1e-3);
  EXPECT_TRUE(JournalIsComplete(skin.areas, result, &skin.journal));
}

TEST_F(ConstantAreas, DifferentValuesAtASmoothEdgeAreRefused) {
  Skin skin({Floor(), Shapes::Sheet(&factory, {100, 0, 0}, {50, 0, 0}, {0, 60, 0})});
  skin.Add(skin.Part({{50, 30, 0}}), 2);
  skin.Add(skin.Part({{120, 30, 0}}), 3);
  // In one plane, offsets at z = 2 and z = 3 are parallel and have no line in which they could
  // meet, unlike those in a corner.
  EXPECT_EQ(skin.ErrorOf(), std::string(QORhvoSmoothBetweenConstants));
  EXPECT_FALSE(skin.offset->GetResult());
}

// Offset one by one they part, and the edges between them are told.
TEST_F(ConstantAreas, DifferentValuesAtASmoothEdgeLeaveACrack) {
  Skin skin({Floor(), Shapes::Sheet(&factory, {100, 0, 0}, {50, 0, 0}, {0, 60, 0})});
  skin.Add(skin.Part({{50, 30, 0}}), 2), skin.Add(skin.Part({{120, 30, 0}}), 3);
  skin.offset->SetMultiConstantMode(0);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  EXPECT_EQ(result->GetNbDomains(), 2);
  // The caller owns the warning it is given, hence the unique_ptr.
  const std::unique_ptr<QORTopOpInError> warning(skin.offset->GetWarning());
  ASSERT_TRUE(warning);
  EXPECT_EQ(warning->GetKey(), std::string(QORhvoCracks));
}

// A plate goes over smoothly into a bend with a radius of 5, and that into a wall, which has no value. Plate and bend
// part; where areas move together, what is torn would be joined if it lay in one place.
TEST_F(ConstantAreas, PartAlsoWhereTheyMoveTogether) {
  // The bend turns round the y axis from (0, y, 5) to (5, y, 0), so that it continues the plate at
  // x = 0 and the wall at z = 0 without a corner.
  Skin skin({Shapes::Sheet(&factory, {-50, 0, 5}, {50, 0, 0}, {0, 60, 0}),
             Shapes::TurnedSheet(&factory, {{0, 0, 5}, {0, 60, 5}}, {0, 1, 0}, pi / 2),
             Shapes::Sheet(&factory, {5, 0, -40}, {0, 60, 0}, {0, 0, 40})});
  skin.Add(skin.Part({{-25, 30, 5}}), -2), skin.Add(skin.Part({{3.5, 30, 3.5}}), 1);
  skin.AddVariable(skin.Part({{5, 30, -20}}));
  skin.offset->SetMultiConstantMode(2);
  skin.offset->SetPartialResultMode(1);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  // At their common edge the plate sinks to 5 - 2 = 3 while the bend grows to a radius of 5 + 1 =
  // 6. They are 3 apart there, so each is checked in its own place.
  EXPECT_NEAR(Measures::Distance(result, {-25, 30, 3}), 0, 1e-6);
  EXPECT_NEAR(Measures::Distance(result, {6 * std::sqrt(0.5), 30, 6 * std::sqrt(0.5)}), 0, 1e-6);
  const std::unique_ptr<QORTopOpInError> warning(skin.offset->GetWarning());
  ASSERT_TRUE(warning);
  EXPECT_EQ(warning->GetKey(), std::string(QORhvoCracks));
}

TEST_F(ConstantAreas, AFaceThatIsBentTooMuchFails) {
  Skin skin({DimpledPlate()});
  // The normal points into the matter, so -5 moves the skin up and out of it. The dimple's radius
  // of 3 is less than 5, and its face would have to pass through its own centre.
  skin.Add(skin.base, -5);
  EXPECT_EQ(skin.ErrorOf(), std::string(QORhvoUpdateFails));
  EXPECT_FALSE(skin.offset->GetResult());
}

TEST_F(ConstantAreas, AStoppedRunHasNoResult) {
  Skin skin({Floor(), Wall()});
  skin.Add(skin.Part({{50, 30, 0}}), 2), skin.Add(skin.Part({{0, 30, 50}}), 3);
  skin.offset->SetPartialResultMode(1);  // what is left undone is no part of it
  // Static, because the callback captures nothing and can still reach it.
  static int left;                       // questions until the answer is to stop
  auto* const bar = new QORVUXProgressBar;
  skin.offset->SetVUXProgressBar(bar);
  // Counts down with each question: from 10, the first ten are answered with 0 and the eleventh
  // with 1, which stops the run.
  bar->SetInterruptFunction([](int, int) { return (unsigned char)(--left < 0); });
  left = 10;
  EXPECT_EQ(skin.ErrorOf(), "MathInteruptedOperator_ERR_110");
  EXPECT_FALSE(skin.offset->GetResult());
  // Far more than this small run should ask, so the same operator now finishes and gives the full
  // result in spite of the earlier stop.
  left = 1000000;
  bar->SetInterruptFunction(bar->GetInterruptFunction());
  EXPECT_NEAR(Measures::Area(skin.Run()), 60 * (97 + 98), 1e-3);
  EXPECT_EQ(bar->GetProgress(), 100);
  bar->Release();
}

TEST_F(ConstantAreas, PartialResultsLackWhatFails) {
  Skin skin({DimpledPlate()});
  // The body returned here stands for the area in later questions, such as the one about its
  // tricky faces.
  QORBody* const area = skin.Add(skin.base, -5);
  skin.offset->SetPartialResultMode(1);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  EXPECT_EQ(CountFaces(result), 1);
  // Only the flat face is left, raised to z = 25, with a round hole of radius 3 where the dimple
  // was: 10000 - 9 * pi, about 9971.7.
  EXPECT_NEAR(Measures::Area(result), 10000 - pi * 9, 0.01);
  EXPECT_NEAR(Measures::Distance(result, {10, 10, 25}), 0, 1e-6);
  QORError* error = nullptr;
  // The same input fails without a result when partial results are off. Here the run gives a body,
  // and the failure has to be asked for afterwards.
  skin.offset->GetErrorWithPartialResultMode(error);
  ASSERT_TRUE(error);
  EXPECT_EQ(error->GetKey(), std::string(QORhvoUpdateFails));
  QORListPtrQORFace tricky;
  skin.offset->GetTrickyFacesOnSubShellBody(area, tricky);
  ASSERT_EQ(tricky.Size(), 1);
  // The list counts from 1. The face told is one of the area's body, not of the result, where it
  // has no counterpart.
  EXPECT_EQ(tricky[1], Shapes::FaceAt(area, {50, 50, 17}));
  EXPECT_TRUE(JournalIsComplete({area}, result, &skin.journal));
}
