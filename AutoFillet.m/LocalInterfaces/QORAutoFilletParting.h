#pragma once
#include <algorithm>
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

/// Two edges of the part that lead away from one place on a parting: their fillets go on in each other there.
class QORAutoBasePartingContact {
 public:
  explicit QORAutoBasePartingContact(const std::vector<QOREdge*>& iCells) : _cells(iCells) {}
  bool HasCell(const QOREdge* iEdge) const { return std::ranges::count(_cells, iEdge) > 0; }

 private:
  std::vector<QOREdge*> _cells;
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
  /// Notes the ends of those edges of a part, and what goes on there.
  void ComputeVerticesOnParting(QORBody* iPart);
  bool AreInContact(const QOREdge* iOne, const QOREdge* iOther) const {
    return std::ranges::any_of(_contacts, [&](const auto& one) { return one.HasCell(iOne) && one.HasCell(iOther); });
  }
  bool IsVertexOnParting(QORVertex* iVertex) const;
  /// The edges that lead away from the parting at such a vertex.
  std::vector<QOREdge*> GetEdgesAtVertex(QORVertex* iVertex, QORBody* iPart) const;

 private:
  QORBody* _body;
  std::vector<QORPersistentVertexOnParting> _vertices;
  std::vector<QORAutoBasePartingContact> _contacts;
};
