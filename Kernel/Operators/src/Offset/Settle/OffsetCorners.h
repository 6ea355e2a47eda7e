#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// New places of the vertices: where all faces that meet there are at their distance. Where more than three do not meet
// in one point any more, the corner is split.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// Gives all vertices their new places, with what is missing there. Again after each change of the topology.
void PlaceVertices(Model& ioModel);

/// Vertices that miss their faces.
std::vector<int> GetMissing(const Model& iModel);

/// The vertex becomes two, with a new edge between two faces that only touched, or between one face and the open
/// border. False when no such pair does. `iTight`: what corners may miss. `iMayFold`: faces need not stay simple.
/// `iInThree`: one end may miss its faces, if it can be split once more.
bool SplitVertex(Model& ioModel, int iVertex, double iTight, bool iMayFold, bool iInThree = false);
/// All that miss their faces, or only these. They are placed, too.
bool SplitVertices(Model& ioModel, bool iMayFold, const std::set<int>& iOnly = {}, bool iInThree = false);

/// A cut across the corner of a face must not change by how much its border turns there in all: by how much it does.
double TurnCost(const Model& iModel, const Wedge& iWedge, const gp_Vec& iCut);

/// Gives cones that come to an end in a vertex their pole there. After the last change of the topology.
void CloseTips(Model& ioModel);

}  // namespace offsets
