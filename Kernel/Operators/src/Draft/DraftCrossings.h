#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Draft/DraftModel.h"

namespace drafts {

/// Chains of walls whose faces run into others, or into each other: of each pair the smaller one. What crossed before
/// the draft does not count. Checkers call such solids valid.
std::set<int> FindCrossing(const Model& iModel, const TopoDS_Shape& iBefore, const TopoDS_Shape& iAfter);

}  // namespace drafts
