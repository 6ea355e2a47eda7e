#pragma once
#include <vector>

#include "Maths/PointVector.h"

class QORBody;
class QOREdge;
class QORVertex;

/// An end of an edge that lies on a parting. It is known by its place, which is the same at every stage of the
/// rounding.
class QORPersistentVertexOnParting {
 public:
  explicit QORPersistentVertexOnParting(const QORMathPoint& iPlace) : _place(iPlace) {}
  bool IsNear(const QORMathPoint& iPoint, double iResolution) const { return _place.DistanceTo(iPoint) <= iResolution; }

 private:
  QORMathPoint _place;
};

/// One parting of a run: a skin that cuts the part in two, such as that between the halves of a mould. Each half is
/// rounded as if it stood alone, and what goes on across the parting does so without a seam.
class QORAutoFilletParting {
 public:
  explicit QORAutoFilletParting(QORBody* iBody) : _body(iBody) {}
  QORBody* GetBody() const { return _body; }

  bool CutsInTwo(QORBody* iPart) const;
  /// Edges that lie on it are between the halves: neither has both their faces.
  std::vector<QOREdge*> FindBetween(const std::vector<QOREdge*>& iEdges) const;
  /// Notes the ends of those edges of a part.
  void ComputeVerticesOnParting(QORBody* iPart);
  bool IsVertexOnParting(QORVertex* iVertex) const;
  /// The edges that lead away from the parting at such a vertex.
  std::vector<QOREdge*> GetEdgesAtVertex(QORVertex* iVertex, QORBody* iPart) const;

 private:
  QORBody* _body;
  std::vector<QORPersistentVertexOnParting> _vertices;
};
