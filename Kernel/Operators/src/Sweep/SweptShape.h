#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Sweep/SweptSurface.h"
#include "Topology/ShapeHistory.h"

class QORGeoFactory;

namespace skins {

/// A profile moved to its start and swept from there, with the journal items of the sweep. Made directly it costs a
/// part of the sweeps of OCCT: no locations and seams to remove, no slow history. Its own cells go on at the start when
/// it does not move there. No shape for the few profiles that are left to OCCT, see Sweep.cpp.
QORShapeOutcome SweptShape(QORGeoFactory* iFactory, const TopoDS_Shape& iProfile, const gp_Trsf& iToStart,
                           const SweepWay& iWay);

}  // namespace skins
