#pragma once
#include "QORTopMetaAutoFilletImpl.h"

/// Which kind of run a part gets: all at once, or in steps.
class QORTopSwitchAutoFilletImpl : public QORTopMetaAutoFilletImpl {
 public:
  using QORTopMetaAutoFilletImpl::QORTopMetaAutoFilletImpl;
  /// For callers who ask for them. Of 97 real parts three got a few more fillets in steps, in up to three times as
  /// long.
  void PreferSteps() { _prefersSteps = true; }
  int RunOperator() override;
  bool ValidateCheckData(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) override;

 private:
  bool TakesSteps() const;
  bool _prefersSteps = false;
};
