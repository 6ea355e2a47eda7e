#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// Questions about edges and faces as they were before the move.
#include <optional>

#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// Parameter of the place on the old curve, prolonged, whose normal plane holds the point.
double FootOnGuide(const Edge& iEdge, const gp_Pnt& iPoint, double iGuess);

/// The edge of a loop that is nearest to a point, and the parameter there.
std::pair<int, double> NearestOn(const Model& iModel, const Loop& iLoop, const gp_Pnt& iPoint);

/// Whether a face has a say in where an edge goes. Beside a pole a spline tells rough feet and normals: a smooth edge
/// follows the other face alone, which tells the same.
bool IsHeard(const Model& iModel, const Edge& iEdge, int iFace);

/// The mean of both faces.
gp_Vec NormalOn(const Model& iModel, const Edge& iEdge, const gp_Pnt& iPoint);

/// Of the angle between both faces, 2 when it is more than square.
double SineBetween(const Model& iModel, const Edge& iEdge, double iShare = 0.5);

/// Faces that touch along an edge do not intersect in a curve one could compute: it follows the normal instead.
bool IsSmooth(const Model& iModel, const Edge& iEdge);

/// Whether a move along the normals of a curved face turns its edge round: a fillet or a hole tighter than the
/// distance. `iLeast`: the share of its length that would be left.
bool IsTurnedOn(const Model& iModel, int iEdge, int iSide, double iLeast = kTurned);

/// Roughly, and negative for a hole.
double AreaIn(const Model& iModel, int iFace, const Loop& iLoop);

/// The place of the pole in the border of a tip with three sides, or -1.
int FindPole(const Model& iModel, int iFace);

}  // namespace offsets
