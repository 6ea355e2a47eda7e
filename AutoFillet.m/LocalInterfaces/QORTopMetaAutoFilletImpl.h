#pragma once
#include "QORTopSingleAutoFilletImpl.h"

/// All at once; where edges are left, in the steps that the assistant proposes. What leaves fewer stays.
class QORTopMetaAutoFilletImpl : public QORTopSingleAutoFilletImpl {
 public:
  using QORTopSingleAutoFilletImpl::QORTopSingleAutoFilletImpl;
  int RunOperator() override;

 private:
  /// What it proposes, within the first part of a range of the progress.
  std::unique_ptr<class QORTopFilletAssistant> RunFilletAssistant(double iFrom, double iTo) const;
  /// As it proposes. All faces at once are no step of its own.
  void RunOperations(QORTopFilletAssistant& ioAssistant, double iFrom, class FilletSteps& ioSteps) const;
  /// Of the part as it was the first run tells: later steps take the fillets of those before them for its own.
  void CopyWarningsFrom(const FilletSteps& iAtOnce, const FilletSteps& iBest);
};
