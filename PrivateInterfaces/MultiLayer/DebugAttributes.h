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
