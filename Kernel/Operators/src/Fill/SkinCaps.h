#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <gp_Pnt.hxx>

#include "Topology/ShapeHistory.h"

namespace skins {

struct SkinCaps {
  QORShapeOutcome outcome;  // the whole skin, caps joined in
  QORShapes open;           // asked for, yet not closed
};

/// How chains that are only a part of their border are closed.
enum class Closure { None, Line, Smooth };

/// Closes the openings to which the given free edges belong.
SkinCaps CapOpenings(const TopoDS_Shape& iSkin, const QORShapes& iEdges, Closure iClosure, double iTolerance,
                     bool iHasPlates = true);

/// Closes the opening to which these free edges belong round a point: each face beside it goes on to there. All of it
/// or nothing; nothing, too, where they belong to several openings.
SkinCaps CapAround(const TopoDS_Shape& iSkin, const QORShapes& iEdges, const gp_Pnt& iCentre, double iTolerance);

/// A solid from a shell whose openings are flat, null when others stay.
QORShapeOutcome Closed(const TopoDS_Shape& iShell, double iTolerance);

}  // namespace skins
