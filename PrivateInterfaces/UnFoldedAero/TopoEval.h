#pragma once
// Small questions about points on wires. Point bodies hold one vertex; what is made belongs to the caller. Results are
// negative when an answer is impossible, and then outputs stay as they were.
#include "QORUnFoldedAeroTools.h"

class QORExport QORUnFoldedAeroTopoEval : public QORPGMUnFoldedAeroTopoEval {
 public:
  long SetBuildParams(QORGeoFactory* iFactory, const QORTopData& iData) override;
  long GetSupportGeoFromVertexOnCurve(QORBody* iWire, QORBody* iPoint, WireParm& oParm) const override;

  /// From the middle of the box round one body to that of the other: between two points, the way.
  static long DistanceTo(QORBody* iFrom, QORBody* iTo, QORMathVector& oVector);
  /// In travel direction, as long as the derivative of the curve.
  static long TangentFromWirePt(QORBody* iWire, QORBody* iPoint, QORMathVector& oTangent);
  /// The nearest foot, square to the wire. Without one the projection is null.
  static long ProjectPointOnWire(QORGeoFactory* iFactory, QORBody* iPoint, QORBody* iWire, QORBody*& oProjection,
                                 const QORTopData& iData);
  static long WireDuplication(QORGeoFactory* iFactory, QORBody* iWire, QORBody*& oWire, const QORTopData& iData);
  /// One smooth edge on a support from the first point to the second. Tangents that are zero run along the chord, and
  /// none points backwards.
  static long CreateEdgesOnSupportFromTowPointsAndTangents(QORGeoFactory* iFactory, QORBody* iPoint1, QORBody* iPoint2,
                                                           const QORMathVector& iTangent1,
                                                           const QORMathVector& iTangent2, QORBody* iSupport,
                                                           QORBody*& oWire, const QORTopData& iData);
  /// A copy of the wire takes its place and becomes part of a body that is still being built: edges of that body which
  /// end at the two points end at the wire from now on. Its start goes with the nearer point, else with the second one.
  static long ExtremitiesWireMerger(QORGeoFactory* iFactory, QORBody*& ioWire, QORBody* iPoint1, QORBody* iPoint2,
                                    QORBody* ioBody, const QORTopData& iData);

 private:
  QORGeoFactory* _factory = nullptr;
  QORTopData _data;
};
