#pragma once
// What the ball of an edge would run into.
#include <memory>

#include "AutoBase/Frontiers.h"
#include "QORAutoFilletPolyhedron.h"
#include "SharpEdgeRounding.h"

/// The ball at a place of its edge, against the tangent planes of both faces.
struct QORAutoFilletStructuringElement : QORAutoBaseStructuringElement {
  const SharpEdge* edge = nullptr;
  QORMathPoint onEdge, centre;
  QORMathVector away[2];  // from the faces there
  QORSurParam places[2];  // on them
};

class QORAutoFilletCollision : public QORAutoBaseCollision {
 public:
  explicit QORAutoFilletCollision(QORFace* iFace) : QORAutoBaseCollision(nullptr, nullptr), _face(iFace) {}
  QORAutoFilletCollision* GetAsAutoFilletCollision() override { return this; }
  QORFace* GetFace() const { return _face; }

 private:
  QORFace* _face;
};

/// What balls of one size and larger ones run into on a body.
class QORAutoFilletCollidablePolyhedron : public QORAutoBaseCollidable {
 public:
  static constexpr double kFree = 0.97;  // nothing is nearer to the centre of a free ball, in radii: sag and bends
  QORAutoFilletCollidablePolyhedron(QORBody* iBody, double iSmallestRadius);
  /// For balls that stay within some boxes.
  QORAutoFilletCollidablePolyhedron(QORBody* iBody, double iSmallestRadius, const std::vector<QORMathBox>& iWhere);
  /// One collision for each face besides those of the edge.
  bool CollideWith(QORAutoBaseStructuringElement* iElement, QORListPtrQORAutoBaseCollision& ioCollisions,
                   bool iCollectAll) override;
  const QORTriangleTree* GetTree() const { return _grid.GetTree(); }
  QORFace* GetFace(const QORTriangleTree::Triangle& iTriangle) const {
    return _grid.GetAttribute(iTriangle.number).face;
  }

 private:
  QORAutoFilletPolyhedronInRegularGrid _grid;
};
