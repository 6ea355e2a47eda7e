#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>
#include <functional>

#include "Middle/Census/Census.h"
#include "Topology/ShapeHistory.h"
#include "Walls/Sides.h"

namespace middles {

/// The middle with its flat walls led on from these borders, which end in the matter, up to the skin of the part or to
/// what they meet on the way. Null where none can be.
TopoDS_Shape WithGapsFilled(const walls::Sides& iSides, const TopoDS_Shape& iMiddle, const Census& iCensus,
                            const QORShapes& iBorders, const std::function<Message_ProgressRange()>& iProgress);

}  // namespace middles
