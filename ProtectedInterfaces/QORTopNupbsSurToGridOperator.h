#pragma once
#include "Topology/Operator.h"

class QORKnotVector;
class QORMathGridOfPoints;

/// Reads control points and knots of the surface of a face. The body is a single face on a spline surface without
/// weights. There is no result body.
///
/// Run: 0 done; 1 not a body of one face, or no surface came out; 2 another kind of surface; 10 the face has no
/// surface, or an error was raised.
class QORExport QORTopNupbsSurToGridOperator : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopNupbsSurToGridOperator);

 public:
  QORTopNupbsSurToGridOperator(QORGeoFactory* iFactory, const QORTopData& iData) : QORTopOperator(iFactory, iData) {}
  virtual long GetGridOfPoints(QORMathGridOfPoints& ioGrid) = 0;                        // unchanged without a run
  virtual long GetKnotVectors(const QORKnotVector*& oU, const QORKnotVector*& oV) = 0;  // 1 and null without a run
  virtual long GetNupbsSurface(QORSurface*& oSurface) = 0;  // stays in the factory when the operator is gone
};

/// Null without a factory; other faults show when it runs.
QORExport QORTopNupbsSurToGridOperator* QORCreateTopNupbsSurToGridOperator(QORGeoFactory* iFactory,
                                                                           const QORTopData& iData, QORBody* iBody,
                                                                           QORCell* iFace);
