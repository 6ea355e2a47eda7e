#pragma once
// For operators that can be recorded:
//
//   EXPECT_TRUE(ReplaysAlike(*operation));     // runs it, too
//   EXPECT_TRUE(ReplaysAlike(*operation, 2));  // twice as large
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>

#include "Base/Trace.h"
#include "Harness/Queries.h"
#include "Harness/Record.h"
#include "Topology/Operator.h"

/// Runs and records the operator, then makes it anew from the record: the result must be the same, in any size.
inline testing::AssertionResult ReplaysAlike(QORTopOperator& ioOperator, double iSize = 1) {
  std::string folder = testing::TempDir() + "halvo-XXXXXX";
  if (!mkdtemp(folder.data())) return testing::AssertionFailure() << "no folder for the record";
  const std::string file = folder + "/Run.case";
  QORVUXReplayRecord::Run(ioOperator, file.c_str());
  std::unique_ptr<QORVUXScenario> scenario;
  if (iSize != 1) {
    std::ofstream(folder + "/ScaleRatio") << iSize;
    scenario = std::make_unique<QORVUXScenario>("Test", folder.c_str());
  }
  QORVUXOutput verdict("", 3);
  const int difference = QORVUXReplayHarness::Play(file.c_str(), verdict);
  scenario.reset();
  std::filesystem::remove_all(folder);
  return difference ? testing::AssertionFailure() << verdict.Get() : testing::AssertionSuccess();
}
