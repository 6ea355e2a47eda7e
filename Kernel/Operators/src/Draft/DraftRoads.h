#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <memory>
#include <optional>
#include <vector>

#include "Draft/DraftSketch.h"
#include "Draft/DraftTries.h"

namespace drafts {

/// What came of some tries.
struct Search {
  std::unique_ptr<Tries> tries;
  TopoDS_Shape sound;  // the solid, unless places alone were looked for
  bool isSound = false;
  double left = 0;  // of all walls, upright
};
/// All walls keep their borders, but for those that would leave others upright.
Search FindBest(const TopoDS_Shape& iSolid, const Terms& iTerms, Tries::Depth iDepth, double& ioBudget);

/// The solid with as many of its walls inclined as can be. Those that stay are the faults, each group with its reason;
/// without a shape there was nothing to incline, or nothing could be. It has no seams, and no two faces on one surface.
/// The budget, in seconds of a usual core, pays for all tries; without any left the first sound result is taken.
QORShapeOutcome Draft(const TopoDS_Shape& iSolid, const Terms& iTerms, double& ioBudget);

/// Whether so much of the walls stays that columns are cut out for the sake of the others.
bool MayCutColumns(const Model& iModel, const Terms& iTerms, double iAreaLeft);
/// What a preview knows of columns.
struct Apart {
  bool areCut;                             // else wedges take what cannot turn
  std::optional<std::vector<Line>> lines;  // round the walls that turn then; none where the draft does without columns
};
/// Where columns keep much, the lines are those round all walls, as if nothing were in the way: what stays of these
/// gets its wedges from the same height.
Apart FindLinesApart(const TopoDS_Shape& iSolid, const Terms& iTerms, Tries iTries, double iLeft, double& ioBudget);
/// The walls that stay. Where no sound solid came of the tries all do.
std::vector<QORShapeFault> FaultsOf(const Tries& iTries, bool iIsSound);
double AreaOf(const std::vector<QORShapeFault>& iFaults);

}  // namespace drafts
