#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>
#include <TopoDS_TShape.hxx>
#include <functional>

#include "Base/Error.h"
#include "Topology/Body.h"

struct QORCell::Support {
  QORWatched<QORCell> cell;
  short orientation;
  QORGeometry* on;  // point on its edge curve or p-curve, null while nobody has asked
};

struct QORVertex::End {
  QOREdge* edge;
  short side;
};

struct QOREdge::PCurve {
  unsigned int face;  // tag
  short side;
  QORPCurve* curve;
  short orientation;
};

/// Room for one entry more. Two lists that know of each other get it first: a failed allocation between them would
/// leave an object that is used for ever.
template <class List>
void QORMakeRoom(List& ioList) {
  if (ioList.size() == ioList.capacity()) ioList.reserve(2 * ioList.size() + 1);
}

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
  static void SetEnds(QOREdge* ioEdge, QORVertex* iStart, QORVertex* iEnd, std::vector<QORGeometry*>* ioParts = 0);
  static void SetSurface(QORFace* ioFace, QORSurface* iSurface);
  // What was made from the shape is made anew when next asked for.
  static void ForgetGeometry(QOREdge* ioEdge);
  static void ForgetGeometry(QORVertex* ioVertex);
  static short CurveOrientation(const QOREdge* iEdge) { return iEdge->_curveOrientation; }
  static void SetCurve(QOREdge* ioEdge, QOREdgeCurve* iCurve, short iOrientation);  // its shape stays
  static QOREdgeCurve* KnownCurve(const QOREdge* iEdge) { return iEdge->_curve; }   // null while nobody has asked
  static const std::vector<QORCell::Support>& Supports(const QORCell* iCell) { return iCell->_supports; }
  static int HolderDimension(const QORDomain* iDomain) { return iDomain->_holderDimension; }
  static QORPoint* EndPoint(const QOREdge* iEdge, short iSide) { return iEdge->_endPoints[iSide < 0]; }
  static const std::vector<QOREdge::PCurve>& PCurves(const QOREdge* iEdge) { return iEdge->_pcurves; }
  /// Removes every object with a later tag that nothing uses.
  static void RemoveNewer(QORGeoFactory* iFactory, unsigned int iTag);
  /// Removes those of these objects that nothing uses. In the order of their tags.
  static void RemoveUnused(std::vector<QORGeometry*> iObjects);
  static void SetComplete(QORBody* ioBody) { ioBody->_complete = true; }
  static const QORBodyIndex& Index(const QORBody* iBody) { return QORVUXCheck(iBody)->Index(); }
  static bool IsFrozen(const QORCell* iCell) { return iCell->_frozen; }
  static void Freeze(QORCell* ioCell) { ioCell->_frozen = true; }
  static void Freeze(QORDomain* ioDomain) { ioDomain->_frozen = true; }
  /// The edges that end at a vertex, of all bodies.
  static const std::vector<QORVertex::End>& Ends(const QORVertex* iVertex) { return iVertex->_ends; }
  /// The face or volume that a loop or shell bounds; null for free domains.
  static QORCell* HolderCell(const QORDomain* iDomain) {
    for (QORGeometry* holder : iDomain->_holders)
      if (auto* cell = dynamic_cast<QORCell*>(holder)) return cell;
    return nullptr;
  }
  /// The bodies that hold a free domain; the face or volume that a loop or shell bounds.
  static const std::vector<QORGeometry*>& Holders(const QORDomain* iDomain) { return iDomain->_holders; }
  /// The shells that hold a face, the oldest first; the lumps of a volume.
  static const std::vector<QORDomain*>& Holders(const QORCell* iCell) { return iCell->_holders; }
  /// A body that holds a face, the first one made; null when there is none.
  static QORBody* AnyBody(QORFace* iFace);
  /// P-curve of an edge on a face that it lies on without bounding it; null when it cannot be projected there.
  static QORPCurve* CurveOnFace(QOREdge* iEdge, QORFace* iFace);
  /// The shell in which two faces meet; one that bounds a volume, if any does. Null when there is none.
  static QORShell* CommonShell(QORFace* iFace1, QORFace* iFace2);
  /// Another cell at the same place, run in the same way.
  static void ExchangeCell(QORDomain* ioDomain, int iRank, QORCell* iBy);
  static void Reserve(QORDomain* ioDomain, size_t iCells) { ioDomain->_cells.reserve(iCells); }
};

/// Shape → the one cell that owns it, in whatever factory.
class QORShapeRegistry {
 public:
  static void Add(const TopoDS_TShape* iShape, QORCell* iCell);
  static void Remove(const TopoDS_TShape* iShape, const QORCell* iCell);
  static QORCell* Find(const TopoDS_TShape* iShape);
};

constexpr const char* QORTopologyCatalogue = "QORTopologicalOperators";
