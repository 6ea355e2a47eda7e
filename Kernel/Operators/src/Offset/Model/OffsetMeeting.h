#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// Where faces meet after the move. Nothing is changed: a point is led to the place that all of them allow, and what is
// missing at the worst of them is returned.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// The new place of a corner; `ioPoint` comes from the old one. Across smooth edges the faces leave a direction free:
/// there it stays in the plane of the edge's normal and tangent. `iVertex`: -1 for places on an edge.
double Meet(const Model& iModel, const Corner& iCorner, int iVertex, gp_Pnt& ioPoint);

/// The same for a place at which a face has been found to pass through the line of two others, at however small an
/// angle.
double MeetThrough(const Model& iModel, const std::set<int>& iFaces, gp_Pnt& ioPoint);

/// The same for a place on an edge, across it.
double MovePlace(const Model& iModel, int iEdge, gp_Pnt& ioPlace);

/// Faces that nearly touch miss each other less at some places along them than at others. Heights do not tell which
/// way. `iGap`: what is missing at the point.
double MissLeast(const Model& iModel, const Corner& iCorner, int iVertex, double iGap, gp_Pnt& ioPoint);

/// On the shortest way to the distance from these faces, and further by the height given with each.
double MoveOnto(const Model& iModel, const std::map<int, double>& iFaces, gp_Pnt& ioPoint);

/// How far a point lies beyond its distance from a face.
double HeightOver(const Model& iModel, int iFace, const gp_Pnt& iPoint);

}  // namespace offsets
