#pragma once
#include "Maths/PointSets.h"
#include "QORUnFoldedAeroReportLaw.h"
#include "Topology/Operator.h"

/// Finds the part of a wire that stands over another one: each of its places has a foot there, square to the target.
/// The result is that part, the wire itself when it is all of it. Afterwards it tells which places answer to each
/// other.
class QORExport QORProjectionWireWire : public QORTopOperator {
  QORVUXDeclareMetaClass(QORProjectionWireWire);

 public:
  using QORTopOperator::QORTopOperator;

  /// Point bodies on the source and on the target: that part of the source is taken. Preset: the longest one.
  virtual void SetInitPoints(QORBody* iOnSource, QORBody* iOnTarget) = 0;
  virtual QORWire* GetWire1() = 0;  // source
  virtual QORWire* GetWire2() = 0;  // target

  // After the run. Edges count from 1, in the order of their wire.
  virtual void GetInitCellNumbers(int& oEdge1, int& oEdge2) = 0;  // those of the initial points
  /// For each edge of the source: places (parameter, edge) on it, those that answer on the target, and from which of
  /// them on another edge of the target answers. The caller deletes the lists and their sets.
  virtual long GetMarchSets(QORListPtrQORMathSetOfPointsND*& oSource, QORListPtrQORMathSetOfPointsND*& oTarget,
                            QORListPtrQORMathSetOfPointsND*& oBreaks) = 0;
  virtual long CreateVertexOnWire1(double iParam, double iEdge, QORBody*& oPoint) = 0;
  virtual long EvalPointOnWire1(double iParam, double iEdge, QORMathPoint& oPoint) = 0;
  virtual long CreateVertexOnWire2(double iParam, double iEdge, QORBody*& oPoint) = 0;
  virtual long EvalPointOnWire2(double iParam, double iEdge, QORMathPoint& oPoint) = 0;
  virtual long MapVertex(QORUnFoldedVertex* iOnSource, QORUnFoldedVertex*& oOnTarget) = 0;  // the caller's

  // Accepted, without effect.
  virtual void SetSupports(QORBody*, QORBody*) {}
  virtual void SetSamplingOptimization(unsigned char) {}
  virtual void SetSamplingMode(int) {}
};
QORExport QORProjectionWireWire* QORCreateProjectionWireWire(QORGeoFactory* iFactory, const QORTopData& iData,
                                                             QORBody* iSource, QORBody* iTarget);

/// A wire that lies on a shell, cut into more edges where planes cross it.
class QORExport QORDisconnectWireFromSetOfPlane : public QORTopOperator {
  QORVUXDeclareMetaClass(QORDisconnectWireFromSetOfPlane);

 public:
  using QORTopOperator::QORTopOperator;
};
/// Plane bodies; the boundary is only kept with the record.
QORExport QORDisconnectWireFromSetOfPlane* QORCreateDisconnectWireFromSetOfPlane(
    QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire, QORBody* iShell, QORBody* iBoundary,
    const QORListPtrQORIVUXObject* iPlanes);
