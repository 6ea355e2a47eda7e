#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Draft/DraftSketch.h"
#include "Hang/HangWalls.h"

namespace hanging {

/// The lines from which ribbons of some walls would hang.
std::vector<drafts::Line> LinesOf(const TopoDS_Shape& iSolid, const QORShapes& iWalls, const Pull& iPull,
                                  const std::function<void()>& iPoll);

}  // namespace hanging
