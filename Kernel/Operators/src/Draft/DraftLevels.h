#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Draft/DraftModel.h"
#include "Draft/DraftPlots.h"

namespace drafts {

/// Walls that go smoothly into each other turn about their highest border, and below it all lower ones move out. Where
/// that adds much matter the part is also drafted with these walls hanging from a lower height: that does for all but
/// the places round what rises higher.
struct Level {
  double height;
  QORShapes risers;      // solids round what rises higher, wider below by the angle of the draft
  std::set<int> within;  // chains that end inside these
  gp_Ax3 frame;
  std::vector<Plot> plots;  // of the risers, on the level
};

/// Levels that are worth it for the walls that are drafted, the highest first.
std::vector<Level> FindLevels(const Model& iModel, const Terms& iTerms);

/// What of a budget they may take. They save matter only: where walls are left, these come first.
double BudgetForLevels(const Model& iModel, double iAreaLeft, double iBudget);

/// In seconds. A thread that runs through the risers may take longer than all the rest of a draft.
double CostToJoin(const Level& iLevel, const TopoDS_Shape& iShape);

/// The part as drafted from above within the risers, and as drafted from the level elsewhere. Null when that does not
/// give a sound solid of less matter.
QORShapeOutcome JoinAt(const Level& iLevel, const QORShapeOutcome& iAbove, const QORShapeOutcome& iBelow);

}  // namespace drafts
