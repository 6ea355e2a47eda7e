// Inputs that cannot be used are told before anything is offset.
#include "Base/Configuration.h"
#include "Base/VersionLevels.h"
#include "Skins.h"

namespace {

class InputErrors : public testing::Test {
 protected:
  // A flat strip, 60 deep, with its normal up as long as iFrom is less than iTo. Strips where one
  // ends at the other's start share an edge.
  QORBody* Strip(double iFrom, double iTo) {
    return Shapes::Sheet(&factory, {iFrom, 0, 0}, {iTo - iFrom, 0, 0}, {0, 60, 0});
  }
  QORGeoFactory factory;
};

}  // namespace

TEST_F(InputErrors, NoBaseSurface) {
  const auto error = QORTry([&] { QORCreateTopHybridVariableOffset(QORTopData(), nullptr); });
  ASSERT_TRUE(error);
  EXPECT_EQ(error->GetKey(), std::string(QORhvoNullInput));
}

TEST_F(InputErrors, NoArea) {
  Skin skin({Strip(0, 100)});
  // The base surface alone does not count as an area; at least one must be added.
  EXPECT_EQ(skin.ErrorOf(), std::string(QORhvoNoSurface));
}

TEST_F(InputErrors, AWireIsNoArea) {
  Skin skin({Strip(0, 100)});
  // Adding the wire raises nothing yet. The run then ends with the same error as if no area had
  // been given.
  skin.Add(Shapes::Polyline(&factory, {{10, 10, 0}, {50, 10, 0}, {50, 50, 0}}), 2);
  EXPECT_EQ(skin.ErrorOf(), std::string(QORhvoNoSurface));
}

TEST_F(InputErrors, AnAreaTwice) {
  Skin skin({Strip(0, 100)});
  skin.Add(skin.base, 2);
  // A body already added is refused at once, and not only in the run. The operator stays usable
  // and keeps the value 2.
  EXPECT_TRUE(QORTry([&] { skin.Add(skin.base, 3); }));
  EXPECT_NEAR(Measures::Distance(skin.Run(), {50, 30, 2}), 0, 1e-6);  // the first one stays
}

TEST_F(InputErrors, AreasOnEachOther) {
  for (const short level : {short(QORVUXVersionLevel_Newest), short(4005)}) {
    QORSoftwareConfiguration configuration(level);
    Skin skin({Strip(0, 100)}, &configuration);
    skin.Add(Strip(0, 60), 2);
    // The strips share x = 40 to 60. Both move by 2, so their offsets would coincide there, but
    // equal values do not excuse an overlap.
    skin.Add(Strip(40, 100), 2);
    EXPECT_EQ(skin.ErrorOf(), std::string(QORhvoOverlap)) << level;
  }
}

TEST_F(InputErrors, AreasElsewhere) {
  Skin skin({Strip(0, 100)});
  skin.Add(Strip(0, 50), 2);
  // The base ends at x = 100. One area beside it is enough for the error, although the other lies
  // well on it.
  skin.Add(Strip(150, 200), 2);
  EXPECT_EQ(skin.ErrorOf(), std::string(QORhvoNotOnBaseSurface));
}

TEST_F(InputErrors, ToleranceBelowTheResolution) {
  Skin skin({Strip(0, 100)});
  // The limit itself is allowed: half the resolution is refused, exactly the resolution is
  // accepted.
  EXPECT_TRUE(QORTry([&] { skin.offset->SetLayDownTolerance(factory.GetResolution() / 2); }));
  EXPECT_FALSE(QORTry([&] { skin.offset->SetLayDownTolerance(factory.GetResolution()); }));
}

// Where it closes they meet, so that they must be the same.
TEST_F(InputErrors, TwoValuesOnAClosedWire) {
  const double low = 1, high = 3;
  // The wire starts and ends in the same point. Values 1 and 3 contradict each other there, while
  // 1 and 1 agree and give no error.
  for (const auto& [end, error] : {std::pair<const double*, const char*>(&high, QORhvoTearing), {&low, ""}}) {
    Skin skin({Strip(0, 100)});
    skin.AddVariable(skin.base);
    skin.offset->AppendWireBody(
        Shapes::Polyline(&factory, {{0, 0, 0}, {100, 0, 0}, {100, 60, 0}, {0, 60, 0}, {0, 0, 0}}), &low, end);
    EXPECT_EQ(skin.ErrorOf(), std::string(error));
  }
}

// The variable area lies between x = 30 and x = 70.
TEST_F(InputErrors, MediumCurvesThatDoNotLieInAnArea) {
  // In order: in the constant strip at x = 10; 9 above the skin; leaving the variable area at x =
  // 70; running along its edge x = 70; and inside it but with a corner at (60, 20).
  const struct {
    std::vector<QORMathPoint> curve;
    const char* error;
  } cases[] = {{{{10, 10, 0}, {10, 50, 0}}, QORhvoMediumNowhere},  // in a constant one
               {{{50, 10, 9}, {50, 50, 9}}, QORhvoMediumNowhere},
               {{{50, 30, 0}, {90, 30, 0}}, QORhvoMediumPartly},
               {{{70, 10, 0}, {70, 50, 0}}, QORhvoMediumNearBoundary},
               {{{40, 20, 0}, {60, 20, 0}, {60, 40, 0}}, QORhvoMediumNotSmooth}};
  for (const auto& [curve, error] : cases) {
    SCOPED_TRACE(error);
    Skin skin({Strip(0, 30), Strip(30, 70), Strip(70, 100)});
    skin.Add(skin.Part({{10, 30, 0}}), 2);
    skin.AddVariable(skin.Part({{50, 30, 0}}));
    skin.Add(skin.Part({{90, 30, 0}}), 4);
    skin.offset->AppendMediumWireBody(Shapes::Polyline(&factory, curve), 5);
    EXPECT_EQ(skin.ErrorOf(), std::string(error));
  }
}

TEST_F(InputErrors, ThickSurfaceOnBothSides) {
  Skin skin({Strip(0, 30), Strip(30, 70), Strip(70, 100)});
  skin.Add(skin.Part({{10, 30, 0}}), 2);
  skin.AddVariable(skin.Part({{50, 30, 0}}));
  // The 2 leads above the skin and the -1 below it, so the variable strip between them would have
  // to pass through zero, where a solid has no thickness.
  skin.Add(skin.Part({{90, 30, 0}}), -1);
  skin.offset->SetThickSurfaceMode(1);
  EXPECT_EQ(skin.ErrorOf(), std::string(QORhvoThickOnBothSides));
}
