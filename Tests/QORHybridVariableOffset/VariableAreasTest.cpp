// Areas between others, and those that wires and points rule.
#include "Operators/Primitives.h"
#include "Skins.h"

namespace {

class VariableAreas : public testing::Test {
 protected:
  /// 60 wide, from one x to another in the plane z = 0, its normal up.
  QORBody* Strip(double iFrom, double iTo) {
    return Shapes::Sheet(&factory, {iFrom, 0, 0}, {iTo - iFrom, 0, 0}, {0, 60, 0});
  }
  /// 100 x 60: 2 up to x = 30, 4 from x = 70.
  void DivideInThree(Skin& ioSkin) {
    ioSkin.Add(ioSkin.Part({{10, 30, 0}}), 2);
    ioSkin.AddVariable(ioSkin.Part({{50, 30, 0}}));
    ioSkin.Add(ioSkin.Part({{90, 30, 0}}), 4);
  }
  QORGeoFactory factory;
};

}  // namespace

TEST_F(VariableAreas, GoOverFromOneValueToAnother) {
  Skin skin({Strip(0, 30), Strip(30, 70), Strip(70, 100)});
  DivideInThree(skin);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  EXPECT_EQ(CountFaces(result), 3);
  EXPECT_EQ(result->GetNbDomains(), 1);
  EXPECT_TRUE(Measures::IsValid(result));
  for (const QORMathPoint& point : {QORMathPoint(10, 10, 2), QORMathPoint(50, 30, 3), QORMathPoint(90, 50, 4)})
    EXPECT_NEAR(Measures::Distance(result, point), 0, 1e-3);
  EXPECT_TRUE(JournalIsComplete(skin.areas, result, &skin.journal));
}

TEST_F(VariableAreas, MakeAThickSurface) {
  Skin skin({Strip(0, 30), Strip(30, 70), Strip(70, 100)});
  DivideInThree(skin);
  skin.offset->SetThickSurfaceMode(1);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  EXPECT_NEAR(Measures::Volume(result), 18000, 1);
  EXPECT_NEAR(Measures::Distance(result, {50, 30, 3.1}), 0.1, 1e-3);
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_TRUE(JournalIsComplete(skin.areas, result, &skin.journal));
}

TEST_F(VariableAreas, NeedAValue) {
  Skin skin({Strip(0, 100)});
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
  for (double y : {0., 30., 60.}) {
    EXPECT_NEAR(Measures::Distance(result, {0, y, low}), 0, 1e-3);
    EXPECT_NEAR(Measures::Distance(result, {100, y, high}), 0, 1e-3);
    EXPECT_NEAR(Measures::Distance(result, {50, y, 2}), 0, 1e-3);
  }
}
