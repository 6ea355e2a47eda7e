#pragma once
// Where the layers of a laminate lie, told by the borders of their faces: for each face and layer one polygon for each
// loop, whose points know their place on the skin and in the layer. Points at one place are tied together in rings.
#include <map>
#include <memory>
#include <vector>

#include "Base/CellLists.h"
#include "Base/Text.h"
#include "Geometry/Parameters.h"
#include "Maths/PointVector.h"
#include "MultiLayer/TransitionZone.h"

class QORGeoFactory;
class QORMLOPolygon;
class QORMLOTopoData;
class QORPCurve;
class QORVUXOutput;
class QORVUXStream;

/// A point of a polygon. Rings that hold one point only lead back to it; null: not tied yet.
class QORExport QORMLOPolygonPoint {
 public:
  enum Type { Corner = 0, Sibling = 1, Limit = 2 };  // the start of an edge; inside an edge; where a zone ends

  int _ID = -1;  // place in the data, from 1
  QORMathPoint _baseCoord, _offsetCoord;
  QORMathVector _normal, _tangent, _offsetNormal;  // of the surface; along the loop; the way to the layer
  QORCrvParam _crvParam;                           // on the p-curve
  QORSurParam _surParam;
  QOREdge* _pEdge = nullptr;  // of a corner, the one that starts there
  QORFace* _pFace = nullptr;
  QORMLOPolygon* _pPolygon = nullptr;
  QORMLOPolygonPoint *_pNextPolygonPoint = nullptr, *_pPrevPolygonPoint = nullptr;
  QORMLOPolygonPoint *_pNextCorner = nullptr, *_pPrevCorner = nullptr;
  QORMLOPolygonPoint* _pNextLinkedPolygonPoint = nullptr;        // ring: one place, one layer or joined ones
  QORMLOPolygonPoint* _pNextNeighborPolygonPoint = nullptr;      // ring: starts of one edge in other faces
  QORMLOPolygonPoint* _nextLayer = nullptr;                      // ring: the same point in all layers of its face
  QORMLOPolygonPoint* _pNextAdjacentBasePolygonPoint = nullptr;  // ring: base points at one vertex
  Type _type = Corner;
  bool _oriEdgeToLoop = true, _oriPCurveToEdge = true;
  int _computingType = 0;  // 1 corners and limit points, 2 samples

  std::unique_ptr<QORMLOPolygonPoint> Clone() const;               // for another layer: without polygon and ties
  std::unique_ptr<QORMLOPolygonPoint> CreateSiblingPoint() const;  // on the same edge

  int GetLayerID() const;
  void GetOtherLayerPoints(std::vector<QORMLOPolygonPoint*>& ioPoints);
  QORMLOPolygonPoint* GetPreviousLayerPoint();
  void GetLinkedPoints(std::vector<QORMLOPolygonPoint*>& ioPoints);
  void GetNeighborFaces(QORListPtrQORFace& ioFaces);
  void GetDirectionFromPrevious(QORMathVector& ioDirection) const;  // of a corner
  QORPCurve* GetPCurve() const;
  QORCrvParam GetPCurveEndParam() const;  // at the end of the edge
  QORVertex* GetStartVertex() const;      // of a corner only
  QORVertex* GetEndVertex() const;
  bool GetOriPCurveToLoop() const { return _oriEdgeToLoop == _oriPCurveToEdge; }
  bool IsOffset() const { return _baseCoord.SquareDistanceTo(_offsetCoord) > 1e-7; }
  bool IsOnEdge(const QOREdge* iEdge) const;  // a corner also lies on the edge before it
  bool IsSame(const QORMLOPolygonPoint& iOther, double iTolerance) const;

  /// The way from the skin to the layer as a line, or the point when it does not move.
  QORBody* CreateOffsetVectorBody(QORGeoFactory* iFactory);
  void Dump(QORVUXOutput& ioOut) const;
};

class QORExport QORMLOPolygon {
 public:
  static constexpr int kUnset = 0x7fffffff;
  int _type = 0;  // 0 on the base layer, 1 below it, 2 above it
  int _ID = -1;
  long long _topoFace = kUnset;
  int _nextPolygon = kUnset, _nextLayerPolygon = kUnset;  // rings: loops of one face; one loop in all layers
  std::vector<int> _cornerIDs;
  int _layerID = 0;

  int GetID() const { return _ID; }
  void SetID(int iID) { _ID = iID; }
  std::vector<int> GetPolygonPointIDs(const QORMLOTopoData& iData) const;  // from the first corner round
  void GetSharedCornerIDs(const QORMLOTopoData& iData, std::vector<int>& ioIDs) const;
  bool HasOffsetPoint(const QORMLOTopoData& iData) const;
  void Dump(QORVUXOutput& ioOut) const;
};

/// A face of the skin and what lies on it, in one order for the whole skin: up to the side of its surface normal.
class QORExport QORMLOTopoFace {
 public:
  std::vector<int> _layerIDs;
  std::vector<double> _layerOffsets;
  std::vector<int> _basePolygonIDs;
  QORFace* _face = nullptr;
  int _baseLayer = 0;  // counts from 0

  double GetLayerOffset(int iLayerID) const;              // 0 when it is not there
  double ComputeOffsetFromBaseLayer(int iLayerID) const;  // so here
  void Dump(QORVUXOutput& ioOut) const;
};

/// All of it. Numbers are places in the lists, from 1.
class QORExport QORMLOTopoData {
 public:
  QORMLOTopoData() = default;
  QORMLOTopoData(const QORMLOTopoData& iOther);  // with ties of its own
  QORMLOTopoData& operator=(const QORMLOTopoData&) = delete;

  std::vector<std::unique_ptr<QORMLOTopoFace>> _topoFaceList;
  std::vector<std::unique_ptr<QORMLOPolygon>> _polygonList;
  std::vector<std::unique_ptr<QORMLOPolygonPoint>> _polygonPointList;
  std::map<int, std::vector<long long>> _mapLayerToTopoFace;
  std::map<const QORFace*, QORMLOTopoFace*> _mapFaceToTopoFace;
  std::map<int, std::vector<std::unique_ptr<QORMultiLayerTransitionZone>>> _mapLayerToTrZones;

  QORMLOPolygon* AddPolygon(std::unique_ptr<QORMLOPolygon> iPolygon);
  QORMLOPolygonPoint* AddPolygonPoint(std::unique_ptr<QORMLOPolygonPoint> iPoint);

  QORMLOPolygon* GetPolygon(int iID) const;
  QORMLOPolygonPoint* GetPolygonPoint(int iID) const;  // null when there is none
  void GetCornerPolygonPoints(std::vector<QORMLOPolygonPoint*>& ioPoints) const;
  std::vector<int> GetLayerIDs() const;  // ascending
  std::vector<long long> GetTopoFacesOfLayer(int iLayerID) const;
  QORMLOTopoFace* GetTopoFace(const QORFace* iFace) const;
  void GetTransitionZones(int iLayerID, QORListPtrQORMultiLayerTransitionZone& ioZones) const;

  /// Whether each point of this reference is in the result, in any order. The numbers of those that are not are
  /// appended when the list is given and both have as many points.
  bool CompareWithReference(const QORMLOTopoData& iResult, double iTolerance, std::vector<int>* ioLost = 0) const;
  /// The ways of all points of a layer in one body, named after iName; null when it has none.
  QORBody* CreateInputVectorFieldBody(int iLayerID, const QORUnicodeString& iName, QORGeoFactory* iFactory) const;
  void Dump(QORVUXOutput& ioOut) const;
  void Stream(QORVUXStream& ioStream) const;                     // without ties and zones
  void Unstream(QORVUXStream& ioStream, double iModelSize = 1);  // lengths are read that many times as large
};
