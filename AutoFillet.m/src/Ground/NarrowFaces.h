#pragma once
// Faces too narrow for the fillets of both edges that run along them: tops of thin walls, floors of narrow grooves.
#include <array>
#include <optional>
#include <unordered_set>
#include <vector>

#include "Maths/PointVector.h"
#include "SharpEdgeRounding.h"

/// A ball that lies against the faces on both sides of a narrow one.
struct SpanningBall {
  QORMathPoint centre;
  std::array<QORMathPoint, 2> contacts;
  double radius;
};

/// What a narrow face has on its other side, as seen from one of its edges.
struct NarrowFace {
  QORFace* face = nullptr;       // null: the edge has room
  std::vector<int> across;       // the edges there, by number
  std::vector<QORFace*> beyond;  // the faces behind them
  /// Faces that part towards the ball take it as it is, and the narrow one goes. Between others a ball lies that
  /// touches all three: its radius follows.
  bool touches = false;
  double radius = 0;  // in the middle of the edge
  /// A low step between a ridge and a notch: two balls roll along it, one on either side, and touch each other there.
  bool steps = false;
  std::array<bool, 2> fades = {};  // at the start, at the end of the edge: the step has no height left there
};

/// For each edge: the narrow face that a fillet closes over, together with an edge across it.
std::vector<NarrowFace> FindNarrowFaces(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                        const std::unordered_set<QORFace*>& iExcept);

/// Whether a face beside an edge is too narrow somewhere for its fillet and that of one of the others: no two balls of
/// their radii have room there.
bool IsCrowded(const SharpEdge& iEdge, const std::vector<SharpEdge>& iOthers);

/// How far from an edge its fillet reaches over the faces.
double ReachOf(const SharpEdge& iEdge);
/// The nearest place of an edge, its ends included.
QORMathPoint NearestOn(QOREdge* iEdge, const QORMathPoint& iPoint);
/// The foot of a point on the surface of a face, looked for from the middle of the face.
QORSurParam NearestOn(QORFace* iFace, const QORMathPoint& iPoint);

/// The ball in the plane across an edge at a point on it. `iAcross` lies on the other side of the narrow face.
std::optional<SpanningBall> FindSpanningBall(QORBody* iBody, const std::array<QORFace*, 2>& iSides, QORFace* iNarrow,
                                             bool iTouches, const SharpEdge& iEdge, const QORMathPoint& iPoint,
                                             const QORMathVector& iAlong, const QORMathPoint& iAcross);
