#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Join/ShapeSew.h"

namespace skins {

/// A skin sewn into another one that is open: flat lids close its free borders meanwhile, so that it is a solid. The
/// border of what is sewn in lies on the open skin, or on a lid: there it is free in the result. It may also leave a
/// lid between two of its points.
QORShapeOutcome SewUnderLids(const TopoDS_Shape& iOpen, const TopoDS_Shape& iSkin, const cutting::SewOptions& iOptions,
                             const Message_ProgressRange& iProgress);

}  // namespace skins
