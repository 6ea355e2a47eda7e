/*
 * Checks the sampling value that the pilot proposes for one box at each project level, and that it
 * refuses to run without layers or with a repeated name. The level is global state, so it is set
 * before each pilot is made and reset at the end.
 */
#include <gtest/gtest.h>

#include "MultiLayer/ProjectPilot.h"
#include "QORMLOSamplingPilotOpe.h"
#include "Support/OneRun.h"
#include "Support/Replay.h"
#include "Support/Shapes.h"

TEST(SamplingPilot, ProposesBySettingAndSize) {
  OneRun run;
  QORBody* const box = Shapes::Box(&run.factory, 100, 60, 20);
  const struct {
    int level;
    double value;
  } cases[] = {
      {0, 5}, {1, 1.5}, {2, 1.183216}, {3, 12.649111}, {4, 0}};  // diagonals: 118.32, of the smallest face 63.25
  for (auto [level, value] : cases) {
    SCOPED_TRACE(level);
    SetMLOProjectLevel(QORMLOProjectPilot::GLOBAL_ADAPTIVE_SAMPLING, level);
    const std::unique_ptr<QORMLOSamplingPilotOpe> pilot(QORCreateMLOSamplingPilotOpe(&run.factory, run.data));
    EXPECT_EQ(pilot->Run(), 1) << "there is no layer";
    EXPECT_FALSE(pilot->GetSamplingData());
    const QORMLOLayerInfo layer(box, "Outer", 1.5);
    pilot->AddLayer(&layer);
    for (const double size : {2., 1.}) EXPECT_TRUE(ReplaysAlike(*pilot, size)) << size;
    const std::unique_ptr<QORMLOSamplingData> sampling(pilot->GetSamplingData());
    ASSERT_TRUE(sampling);
    EXPECT_NEAR(sampling->GetGlobalSamplingValue(), value, 1e-6);
    EXPECT_NEAR(sampling->GetGlobalTrZoneSamplingValue(), 5, 1e-9);
    pilot->AddLayer(&layer);
    EXPECT_EQ(pilot->Run(), 1) << "two layers have one name";
  }
  SetMLOProjectToDefaultLevel(QORMLOProjectPilot::GLOBAL_ADAPTIVE_SAMPLING);
}
