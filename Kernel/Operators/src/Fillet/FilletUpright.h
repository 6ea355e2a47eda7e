#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/FilletShape.h"

/// How large the copy of a shape is on which its edges are rounded.
double QORFindFilletSize(const TopoDS_Shape& iShape);

/// QORFilletShape on a copy that stands the same however the shape lies, in whatever order its cells come, and in all
/// units: a search that tries many ways finds the same one then.
QORFilletOutcome QORFilletUpright(const TopoDS_Shape& iShape, const std::vector<QORFilletTarget>& iTargets,
                                  const std::function<void()>& iPoll = {},
                                  const std::vector<QORFilletCorner>& iCorners = {},
                                  const std::vector<QORFilletLimit>& iLimits = {},
                                  const std::vector<QORFilletClosure>& iClosures = {});
