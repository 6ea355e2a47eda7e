/*
 * Turns the warning of an operator into a plain list of key strings that a test can compare whole.
 */
#pragma once
// What an operator has warned of, by its keys:
//
//   EXPECT_EQ(WarningsOf(*offset), Warnings{"TopOpInMultiLayerOffsetNoFaces"});
#include <memory>
#include <string>
#include <vector>

#include "Topology/Operator.h"

using Warnings = std::vector<std::string>;

inline Warnings WarningsOf(const QORTopOperator& iOperator) {
  Warnings keys;
  QORListPtrQORVUXDiagnosis messages;
  if (const std::unique_ptr<QORTopOpInError> told(iOperator.GetWarning()); told) told->GetDiagnosisList(messages);
  // Each message is released once its key is copied; without a warning the list stays empty.
  for (QORVUXDiagnosis* message : messages) keys.emplace_back(message->GetKey()), message->Release();
  return keys;
}
