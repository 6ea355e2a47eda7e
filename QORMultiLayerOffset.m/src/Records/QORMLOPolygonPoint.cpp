/*
 * Lets a polygon point answer for its ties to other points, for its edge and face, and for its own
 * printout. Ties are raw pointers; the linked points, the neighbours and the points on other
 * layers are each reached by following one such pointer until it leads back to the start. Edge
 * queries turn the direction of the edge or its curve into that of the loop by means of the
 * orientation flags. Where a needed tie is null some methods throw through Broken, while others
 * return null or leave the argument as it was.
 */
#include <algorithm>
#include <cmath>

#include "Base/Error.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "MultiLayer/DebugAttributes.h"
#include "MultiLayer/TopoData.h"
#include "Persistence/PersistentBodyTools.h"
#include "Topology/Objects.h"

using Point = QORMLOPolygonPoint;

namespace {

// The caller passes its own __LINE__, so the error tells which test failed. Since this does not
// return, the code after a call may rely on the tested pointer.
[[noreturn]] void Broken(int iLine) {
  QORError::Throw(QORkyvCreateInvalidInternalDataError("QORMLOPolygonPoint", iLine));
}

/// Calls iDo for the others of a ring, from the next one on.
template <class Do>
void WalkRing(Point* iStart, Point* Point::*iNext, Do iDo) {
  // The start itself is left out: in the ring a, b, c a walk from b gives c, then a. A null ends
  // an open chain, and a point tied to itself or to nothing gives no call. A ring that closes
  // without passing the start would not end.
  for (Point* point = iStart->*iNext; point && point != iStart; point = point->*iNext) iDo(point);
}

}  // namespace

// The copy keeps edge, face, coordinates and orientations but belongs to no polygon yet. The ring
// ties are cut because they would lead into rings that do not contain the clone, and a walk from
// it would never come back to its start.
std::unique_ptr<Point> Point::Clone() const {
  auto clone = std::make_unique<Point>(*this);
  clone->_ID = -1, clone->_pPolygon = nullptr, clone->_offsetNormal = {};
  for (auto link : {&Point::_pNextPolygonPoint, &Point::_pPrevPolygonPoint, &Point::_pNextCorner, &Point::_pPrevCorner,
                    &Point::_pNextLinkedPolygonPoint, &Point::_pNextNeighborPolygonPoint, &Point::_nextLayer})
    (*clone).*link = nullptr;
  return clone;
}

// Takes over only where the point belongs: edge, face, polygon and orientations. Coordinates and
// ties stay at their defaults for the caller to fill.
std::unique_ptr<Point> Point::CreateSiblingPoint() const {
  auto sibling = std::make_unique<Point>();
  sibling->_type = Sibling, sibling->_pEdge = _pEdge, sibling->_pFace = _pFace, sibling->_pPolygon = _pPolygon;
  sibling->_oriEdgeToLoop = _oriEdgeToLoop, sibling->_oriPCurveToEdge = _oriPCurveToEdge;
  return sibling;
}

// ------------------------------------------------------------------ ties

int Point::GetLayerID() const {
  if (!_pPolygon) Broken(__LINE__);
  return _pPolygon->_layerID;
}

void Point::GetOtherLayerPoints(std::vector<Point*>& ioPoints) {
  // A missing layer tie is an error here, whereas GetLinkedPoints takes a missing tie as an empty
  // ring.
  if (!_nextLayer) Broken(__LINE__);
  WalkRing(this, &Point::_nextLayer, [&](Point* point) { ioPoints.push_back(point); });
}

// No backward tie is stored, so this goes round the ring to the point whose next is this one. A
// point alone in its ring gets itself.
Point* Point::GetPreviousLayerPoint() {
  Point* point = this;
  while (point->_nextLayer && point->_nextLayer != this) point = point->_nextLayer;
  if (!point->_nextLayer) Broken(__LINE__);
  return point;
}

void Point::GetLinkedPoints(std::vector<Point*>& ioPoints) {
  WalkRing(this, &Point::_pNextLinkedPolygonPoint, [&](Point* point) { ioPoints.push_back(point); });
}

void Point::GetNeighborFaces(QORListPtrQORFace& ioFaces) {
  WalkRing(this, &Point::_pNextNeighborPolygonPoint, [&](Point* point) { ioFaces.Append(point->_pFace); });
}

// Works for corners with a predecessor; otherwise ioDirection stays untouched. Uses base
// coordinates: from (0, 0, 0) to (3, 4, 0) the direction is (0.6, 0.8, 0).
void Point::GetDirectionFromPrevious(QORMathVector& ioDirection) const {
  if (_type != Corner || !_pPrevPolygonPoint) return;
  ioDirection = _baseCoord - _pPrevPolygonPoint->_baseCoord;
  ioDirection.Normalize();
}

// ------------------------------------------------------------------ its edge

QORPCurve* Point::GetPCurve() const { return _pEdge && _pFace ? _pEdge->GetPCurve(_pFace) : nullptr; }

// The end is meant along the loop: a curve that runs against it ends, seen from the loop, at its
// own start parameter.
QORCrvParam Point::GetPCurveEndParam() const {
  if (!_pEdge || !_pFace) Broken(__LINE__);
  QORCrvParam start, end;
  _pEdge->GetPCurve(_pFace, 0, nullptr, &start, &end);
  return GetOriPCurveToLoop() ? end : start;
}

// Only a corner has a start vertex, while GetEndVertex answers for other types too. An edge that
// runs against the loop swaps its two vertices.
QORVertex* Point::GetStartVertex() const {
  if (_type != Corner || !_pEdge) return nullptr;
  return _oriEdgeToLoop ? _pEdge->GetStartVertex() : _pEdge->GetEndVertex();
}

QORVertex* Point::GetEndVertex() const {
  if (!_pEdge) return nullptr;
  return _oriEdgeToLoop ? _pEdge->GetEndVertex() : _pEdge->GetStartVertex();
}

// A corner lies on two edges, its own and that of the previous corner. Other points lie on their
// own edge alone.
bool Point::IsOnEdge(const QOREdge* iEdge) const {
  return iEdge && (_pEdge == iEdge || (_type == Corner && _pPrevCorner && _pPrevCorner->_pEdge == iEdge));
}

// Face and edge must match as well, so points at one place on different edges are not the same. A
// distance equal to the tolerance still counts.
bool Point::IsSame(const Point& iOther, double iTolerance) const {
  return _pFace == iOther._pFace && _pEdge == iOther._pEdge && _baseCoord.DistanceTo(iOther._baseCoord) <= iTolerance &&
         _offsetCoord.DistanceTo(iOther._offsetCoord) <= iTolerance;
}

// ------------------------------------------------------------------ for who looks

QORBody* Point::CreateOffsetVectorBody(QORGeoFactory* iFactory) {
  // A line needs two distinct ends, so a point moved by no more than the resolution is shown as a
  // vertex.
  const bool isMoved = _baseCoord.DistanceTo(_offsetCoord) > iFactory->GetResolution();
  QORVertex* vertex = nullptr;
  QORBody* const body = isMoved ? iFactory->CreateWireBody(iFactory->CreateLine(_baseCoord, _offsetCoord))
                                : QORkyvBodyUtil::CreateVertexBody(iFactory, _baseCoord, vertex);
  QORListPtrQORCell cells;
  body->GetCells(isMoved ? 1 : 0, cells);
  // The list counts from 1. A body with any other number of cells is returned without an
  // attribute.
  if (cells.Size() == 1) new QORMLOTopoBuilderOutputDebugAttr(cells[1], unsigned(_ID), this);
  return body;
}

void Point::Dump(QORVUXOutput& ioOut) const {
  auto show = [&](const char* label, const auto& triple) {
    ioOut << label << triple[0] << " " << triple[1] << " " << triple[2] << "\n";
  };
  show("_baseCoord : ", _baseCoord), show("_offsetCoord : ", _offsetCoord);
  show("_normal : ", _normal), show("_tangent : ", _tangent), show("_offsetNormal : ", _offsetNormal);
  if (_pEdge && _pFace)
    ioOut << "_pEdge : " << _pEdge->GetPersistentTag() << "\n_pFace : " << _pFace->GetPersistentTag() << "\n";
  auto link = [&](const char* label, const Point* point) {
    ioOut << label;
    point ? ioOut << point->_ID << "\n" : ioOut << "NULL\n";
  };
  _pPolygon ? ioOut << "_pPolygon : " << _pPolygon->_ID << "\n" : ioOut << "_pPolygon : NULL\n";
  link("_pNextPolygonPoint : ", _pNextPolygonPoint), link("_pPrevPolygonPoint : ", _pPrevPolygonPoint);
  link("_pNextCorner : ", _pNextCorner), link("_pPrevCorner : ", _pPrevCorner);
  link("_pNextLinkedPolygonPoint : ", _pNextLinkedPolygonPoint);
  link("_pNextNeighborPolygonPoint : ", _pNextNeighborPolygonPoint);
  // The label changes with the tie: an unset one prints as _pNextLayerPolygonPoint, so a search
  // through the printout needs both names.
  link(_nextLayer ? "_nextLayer : " : "_pNextLayerPolygonPoint : ", _nextLayer);
  link("_pNextAdjacentBasePolygonPoint : ", _pNextAdjacentBasePolygonPoint);
  ioOut << "_type : " << int(_type) << "\n_oriEdgeToLoop : " << _oriEdgeToLoop
        << "\n_oriPCurveToEdge : " << _oriPCurveToEdge << "\n_computingType : " << _computingType << "\n";
}
