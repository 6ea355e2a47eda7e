#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>
#include <TopoDS_TShape.hxx>
#include <functional>

#include "Topology/Body.h"

struct QORCell::Support {
  unsigned int tag;  // of the cell that it lies on: a pointer may outlive it
  QORCell* cell;
  short orientation;
  QORGeometry* on;  // point on its edge curve or p-curve, null while nobody has asked
};

struct QOREdge::PCurve {
  unsigned int face;  // tag
  short side;
  QORPCurve* curve;
  short orientation;
};

/// What the kernel's own sources do with cells and domains beyond their public calls.
struct QORTopoAccess {
  static QORVertex* NewVertex(QORGeoFactory* iFactory) { return new QORVertex(iFactory); }
  static QOREdge* NewEdge(QORGeoFactory* iFactory) { return new QOREdge(iFactory); }
  static QORFace* NewFace(QORGeoFactory* iFactory) { return new QORFace(iFactory); }
  static QORVolume* NewVolume(QORGeoFactory* iFactory) { return new QORVolume(iFactory); }
  static QORBody* NewBody(QORGeoFactory* iFactory) { return new QORBody(iFactory); }
  static QORDomain* NewDomain(QORGeoFactory* iFactory, int iDimension, int iHolderDimension);

  /// Shape of a cell as it is stored: FORWARD, without location; null while it must be built.
  static TopoDS_Shape GetShape(const QORCell* iCell) { return Wrapped(iCell->_shape.load()); }
  /// The cell owns this shape from now on, and is found from it.
  static void SetShape(QORCell* ioCell, const TopoDS_Shape& iShape);
  static TopoDS_Shape Wrapped(TopoDS_TShape* iShape) {
    TopoDS_Shape shape;
    if (iShape) shape.TShape(iShape);
    shape.Orientation(TopAbs_FORWARD);
    return shape;
  }
  static void SetEnds(QOREdge* ioEdge, QORVertex* iStart, QORVertex* iEnd);
  static void SetSurface(QORFace* ioFace, QORSurface* iSurface);
  static short CurveOrientation(const QOREdge* iEdge) { return iEdge->_curveOrientation; }
  static QORPoint* EndPoint(const QOREdge* iEdge, short iSide) { return iEdge->_endPoints[iSide < 0]; }
  static const std::vector<QOREdge::PCurve>& PCurves(const QOREdge* iEdge) { return iEdge->_pcurves; }
  static const QORBodyIndex& Index(const QORBody* iBody) { return iBody->Index(); }
  static bool IsFrozen(const QORCell* iCell) { return iCell->_frozen; }
  static void Freeze(QORCell* ioCell) { ioCell->_frozen = true; }
  static void Freeze(QORDomain* ioDomain) { ioDomain->_frozen = true; }
  static void Reserve(QORDomain* ioDomain, size_t iCells) { ioDomain->_cells.reserve(iCells); }
};

/// Shape → the one cell that owns it, in whatever factory.
class QORShapeRegistry {
 public:
  static void Add(const TopoDS_TShape* iShape, QORCell* iCell);
  static void Remove(const TopoDS_TShape* iShape, const QORCell* iCell);
  static QORCell* Find(const TopoDS_TShape* iShape);
};

/// [first, last] of the parameters of an edge's own shape, the curve's factor applied or not.
struct QOREdgeRange {
  double first, last;
};

constexpr const char* QORTopologyCatalogue = "QORTopologicalOperators";
