// Areas between others, and those that wires and points rule.
#include <set>

#include "Base/Configuration.h"
#include "Operators/Primitives.h"
#include "Skins.h"
#include "Support/CountBodies.h"
#include "Support/CreasedSpline.h"
#include "Support/Ledger.h"
#include "Support/OlderRecord.h"
#include "Support/Replay.h"
#include "Topology/Debug.h"

namespace {

// Builds its skins from plane strips, mostly divided across x, so that expected heights can be
// worked out by hand: a point (x, y, value) lies on the offset. Skins are locals of the tests and
// go before the factory, which is a member here.
class VariableAreas : public testing::Test {
 protected:
  /// 60 wide, from one x to another in the plane z = 0, its normal up.
  QORBody* Strip(double iFrom, double iTo) {
    return Shapes::Sheet(&factory, {iFrom, 0, 0}, {iTo - iFrom, 0, 0}, {0, 60, 0});
  }
  /// 100 x 60: 2 up to x = 30, 4 from x = 70.
  void DivideInThree(Skin& ioSkin) {
    ioSkin.Add(ioSkin.Part({{10, 30, 0}}), 2);
    // No value of its own: it takes 2 from its left border and 4 from its right one, which makes 3
    // halfway at x = 50.
    ioSkin.AddVariable(ioSkin.Part({{50, 30, 0}}));
    ioSkin.Add(ioSkin.Part({{90, 30, 0}}), 4);
  }
  QORGeoFactory factory;
};

/// Two walls that lean towards each other over a floor of 10, with a gap of 1 between their tops.
struct LeaningWalls : Skin {
  // The left wall goes from x = 0 to 4.5 and the right one from 10 to 5.5 over a height of 10. All
  // three sheets look into the room, so positive values narrow the gap.
  LeaningWalls(QORGeoFactory* iFactory, double iValue, bool iOneVaries)
      : Skin({Shapes::Sheet(iFactory, {0, 0, 0}, {10, 0, 0}, {0, 20, 0}),
              Shapes::Sheet(iFactory, {0, 0, 0}, {0, 20, 0}, {4.5, 0, 10}),
              Shapes::Sheet(iFactory, {10, 0, 0}, {-4.5, 0, 10}, {0, 20, 0})}) {
    // The floor and the left wall form one area, so that the right wall has a constant neighbour
    // at its foot.
    Add(Part({{5, 10, 0}, {2.25, 10, 5}}), iValue);
    QORBody* const other = Part({{7.75, 10, 5}});
    iOneVaries ? AddVariable(other) : Add(other, iValue);
    // Gives the top edge of the right wall the value that its foot takes from the floor. The
    // variable wall thus moves evenly, and the results can be compared with those of constant
    // areas.
    if (iOneVaries) offset->AppendWireBody(Shapes::Polyline(iFactory, {{5.5, 0, 10}, {5.5, 20, 10}}), &iValue, nullptr);
  }
};

}  // namespace

TEST_F(VariableAreas, GoOverFromOneValueToAnother) {
  Skin skin({Strip(0, 30), Strip(30, 70), Strip(70, 100)});
  DivideInThree(skin);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  // One face for each strip, still in one piece: the ramp has taken the place of the middle strip
  // and hangs together with both neighbours.
  EXPECT_EQ(CountFaces(result), 3);
  EXPECT_EQ(result->GetNbDomains(), 1);
  EXPECT_TRUE(Measures::IsValid(result));
  for (const QORMathPoint& point : {QORMathPoint(10, 10, 2), QORMathPoint(50, 30, 3), QORMathPoint(90, 50, 4)})
    EXPECT_NEAR(Measures::Distance(result, point), 0, 1e-3);
  // Tangent at both ends: a straight ramp would have risen by 0.05 here.
  for (const QORMathPoint& point : {QORMathPoint(31, 30, 2), QORMathPoint(69, 30, 4)})
    EXPECT_NEAR(Measures::Distance(result, point), 0, 0.01);
  EXPECT_TRUE(JournalIsComplete(skin.areas, result, &skin.journal));
}

// The first versions made one zone of all areas.
TEST_F(VariableAreas, GoOverInOneZoneAtFirst) {
  // Declared before the skin, whose data gets its address, so that it is still there when the
  // operator goes.
  QORSoftwareConfiguration first(4005);
  Skin skin({Strip(0, 30), Strip(30, 70), Strip(70, 100)}, &first);
  DivideInThree(skin);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  EXPECT_TRUE(Measures::IsValid(result));
  for (const QORMathPoint& point : {QORMathPoint(10, 10, 2), QORMathPoint(50, 30, 3), QORMathPoint(90, 50, 4)})
    EXPECT_NEAR(Measures::Distance(result, point), 0, 1e-3);
}

// With a crease at both ends, which steeper ramps were refused for.
TEST_F(VariableAreas, RunStraightFromOneValueToAnotherWhenAsked) {
  Skin skin({Strip(0, 30), Strip(30, 70), Strip(70, 100)});
  skin.Add(skin.Part({{10, 30, 0}}), 2);
  skin.AddVariable(skin.Part({{50, 30, 0}}));
  // 20 more over a width of 40 is a slope of 0.5.
  skin.Add(skin.Part({{90, 30, 0}}), 22);
  skin.offset->SetLinearDeformationMode(1);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  EXPECT_TRUE(Measures::IsValid(result));
  // On the ramp the height is 2 + (x - 30) / 2: 3 at x = 32, 12 at 50 and 21 at 68. The points at
  // 29 and 71 lie just outside and must still have the constant values.
  for (const QORMathPoint& point : {QORMathPoint(29, 30, 2), {32, 30, 3}, {50, 30, 12}, {68, 30, 21}, {71, 30, 22}})
    EXPECT_NEAR(Measures::Distance(result, point), 0, 1e-3);
  EXPECT_TRUE(JournalIsComplete(skin.areas, result, &skin.journal));
}

// At its end an operator tells of all that it has kept.
TEST_F(VariableAreas, TellOfTheWiresThatRuleThem) {
  const Wishes wishes{{"QORHybridVariableOffset_AllRepsOutputPath", "console"}};
  const double low = 2, high = 4;
  QORVUXOutput told("", 3);
  // Catches the report in a string; the earlier output is kept to be put back afterwards.
  QORVUXOutput* const before = QORVUXOutput::SetCurrent(&told);
  {
    // The inner block deletes the operator while the string is still the current output. If the
    // skin lived on to the end of the test, its report would go to the restored output and the
    // string would lack it.
    Skin skin({Strip(0, 100)});
    skin.AddVariable(skin.base);
    skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{0, 0, 0}, {0, 60, 0}}), &low, nullptr);
    skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{100, 0, 0}, {100, 60, 0}}), &high, nullptr);
    skin.Run();
  }
  QORVUXOutput::SetCurrent(before);
  for (const char* line : {"\n _FirstValue = 2\n", "\n _FirstValue = 4\n"})
    EXPECT_EQ(CountWords(told.Get(), line), 1) << line << told.Get();
}

// Half a pipe of 6 m: the larger a skin was, the more its values sagged between those that are given.
TEST_F(VariableAreas, KeepTheirValuesOnLargeSkins) {
  // A line at radius 1000 turned by half a circle about z; its middle lies at (0, 1000, z).
  const auto ring = [&](double from, double to) {
    return Shapes::TurnedSheet(&factory, {{1000, 0, from}, {1000, 0, to}}, QORMathDirection(0, 0, 1), M_PI);
  };
  Skin skin({ring(0, 2000), ring(2000, 4000), ring(4000, 6000)});
  skin.Add(skin.Part({{0, 1000, 1000}}), 200);
  skin.AddVariable(skin.Part({{0, 1000, 3000}}));
  skin.Add(skin.Part({{0, 1000, 5000}}), 600);
  skin.offset->SetLinearDeformationMode(1);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  // Halfway between 2000 and 4000 the value is (200 + 600) / 2 = 400, and the skin looks outwards:
  // 1000 + 400 = 1400.
  EXPECT_NEAR(Measures::Distance(result, {0, 1400, 3000}), 0, 0.01);
}

TEST_F(VariableAreas, MakeAThickSurface) {
  Skin skin({Strip(0, 30), Strip(30, 70), Strip(70, 100)});
  DivideInThree(skin);
  skin.offset->SetThickSurfaceMode(1);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  // 30 x 60 x 2 = 3600 on the left, 40 x 60 x 3 = 7200 under the ramp and 30 x 60 x 4 = 7200 on
  // the right. The smooth ramp is symmetric about its middle, so its mean height is 3.
  EXPECT_NEAR(Measures::Volume(result), 18000, 1);
  // A point 0.1 above the expected top; a distance of 0.1 shows that the solid ends at 3 there.
  EXPECT_NEAR(Measures::Distance(result, {50, 30, 3.1}), 0.1, 1e-3);
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_TRUE(JournalIsComplete(skin.areas, result, &skin.journal));
}

// From nothing at x = 0 to 3 at x = 100: there the offset touches the skin.
TEST_F(VariableAreas, MakeAWedge) {
  Skin skin({Strip(0, 100)});
  skin.AddVariable(skin.base);
  const double low = 0, high = 3;
  skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{0, 0, 0}, {0, 60, 0}}), &low, nullptr);
  skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{100, 0, 0}, {100, 60, 0}}), &high, nullptr);
  skin.offset->SetThickSurfaceMode(1);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  // The mean height between 0 and 3 is 1.5, which makes 9000.
  EXPECT_NEAR(Measures::Volume(result), 100 * 60 * 1.5, 1);
  EXPECT_TRUE(Measures::IsValid(result));
}

// A tab 20 wide is bent down with a radius of 5 out of a sheet that goes on straight on both sides of it.
TEST_F(VariableAreas, MakeAThickSurfaceRoundATab) {
  auto strip = [&](double iFrom, double iTo) {
    return Shapes::Sheet(&factory, {iFrom, 0, 5}, {iTo - iFrom, 0, 0}, {0, 60, 0});
  };
  // Three strips at z = 5 up to x = 0; from there two flat sheets go on to x = 6 at y = 0 to 20
  // and 40 to 60. Between them a quarter of a cylinder about the y axis bends down; acos(0) is a
  // right angle.
  Skin skin({strip(-100, -70), strip(-70, -30), strip(-30, 0),
             Shapes::Sheet(&factory, {0, 0, 5}, {6, 0, 0}, {0, 20, 0}),
             Shapes::Sheet(&factory, {0, 40, 5}, {6, 0, 0}, {0, 20, 0}),
             Shapes::TurnedSheet(&factory, {{0, 20, 5}, {0, 40, 5}}, {0, 1, 0}, std::acos(0.))});
  skin.Add(skin.Part({{-90, 30, 5}}), 2);
  skin.AddVariable(skin.Part({{-50, 30, 5}}));
  // The point (3, 30, 4) lies on the bend, since 3 and 4 give the radius 5. The other three pick
  // the strip before it and the flat sheets beside it.
  skin.Add(skin.Part({{-10, 30, 5}, {3, 30, 4}, {3, 10, 5}, {3, 50, 5}}), 4);
  skin.offset->SetThickSurfaceMode(1);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  // The strips give 18000 as in the flat case, the two flat sheets 2 x 6 x 20 x 4 = 960. The bend
  // becomes a quarter of a ring between the radii 5 and 5 + 4 = 9, 20 wide: about 880.
  EXPECT_NEAR(Measures::Volume(result), 18000 + 2 * 6 * 20 * 4 + 20 * std::acos(-1.) / 4 * (9 * 9 - 5 * 5), 1);
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_TRUE(JournalIsComplete(skin.areas, result, &skin.journal));
}

TEST_F(VariableAreas, DoNotRunThroughEachOther) {
  // A wall moved by v shifts sideways by v x hypot(4.5, 10) / 10, about 1.097 v. With 0.2 both
  // tops come 0.22 nearer, and more than half of the gap of 1 is left.
  LeaningWalls narrow(&factory, 0.2, true);
  QORBody* const result = narrow.Run();
  ASSERT_TRUE(result);
  EXPECT_EQ(CountFaces(result), 3);
  EXPECT_TRUE(Measures::IsValid(result));

  // With 0.8 both tops shift by 0.88, together 1.75 and more than the gap, so the offsets run
  // through each other.
  LeaningWalls crossing(&factory, 0.8, true);
  EXPECT_EQ(crossing.ErrorOf(), std::string(QORhvoUpdateFails));
  EXPECT_FALSE(crossing.offset->GetResult());

  // Constant areas end where they meet.
  LeaningWalls constant(&factory, 0.8, false);
  QORBody* const tent = constant.Run();
  ASSERT_TRUE(tent);
  EXPECT_TRUE(Measures::IsValid(tent));
  // The moved left wall is x = 0.45 z + 0.877, and by symmetry both walls meet at x = 5: z = (5 -
  // 0.877) / 0.45, about 9.16.
  const double top = (5 - 0.8 * std::hypot(4.5, 10) / 10) / 0.45;
  EXPECT_NEAR(Measures::Distance(tent, {5, 10, top}), 0, 1e-3);
  // One above the ridge the distance is exactly 1, so neither wall sticks out beyond the line
  // where they meet.
  EXPECT_NEAR(Measures::Distance(tent, {5, 10, top + 1}), 1, 1e-3);
}

TEST_F(VariableAreas, NeedAValue) {
  Skin skin({Strip(0, 100)});
  // The area covers the whole base: there is no constant neighbour, wire or point to take a value
  // from.
  skin.AddVariable(skin.base);
  EXPECT_EQ(skin.ErrorOf(), std::string(QORhvoNoConstraint));
}

TEST_F(VariableAreas, FollowWires) {
  Skin skin({Strip(0, 100)});
  skin.AddVariable(skin.base);
  const double low = 1, high = 3;
  skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{0, 0, 0}, {0, 60, 0}}), &low, nullptr);
  skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{100, 0, 0}, {100, 60, 0}}), &high, nullptr);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  // Checked at both ends and in the middle of the width: the value must not depend on y. Halfway
  // between 1 and 3 it is 2.
  for (double y : {0., 30., 60.}) {
    EXPECT_NEAR(Measures::Distance(result, {0, y, low}), 0, 1e-3);
    EXPECT_NEAR(Measures::Distance(result, {100, y, high}), 0, 1e-3);
    EXPECT_NEAR(Measures::Distance(result, {50, y, 2}), 0, 1e-3);
  }
}

// The moved spline has a step at the crease: it may be of any kind where the face does not reach.
TEST_F(VariableAreas, MayHaveACreaseBesideThem) {
  Skin skin({Shapes::LBesideCrease(&factory)});
  skin.AddVariable(skin.base);
  const double low = 2, high = 4;
  skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{0, 0, 0}, {0, 100, 0}}), &low, nullptr);
  // This side is given up to y = 45, whereas the one at x = 0 runs up to y = 100.
  skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{100, 0, 0}, {100, 45, 0}}), &high, nullptr);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  EXPECT_TRUE(Measures::IsValid(result));
  for (const QORMathPoint& point : {QORMathPoint(0, 90, 2), QORMathPoint(100, 30, 4)})
    EXPECT_NEAR(Measures::Distance(result, point), 0, 1e-3);
}

// In composite parts the whole border is one variable wire: the points part it there.
TEST_F(VariableAreas, FollowWiresWithAValueAtEachEnd) {
  for (const short mode : {1, 2}) {
    SCOPED_TRACE(mode);
    Skin skin({Strip(0, 100)});
    skin.AddVariable(skin.base);
    skin.offset->SetMultiConstantMode(mode);
    const double low = 1, high = 3;
    // The first value belongs to the start of the wire and the second to its end. On the left it
    // rises from 1 to 3 with y, on the right it falls from 3 to 1.
    skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{0, 0, 0}, {0, 60, 0}}), &low, &high);
    skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{100, 0, 0}, {100, 60, 0}}), &high, &low);
    // Stands in for Run: the result is read from the same operator right after it.
    EXPECT_TRUE(ReplaysAlike(*skin.offset));
    QORBody* const result = skin.offset->GetResult();
    ASSERT_TRUE(result);
    // Along a wire the value changes evenly: at (100, 45) it is 3 - 2 x 45 / 60 = 1.5.
    for (const QORMathPoint& point : {QORMathPoint(0, 0, 1), {0, 30, 2}, {0, 60, 3}, {100, 0, 3}, {100, 45, 1.5}})
      EXPECT_NEAR(Measures::Distance(result, point), 0, 1e-3);
  }
}

// The wires go on in each other all round: their corners are one point each, and none is told as a repetition.
TEST_F(VariableAreas, FollowWiresAllRound) {
  const QORMathPoint corners[] = {{0, 0, 0}, {0, 60, 0}, {100, 60, 0}, {100, 0, 0}};
  const double values[] = {1, 2, 3, 2};
  for (const short mode : {1, 2}) {
    SCOPED_TRACE(mode);
    Skin skin({Strip(0, 100)});
    skin.AddVariable(skin.base);
    skin.offset->SetMultiConstantMode(mode);
    // Side i goes from corner i to the next one, and the modulo closes the ring: the last side
    // leads from corner 3 with 2 back to corner 0 with 1. Neighbouring sides thus give the same
    // value at their common corner.
    for (int i = 0; i < 4; i++)
      skin.offset->AppendWireBody(Shapes::Polyline(&factory, {corners[i], corners[(i + 1) % 4]}), &values[i],
                                  &values[(i + 1) % 4]);
    QORBody* const result = skin.Run();
    ASSERT_TRUE(result);
    EXPECT_FALSE(skin.offset->GetWarning());
    for (int i = 0; i < 4; i++) {
      const QORMathVector up(0, 0, 1);
      const int next = (i + 1) % 4;
      EXPECT_NEAR(Measures::Distance(result, corners[i] + values[i] * up), 0, 1e-3) << i;
      // The middle of each side, lifted by the mean of its end values: for the first one (0, 30)
      // with 1.5.
      EXPECT_NEAR(Measures::Distance(
                      result, corners[i] + (corners[next] - corners[i]) / 2 + (values[i] + values[next]) / 2 * up),
                  0, 1e-3)
          << i;
    }
  }
}

// An error there shows the edges that end without a value, too.
TEST_F(VariableAreas, TellWhereWiresEndWithoutAValue) {
  Skin skin({Strip(0, 100)});
  skin.AddVariable(skin.base);
  // The wire is known, but no value comes with it, nor from a neighbour or a point at its ends.
  skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{0, 0, 0}, {0, 60, 0}}), nullptr, nullptr);
  const auto error = QORTry([&] { skin.offset->Run(); });
  ASSERT_TRUE(error);
  EXPECT_EQ(error->GetKey(), std::string(QORhvoUnderDefined));
  QORListPtrQORVUXDiagnosis told;
  // The cast to a reference throws if the error is of another type, which fails the test before
  // the list is read.
  dynamic_cast<QORTopOpInError&>(*error).GetDiagnosisList(told);
  ASSERT_EQ(told.Size(), 1);
  QORListPtrQORBody places, around;
  told[1]->GetLocation(places, around);
  EXPECT_EQ(places.Size(), 2);  // one at each end
  ASSERT_EQ(around.Size(), 2);
  // Both bodies must hold the wire itself, whose middle is (0, 30, 0).
  for (QORBody* edges : around) EXPECT_NEAR(Measures::Distance(edges, {0, 30, 0}), 0, 1e-9);
  told[1]->Release();
}

TEST_F(VariableAreas, ShowTheirWiresToThoseWhoDebug) {
  Skin skin({Strip(0, 100)});
  skin.AddVariable(skin.base);
  const double even = 2;
  skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{0, 0, 0}, {0, 60, 0}}), &even, nullptr);
  // Must be set before the run, for the bodies looked up below come from it.
  skin.offset->SetVUXMode(1);
  ASSERT_TRUE(skin.Run());
  constexpr unsigned kBodies = 0x8000004;
  std::set<std::string> names;
  // Starts from null and hands each body back to get the next one, until null ends the walk. The
  // names go into a set, so repetitions do not matter.
  for (QORGeometry* next = nullptr; (next = factory.Next(next, kBodies));)
    names.insert(QORPGMBodyGetName(static_cast<QORBody*>(next)).CastToCharPtr());
  for (const char* name : {"BorderWire#1", "LinkAssembleBody", "LinkLayDownBody", "WireFSet#1.1"})
    EXPECT_TRUE(names.count(name)) << name;
}

TEST_F(VariableAreas, FollowValuesAlongAWire) {
  Skin skin({Strip(0, 100)});
  skin.AddVariable(skin.base);
  QORListValQORMathPoint places;
  QORRawColldouble values;
  // Thirteen places, 5 apart, each with the value at the same index: 2 + cos goes from 3 at y = 0
  // over 2 at y = 30 down to 1 at y = 60.
  for (int i = 0; i <= 12; i++) places.Append(QORMathPoint(0, 5 * i, 0)), values.Append(2 + std::cos(M_PI * i / 12));
  skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{0, 0, 0}, {0, 60, 0}}), places, values);
  const double even = 2;
  skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{100, 0, 0}, {100, 60, 0}}), &even, nullptr);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  // At 7.5 and 52.5 no value was given: there the offset must follow the cosine between its
  // neighbours, hence the wider tolerance.
  for (double y : {0., 7.5, 20., 30., 52.5, 60.})
    EXPECT_NEAR(Measures::Distance(result, {0, y, 2 + std::cos(M_PI * y / 60)}), 0, 2e-3) << y;
  EXPECT_NEAR(Measures::Distance(result, {100, 30, even}), 0, 1e-3);
}

TEST_F(VariableAreas, FollowPoints) {
  // The right border has no value of its own: it runs from that of one end to that of the other.
  Skin skin({Strip(0, 30), Strip(30, 100)});
  skin.Add(skin.Part({{10, 30, 0}}), 2);
  skin.AddVariable(skin.Part({{50, 30, 0}}));
  // Names the border without a value; the two points at its ends supply 3 and 5, which makes 4 in
  // the middle at y = 30.
  skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{100, 0, 0}, {100, 60, 0}}), nullptr, nullptr);
  skin.offset->AppendVertexBody(QORCreateVertex(&factory, QORTopData(), QORMathPoint(100, 0, 0)), 3);
  skin.offset->AppendVertexBody(QORCreateVertex(&factory, QORTopData(), QORMathPoint(100, 60, 0)), 5);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  for (const QORMathPoint& point : {QORMathPoint(100, 0, 3), QORMathPoint(100, 30, 4), QORMathPoint(100, 60, 5)})
    EXPECT_NEAR(Measures::Distance(result, point), 0, 1e-3);
}

// Two corners have values. From the one to the other it is 100 along the lower side, and 60 + 100 + 60 round the rest.
TEST_F(VariableAreas, FollowPointsRoundTheirBorder) {
  Skin skin({Strip(0, 100)});
  skin.AddVariable(skin.base);
  // Closed: it ends where it began, so two valued points divide it into two ways from one to the
  // other.
  skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{0, 0, 0}, {100, 0, 0}, {100, 60, 0}, {0, 60, 0}, {0, 0, 0}}),
                              nullptr, nullptr);
  skin.offset->AppendVertexBody(QORCreateVertex(&factory, QORTopData(), QORMathPoint(0, 0, 0)), 1);
  skin.offset->AppendVertexBody(QORCreateVertex(&factory, QORTopData(), QORMathPoint(100, 0, 0)), 2);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  // On the long way of 220 the value falls from 2 at (100, 0) to 1 at (0, 0). After 60 it is 2 -
  // 60 / 220, about 1.73, and 60 before the end 1 + 60 / 220, about 1.27. The short side alone
  // does not settle these corners.
  for (const QORMathPoint& point :
       {QORMathPoint(0, 0, 1), {100, 0, 2}, {100, 60, 2 - 60. / 220}, {0, 60, 1 + 60. / 220}})
    EXPECT_NEAR(Measures::Distance(result, point), 0, 1e-3);
}

TEST_F(VariableAreas, PassThroughMediumCurves) {
  Skin skin({Strip(0, 30), Strip(30, 70), Strip(70, 100)});
  DivideInThree(skin);
  // 5 is more than both neighbours have, so the area must rise to the curve and come down again.
  // Without the curve it would be 3 there. The curve stops 10 short of both sides.
  skin.offset->AppendMediumWireBody(Shapes::Polyline(&factory, {{50, 10, 0}, {50, 50, 0}}), 5);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  for (double y : {10., 30., 50.}) EXPECT_NEAR(Measures::Distance(result, {50, y, 5}), 0, 1e-3);
  EXPECT_TRUE(Measures::IsValid(result));
}

// Of the wires with one value, that inside the area is such a curve, that on its border is none.
TEST_F(VariableAreas, FindMediumCurvesAmongWires) {
  Skin skin({Strip(0, 30), Strip(30, 100)});
  skin.Add(skin.Part({{10, 30, 0}}), 2), skin.AddVariable(skin.Part({{50, 30, 0}}));
  // With this mode the two wires below go in through the same call, and their place alone tells
  // them apart.
  skin.offset->SetMediumCurveMode(1);
  const double inside = 5, border = 4;
  skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{65, 10, 0}, {65, 50, 0}}), &inside, nullptr);
  skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{100, 0, 0}, {100, 60, 0}}), &border, nullptr);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  for (const QORMathPoint& point : {QORMathPoint(10, 30, 2), {65, 30, 5}, {100, 30, 4}})
    EXPECT_NEAR(Measures::Distance(result, point), 0, 1e-3);
}

// It begins on the border between two variable areas: there the other one takes its value, too.
TEST_F(VariableAreas, MeetWhereAMediumCurveEnds) {
  Skin skin({Strip(0, 20), Strip(20, 50), Strip(50, 90), Strip(90, 110)});
  skin.Add(skin.Part({{10, 30, 0}}), 2), skin.Add(skin.Part({{100, 30, 0}}), 4);
  for (const double x : {30., 70.}) skin.AddVariable(skin.Part({{x, 30, 0}}));
  const double low = 3, high = 4;
  // The common border of both variable areas, from 3 at y = 0 to 4 at y = 60.
  skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{50, 0, 0}, {50, 60, 0}}), &low, &high);
  // Starts in the middle of that border, where the wire alone would give 3.5, and runs into the
  // right area.
  skin.offset->AppendMediumWireBody(Shapes::Polyline(&factory, {{50, 30, 0}, {75, 30, 0}}), 6);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  EXPECT_EQ(result->GetNbDomains(), 1);
  // At (50, 30) the value of the curve wins over that of the wire, while the ends of the border
  // keep 3 and 4. One domain shows that the left area has followed and no gap is open.
  for (const QORMathPoint& point : {QORMathPoint(50, 0, 3), {50, 30, 6}, {60, 30, 6}, {50, 60, 4}})
    EXPECT_NEAR(Measures::Distance(result, point), 0, 1e-3);
}

TEST_F(VariableAreas, TakeMediumCurvesThatGoOnInEachOther) {
  // Each case adds a second curve to this one, which has the value 5 and ends at y = 35.
  const std::vector<QORMathPoint> lower = {{50, 10, 0}, {50, 35, 0}};
  const struct {
    std::vector<QORMathPoint> upper;
    double value;
    const char* error;
  } cases[] = {
      {{{50, 35, 0}, {50, 50, 0}}, 5, ""},                        // end to end
      {{{50, 25, 0}, {50, 50, 0}}, 5, ""},                        // with a common stretch
      {{{50, 35, 0}, {60, 50, 0}}, 5, QORhvoMediumKink},          // with a corner
      {{{45, 30, 0}, {55, 30, 0}}, 5, QORhvoMediumKink},          // across
      {{{50, 35, 0}, {50, 50, 0}}, 4, QORhvoMediumValuesDiffer},  // at another height
  };
  for (const auto& [upper, value, error] : cases) {
    SCOPED_TRACE(value * upper[0].GetY());
    Skin skin({Strip(0, 30), Strip(30, 70), Strip(70, 100)});
    DivideInThree(skin);
    skin.offset->AppendMediumWireBody(Shapes::Polyline(&factory, lower), 5);
    skin.offset->AppendMediumWireBody(Shapes::Polyline(&factory, upper), value);
    EXPECT_EQ(skin.ErrorOf(), std::string(error));
    // A refused pair has no result to look at.
    if (*error) continue;
    QORBody* const result = skin.offset->GetResult();
    ASSERT_TRUE(result);
    // The heights are taken at y = 10, 30 and 50, from the start of the lower curve to the end of
    // the upper one, so both must have been followed.
    for (double y : {10., 30., 50.}) EXPECT_NEAR(Measures::Distance(result, {50, y, 5}), 0, 1e-3);
  }
}

TEST_F(VariableAreas, TearWhereValuesContradict) {
  Skin skin({Strip(0, 30), Strip(30, 70), Strip(70, 100)});
  DivideInThree(skin);
  const double other = 3;
  // The wire lies on the border x = 30, where the constant area already gives 2: the same edge
  // cannot have 2 and 3.
  skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{30, 0, 0}, {30, 60, 0}}), &other, nullptr);
  EXPECT_EQ(skin.ErrorOf(), std::string(QORhvoTearing));
}

// A run parts areas in several pieces; a record of the next one holds them as they were given.
TEST_F(VariableAreas, ComeAgainFromARecord) {
  Skin skin({Strip(0, 30), Strip(30, 70), Strip(70, 100), Strip(100, 110), Strip(110, 120)});
  // One area of two strips that do not touch, at 0 to 30 and 110 to 120, so that a run has
  // something to part.
  skin.Add(skin.Part({{10, 30, 0}, {115, 30, 0}}), 2);
  skin.AddVariable(skin.Part({{50, 30, 0}}));
  skin.Add(skin.Part({{90, 30, 0}}), 4);
  skin.AddVariable(skin.Part({{105, 30, 0}}));
  EXPECT_TRUE(ReplaysAlike(*skin.offset));
  // The second time the operator has already run. If its input still held the parted areas, this
  // record would differ from what was given.
  EXPECT_TRUE(ReplaysAlike(*skin.offset));
}

// The first records hold no points and few options.
TEST_F(VariableAreas, ComeAgainFromTheFirstRecords) {
  Skin skin({Strip(0, 100)});
  QORBody* const area = skin.Add(skin.Part({{50, 30, 0}}), 2);
  // The area was given 2, the record says 3: the height checked below shows that the value has
  // been read from the record.
  const OlderRecord again(*skin.offset, "", 2, [&](QORVUXStream& ioStream) {
    ioStream.WriteShort(1, "iVersion");
    // Order and width of these writes are the format itself: one area, its tag and its orientation
    // come first. The area is named by its tag, so it has to exist in the factory already.
    ioStream.WriteLong(1), ioStream.WriteULong(area->GetPersistentTag()), ioStream.WriteShort(1);
    ioStream.WriteShort(1), ioStream.WriteDouble(3), ioStream.WriteLong(0);  // a constant value, no faces to remove
    ioStream.WriteLong(0), ioStream.WriteShort(0), ioStream.WriteLong(0);    // no wires
  });
  EXPECT_NEAR(Measures::Distance(again.Run(), {50, 30, 3}), 0, 1e-6);
}

// From 2 to 8 over a width of 4, in two areas side by side: they are told, and come out whole all the same.
TEST_F(VariableAreas, TellWhereValuesChangeFasterThanTheyAreLong) {
  for (const short split : {0, 2}) {
    SCOPED_TRACE(split);
    // Two areas lie one above the other in y between x = 30 and 34, and both have to climb by 6
    // over a width of 4.
    Skin skin({Strip(0, 30), Shapes::Sheet(&factory, {30, 0, 0}, {4, 0, 0}, {0, 30, 0}),
               Shapes::Sheet(&factory, {30, 30, 0}, {4, 0, 0}, {0, 30, 0}), Strip(34, 100)});
    skin.offset->SetVariableAreasAutomaticSplit(split);
    skin.Add(skin.Part({{10, 30, 0}}), 2);
    for (const double y : {10., 50.}) skin.AddVariable(skin.Part({{32, y, 0}}));
    skin.Add(skin.Part({{90, 30, 0}}), 8);
    QORBody* const result = skin.Run();
    ASSERT_TRUE(result);
    EXPECT_EQ(result->GetNbDomains(), 1);
    // At y = 30 the two areas meet. The middle of the climb is (2 + 8) / 2 = 5, and both must
    // agree on it.
    for (const QORMathPoint& point : {QORMathPoint(30, 30, 2), {32, 30, 5}, {34, 30, 8}})
      EXPECT_NEAR(Measures::Distance(result, point), 0, 1e-3);
    // The warning is taken over and deleted here; the diagnoses taken from it are released one by
    // one.
    const std::unique_ptr<QORTopOpInError> warnings(skin.offset->GetWarning());
    ASSERT_TRUE(warnings);
    QORListPtrQORVUXDiagnosis told;
    warnings->GetDiagnosisList(told);
    // One for each of the two variable areas; the constant ones add none.
    EXPECT_EQ(told.Size(), 2);
    for (QORVUXDiagnosis* warning : told) {
      EXPECT_EQ(warning->GetKey(), std::string(QORhvoHighVariation));
      warning->Release();
    }
  }
}

// One piece ends in a round of radius 2, which cannot move inwards by 3: only that is missing.
TEST_F(VariableAreas, InPiecesLackOnlyWhatFails) {
  auto strip = [&](double iFrom, double iTo) {
    return Shapes::Sheet(&factory, {iFrom, 0, -2}, {iTo - iFrom, 0, 0}, {0, 60, 0});
  };
  for (const short mode : {0, 1}) {
    SCOPED_TRACE(mode);
    // The round is a quarter turn about the y axis, from (0, y, -2) to (-2, y, 0). It goes on from
    // the first strip.
    Skin skin({strip(0, 30), strip(30, 60), strip(60, 100),
               Shapes::TurnedSheet(&factory, {{0, 0, -2}, {0, 60, -2}}, {0, 1, 0}, std::acos(0.))});
    skin.Add(skin.Part({{45, 30, -2}}), 3);
    // The first strip and the round form one piece, the last strip another; the constant strip
    // lies between them. Both pieces have that 3 as their only value, so they move by 3 as a
    // whole.
    QORBody* const area = skin.AddVariable(skin.Part({{15, 30, -2}, {-2, 30, 0}, {80, 30, -2}}));
    skin.offset->SetMultiConstantMode(mode);
    skin.offset->SetPartialResultMode(1);
    QORBody* const result = skin.Run();
    ASSERT_TRUE(result);
    // The flat strips, 30 + 30 + 40 = 100 long, are all there; a lost strip or a leftover of the
    // round would change the area.
    EXPECT_NEAR(Measures::Area(result), 100 * 60, 1e-3);
    QORListPtrQORFace tricky;
    skin.offset->GetTrickyFacesOnSubShellBody(area, tricky);
    ASSERT_EQ(tricky.Size(), 1);
    // Compared as a cell of the area that was handed in, not of a piece made during the run.
    EXPECT_EQ(tricky[1], Shapes::FaceAt(area, {-2, 30, 0}));
  }
}

TEST_F(VariableAreas, WithHolesMayBeDivided) {
  for (short split : {0, 1, 2}) {
    QORBody* const plate = Shapes::RectangleWithHole(&factory);  // 20 x 20, a hole of radius 5 in its middle
    Skin skin({plate});
    skin.AddVariable(plate);
    skin.offset->SetVariableAreasAutomaticSplit(split);
    const double low = 1, high = 2;
    skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{0, 0, 0}, {0, 20, 0}}), &low, nullptr);
    skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{20, 0, 0}, {20, 20, 0}}), &high, nullptr);
    QORBody* const result = skin.Run();
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    // Measured on both sides and at (10, 2), which lies between the hole and the lower side:
    // halfway across, the value is still about 1.5, however the area was divided.
    for (const QORMathPoint& point : {QORMathPoint(0, 10, 1), QORMathPoint(20, 10, 2), QORMathPoint(10, 2, 1.5)})
      EXPECT_NEAR(Measures::Distance(result, point), 0, 0.02) << split;
  }
}

// A ring 20 wide between a constant square and a constant frame: cuts across it are short, so that it is divided.
TEST_F(VariableAreas, BetweenConstantOnesAreDivided) {
  const auto sheet = [&](double x, double y, double width, double height) {
    return Shapes::Sheet(&factory, {x, y, 0}, {width, 0, 0}, {0, height, 0});
  };
  // Nine sheets fill 100 x 100: the square in the middle, four for the ring round it and four for
  // the frame outside.
  Skin skin({sheet(40, 40, 20, 20), sheet(20, 20, 20, 60), sheet(60, 20, 20, 60), sheet(40, 20, 20, 20),
             sheet(40, 60, 20, 20), sheet(0, 0, 20, 100), sheet(80, 0, 20, 100), sheet(20, 0, 60, 20),
             sheet(20, 80, 60, 20)});
  skin.Add(skin.Part({{50, 50, 0}}), 2);
  skin.AddVariable(skin.Part({{30, 50, 0}, {70, 50, 0}, {50, 30, 0}, {50, 70, 0}}));
  skin.Add(skin.Part({{10, 50, 0}, {90, 50, 0}, {50, 10, 0}, {50, 90, 0}}), 1);
  skin.offset->SetVariableAreasAutomaticSplit(1);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  EXPECT_EQ(result->GetNbDomains(), 1);
  // The ring has no end of its own, so one cut leaves it whole in outline but opens it. Two of the
  // nine faces become two each.
  EXPECT_EQ(CountFaces(result), 9 + 2);  // the cut runs through two faces of the ring
  // In the middle of the ring, 10 from either border, the value is (2 + 1) / 2 = 1.5.
  for (const QORMathPoint& point : {QORMathPoint(50, 50, 2), {30, 50, 1.5}, {50, 70, 1.5}, {10, 50, 1}})
    EXPECT_NEAR(Measures::Distance(result, point), 0, 0.02);
}

TEST_F(VariableAreas, LeaveNothingButTheResult) {
  for (int areMovedAtOnce : {1, 0}) {
    Skin skin({Strip(0, 30), Strip(30, 70), Strip(70, 100)});
    DivideInThree(skin);
    skin.offset->SetMultiConstantMode(short(areMovedAtOnce));
    // Counted after the base and the areas have been made, so that the difference comes from the
    // run alone.
    const int before = CountBodies(factory);
    EXPECT_TRUE(skin.Run());
    // The operator has to go before counting, as it may hold bodies of its own until then. What
    // remains is the result, one body more.
    skin.offset.reset();
    EXPECT_EQ(CountBodies(factory), before + 1);
  }
}

// From 2 to 4 over 50: creases of atan(2 / 50) at both ends of the variable area. Rounded off they stay within 0.2.
TEST_F(VariableAreas, CreasesAreSmoothedWithinTheDeviation) {
  for (const double deviation : {0.05, 0.2}) {
    auto sheet = [&](double from, double to) {
      return Shapes::Sheet(&factory, {from, 0, 0}, {to - from, 0, 0}, {0, 60, 0});
    };
    Skin skin({sheet(0, 100), sheet(100, 150), sheet(150, 200)});
    // The area climbs by 2 over 50, a crease of about 2.3 degrees at x = 100 and again at x = 150.
    skin.Add(skin.Part({{50, 30, 0}}), 2), skin.AddVariable(skin.Part({{125, 30, 0}}));
    skin.Add(skin.Part({{175, 30, 0}}), 4);
    skin.offset->SetCompositeOptionsMode(1);
    skin.offset->SetG1Smoothing(1), skin.offset->SetG1SmoothingTarget(0.5);
    skin.offset->SetDeviationMode(1), skin.offset->SetDeviationAllowed(deviation);
    ASSERT_TRUE(Measures::IsValid(skin.Run()));
    const std::unique_ptr<QORTopOpInError> warning(skin.offset->GetWarning());
    // The same creases with two limits: 0.05 does not give enough room and must bring a warning,
    // 0.2 must bring none.
    EXPECT_EQ(warning != nullptr, deviation < 0.1);  // too little for such a crease
  }
}

// Two sheets of one area meet at 3 degrees: their offset does so, too, and tells it.
TEST_F(VariableAreas, KeepTheCreasesThatTheyHad) {
  // Over 50 the second sheet rises by about 2.62, so the wire on its far side has to lie at that
  // height to be on the skin.
  const double rise = 50 * std::tan(3 * M_PI / 180), low = 2, high = 4;
  Skin skin({Strip(0, 50), Shapes::Sheet(&factory, {50, 0, 0}, {50, 0, rise}, {0, 60, 0})});
  skin.AddVariable(skin.base);
  skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{0, 0, 0}, {0, 60, 0}}), &low, nullptr);
  skin.offset->AppendWireBody(Shapes::Polyline(&factory, {{100, 0, rise}, {100, 60, rise}}), &high, nullptr);
  skin.offset->SetG1Smoothing(1);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  // The crease of the skin lies at x = 50, z = 0. Halfway between 2 and 4 the value is 3, so the
  // offset passes about 3 above it.
  EXPECT_NEAR(Measures::Distance(result, {50, 30, 3}), 0, 0.01);
  const std::unique_ptr<QORTopOpInError> warning(skin.offset->GetWarning());
  ASSERT_TRUE(warning);
  EXPECT_EQ(warning->GetKey(), std::string(QORhvoSharpEdges));
}
