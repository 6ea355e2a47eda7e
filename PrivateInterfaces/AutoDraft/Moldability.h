#pragma once
// How faces and edges leave the mold, and what the automatic draft notes on the cells it works on.
#include <utility>

#include "Base/Collection.h"
#include "Geometry/Attributes.h"

struct QORAutoDraftPolyLineSupportEdge;

/// A set of bits: 6 asks whether at least a part leaves the mold.
enum QORAutoDraftMoldability : int {
  QORMoldabilityUndefined = 0,
  QORNotMoldable = 1,     // needs a draft
  QORPartlyMoldable = 2,  // some of it does
  QORMoldable = 4         // inclined enough as it is
};
QORDeclareListVal(QORAutoDraftMoldability);

/// On a vertex: kind 1 where three sharp edges and more meet, else 2; convexity -1 where one of them is concave,
/// else 1.
class QORExport QORAutoDraftVertexAttribute : public QORVUXAttribute {
  QORVUXDeclareMetaClass(QORAutoDraftVertexAttribute);
  QORDeclareAttribute();

 public:
  explicit QORAutoDraftVertexAttribute(std::pair<short, short> iKindAndConvexity = {2, 0})
      : _kind(iKindAndConvexity.first), _convexity(iKindAndConvexity.second) {}
  short GetKind() const { return _kind; }
  short GetConvexity() const { return _convexity; }

 private:
  short _kind, _convexity;
};

/// On an edge: the chain of support edges it belongs to.
class QORExport QOREdgeAutoDraftAttr : public QORVUXAttribute {
  QORVUXDeclareMetaClass(QOREdgeAutoDraftAttr);
  QORDeclareAttribute();

 public:
  explicit QOREdgeAutoDraftAttr(QORAutoDraftPolyLineSupportEdge* iEdge = nullptr) : _edge(iEdge) {}
  QORAutoDraftPolyLineSupportEdge* GetSupportEdge() const { return _edge; }

 private:
  QORAutoDraftPolyLineSupportEdge* _edge;
};
