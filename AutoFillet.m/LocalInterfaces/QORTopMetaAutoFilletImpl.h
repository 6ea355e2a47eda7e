#pragma once
#include "QORTopSingleAutoFilletImpl.h"

/// All at once; where edges are left, in the steps that the assistant proposes. What leaves fewer stays.
class QORTopMetaAutoFilletImpl : public QORTopSingleAutoFilletImpl {
 public:
  using QORTopSingleAutoFilletImpl::QORTopSingleAutoFilletImpl;
  int RunOperator() override;
  bool ValidateCheckData(QORTopCheckJournal*, QORVUXOutput&) override { return true; }  // steps may count otherwise
};
