#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// Single changes of the topology: edges are cut, contracted and joined, corners and faces come apart. Each leaves a
// model whose loops close; nothing is placed anew.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// Cuts the edge; the part after the place is returned. The vertex between them is the last one.
int CutEdge(Model& ioModel, int iEdge, double iPlace);
/// Adds the rest of an edge that ends earlier now. It stands beside the first part in all loops.
int AddBehind(Model& ioModel, int iEdge, const Edge& iRest);
/// Puts a side into a loop, before that by which the wedge leaves.
void InsertUse(Model& ioModel, const Wedge& iWedge, const Use& iUse);
/// A vertex more in the same place.
int TwinOf(Model& ioModel, int iVertex);

/// An edge shrinks to a point. With it go faces of which it leaves nothing.
void Contract(Model& ioModel, int iEdge);
/// Two edges between which nothing is left of a face become one. To be followed by CloseGaps.
void Zip(Model& ioModel, int iFace, const Use& iKept, const Use& iGone);
/// Looks at all faces that have lost a side: spurs and empty loops go, and a face left with two edges becomes one edge.
void CloseGaps(Model& ioModel);

/// Puts the wedges in order round the vertex: each one comes in by the edge by which the one before leaves. False when
/// only a part of them closes a round: two corners that merely touched, which are parted then and there.
bool SortRound(Model& ioModel, int iVertex, std::vector<Wedge>& ioRing);
/// The edge by which a wedge of such a ring leaves, seen from the vertex.
Use LeavesBy(const Model& iModel, const std::vector<Wedge>& iRing, int iRank);
/// The faces from one wedge to another, and the smooth edges between them. Faces that have not moved but turned, as
/// walls that lean, no longer touch along theirs.
Corner CornerOf(const Model& iModel, const std::vector<Wedge>& iRing, int iFirst, int iLast);
/// The edges by which these wedges leave get an end of their own, which is returned.
int DetachEdges(Model& ioModel, int iVertex, const std::vector<Wedge>& iRing, int iFirst, int iLast);
/// A face that comes to a vertex from two sides runs through between the others there: two loops of it become one, or
/// one becomes two.
void PartFace(Model& ioModel, int iFace, int iVertex);

}  // namespace offsets
