/*
 * Answers read-only questions about the faces, polygons and points held in _data. Callers mostly
 * pass and receive integer IDs, which are looked up again on each call, and an unknown ID gives
 * E_FAIL. Lists named with io are appended to and keep what they held, while those named with o
 * are replaced. Questions about the neighbours of a point all go through Follow.
 */
#include "QORMultiLayerTopoBuilderOpe.h"

QORVUXImplementMetaClass(QORMultiLayerTopoResultImpl, QORVUXVirtual);

using Result = QORMultiLayerTopoResultImpl;
using Point = QORMLOPolygonPoint;

// ------------------------------------------------------------------ faces and polygons

long Result::GetLayerIDs(std::vector<int>& oIDs) const {
  oIDs = _data.GetLayerIDs();
  return oIDs.empty() ? E_FAIL : S_OK;
}

long Result::GetTopoFacesOfLayer(int iLayerID, std::vector<long long>& oTopoFaces) const {
  // The list is overwritten before the test, so after E_FAIL the caller holds an empty list and
  // not its former content.
  oTopoFaces = _data.GetTopoFacesOfLayer(iLayerID);
  return oTopoFaces.empty() ? E_FAIL : S_OK;
}

long Result::GetTopoFace(const QORFace* iFace, QORMLOTopoFace*& oTopoFace) const {
  QORMLOTopoFace* const found = _data.GetTopoFace(iFace);
  if (!found) return E_FAIL;
  oTopoFace = found;
  return S_OK;
}

// The map is keyed by face and not by tag, so this is a linear search. Null keys are skipped, and
// the tag is narrowed to int before it is compared.
long Result::GetTopoFaceOfCell(int iTag, QORMLOTopoFace*& oTopoFace) const {
  for (auto& [face, topoFace] : _data._mapFaceToTopoFace)
    if (face && int(face->GetPersistentTag()) == iTag) return GetTopoFace(face, oTopoFace);
  return E_FAIL;
}

long Result::GetBasePolygonsOfTopoFace(int iTopoFace, std::vector<int>& oPolygons) const {
  // IDs count from 1 and the list from 0: with 5 faces, ID 5 reads entry 4, while 0 and 6 are
  // refused.
  if (iTopoFace < 1 || iTopoFace > int(_data._topoFaceList.size())) return E_FAIL;
  oPolygons = _data._topoFaceList[size_t(iTopoFace) - 1]->_basePolygonIDs;
  return S_OK;
}

long Result::GetPolygonsOfTopoFaceInLayer(const QORMLOTopoFace* iTopoFace, int iLayerID,
                                          std::vector<int>& ioPolygons) const {
  if (!iTopoFace) return E_FAIL;
  for (int base : iTopoFace->_basePolygonIDs) {
    const QORMLOPolygon* polygon = _data.GetPolygon(base);
    // The polygons of one stack are linked in a ring through the layers. The walk stops at the
    // wanted layer or at the last polygon before the base comes round again. With 4 -> 9 -> 12 ->
    // 4 and a layer that none of them has, it ends at 12, and the test below rejects that one.
    while (polygon && polygon->_layerID != iLayerID && polygon->_nextLayerPolygon != base)
      polygon = _data.GetPolygon(polygon->_nextLayerPolygon);
    if (polygon && polygon->_layerID == iLayerID) ioPolygons.push_back(polygon->_ID);
  }
  return S_OK;
}

long Result::GetPolygonsOfLayer(int iLayerID, std::vector<int>& ioPolygons) const {
  // A layer without polygons still gives S_OK with nothing appended, unlike GetTopoFacesOfLayer.
  for (auto& polygon : _data._polygonList)
    if (polygon->_layerID == iLayerID) ioPolygons.push_back(polygon->_ID);
  return S_OK;
}

long Result::IsTopoFaceMovingInLayer(const QORMLOTopoFace* iTopoFace, int iLayerID, unsigned char& oIsMoving) const {
  std::vector<int> polygons;
  // A face with no polygon in the layer is a failure and not a face at rest; oIsMoving is then
  // left untouched.
  if (GetPolygonsOfTopoFaceInLayer(iTopoFace, iLayerID, polygons) != S_OK || polygons.empty()) return E_FAIL;
  oIsMoving = 0;
  // One polygon with an offset point is enough to make the whole face count as moving.
  for (int polygon : polygons) oIsMoving |= _data.GetPolygon(polygon)->HasOffsetPoint(_data);
  return S_OK;
}

void Result::GetTransitionZones(int iLayerID, QORListPtrQORMultiLayerTransitionZone& ioZones) const {
  _data.GetTransitionZones(iLayerID, ioZones);
}

// ------------------------------------------------------------------ points

long Result::GetPolygonPointsOfPolygon(int iPolygon, std::vector<int>& oPoints) const {
  const QORMLOPolygon* const polygon = _data.GetPolygon(iPolygon);
  if (!polygon) return E_FAIL;
  oPoints = polygon->GetPolygonPointIDs(_data);
  return S_OK;
}

long Result::GetPolygonPointsOfLayer(int iLayerID, std::vector<int>& ioPoints) const {
  for (auto& point : _data._polygonPointList)
    if (point->GetLayerID() == iLayerID) ioPoints.push_back(point->_ID);
  return S_OK;
}

long Result::GetPolygonPointsWithCoordinates(int iPolygon, std::vector<int>& ioPoints,
                                             std::vector<QORMathPoint>& ioBase,
                                             std::vector<QORMathPoint>& ioOffset) const {
  const QORMLOPolygon* const polygon = _data.GetPolygon(iPolygon);
  if (!polygon) return E_FAIL;
  // The three lists grow together, so equal positions past their former ends belong to the same
  // point if they were equally long before. Points come in the order of the global list, which
  // need not be the order of GetPolygonPointIDs.
  for (auto& point : _data._polygonPointList)
    if (point->_pPolygon == polygon)
      ioPoints.push_back(point->_ID), ioBase.push_back(point->_baseCoord), ioOffset.push_back(point->_offsetCoord);
  return S_OK;
}

long Result::GetBaseCoordinates(int iPoint, QORMathPoint& oPlace) const {
  const Point* const point = _data.GetPolygonPoint(iPoint);
  if (!point) return E_FAIL;
  oPlace = point->_baseCoord;
  return S_OK;
}

long Result::GetOffsetCoordinates(int iPoint, QORMathPoint& oPlace) const {
  const Point* const point = _data.GetPolygonPoint(iPoint);
  if (!point) return E_FAIL;
  oPlace = point->_offsetCoord;
  return S_OK;
}

long Result::GetPolygonPointTopology(int iPoint, QORCrvParam& oOnEdge, QOREdge*& oEdge, QORSurParam& oOnFace,
                                     QORFace*& oFace, QORVertex** oVertex) const {
  const Point* const point = _data.GetPolygonPoint(iPoint);
  if (!point) return E_FAIL;
  // Edge and face are passed on as stored, without a test for null.
  oOnEdge = point->_crvParam, oEdge = point->_pEdge, oOnFace = point->_surParam, oFace = point->_pFace;
  // The vertex is optional: a null oVertex means that the caller does not want it.
  if (oVertex) *oVertex = point->GetStartVertex();
  return S_OK;
}

long Result::GetPolygonID(int iPoint, int& oPolygon) const {
  const Point* const point = _data.GetPolygonPoint(iPoint);
  if (!point || !point->_pPolygon) return E_FAIL;
  oPolygon = point->_pPolygon->_ID;
  return S_OK;
}

long Result::IsCorner(int iPoint, unsigned char& oYes) const {
  const Point* const point = _data.GetPolygonPoint(iPoint);
  if (!point) return E_FAIL;
  oYes = point->_type == Point::Corner;
  return S_OK;
}

long Result::IsLimitPoint(int iPoint, unsigned char& oYes) const {
  const Point* const point = _data.GetPolygonPoint(iPoint);
  if (!point) return E_FAIL;
  oYes = point->_type == Point::Limit;
  return S_OK;
}

// The link to follow is given as a pointer to member, so one body serves all seven neighbour
// queries below. A link that is not set gives E_FAIL and leaves oPoint as it was.
long Result::Follow(int iPoint, Point* Point::*iLink, int& oPoint) const {
  const Point* const point = _data.GetPolygonPoint(iPoint);
  if (!point || !(point->*iLink)) return E_FAIL;
  oPoint = (point->*iLink)->_ID;
  return S_OK;
}

// Defines one public query for each link; the name is undefined again after the last use.
#define FOLLOW(Query, link) \
  long Result::Query(int iPoint, int& oPoint) const { return Follow(iPoint, &Point::link, oPoint); }
FOLLOW(GetNextPolygonPointID, _pNextPolygonPoint)
FOLLOW(GetPrevPolygonPointID, _pPrevPolygonPoint)
FOLLOW(GetNextCornerID, _pNextCorner)
FOLLOW(GetPrevCornerID, _pPrevCorner)
FOLLOW(GetNextLinkedPolygonPointID, _pNextLinkedPolygonPoint)
FOLLOW(GetNextNeighborPolygonPointID, _pNextNeighborPolygonPoint)
FOLLOW(GetNextLayerPolygonPointID, _nextLayer)
#undef FOLLOW
