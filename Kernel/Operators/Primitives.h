#pragma once
#include <vector>

#include "Geometry/Curves.h"
#include "Geometry/Surfaces.h"
#include "Topology/Operator.h"

class QORMathDirection;

// ---------------------------------------------------------------- vertices

/// One vertex on the given point object, which may then be removed from the factory: it lives on with the vertex.
class QORExport QORVertexOperator : public QORTopOperator {
  QORVUXDeclareMetaClass(QORVertexOperator);

 public:
  QORVertexOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORPoint* iPoint);
  int RunOperator() override;
  QORVertex* GetVertex() const { return _vertex; }

 private:
  QORPoint* _point;
  QORVertex* _vertex = nullptr;
};
QORExport QORVertexOperator* QORCreateTopVertex(QORGeoFactory* iFactory, const QORTopData& iData, QORPoint* iPoint);
QORExport QORVertexOperator* QORPGMCreateTopVertex(QORGeoFactory* iFactory, const QORTopData& iData, QORPoint* iPoint);
QORExport QORBody* QORCreateVertex(QORGeoFactory* iFactory, const QORTopData& iData, QORPoint* iPoint);
QORExport QORBody* QORCreateVertex(QORGeoFactory* iFactory, const QORTopData& iData, const QORMathPoint& iPoint);
QORExport QORBody* QORCreateTopPointXYZ(QORGeoFactory* iFactory, const QORTopData& iData, double iX, double iY,
                                        double iZ);

// ---------------------------------------------------------------- wires

/// A wire with one edge for each curve, in the order given.
class QORExport QORTopWire : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopWire);

 public:
  /// Direction 0: found from the ends.
  struct Part {
    QORCurve* curve;
    QORCrvLimits limits;
    short direction;
  };
  QORTopWire(QORGeoFactory* iFactory, const QORTopData& iData, std::vector<Part> iParts);
  int RunOperator() override;
  QORWire* GetWire() const { return _wire; }

 private:
  std::vector<Part> _parts;
  QORWire* _wire = nullptr;
};
/// Direction -1: the curve is run backwards. Neighbouring ends, last and first too, become one vertex within ten times
/// the resolution; a wider gap is an error.
QORExport QORTopWire* QORCreateTopWire(QORGeoFactory* iFactory, const QORTopData& iData, int iNumber,
                                       QORCurve* const* iCurves, const QORCrvLimits* iLimits, const short* iDirections);
/// Without directions they are found from the ends.
QORExport QORTopWire* QORCreateTopOldWire(QORGeoFactory* iFactory, const QORTopData& iData, int iNumber,
                                          QORCurve* const* iCurves, const QORCrvLimits* iLimits,
                                          const short* iDirections = 0);

/// A wire of one edge, on the curve's own limits.
class QORExport QOREdgeOperator : public QORTopWire {
  QORVUXDeclareMetaClass(QOREdgeOperator);

 public:
  QOREdgeOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORCurve* iCurve, QORBody* = 0);
};

/// Straight wires. End vertices made from given ones are reported as created from them.
QORExport QORTopOperator* QORCreateTopLineOperatorFromPoints(QORGeoFactory* iFactory, const QORTopData& iData,
                                                             QORBody* iFrom, QORBody* iTo);
QORExport QORTopOperator* QORCreateTopLineFromDirection(QORGeoFactory* iFactory, const QORTopData& iData,
                                                        QORBody* iFrom, const QORMathDirection& iDirection,
                                                        double iLength);
/// From the point along the oriented normal of the shell below it; no result when it has no foot there.
QORExport QORTopOperator* QORCreateTopLineOperatorNormalToShell(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                QORBody* iPoint, QORBody* iShell, double iLength);

/// One smooth edge through points, on a support laid on it.
class QORExport QORTopSplineOperator : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopSplineOperator);

 public:
  QORTopSplineOperator(QORGeoFactory* iFactory, const QORTopData& iData, std::vector<QORBody*> iPoints,
                       std::vector<QORMathVector> iTangents, std::vector<QORMathVector> iSeconds,
                       std::vector<int> iKinds);
  void SetSupport(QORBody* iShell);
  int RunOperator() override;

 private:
  std::vector<QORBody*> _points;
  std::vector<QORMathVector> _tangents, _seconds;
  std::vector<int> _kinds;
  QORBody* _support = nullptr;
};
/// Kind of a point: 0 free, 1 or 2 its tangent is imposed. A second derivative of zero is free.
QORExport QORTopSplineOperator* QORCreateTopSplineOperator(QORGeoFactory* iFactory, const QORTopData& iData,
                                                           int iNumber, QORBody* const* iPoints,
                                                           const QORMathVector* iTangents,
                                                           const QORMathVector* iSeconds, const int* iKinds);

// ---------------------------------------------------------------- skins and solids

/// One face on a surface: within limits, or inside a closed contour of curves on it. It survives the surface object.
class QORExport QORTopSkin : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopSkin);

 public:
  QORTopSkin(QORGeoFactory* iFactory, const QORTopData& iData, QORSurface* iSurface, const QORSurLimits* iLimits);
  QORTopSkin(QORGeoFactory* iFactory, const QORTopData& iData, int iNumber, QORPCurve* const* iCurves,
             const QORCrvLimits* iLimits, const short* iDirections);
  int RunOperator() override;
  void SetResultInTargetBody(QORBody* ioBody) { _target = ioBody; }  // the face is added to it as a shell

 private:
  QORSurface* _surface;
  QORSurLimits _limits;
  std::vector<QORTopWire::Part> _borders;
  QORBody* _target = nullptr;
};
QORExport QORTopSkin* QORCreateTopSkin(QORGeoFactory* iFactory, const QORTopData& iData, QORSurface* iSurface,
                                       const QORSurLimits* iLimits = 0, int = 0);
/// Edge k lies on curve k.
QORExport QORTopSkin* QORCreateTopSkin(QORGeoFactory* iFactory, const QORTopData& iData, QORSurface* iSurface,
                                       int iNumber, QORPCurve* const* iCurves, const QORCrvLimits* iLimits,
                                       const short* iDirections);
QORExport QORBody* QORCreateSkin(QORGeoFactory* iFactory, const QORTopData& iData, QORSurface* iSurface,
                                 const QORSurLimits& iLimits);

class QORExport QORSkinOperator : public QORTopSkin {
  QORVUXDeclareMetaClass(QORSkinOperator);

 public:
  QORSkinOperator(QORGeoFactory* iFactory, const QORTopData& iData, int iNumber, QORPCurve* const* iCurves,
                  const QORCrvLimits* iLimits, const short* iDirections);
  QORSkinOperator(QORGeoFactory* iFactory, QORBody* ioInto, int iFreeze, QORVUXJournalList* iJournal, int iNumber,
                  QORPCurve* const* iCurves, const QORCrvLimits* iLimits, const short* iDirections);
};

/// A round plate in a plane.
QORExport QORBody* QORCreateCircularBody(QORGeoFactory* iFactory, const QORMathPoint& iCentre, QORPlane* iPlane,
                                         double iRadius, const QORTopData& iData, int = 0);

/// A solid box in any position, from one corner and its three neighbours: all four are places. Others than a box's are
/// refused.
class QORExport QORSolidCuboid : public QORTopOperator {
  QORVUXDeclareMetaClass(QORSolidCuboid);

 public:
  QORSolidCuboid(QORGeoFactory* iFactory, const QORTopData& iData, const QORMathPoint& iCorner,
                 const QORMathPoint& iFirst, const QORMathPoint& iSecond, const QORMathPoint& iThird);
  int RunOperator() override;

 private:
  QORMathPoint _corners[4];
};

/// Bodies made from a few numbers and other bodies.
class QORExport QORIBasicBodyFactory {
 public:
  explicit QORIBasicBodyFactory(QORGeoFactory* iFactory) : _factory(iFactory) {}
  /// Kind 5: a plane face through the point, square to the wire there and larger than the model.
  QORBody* CreatePlane(const QORTopData& iData, int iKind, int, QORBody* iPoint, QORBody* iWire, const void* = 0,
                       const void* = 0, const void* = 0, const void* = 0, const void* = 0, short = 1, int = 0, int = 0);

 private:
  QORGeoFactory* _factory;
};

/// The face of a body on a spline surface without weights.
class QORExport QORTopSurToNurbsSurOperator : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopSurToNurbsSurOperator);

 public:
  QORTopSurToNurbsSurOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORFace* iFace);
  // 0 = accepted.
  long SetTolerance(double iTolerance);
  long SetContinuity(int iOrder);  // 2 (preset)
  int RunOperator() override;

  // Accepted, without effect.
  long SetNonRational() { return 0; }  // there are never weights

 private:
  QORFace* _face;
  double _tolerance;
  int _continuity = 2;
};
QORExport QORTopSurToNurbsSurOperator* QORCreateTopSurToNurbsSurOperator(QORGeoFactory* iFactory,
                                                                         const QORTopData& iData, QORBody* iBody,
                                                                         QORFace* iFace);
