#pragma once
#include "MultiLayer/TopoData.h"
#include "Persistence/PersistentOperator.h"
#include "QORMLORecords.h"
#include "QORMultiLayerOffsetMessages.h"
#include "Topology/RecordFields.h"

class QORMultiLayerTopoBuilderImpl;

/// Answers about the layers of a laminate, by the numbers of faces, polygons and points. It lives on when the builder
/// is gone. Queries answer E_FAIL for numbers that do not exist, and then leave their outputs alone; lists are appended
/// to unless they say otherwise.
class QORExport QORMultiLayerTopoResultImpl : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORMultiLayerTopoResultImpl);

 public:
  explicit QORMultiLayerTopoResultImpl(const QORMLOTopoData& iData) : _data(iData) {}
  void Release() { delete this; }
  const QORMLOTopoData& GetData() const { return _data; }

  long GetLayerIDs(std::vector<int>& oIDs) const;                                    // replaced, ascending
  long GetTopoFacesOfLayer(int iLayerID, std::vector<long long>& oTopoFaces) const;  // replaced
  long GetTopoFace(const QORFace* iFace, QORMLOTopoFace*& oTopoFace) const;
  long GetTopoFaceOfCell(int iTag, QORMLOTopoFace*& oTopoFace) const;                // of the face with this tag
  long GetBasePolygonsOfTopoFace(int iTopoFace, std::vector<int>& oPolygons) const;  // replaced
  long GetPolygonsOfTopoFaceInLayer(const QORMLOTopoFace* iTopoFace, int iLayerID, std::vector<int>& ioPolygons) const;
  long GetPolygonsOfLayer(int iLayerID, std::vector<int>& ioPolygons) const;
  long IsTopoFaceMovingInLayer(const QORMLOTopoFace* iTopoFace, int iLayerID, unsigned char& oIsMoving) const;
  void GetTransitionZones(int iLayerID, QORListPtrQORMultiLayerTransitionZone& ioZones) const;

  int GetNbPolygonPoints() const { return int(_data._polygonPointList.size()); }
  long GetPolygonPointsOfPolygon(int iPolygon, std::vector<int>& oPoints) const;  // replaced
  long GetPolygonPointsOfLayer(int iLayerID, std::vector<int>& ioPoints) const;
  long GetPolygonPointsWithCoordinates(int iPolygon, std::vector<int>& ioPoints, std::vector<QORMathPoint>& ioBase,
                                       std::vector<QORMathPoint>& ioOffset) const;
  long GetBaseCoordinates(int iPoint, QORMathPoint& oPlace) const;
  long GetOffsetCoordinates(int iPoint, QORMathPoint& oPlace) const;
  long GetPolygonPointTopology(int iPoint, QORCrvParam& oOnEdge, QOREdge*& oEdge, QORSurParam& oOnFace, QORFace*& oFace,
                               QORVertex** oVertex = 0) const;
  long GetPolygonID(int iPoint, int& oPolygon) const;
  long IsCorner(int iPoint, unsigned char& oYes) const;
  long IsLimitPoint(int iPoint, unsigned char& oYes) const;
  // Along the ties of a point.
  long GetNextPolygonPointID(int iPoint, int& oPoint) const;
  long GetPrevPolygonPointID(int iPoint, int& oPoint) const;
  long GetNextCornerID(int iPoint, int& oPoint) const;
  long GetPrevCornerID(int iPoint, int& oPoint) const;
  long GetNextLinkedPolygonPointID(int iPoint, int& oPoint) const;
  long GetNextNeighborPolygonPointID(int iPoint, int& oPoint) const;
  long GetNextLayerPolygonPointID(int iPoint, int& oPoint) const;

 private:
  long Follow(int iPoint, QORMLOPolygonPoint* QORMLOPolygonPoint::*iLink, int& oPoint) const;
  const QORMLOTopoData _data;
};
using QORIPGMMultiLayerTopoResult = QORMultiLayerTopoResultImpl;

/// Where the layers of a laminate lie, told by polygons round its faces, and the zones where they run down.
///
///   std::unique_ptr<QORMultiLayerTopoBuilderOpe> builder(QORCreateMultiLayerTopoBuilderOpe(factory, data, skin));
///   …                                     // the same records as for a multi-layer offset
///   builder->Run();
///   QORMultiLayerTopoResultImpl* result;  // the caller's
///   builder->GetTopoResult(result);
///
/// Faces whose record does not fit are left out, and a warning names them. Layers need no record of their own.
class QORExport QORMultiLayerTopoBuilderOpe : public QORPersistentOperator {
  QORVUXDeclareMetaClass(QORMultiLayerTopoBuilderOpe);
  QORDeclareRecord();

 public:
  QORMultiLayerTopoBuilderOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                              QORMultiLayerTopoBuilderImpl* iImplementation);

  long AppendFaceInfo(const QORMLOFaceLayeringInfo& iFace);
  long AppendLayerInfo(const QORMLOLayerInfoForMLR& iLayer);
  long AppendLayerConnection(const QORMLOLayerConnection& iConnection);
  /// How far a layer runs down beside the end of a ply; preset: 20. E_FAIL for one that is not above 0.
  long SetZoneLength(double iLength);
  long GetTopoResult(QORMultiLayerTopoResultImpl*& oResult) const;

 private:
  QORMultiLayerTopoBuilderImpl* _implementation;
};

QORExport QORMultiLayerTopoBuilderOpe* QORCreateMultiLayerTopoBuilderOpe(QORGeoFactory* iFactory,
                                                                         const QORTopData& iData, QORBody* iSkin);
QORExport QORMultiLayerTopoBuilderOpe* QORCreateMultiLayerTopoBuilderOpe(QORGeoFactory* iFactory,
                                                                         const QORTopData& iData,
                                                                         QORPersistentCellInfra& iInfra,
                                                                         QORPersistentBody* iSkin);
