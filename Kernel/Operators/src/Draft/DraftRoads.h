#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <vector>

#include "Draft/DraftModel.h"

namespace drafts {

/// The solid with as many of its walls inclined as can be. Those that stay are the faults, each group with its reason;
/// without a shape there was nothing to incline, or nothing could be. It has no seams, and no two faces on one surface.
/// The budget, in seconds of a usual core, pays for all tries; without any left the first sound result is taken.
QORShapeOutcome Draft(const TopoDS_Shape& iSolid, const Terms& iTerms, double& ioBudget);

/// What such a draft would leave upright, as places tell.
struct Outlook {
  std::vector<QORShapeFault> left;
  bool mayCutColumns;  // which would free some of these walls
};
Outlook Foresee(const TopoDS_Shape& iSolid, const Terms& iTerms, double& ioBudget);

}  // namespace drafts
