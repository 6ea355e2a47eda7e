#pragma once
// The strip beside the end of a layer, over which it runs down: its points, for those who deform the layer there.
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "Base/CellLists.h"
#include "Geometry/Parameters.h"
#include "Maths/PointVector.h"

class QORCurve;
class QORMultiLayerTransitionZone;
class QORVUXOutput;
class QORVUXStream;
QORDeclareListPtr(QORMultiLayerTransitionZone);

enum QORMLTransitionZoneType { QORMLUndefinedZone = 0, QORMLVerticalZone = 1, QORMLHorizontalZone = 2 };

/// What all points of a zone have. One with a deformation vector must follow it, one without is free.
class QORExport QORTrZonePoint {
 public:
  enum Type { Free = 0, Constraint = 1 };
  void SetDeformVector(const QORMathVector& iVector) { _deformVector = iVector, _type = Constraint; }
  void GetDeformVector(QORMathVector& oVector) const { oVector = _deformVector; }
  Type GetPointType() const { return _type; }
  const QORListPtrQORFace& GetBoundedFaces() const { return _boundedFaces; }

 protected:
  friend class QORMultiLayerTransitionZone;
  QORListPtrQORFace _boundedFaces;  // those of the layer at the point
  QORMathVector _deformVector;
  Type _type = Free;
  unsigned _zone = 0;  // its number
};

/// A point on an edge of the layer.
class QORExport QORTrZoneEdgePoint : public QORTrZonePoint {
 public:
  explicit QORTrZoneEdgePoint(const QORMathPoint& iPoint = {}) : _point(iPoint) {}
  void GetPoint(QORMathPoint& oPoint) const { oPoint = _point; }
  void GetPoint(double& oX, double& oY, double& oZ) const { oX = _point[0], oY = _point[1], oZ = _point[2]; }
  QORFace* GetSupportFace() const { return _boundedFaces.Size() ? _boundedFaces[1] : nullptr; }
  void AddUVParam(const QORSurParam& iParam, QORFace* iFace);
  const std::vector<QORSurParam>& GetUVParams() const { return _uvParams; }  // on those of the next list
  const QORListPtrQORFace& GetUVFaces() const { return _uvFaces; }

 protected:
  friend class QORMultiLayerTransitionZone;
  void SetEdge(QOREdge* iEdge, const QORCrvParam& iParam, const QORListPtrQORFace& iFaces);
  QORMathPoint _point;
  std::vector<QORSurParam> _uvParams;
  QORListPtrQORFace _uvFaces;
  QOREdge* _edge = nullptr;
  QORCrvParam _edgeParam;  // on its curve
};

/// Where a point lies opposite to on the end of the layer.
struct QORTrZoneTarget {
  QOREdge* edge = nullptr;
  QORCrvParam param;  // on its curve
  QORFace* face = nullptr;
  double distance = 0;
  QORMathPoint point;

  /// Its edge; without one the others stay as they are.
  QOREdge* Get(QORCrvParam& oParam, QORFace*& oFace, double& oDistance, QORMathPoint* oPoint) const {
    if (edge) oParam = param, oFace = face, oDistance = distance;
    if (edge && oPoint) *oPoint = point;
    return edge;
  }
};

/// Where the border of the zone meets an edge of the layer.
class QORExport QORTrZoneLimitPoint : public QORTrZoneEdgePoint {
 public:
  using QORTrZoneEdgePoint::QORTrZoneEdgePoint;
  void SetCutEdge(QOREdge* iEdge, const QORCrvParam& iParam, const QORListPtrQORFace& iFaces) {
    SetEdge(iEdge, iParam, iFaces);
  }
  QOREdge* GetCutEdge(QORCrvParam& oParam, QORListPtrQORFace& ioFaces) const;
};

/// A vertex of the layer within the zone.
class QORExport QORTrZoneInsideVertex : public QORTrZonePoint {
 public:
  explicit QORTrZoneInsideVertex(QORVertex* iVertex = 0) : _vertex(iVertex) {}
  QORVertex* GetVertex(QORListPtrQORFace* ioFaces = 0) const;
  void AddBoundedFaces(const QORListPtrQORFace& iFaces) { _boundedFaces.Append(iFaces); }
  long SetTargetEdge(const QORTrZoneTarget& iTarget);  // E_FAIL without an edge and its face
  const QORTrZoneTarget& GetTargetEdge() const { return _target; }
  QOREdge* GetTargetEdge(QORCrvParam& oParam, QORFace*& oFace, double& oDistance, QORMathPoint* oPoint = 0) const {
    return _target.Get(oParam, oFace, oDistance, oPoint);
  }
  /// On a face that bends as tightly as a fillet does.
  bool IsOnConceptFillet() const { return _isOnConceptFillet; }
  void SetOnConceptFillet(bool iYes) { _isOnConceptFillet = iYes; }

 private:
  friend class QORMultiLayerTransitionZone;
  QORVertex* _vertex;
  QORTrZoneTarget _target;
  bool _isOnConceptFillet = false;
};

/// A point on an edge across the zone, opposite to a corner of the end of the layer.
class QORExport QORTrZoneAdditionalPoint : public QORTrZoneEdgePoint {
 public:
  using QORTrZoneEdgePoint::QORTrZoneEdgePoint;
  void SetHVEdge(QOREdge* iEdge, const QORCrvParam& iParam, const QORListPtrQORFace& iFaces) {
    SetEdge(iEdge, iParam, iFaces);
  }
  QOREdge* GetHVEdge(QORCrvParam& oParam, QORListPtrQORFace& ioFaces) const;
  long SetTargetEdge(const QORTrZoneTarget& iTarget);
  const QORTrZoneTarget& GetTargetEdge() const { return _target; }
  QOREdge* GetTargetEdge(QORCrvParam& oParam, QORFace*& oFace, double& oDistance, QORMathPoint* oPoint = 0) const {
    return _target.Get(oParam, oFace, oDistance, oPoint);
  }

 private:
  friend class QORMultiLayerTransitionZone;
  QORTrZoneTarget _target;
};

class QORExport QORMultiLayerTransitionZone {
 public:
  QORMultiLayerTransitionZone() = default;
  QORMultiLayerTransitionZone(unsigned iNumber, unsigned iInputDataNumber, const QORListPtrQOREdge& iEdges,
                              double iSize, QORMLTransitionZoneType iType);
  QORMultiLayerTransitionZone(const QORMultiLayerTransitionZone& iOther);  // with all its points

  unsigned GetNumber() const { return _number; }                    // from 1, of its operator
  unsigned GetInputDataNumber() const { return _inputDataNumber; }  // which of the groups that were appended
  const QORListPtrQOREdge& GetInputEdges() const { return _inputEdges; }
  double GetSize() const { return _size; }
  QORMLTransitionZoneType GetType() const { return _type; }
  void SetType(QORMLTransitionZoneType iType) {
    _type = iType == QORMLVerticalZone || iType == QORMLHorizontalZone ? iType : QORMLUndefinedZone;
  }
  int GetStatus() const { return _status; }  // 1 good, 2 its border is not known, 3 too long, 4 both; 0 not told
  void SetStatus(int iStatus) { _status = iStatus; }

  // Its points; ranks count from 1, others give null.
  int GetNbLimitPoints() const { return int(_limitPoints.size()); }
  int GetNbInsideVertices() const { return int(_insideVertices.size()); }
  int GetNbAdditionalPoints() const { return int(_additionalPoints.size()); }
  QORTrZoneLimitPoint* GetLimitPoint(int iRank) const { return At(_limitPoints, iRank); }
  QORTrZoneInsideVertex* GetInsideVertex(int iRank) const { return At(_insideVertices, iRank); }
  QORTrZoneAdditionalPoint* GetAdditionalPoint(int iRank) const { return At(_additionalPoints, iRank); }
  QORTrZoneLimitPoint* GetTrZoneLimitPoint(int iRank) const { return GetLimitPoint(iRank); }
  int GetNbOtherPoints() const { return 0; }  // there is no fourth kind
  QORTrZonePoint* GetOtherPoint(int) const { return nullptr; }
  QORTrZoneLimitPoint* AddLimitPoint(const QORMathPoint& iPoint);
  QORTrZoneInsideVertex* AddInsideVertex(QORVertex* iVertex, const QORListPtrQORFace* iFaces = 0);
  QORTrZoneAdditionalPoint* AddAdditionalPoint(const QORMathPoint& iPoint);
  int FindLimitPointOnEdge(QOREdge* iEdge) const;  // ranks, 0: none
  int FindInsideVertex(QORVertex* iVertex) const;
  int FindAdditionalPointOnEdge(QOREdge* iEdge) const;
  bool HasPointAt(const QORMathPoint& iPoint, double iTolerance) const;
  // The others keep their order.
  void RemoveLimitPoints(const std::set<const QORTrZoneLimitPoint*>& iPoints);
  void RemoveInsideVertices(const std::set<const QORTrZoneInsideVertex*>& iVertices);
  /// Of all zones together.
  static void GetNbPoints(const QORListPtrQORMultiLayerTransitionZone& iZones, int& oLimitPoints, int& oInsideVertices,
                          int* oAdditionalPoints = 0);

  /// The lines where it ends, as bodies of the model.
  void SetParallelWireBodies(const QORListPtrQORBody& iWires) { _parallelWires = iWires; }
  const QORListPtrQORBody& GetParallelWireBodies() const { return _parallelWires; }
  void GetParallelWires(QORListPtrQORBody& ioWires) const { ioWires.Append(_parallelWires); }

  /// Whether each point lies where it says; complaints go to the output.
  long CheckPoints(QORVUXOutput& ioOut, double iTolerance) const;
  /// Whether this is the zone of a record again.
  bool IsMappedOn(const QORMultiLayerTransitionZone& iReference, double iTolerance, QORVUXOutput& ioOut) const;
  void Dump(QORVUXOutput& ioOut) const;
  void Stream(QORVUXStream& ioStream) const;
  void Unstream(QORVUXStream& ioStream, double iModelSize = 1);  // lengths are read that many times as large

 private:
  template <class Points>
  static typename Points::value_type::element_type* At(const Points& iPoints, int iRank) {
    return iRank >= 1 && iRank <= int(iPoints.size()) ? iPoints[size_t(iRank) - 1].get() : nullptr;
  }
  struct Comparison;
  struct Writer;
  std::vector<std::unique_ptr<QORTrZoneLimitPoint>> _limitPoints;
  std::vector<std::unique_ptr<QORTrZoneInsideVertex>> _insideVertices;
  std::vector<std::unique_ptr<QORTrZoneAdditionalPoint>> _additionalPoints;
  QORMLTransitionZoneType _type = QORMLUndefinedZone;
  double _size = 0;
  QORListPtrQORBody _parallelWires;
  QORListPtrQOREdge _inputEdges;
  unsigned _number = 0, _inputDataNumber = 0;
  int _status = 0;
};

// What callers of other libraries see.
using QORIPGMMultiLayerTransitionZone = QORMultiLayerTransitionZone;
using QORIPGMTrZoneLimitPoint = QORTrZoneLimitPoint;
using QORIPGMTrZoneInsideVertex = QORTrZoneInsideVertex;
using QORIPGMTrZoneAdditionalPoint = QORTrZoneAdditionalPoint;
using QORListPtrQORIPGMMultiLayerTransitionZone = QORListPtrQORMultiLayerTransitionZone;
