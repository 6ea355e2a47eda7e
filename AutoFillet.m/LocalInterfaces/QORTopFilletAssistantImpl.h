/*
 * Takes the options and input body of an automatic fillet, but holds its outcome as groups and
 * steps.
 */
#pragma once
#include "QORFilletAssistantGroups.h"
#include "QORTopAutoFilletImpl.h"

class QORTopFilletAssistantImpl : public QORTopAutoFilletImpl {
 public:
  using QORTopAutoFilletImpl::QORTopAutoFilletImpl;
  int RunOperator() override;
  int CheckOutput(QORVUXOutput&) override { return 0; }  // it has no body

  std::unique_ptr<QORVUXFilletAssistantGroupSet> groupSet;
  // Its steps hold groups as plain numbers, not pointers, so faces must be looked up in a group
  // set.
  std::unique_ptr<QORVUXFilletAssistantOperationSet> operationSet;
};
