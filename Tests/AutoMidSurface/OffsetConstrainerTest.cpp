#include "Constrainer/OffsetConstrainer.h"
#include "Operators/Assemble.h"
#include "QORAMSOffsetConstrainerOpe.h"
#include "Support/Ledger.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Replay.h"
#include "Support/Shapes.h"
#include "Support/Shown.h"

namespace {

/// Finds where the border of the rectangle 100 x 60 at z = 0 keeps its distance from another sheet.
struct Constraints {
  QORListPtrQORBody wires;
  QORRawColldouble distances;
  double length = 0;

  Constraints(OneRun& ioRun, QORBody* iOpposite, double iMaxDistance = 0) {
    QORBody* const skin = Shapes::Rectangle(&ioRun.factory, 100, 60);
    auto* const constrainer = QORCreateAMSOffsetConstrainerOpe(&ioRun.factory, ioRun.data, skin, iOpposite);
    ioRun.operation.reset(constrainer);
    constrainer->AppendFacesToConstrain(skin->GetFaces());
    constrainer->SetConstrainBorders(1);
    if (iMaxDistance > 0) constrainer->SetMaxDistance(iMaxDistance);
    constrainer->Run();
    constrainer->GetResultConstraints(wires, distances);
    for (QORBody* wire : wires) length += Measures::Length(wire);
  }
};

}  // namespace

TEST(OffsetConstrainer, FindsEdgesAtOneDistance) {
  OneRun run;
  const Constraints parallel(run, Shapes::Sheet(&run.factory, {-10, -10, 3}, {120, 0, 0}, {0, 80, 0}));
  EXPECT_EQ(parallel.wires.Size(), 2);  // the outermost edges of the row stay free
  EXPECT_NEAR(parallel.length, 100 + 60, 1e-6);
  for (const double distance : parallel.distances) EXPECT_NEAR(distance, 3, 1e-6);

  // z = 2 + 0.02 x: the long edges come nearer.
  const Constraints leaning(run, Shapes::Sheet(&run.factory, {-10, -10, 1.8}, {120, 0, 2.4}, {0, 80, 0}));
  ASSERT_EQ(leaning.wires.Size(), 1);
  EXPECT_NEAR(leaning.length, 60, 1e-6);
  EXPECT_NEAR(std::abs(leaning.distances[1] - 3), 1, 1e-6);  // 2 or 4
}

TEST(OffsetConstrainer, KeepsToWhatItIsGiven) {
  OneRun run;
  QORBody* const sheet = Shapes::Sheet(&run.factory, {-10, -10, 3}, {120, 0, 0}, {0, 80, 0});
  EXPECT_EQ(Constraints(run, sheet, 2.5).wires.Size(), 0);
  EXPECT_TRUE(ReplaysAlike(*run.operation));
  QORBody* const touching = Shapes::Sheet(&run.factory, {-10, -10, 1e-5}, {120, 0, 0}, {0, 80, 0});
  EXPECT_EQ(Constraints(run, touching).wires.Size(), 0);
  // What lies behind it counts.
  QORListPtrQORBody both;
  both.Append(touching), both.Append(sheet);
  const Constraints behind(run, run.Result(QORCreateNewTopAssemble(&run.factory, QORTopData(), both)));
  EXPECT_NEAR(behind.length, 100 + 60, 1e-6);
  for (const double distance : behind.distances) EXPECT_NEAR(distance, 3, 1e-6);
  const std::unique_ptr<QORAMSOffsetConstrainerOpe> alone(
      QORCreateAMSOffsetConstrainerOpe(&run.factory, run.data, sheet, nullptr));
  EXPECT_EQ(alone->Run(), 1);
}

// Of two sheets, 3 and 5 away, only the farther one counts. What was measured is shown and told to those who ask: at
// three corners, where an edge goes on in the next one, and along four edges, of which the outermost two stay free.
TEST(OffsetConstrainer, KeepsToTheFacesItIsAllowed) {
  const Wishes wishes{{"QORAMSOffsetConstrainerPilot", "GetEnv"}, {"QORAMSOffsetConstrainerDebug_Samplers", "1"}};
  OneRun run;
  QORListPtrQORBody both;
  for (const double height : {3, 5})
    both.Append(Shapes::Sheet(&run.factory, {-10, -10, height}, {120, 0, 0}, {0, 80, 0}));
  QORBody *const skin = Shapes::Rectangle(&run.factory, 100, 60), *const sheets = run.Result(QORCreateNewTopAssemble(
                                                                      &run.factory, QORTopData(), both));
  auto* const operation = new QORAMSOffsetConstrainerImpl(&run.factory, nullptr, skin, sheets);
  QORAMSOffsetConstrainerOpe constrainer(&run.factory, run.data, operation);
  constrainer.AppendFacesToConstrain(skin->GetFaces());
  constrainer.AppendAllowedOppositeFace(Shapes::FaceAt(sheets, {50, 30, 5}));
  constrainer.SetConstrainBorders(1);
  constrainer.Run();
  QORListPtrQORBody wires;
  QORRawColldouble distances;
  constrainer.GetResultConstraints(wires, distances);
  ASSERT_EQ(distances.Size(), 2);
  for (const double distance : distances) EXPECT_NEAR(distance, 5, 1e-6);
  EXPECT_NEAR(Measures::Length(ShownIn(run.factory)["WireSampler_1"]), 3 * 5, 1e-6);

  QORVUXOutput output("", 3);
  constrainer.Dump(output);
  for (int i = 0; QORkyvChainMaster* const chain = operation->_Context->GetChain(i); i++)
    for (QORkyvAlgoElt* element = nullptr; (element = NextElt(chain, element));) element->DumpObj(output, 0, 0);
  for (const auto& [line, times] : {std::pair{"SET AllowedOppositeFace", 1},
                                    {"  CONSTRAINT_BORDER_MODE 1\n", 1},
                                    {"  _ListEdgeSamplers :  ", 1},
                                    {"  _ConstantValueAlongEdge : 5  ", 2},
                                    {"  _AllowCompleteConstraint : YES\n", 2}})
    EXPECT_EQ(CountWords(output.Get(), line), times) << line << output.Get();
}
