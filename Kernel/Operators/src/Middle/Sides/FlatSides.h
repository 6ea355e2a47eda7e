#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>
#include <functional>
#include <optional>

#include "Middle/Sides/BuiltSide.h"
#include "Topology/ShapeHistory.h"

namespace middles {

/// Where several sides lie before one skin, as on both sides of a step: that skin, which has no steps.
std::vector<walls::Side> FindPlainSides(const walls::Sides& iSides, const std::vector<walls::Side>& iChosen);

/// A side moved without steps: what joins smoothly is half as deep as the thinnest wall there. None where walls
/// taper, and where there are no steps.
std::optional<BuiltSide> BuildFlat(MiddleStore& ioStore, const walls::Side& iSide);

/// A middle with an edge wherever the walls of these sides get thinner.
TopoDS_Shape WithSteps(const walls::Sides& iSides, const std::vector<walls::Side>& iFlat, const TopoDS_Shape& iMiddle,
                       double iFuzzy, const std::function<void()>& iPoll,
                       const std::function<Message_ProgressRange()>& iProgress);

}  // namespace middles
