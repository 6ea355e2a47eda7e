#pragma once
// Rows of parallels: geodesics from places on a guide, over all faces of a support.
#include "Base/CellLists.h"
#include "Geometry/Parameters.h"
#include "Maths/PointSets.h"

class QORBody;
class QORCurve;
class QORDistanceTool;
class QORDomain;
class QORGeoFactory;
class QORLaw;
class QORSoftwareConfiguration;
class QORSurface;

/// A kind of parallel to try where geodesics do not do.
class QORExport QORAutoParallelFallback {
 public:
  explicit QORAutoParallelFallback(short iType = 0, short iSmoothing = 0, double iDeviation = -1)
      : _type(iType), _smoothing(iSmoothing), _deviation(iDeviation) {}
  short GetType() const { return _type; }  // 0 measured through space, 1 on the support
  void SetType(short iType) { _type = iType; }
  short GetSmoothing() const { return _smoothing; }  // of corners: 1 tangency, 2 curvature, else none
  void SetSmoothing(short iSmoothing) { _smoothing = iSmoothing; }
  double GetDeviation() const { return _deviation; }  // from these corners; negative: not given
  void SetDeviation(double iDeviation) { _deviation = iDeviation; }

 private:
  short _type, _smoothing;
  double _deviation;
};
QORDeclareListPtr(QORAutoParallelFallback);

/// What belongs together for the parallels of one guide edge.
class QORExport QORParallelConnectTool {
 public:
  QORParallelConnectTool(QORSoftwareConfiguration*, QORDistanceTool* iDistance, QORLaw* = 0) : _distance(iDistance) {}
  void AddAttribute(QORBody* iSupport, QORDomain*, QORDomain*, QOREdge*) { _support = iSupport; }
  void SetVariableAttribute(QORFace* iFace) { _face = iFace; }
  QORDistanceTool* GetDistanceTool() const { return _distance; }
  QORBody* GetSupport() const { return _support; }
  QORFace* GetFace() const { return _face; }  // on which the geodesics start

 private:
  QORDistanceTool* _distance;
  QORBody* _support = nullptr;
  QORFace* _face = nullptr;
};

/// Collects, over all computers it is given to, where geodesics left the support.
class QORExport QORGeodesicParallelFunction {
 public:
  void GetEndEdgeInformation(QORListPtrQOREdge& ioEdges) const;
  void AddEndEdge(QOREdge* iEdge) { _ends.AppendUnique(iEdge); }

 private:
  QORListPtrQOREdge _ends;
};

/// For each sample on a guide the places at growing distances, to the side of the distance tool; negative distances lie
/// on the other side.
class QORExport QORGeodesicAutoParallelComputer {
 public:
  QORGeodesicAutoParallelComputer(QORSoftwareConfiguration*, QORGeoFactory*, QORSurface* iSurface, QORCurve* iGuide,
                                  const QORCrvLimits&, short iEdgeInWire, short iFaceProduct,
                                  QORParallelConnectTool* iConnect, QORGeodesicParallelFunction* iFunction,
                                  const QORListValQORCrvParam& iSamples, double, const QORListPtrQORFace& iSupport)
      : _surface(iSurface),
        _guide(iGuide),
        _edgeInWire(iEdgeInWire),
        _faceProduct(iFaceProduct),
        _connect(iConnect),
        _function(iFunction),
        _samples(iSamples),
        _support(iSupport) {}
  /// Each distance is measured from the parallel before it.
  void SetListOfOffsets(const QORRawColldouble& iIncrements) { _increments = iIncrements; }
  int Run();  // 0
  /// One set for each sample, the caller's. Point n lies on parallel n, 0 being the guide; a set ends where the support
  /// does. The second sets hold u, v, the direction of the parallel and the number of the face, from 1.
  void GetResult(QORListPtrQORMathSetOfPointsND& ioPoints, QORListPtrQORMathSetOfPointsND& ioPlaces);

 private:
  QORSurface* _surface;
  QORCurve* _guide;
  short _edgeInWire, _faceProduct;
  QORParallelConnectTool* _connect;
  QORGeodesicParallelFunction* _function;
  QORListValQORCrvParam _samples;
  QORListPtrQORFace _support;
  QORRawColldouble _increments;
  std::vector<QORMathSetOfPointsND> _points, _places;
};
