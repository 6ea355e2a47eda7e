#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>
#include <functional>

#include "Middle/Census/Census.h"
#include "Walls/Sides.h"

namespace middles {

/// The middle with its holes filled where the wall goes on below what stands on it, as below a shelf with a tube on its
/// edge: no single wall bounds such a hole. Null where there are none.
TopoDS_Shape WithFootprintsFilled(const walls::Sides& iSides, const Census& iMiddle,
                                  const std::function<Message_ProgressRange()>& iProgress);

}  // namespace middles
