#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <BOPAlgo_Operation.hxx>
#include <Message_ProgressRange.hxx>

#include "Cut/CutEngine.h"
#include "Topology/ShapeHistory.h"

namespace cutting {

/// Two bodies fused, their common part, or the first one without the second. A null shape without faults: nothing is
/// left.
QORShapeOutcome Combine(BOPAlgo_Operation iType, const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond,
                        double iResolution, const Message_ProgressRange& iProgress = Message_ProgressRange());

/// The same for callers that know where the result must end, and see to it that it does. To find that out takes longer
/// than the cut itself. Of solids that touch and do not overlap their volumes tell it at once.
QORShapeOutcome CombineUnchecked(BOPAlgo_Operation iType, const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond,
                                 double iResolution);
/// The same for solids of which one is small: where they cannot be cut near each other, once, neither a larger
/// tolerance nor the whole of both is tried. That takes seconds and seldom helps. They also bring what finds the
/// sections.
QORShapeOutcome CombineNearby(BOPAlgo_Operation iType, const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond,
                              double iResolution, const Engine::MakeFiller& iMakeFiller);

/// The same for solids that lie close to each other all over, as a layer does on its base: only faces that a closer look
/// finds near to each other are cut.
QORShapeOutcome CombineLayers(BOPAlgo_Operation iType, const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond,
                              double iResolution, const Engine::MakeFiller& iMakeFiller);

/// What of a solid lies within others, and what outside, by one look at all of them. Null shapes where that does not
/// tell: OCCT's own way, which `Combine` takes then, would look at all faces of a large part for seconds, and any
/// second trial takes as long as the first.
struct Halves {
  QORShapeOutcome within, outside;
};
Halves Parted(const TopoDS_Shape& iSolid, const TopoDS_Shape& iBounds, double iResolution);

}  // namespace cutting
