#pragma once
// Faces too narrow for the fillets of both edges that run along them: tops of thin walls, floors of narrow grooves.
#include <set>
#include <utility>
#include <vector>

#include "Operators/Rules/FaceRoom.h"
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

/// The same of all edges at once, by number.
std::vector<bool> FindCrowded(const std::vector<SharpEdge>& iEdges);

/// Ridges and notches, by number, between which a fillet of one just reaches the other, as on a step one radius high.
std::vector<std::pair<size_t, size_t>> FindMissingGaps(const std::vector<SharpEdge>& iEdges);

/// An edge beside another one: both by number.
struct SharedFace {
  size_t edge, across;
  double share;  // of its radius, that the edge gets there
};

/// Rims, and edges beside them, that come as near to each other in some place as a fillet reaches, or nearer: there it
/// would run over the other edge. The share is that with which it just reaches it.
std::vector<SharedFace> FindTooNear(const std::vector<SharpEdge>& iEdges, const std::set<size_t>& iRims);

/// For each edge the radius with which its fillet just meets that of another one like it across a face that is as wide
/// all along; endless where none comes as near as both reach.
std::vector<double> FindMeetingRadii(const std::vector<SharpEdge>& iEdges);

/// How far from an edge its fillet reaches over the faces.
double ReachOf(const SharpEdge& iEdge);

/// By how much the faces beside an edge turn away from each other: above 0 at a ridge.
double TurnOf(const SharpEdge& iEdge);
