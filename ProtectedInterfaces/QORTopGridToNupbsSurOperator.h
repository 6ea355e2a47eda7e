#pragma once
#include "Topology/Operator.h"

class QORKnotVector;
class QORMathGridOfPoints;

/// Gives the surface of a face new control points and knots, in place: the face keeps its identity, its edges follow.
/// The body is a single face on a spline surface without weights. There is no result body.
///
/// Run: 0 done; 1 not a body of one face; 2 knots and grid do not fit, or a point is no number; 3 another kind of
/// surface; 10 the face has no surface.
class QORExport QORTopGridToNupbsSurOperator : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopGridToNupbsSurOperator);

 public:
  QORTopGridToNupbsSurOperator(QORGeoFactory* iFactory, const QORTopData& iData) : QORTopOperator(iFactory, iData) {}
  virtual long GetNupbsSurface(QORSurface*& oSurface) = 0;  // that of the face; null before a run
};

/// Grid and knots are copied. Null without a factory; other faults show when it runs.
QORExport QORTopGridToNupbsSurOperator* QORCreateTopGridToNupbsSurOperator(
    QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORCell* iFace, const QORMathGridOfPoints& iGrid,
    const QORKnotVector* iU, const QORKnotVector* iV);
