#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Draft/DraftModel.h"

namespace drafts {

/// Chains of walls whose faces run into others, or into each other: of each pair the smaller one. What crossed before
/// the draft does not count. Checkers call such solids valid.
std::set<int> FindCrossing(const Model& iModel, const TopoDS_Shape& iBefore, const TopoDS_Shape& iAfter);

/// Where inclined walls cross, they end at each other. No shape when that comes to nothing sound, or when the work, in
/// seconds of a usual core, is used up.
offsets::Built Unite(const Model& iModel, const TopoDS_Shape& iBefore, double& ioWork);

}  // namespace drafts
