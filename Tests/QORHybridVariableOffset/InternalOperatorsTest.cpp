// The two operators inside a hybrid variable offset, each by itself.
#include "Base/Stream.h"
#include "Base/Trace.h"
#include "Operators/Primitives.h"
#include "QORhvoConstraintsComputerOpe.h"
#include "QORhvoDebugValueAttr.h"
#include "QORhvoSplitOpe.h"
#include "Skins.h"
#include "Support/Replay.h"

namespace {

// Cuts the same plate in different ways. A test chooses what stays either by a side number or by
// the cells to take away, and has to do one of them before the run.
class HVOSplit : public testing::Test {
 protected:
  /// 100 x 100, cut at x = 30 by a skin that looks along x.
  std::unique_ptr<QORhvoSplitOpe> Make(double iCutterWidth = 200) {
    // The sheet is centred on y = 50 and reaches from z = -10 to 10. A width of 200 spans y = -50
    // to 150, well past the plate; a width of 80 spans y = 10 to 90 and leaves 10 uncut at both
    // ends.
    QORBody* const cutter = Shapes::Sheet(&factory, {30, 50 - iCutterWidth / 2, -10}, {0, iCutterWidth, 0}, {0, 0, 20});
    return std::unique_ptr<QORhvoSplitOpe>(QORCreateHVOSplit(&factory, data, plate, cutter));
  }
  // Members are made in this order: plate needs the factory, and data takes the address of the
  // journal.
  QORGeoFactory factory;
  QORVUXJournalList journal;
  QORTopData data{nullptr, &journal};
  QORBody* plate = Shapes::Rectangle(&factory, 100, 100);
};

}  // namespace

TEST_F(HVOSplit, KeepsOneSideOfTheCutter) {
  // Side 1 keeps what lies where the cutter looks, 70 x 100 = 7000; side 4 keeps the other part,
  // 30 x 100 = 3000.
  for (const auto& [side, area] : {std::pair{1, 7000.}, {4, 3000.}}) {
    const auto split = Make();
    split->SetSideSelect(side);
    EXPECT_TRUE(ReplaysAlike(*split));
    ASSERT_TRUE(split->GetResult());
    EXPECT_NEAR(Measures::Area(split->GetResult()), area, 1e-6);
  }
}

TEST_F(HVOSplit, TakesAwayWhatHoldsACell) {
  // The second cutter stops 10 short of the border on both sides; the third way makes the cut from the common line.
  for (const auto& [width, skinsMeet] : {std::pair{200., false}, {80., false}, {80., true}}) {
    const auto split = Make(width);
    QORListPtrQORCell cells;
    // The edge at x = 0 belongs to the cell left of the cut. Taking that cell away removes 30 x
    // 100 and leaves 7000, whichever way the cut is made.
    cells.Append(Shapes::EdgeAt(plate, {0, 50, 0}));
    split->SetCellsToRemove(cells);
    split->SetNoExtrapolationCase(skinsMeet);
    EXPECT_TRUE(ReplaysAlike(*split));
    ASSERT_TRUE(split->GetResult());
    EXPECT_NEAR(Measures::Area(split->GetResult()), 7000, 1e-3) << width << skinsMeet;
  }
}

TEST_F(HVOSplit, MustKnowWhatToTakeAway) {
  // Neither a side nor a cell to remove is set, so the run has to raise an error and leave no
  // result.
  const auto split = Make();
  EXPECT_TRUE(QORTry([&] { split->Run(); }));
  EXPECT_FALSE(split->GetResult());
}

namespace {

class ConstraintsComputer : public testing::Test {
 protected:
  std::unique_ptr<QORhvoConstraintsComputerOpe> Make(const QORListPtrQORBody& iPoints,
                                                     const QORRawColldouble& iValues) {
    // The base of 100 x 60 is divided at x = 40: a constant shell on the left, a variable one on
    // the right.
    QORListPtrQORBody constant, variable;
    constant.Append(Shapes::Sheet(&factory, {0, 0, 0}, {40, 0, 0}, {0, 60, 0}));
    variable.Append(Shapes::Sheet(&factory, {40, 0, 0}, {60, 0, 0}, {0, 60, 0}));
    QORRawColldouble value;
    QORRawCollint orientation;
    value.Append(2), orientation.Append(1);
    return std::unique_ptr<QORhvoConstraintsComputerOpe>(QORCreateHVOConstraintsComputer(
        &factory, QORTopData(), Shapes::Sheet(&factory, {0, 0, 0}, {100, 0, 0}, {0, 60, 0}), constant, value,
        orientation, variable, orientation, {}, {}, {}, iPoints, iValues));
  }
  QORGeoFactory factory;
};

}  // namespace

TEST_F(ConstraintsComputer, GivesTheConstantValueAlongTheCommonEdge) {
  const auto computer = Make({}, {});
  EXPECT_TRUE(ReplaysAlike(*computer));
  const QORhvoConstraintsComputerImp& answers = computer->GetAnswers();
  EXPECT_EQ(CountFaces(answers.GetJoinedBody()), 2);
  EXPECT_TRUE(answers.GetVariableWiresOfVariableShell(0).empty());
  ASSERT_EQ(answers.GetConstantWiresOfVariableShell(0).size(), 1u);
  // The wire is the common edge at x = 40, 60 long, and it starts with the 2 of the constant
  // shell.
  const QORhvoInitShellBodyWires::Wire& wire = answers.GetConstantWiresOfVariableShell(0)[0];
  EXPECT_NEAR(Measures::Length(wire.body), 60, 1e-6);
  EXPECT_EQ(wire.start, 2);
  EXPECT_TRUE(answers.GetConstantShellsUsage()[0]);
}

TEST_F(ConstraintsComputer, RefusesPointsThatLieNowhere) {
  QORListPtrQORBody points;
  QORRawColldouble values;
  // Within the base in x and y, but 80 above it, so that it touches no shell.
  points.Append(QORCreateVertex(&factory, QORTopData(), QORMathPoint(50, 30, 80))), values.Append(1);
  const auto error = QORTry([&] { Make(points, values)->Run(); });
  ASSERT_TRUE(error);
  EXPECT_EQ(error->GetKey(), std::string(QORhvoVertexNotUsed));
}

TEST(HybridOffsetDebugValue, IsSavedWithItsColour) {
  // The second object gets no values here, so what it shows later must come from the stream.
  QORhvoDebugValueAttr value(2.5, 2), loaded;
  value.PutColor(232, 151, 182);
  QORVUXStream written(11);
  value.Stream(written);
  const QORMathStreamBuffer bytes = written.GetBuffer();
  QORVUXStream read(66, &bytes);
  loaded.UnStream(read);
  short precision = 0;
  EXPECT_EQ(loaded.GetValue(precision), 2.5);
  EXPECT_EQ(precision, 2);
  ASSERT_TRUE(loaded.GetColor());
  EXPECT_EQ(loaded.GetColor()->blue, 182);
  QORVUXOutput told("", 3);
  loaded.Dump(told);
  EXPECT_NE(std::string(told.Get()).find("  _Value =2.5  _PrecisionValue = 2\n"), std::string::npos) << told.Get();
}
