#pragma once
#include <memory>
#include <optional>

#include "Maths/Boxes.h"
#include "SharpEdgeRounding.h"

/// Tells whether balls fit beside the edges of a body without running into it elsewhere. Most balls lie in the open,
/// which the surfaces near them tell; the body is meshed when the first one does not.
class QORExport BallRoom {
 public:
  BallRoom(QORBody* iBody, double iSmallestRadius);
  /// To be asked about these edges only: in a part with small letters, what lies far from them is not looked at.
  BallRoom(QORBody* iBody, double iSmallestRadius, const std::vector<SharpEdge>& iEdges);
  ~BallRoom();
  /// Somewhere along the edge a ball of its radius lies free, rolled over other faces where need be.
  bool HasRoom(const SharpEdge& iEdge) const;
  double GetFreeShare(const SharpEdge& iEdge) const;  // 0 … 1: along how much of it
  /// Likewise, but only where the ball comes to rest on one of the faces beside the edge. On a ridge or in a groove
  /// narrower than the ball it touches neither, and never a face that bends more tightly than it does: there is no
  /// fillet of this radius.
  double GetTouchingShare(const SharpEdge& iEdge) const;
  /// Whether balls lie in the open along most of the edge, and touch its faces. False tells nothing, but takes no mesh.
  bool IsOpen(const SharpEdge& iEdge) const;
  /// The faces that balls on the edge run into, besides those on its sides.
  std::vector<QORFace*> FindObstacles(const SharpEdge& iEdge) const;

 private:
  using Ball = struct QORAutoFilletStructuringElement;
  std::vector<Ball> PlaceBalls(const SharpEdge& iEdge) const;
  bool LiesOpen(const Ball& iBall) const;
  class QORAutoFilletCollidablePolyhedron& GetWalls() const;
  std::optional<QORMathPoint> FindRest(const Ball& iBall, double iRadius) const;  // its centre, off all faces
  bool Touches(const QORMathPoint& iCentre, const SharpEdge& iEdge) const;
  bool IsOnTheSameSide(const QORMathPoint& iOnEdge, const QORMathPoint& iCentre, double iRadius) const;

  struct Face {
    QORFace* face;
    QORMathBox box;
    std::optional<QORSurParam> middle;  // where the way to the nearest place begins
  };

  QORBody* _body;
  double _smallestRadius;
  mutable double _size = 0;  // of the part; 0: not asked for yet
  mutable std::vector<Face> _faces;
  mutable std::shared_ptr<class QORAutoFilletCollidablePolyhedron> _walls;
};
