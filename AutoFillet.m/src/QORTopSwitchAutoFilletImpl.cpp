/*
 * Picks the stepwise or the single fillet operator; running and checking ask the same test.
 */
#include "QORTopSwitchAutoFilletImpl.h"

#include "AutoBase/Debug.h"

bool QORTopSwitchAutoFilletImpl::TakesSteps() const {
  if (options.preview || !options.partings.empty()) return false;  // these are of the whole part
  // With firstGeneration set, only _prefersSteps counts.
  return _prefersSteps || (!options.firstGeneration && QORAUTOOPDEBUG::ShowEdgesBetweenTwoSmoothSkins());
}

int QORTopSwitchAutoFilletImpl::RunOperator() {
  // Comes first because TakesSteps may read a debug setting.
  QORAUTOOPDEBUG::Init();
  return TakesSteps() ? QORTopMetaAutoFilletImpl::RunOperator() : QORTopSingleAutoFilletImpl::RunOperator();
}

bool QORTopSwitchAutoFilletImpl::ValidateCheckData(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) {
  // With steps, passes without touching ioOut.
  return TakesSteps() || QORTopSingleAutoFilletImpl::ValidateCheckData(iRecorded, ioOut);  // steps may count otherwise
}
