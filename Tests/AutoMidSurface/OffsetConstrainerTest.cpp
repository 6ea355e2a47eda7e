#include "Operators/Assemble.h"
#include "QORAMSOffsetConstrainerOpe.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Replay.h"
#include "Support/Shapes.h"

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
