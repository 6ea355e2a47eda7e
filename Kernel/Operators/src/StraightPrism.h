#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <gp_Vec.hxx>

#include "Topology/ShapeHistory.h"

namespace skins {

/// A profile of lines, arcs and plane faces moved to its start and swept from there, with the journal items of the
/// prism. Made directly it costs a third of the sweep for everything, which leaves locations and a slow history behind.
/// No shape where the profile holds anything else, is swept along itself, or has faces that meet.
QORShapeOutcome StraightPrism(const TopoDS_Shape& iProfile, const gp_Vec& iToStart, const gp_Vec& iHeight);

}  // namespace skins
