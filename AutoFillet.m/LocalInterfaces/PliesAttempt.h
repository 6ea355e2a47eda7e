#pragma once
#include "PliesChoice.h"
#include "Topology/JournalList.h"

/// What came of one call of the fillet operator.
struct PliesAttempt {
  explicit PliesAttempt(QORSoftwareConfiguration* iConfiguration) : journal(iConfiguration) {}
  QORBody* body = nullptr;  // null: nothing was rounded
  QORVUXJournalList journal;
  std::vector<PliesFailure> failures;  // edges of the body before
  std::string error;
};

void FilletRibbons(const PliesPlace& iPlace, const PliesSettings& iSettings, const PliesState& iState,
                   const QORFOPChoice& iChoice, PliesAttempt& oAttempt);
/// Ends the patches of a choice. A vertex that is still in the result has none, which is reported.
void ReportPatches(const QORFOPChoice& iChoice, QORBody* iResult, PliesState& ioState, PliesReport& ioReport);
/// The state after an attempt: that of the new body, or the old one with the failures.
PliesState FollowAttempt(const PliesPlace& iPlace, PliesState iState, const QORFOPChoice& iChoice,
                         PliesAttempt& ioAttempt, PliesReport& ioReport);
