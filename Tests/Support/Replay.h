#pragma once
// For operators that can be recorded:
//
//   EXPECT_TRUE(ReplaysAlike(*operation));  // runs it, too
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "Base/Trace.h"
#include "Harness/Record.h"
#include "Topology/Operator.h"

/// Runs and records the operator, then makes it anew from the record: the result must be the same.
inline testing::AssertionResult ReplaysAlike(QORTopOperator& ioOperator) {
  std::string file = testing::TempDir() + "halvo-XXXXXX";
  close(mkstemp(file.data()));
  QORVUXReplayRecord::Run(ioOperator, file.c_str());
  QORVUXOutput verdict("", 3);
  const int difference = QORVUXReplayHarness::Play(file.c_str(), verdict);
  unlink(file.c_str());
  return difference ? testing::AssertionFailure() << verdict.Get() : testing::AssertionSuccess();
}
