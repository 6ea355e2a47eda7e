#pragma once
// Faces too narrow for the fillets of both edges that run along them: tops of thin walls, floors of narrow grooves.
#include <set>
#include <vector>

#include "Geometry/FaceRoom.h"
#include "SharpEdgeRounding.h"

/// What a narrow face has on its other side, as seen from one of its edges.
struct NarrowFace {
  QORFace* face = nullptr;       // null: the edge has room
  std::vector<int> across = {};  // the edges there, by number
  QORFaceRoom::Fate fate = QORFaceRoom::Stays;
  double fullRound = 0;  // the radius that a full round has in the middle of the edge
};

/// For each edge: the narrow face that a fillet closes over, together with an edge across it.
std::vector<NarrowFace> FindNarrowFaces(QORBody* iBody, const std::vector<SharpEdge>& iEdges);

/// Whether a face beside an edge is too narrow somewhere for its fillet and that of one of the others.
bool IsCrowded(const SharpEdge& iEdge, const std::vector<SharpEdge>& iOthers);

/// An edge beside another one of its kind across a face, as along a thin wall: both by number.
struct SharedFace {
  size_t edge, across;
  double share;  // what part of its radius the edge gets there; 1 where they just fit, more where there is room
  bool givesWay = false;  // the face, as a chamfer does: one ball passes it, and both edges have its radius
};

/// All of these among some edges, each pair from both sides, in no order.
std::vector<SharedFace> FindSharedFaces(const std::vector<SharpEdge>& iEdges, const std::vector<size_t>& iAmong);

/// Two edges, by number, whose fillets just meet on a face between them: in a point, as beside two holes, or along a
/// line, as on a wall two radii thick.
struct MissingGap {
  size_t edge, across;
  bool isBeforeEdge;  // between a ridge and a notch: one fillet alone takes all of the face, as on a step one radius
                      // high
};
std::vector<MissingGap> FindMissingGaps(const std::vector<SharpEdge>& iEdges);

/// Rims, and edges beside them, that come as near to each other in some place as a fillet reaches, or nearer: there it
/// would run over the other edge. The share is that with which it just reaches it.
std::vector<SharedFace> FindTooNear(const std::vector<SharpEdge>& iEdges, const std::set<size_t>& iRims);

/// How far from an edge its fillet reaches over the faces.
double ReachOf(const SharpEdge& iEdge);
