/*
 * Keeps account of edges that could not be rounded: SetAside takes them out of the open ones, and
 * TakeUpFailures brings them back with their reasons.
 */
#include "PliesState.h"

#include <algorithm>

#include "QORFOPRibbon.h"

void PliesState::SetAside(const QORListPtrQOREdge& iEdges, const std::string& iReason) {
  for (QOREdge* edge : iEdges) {
    const auto known = std::ranges::find(failures, edge, &PliesFailure::edge);
    if (known == failures.end())
      failures.push_back({edge, iReason});
    else
      known->isSetAside = true;  // the first reason counts: later ones often come from what its neighbours have become
  }
}

void PliesState::TakeUpFailures() {
  for (PliesFailure& failure : failures) failure.isSetAside = false;
}

bool PliesState::IsSlopeRibbon(const QORFOPRibbon& iRibbon) const { return iRibbon.SharesEdges(slopeEdges); }

// Relies on edges set aside being still sharp: 12 sharp and 5 set aside leave 7.
int PliesState::CountOpen() const {
  return sharp.all.Size() - int(std::ranges::count_if(failures, &PliesFailure::isSetAside));
}
