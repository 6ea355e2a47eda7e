#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletWish.h"

/// Rounds edges of a solid or shell. The ball rolls on through tangent edges that are asked for too. An edge that
/// cannot be rounded costs no other. The shape must be the caller's own: its edges get p-curves.
QORExport QORFilletOutcome QORFilletShape(const TopoDS_Shape& iShape, const std::vector<QORFilletWish>& iWishes,
                                          const std::function<void()>& iPoll = {},
                                          const std::vector<QORFilletCorner>& iCorners = {},
                                          const std::vector<QORFilletLimit>& iLimits = {});
