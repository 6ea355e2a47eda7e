#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// The curves of edges on the moved surfaces.
#include <optional>

#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// Gives the edge its curve on the face's surface; returns the places that it passes. On a face that goes round once,
/// one place may stand on both of its sides: the edge then begins, or ends, where the one before does.
std::vector<gp_Pnt2d> AddPCurve(const Model& iModel, const Face& iFace, Edge& ioEdge,
                                const std::optional<gp_Pnt2d>& iJoint = {}, bool iAtEnd = false);

/// The same for a pole, which spans what its neighbours leave.
void AddPoleCurve(const Model& iModel, const Face& iFace, Edge& ioEdge, gp_Pnt2d iFrom, gp_Pnt2d iTo);

/// Places of an edge on a surface, from its middle outwards, each foot guessed from the last: no jump at a period.
std::vector<gp_Pnt2d> Footprint(const Carrier& iOn, const Edge& iEdge, int iCount);

/// The same for a smooth edge of a spline, which stands above its old place all along. Empty where it cannot be told.
std::vector<gp_Pnt2d> PrintBelow(const Model& iModel, const Face& iFace, const Edge& iEdge, int iCount);

/// Whether an edge ends at a border of no length: the surface may be no point there after the move.
bool EndsAtPole(const Model& iModel, const Face& iFace, const Edge& iEdge, bool iLast);

}  // namespace offsets
