#pragma once
// Distances, lengths, fast areas and gaps.
#include <limits>
#include <memory>

#include "Maths/PointVector.h"
#include "Topology/Operator.h"

/// Least distance of two bodies, or of two sets of cells, of any dimension. Touching = exactly 0.
class QORExport QORDistanceMinBodyBody : public QORTopOperator {
  QORVUXDeclareMetaClass(QORDistanceMinBodyBody);

 public:
  QORDistanceMinBodyBody(QORGeoFactory* iFactory, const QORTopData& iData, const QORListPtrQORGeometry& iFirst,
                         const QORListPtrQORGeometry& iSecond);
  ~QORDistanceMinBodyBody() override;
  void SetDistanceMax(double iDistance) { _limit = iDistance; }  // beyond it nothing exact is needed
  void SetStartPoint(const QORMathPoint& iPoint);                // among equal minima the nearest to it
  void ReplaceBody(QORBody* iBody);                              // body 1 of the next run
  int RunOperator() override;

  double GetDistance() const { return _distance; }
  void GetPoints(QORPoint*& oFirst, QORPoint*& oSecond);            // new points of the factory
  void GetSupportCells(QORCell*& oFirst, QORCell*& oSecond) const;  // the lowest cells that hold them

  // Accepted, without effect.
  void SetPointComputationMode(int) {}  // the points come in any case

 private:
  struct Targets;
  std::unique_ptr<Targets> _targets;
  QORListPtrQORGeometry _first, _second;
  double _limit = std::numeric_limits<double>::infinity(), _distance = 0;
  std::unique_ptr<QORMathPoint> _start;
  QORMathPoint _points[2];
  QORCell* _cells[2] = {nullptr, nullptr};
};

// With iRun 0 it is computed at once, and a further run does no harm.
QORExport QORDistanceMinBodyBody* QORCreateDistanceMinTopo(QORGeoFactory* iFactory, const QORTopData& iData,
                                                           QORBody* iBody1, QORBody* iBody2, int iRun = 1);
QORExport QORDistanceMinBodyBody* QORCreateDistanceBodyBody(QORGeoFactory* iFactory, const QORTopData& iData,
                                                            QORBody* iBody1, QORBody* iBody2, int = 2, int = 2,
                                                            int iRun = 0);
QORExport QORDistanceMinBodyBody* QORCreateDistanceBodyBodyOp(QORGeoFactory* iFactory, const QORTopData& iData,
                                                              const QORListPtrQORCell& iCells1,
                                                              const QORListPtrQORCell& iCells2);
QORExport QORDistanceMinBodyBody* QORCreateDistanceBodyBodyLight(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                 QORBody* iBody1, QORBody* iBody2, int = 0, int = 0,
                                                                 int iRun = 1);

/// Distance from points to a body or to some cells; of a solid negative inside.
class QORExport QORDistancePointBody : public QORTopOperator {
  QORVUXDeclareMetaClass(QORDistancePointBody);

 public:
  QORDistancePointBody(QORGeoFactory* iFactory, const QORTopData& iData, const QORListPtrQORGeometry& iTarget);
  ~QORDistancePointBody() override;
  void SetPoint(const QORMathPoint& iPoint) { _point = iPoint; }
  int RunOperator() override;
  double GetDistance() const { return _distance; }
  void GetClosestPoint(QORMathPoint& oPoint) const { oPoint = _foot; }
  QORCell* GetClosestCell() const { return _cell; }  // the lowest one that holds the foot

  // Accepted, without effect.
  void SetComputationMode(int) {}

 private:
  struct Target;
  std::unique_ptr<Target> _target;
  QORListPtrQORGeometry _objects;
  QORMathPoint _point, _foot;
  double _distance = 0;
  QORCell* _cell = nullptr;
};

QORExport QORDistancePointBody* QORCreateDistancePointBody(QORBody* iBody, const QORTopData& iData);
QORExport QORDistancePointBody* QORCreateDistancePointBody(const QORListPtrQORCell& iCells, const QORTopData& iData);
inline QORDistancePointBody* QORPGMCreateDistancePointBody(QORBody* iBody, const QORTopData& iData) {
  return QORCreateDistancePointBody(iBody, iData);
}

/// Length along a wire between two point bodies on it, positive with its travel direction.
class QORExport QORLengthFromBodyOnWire : public QORTopOperator {
  QORVUXDeclareMetaClass(QORLengthFromBodyOnWire);

 public:
  QORLengthFromBodyOnWire(QORGeoFactory* iFactory, QORBody* iFrom, QORBody* iTo, QORBody* iWire, int iRun = 0);
  int RunOperator() override;
  double GetDistance(void* = 0, void* = 0) const { return _length; }

 private:
  QORBody *_from, *_to, *_wire;
  double _length = 0;
};

QORExport QORLengthFromBodyOnWire* QORCreateLengthFromBodyOnWire(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                 QORBody* iFrom, QORBody* iTo, QORBody* iWire,
                                                                 int iRun = 0);

/// A fast area, for sorting and weighting.
class QORExport QORMassProperties3DAPP {
 public:
  explicit QORMassProperties3DAPP(QORGeometry* iBodyOrFace) : _object(iBodyOrFace) {}
  double GetArea() const;

  // Accepted, without effect.
  void SetAccuracy(double) {}  // relative; it is always better than asked for

 private:
  QORGeometry* _object;
};

QORExport QORMassProperties3DAPP* QORCreateMassProperties3DAPP(const QORTopData& iData, QORGeometry* iBodyOrFace);

/// By how much a solid has grown on the way from one body to another. Only the faces are measured that they do not
/// share. 0 when one of them is open.
QORExport double QORVolumeChange(QORBody* iBefore, QORBody* iAfter);

/// Largest distances between the geometries that a cell stands for: of an edge its curve and those on its faces, of a
/// vertex the ends of its edges.
class QORExport QORComputeGap : public QORTopOperator {
  QORVUXDeclareMetaClass(QORComputeGap);

 public:
  QORComputeGap(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
  void SetCells(const QORListPtrQORCell& iCells) { _cells = iCells; }  // preset: all
  void SetEdgeMode(short iOn) { _edges = iOn; }
  void SetVertexMode(short iOn) { _vertices = iOn; }
  int RunOperator() override;
  double GetGap(QORCell* iCell) const;  // 0 when it was not asked for
  double GetMaxEdgeGap() const { return GetMaxGap(1); }
  double GetMaxVertexGap() const { return GetMaxGap(0); }

 private:
  double GetMaxGap(int iDimension) const;
  QORBody* _body;
  QORListPtrQORCell _cells;
  bool _edges = true, _vertices = true;
  std::vector<std::pair<QORCell*, double>> _gaps;
};

QORExport QORComputeGap* QORCreateComputeGap(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
