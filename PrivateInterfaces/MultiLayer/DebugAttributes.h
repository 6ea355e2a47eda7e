#pragma once
// What the operators for layers hang on cells, for those who look for a fault.
#include "Geometry/Attributes.h"
#include "Geometry/Parameters.h"
#include "Maths/PointVector.h"
#include "QORMLORecords.h"
#include "Topology/CellTables.h"
#include "Topology/Cells.h"

class QORMLOPolygonPoint;
class QORMultiLayerOffsetOpe;

class QORExport QORMLODebugAttr : public QORVUXStreamAttribute {
  QORVUXDeclareMetaClass(QORMLODebugAttr);

 protected:
  QORMLODebugAttr() = default;                         // hangs on nothing yet
  explicit QORMLODebugAttr(QORGeometry* iCellOrBody);  // which must be there
};

/// On an input face: what lies on it.
class QORExport QORMLOTopoBuilderInputDebugAttr : public QORMLODebugAttr {
  QORVUXDeclareMetaClass(QORMLOTopoBuilderInputDebugAttr);
  QORDeclareAttribute();

 public:
  QORMLOTopoBuilderInputDebugAttr() = default;
  QORMLOTopoBuilderInputDebugAttr(const QORMLOFaceLayeringInfo& iFace,
                                  const std::vector<QORMLOLayerInfoForMLR>& iLayers);
  const QORMLOFaceLayeringInfo& GetFaceInfo() const { return _face; }
  void GetLayerName(int iLayerID, QORUnicodeString& ioName) const;  // unchanged when there is no such layer
  void Dump(QORVUXOutput& ioOut) const override;
  void Stream(QORVUXStream& ioStream) const override;
  void UnStream(QORVUXStream& ioStream) override;
  bool IsStreamable(int* oFlag = 0) const override;

 private:
  void Describe(QORRecordFields& ioFields);
  QORMLOFaceLayeringInfo _face;
  std::vector<QORMLOLayerInfoForMLR> _layers;
};

/// On the line from a polygon point to its place in the layer.
class QORExport QORMLOTopoBuilderOutputDebugAttr : public QORMLODebugAttr {
  QORVUXDeclareMetaClass(QORMLOTopoBuilderOutputDebugAttr);
  QORDeclareAttribute();

 public:
  QORMLOTopoBuilderOutputDebugAttr() = default;
  QORMLOTopoBuilderOutputDebugAttr(QORCell* iCell, unsigned long iPointID, QORMLOPolygonPoint* iPoint)
      : QORMLODebugAttr(iCell), _id(iPointID), _point(iPoint) {}
  unsigned long GetPolygonPointID() const { return _id; }
  QORMLOPolygonPoint* GetPolygonPoint() const { return _point; }
  bool IsStreamable(int* oFlag = 0) const override;

 private:
  unsigned long _id = 0;
  QORMLOPolygonPoint* _point = nullptr;
};

/// On an input body: the faces to which a run is to be narrowed down.
class QORExport QORMLOIssueIsolationDebugAttr : public QORMLODebugAttr {
  QORVUXDeclareMetaClass(QORMLOIssueIsolationDebugAttr);
  QORDeclareAttribute();

 public:
  QORMLOIssueIsolationDebugAttr() = default;
  QORMLOIssueIsolationDebugAttr(QORBody* iBody, QORMultiLayerOffsetOpe* iOperator);
  void AppendToExtractFaceHT(const QORFaceHashTable& iFaces);
  void GetToExtractFaceHT(QORFaceHashTable& oFaces) const { oFaces = _faces; }
  void RemoveAllToExtractFaceHT() { _faces.RemoveAll(); }
  void Dump(QORVUXOutput& ioOut) const override;
  bool IsStreamable(int* oFlag = 0) const override;

 private:
  QORMultiLayerOffsetOpe* _operator = nullptr;
  QORFaceHashTable _faces;
};

/// A piece of the skin round a polygon point.
struct QORMLOFacet {
  QORMathPoint corners[3];
  double size;
};

/// What a polygon point is: a corner, one between corners, or where a zone ends.
enum QORMLODebugPolygonPointType { QORMLODebugCorner = 0, QORMLODebugMid = 1, QORMLODebugLimit = 2 };

/// On a vertex that shows a polygon point: a copy of it, with numbers in place of its ties.
class QORExport QORMLOPolygonPointAttribute : public QORVUXAttribute {
  QORVUXDeclareMetaClass(QORMLOPolygonPointAttribute);
  QORDeclareAttribute();

 public:
  void SetPolygonPoint(unsigned long iPointID, int iLayerID, const QORMLOPolygonPoint& iPoint);  // with all its ties
  void SetFacets(const std::vector<QORMLOFacet>& iFacets) {
    _facets.insert(_facets.end(), iFacets.begin(), iFacets.end());
  }
  void SetLayerIndexInTree(int iIndex) { _indexInTree = iIndex; }

  unsigned long GetPointID() const { return _id; }
  int GetLayerID() const { return _layer; }
  QORMLODebugPolygonPointType GetType() const { return _type; }
  const std::vector<QORMLOFacet>& GetFacets() const { return _facets; }
  int GetLayerIndexInTree() const { return _indexInTree; }
  const QORMathPoint& GetBaseCoord() const { return _base; }
  const QORMathPoint& GetOffsetCoord() const { return _offset; }
  const QORMathVector& GetNormal() const { return _normal; }
  const QORMathVector& GetTangent() const { return _tangent; }
  const QORCrvParam& GetCrvParm() const { return _onEdge; }
  const QORSurParam& GetSurParam() const { return _onFace; }
  QOREdge* GetEdge() const { return _edge; }
  QORFace* GetFace() const { return _face; }
  bool GetOriPCurveToEdge() const { return _runsAlong; }
  // Numbers of the polygon and of other points; 0: none.
  unsigned long GetPolygon() const { return _polygon; }
  unsigned long GetNext() const { return _next; }
  unsigned long GetPrev() const { return _previous; }
  unsigned long GetNextCorner() const { return _nextCorner; }
  unsigned long GetPrevCorner() const { return _previousCorner; }
  unsigned long GetNextLinked() const { return _nextLinked; }
  unsigned long GetNextNeighbor() const { return _nextNeighbour; }
  unsigned long GetNextLayer() const { return _nextLayer; }
  unsigned long GetNextAdjacentBase() const { return _nextAdjacentBase; }
  void Dump(QORVUXOutput& ioOut) const override;

 private:
  unsigned long _id = 0, _polygon = 0, _next = 0, _previous = 0, _nextCorner = 0, _previousCorner = 0, _nextLinked = 0,
                _nextNeighbour = 0, _nextLayer = 0, _nextAdjacentBase = 0;
  int _layer = 0, _indexInTree = -1;
  QORMLODebugPolygonPointType _type = QORMLODebugCorner;
  std::vector<QORMLOFacet> _facets;
  QORMathPoint _base, _offset;
  QORMathVector _normal, _tangent;
  QORCrvParam _onEdge;
  QORSurParam _onFace;
  QOREdge* _edge = nullptr;
  QORFace* _face = nullptr;
  bool _runsAlong = false;
};

// Polygon points shown as vertices, a body for each layer: with the pilot's switch TOPOBUILDER_DEBUGPANEL.
QORExport void InitPolygonPointNVUXDebug(QORGeoFactory* iFactory);  // looks for them
QORExport unsigned GetVertexTagFromPpID(int iPointID);              // of the first one found; 0: none
QORExport unsigned char IsPolygonPointTraceMode();
