#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <functional>

#include "Hang/HangWalls.h"

namespace hanging {

/// A solid to which matter was added, without what of that reaches beyond straight lines from which some walls hang:
/// below each of them the plane of the angle takes the place of what has turned about a higher one. Where other matter
/// rises above a line that stays covered. What cannot be cut off stays, too, and so does all once the budget, in
/// seconds, is used up. A null shape: nothing has changed.
QORShapeOutcome Trimmed(const TopoDS_Shape& iBefore, const QORShapes& iWalls, const TopoDS_Shape& iAfter,
                        const Pull& iPull, double& ioBudget, const std::function<void()>& iPoll);

}  // namespace hanging
