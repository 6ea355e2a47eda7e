#pragma once
#include <vector>

#include "Maths/PointVector.h"

class QORBody;
class QOREdge;
class QORVertex;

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
  /// Known by its place, so that it is the same at every stage of the rounding.
  bool IsVertexOnParting(QORVertex* iVertex) const;
  /// The edges that lead away from the parting at such a vertex.
  std::vector<QOREdge*> GetEdgesAtVertex(QORVertex* iVertex, QORBody* iPart) const;

 private:
  QORBody* _body;
  std::vector<QORMathPoint> _vertices;
};
