#pragma once
// The curves of a wire as one: a place is the rank of a curve, from 0, and a parameter on it; or, for the whole wire,
// an abscissa from 0 to 1, proportional to length.
#include <vector>

#include "Geometry/Parameters.h"
#include "Topology/Body.h"

class QORFrFCompositeCurve;
class QORSoftwareConfiguration;

/// A place on a composite curve.
class QORExport QORFrFCCvParam {
 public:
  QORFrFCCvParam() = default;
  QORFrFCCvParam(int iRank, const QORCrvParam& iParam) : _rank(iRank), _param(iParam) {}
  int GetRank() const { return _rank; }  // from 0
  const QORCrvParam& GetParam() const { return _param; }

 private:
  int _rank = 0;
  QORCrvParam _param;
};

class QORExport QORFrFCompositeCurve {
 public:
  int GetNumberOfCurves() const { return _curves.Size(); }
  QOREdgeCurve* GetCurve(int iRank) const;                         // from 0
  QOREdgeCurve* GetCurve(int iRank, QORCrvLimits& oLimits) const;  // with the part that the edge uses
  short GetOrientation(int iRank) const;                           // +1 when the curve runs with the wire
  const QORListPtrQORCurve* GetCurves() const { return &_curves; }
  const QORListPtrQOREdge* GetEdges() const { return &_edges; }
  void Remove() { delete this; }

  // Accepted, without effect.
  void SetConfiguration(QORSoftwareConfiguration*) {}

 private:
  friend QORExport QORFrFCompositeCurve* CreateCompositeCurve(QORBody*, int, int);
  QORFrFCompositeCurve() = default;
  QORListPtrQOREdge _edges;
  QORListPtrQORCurve _curves;
  std::vector<short> _orientations;
  std::vector<QORCrvLimits> _limits;
};
/// Of the edges of a wire, in its order; null when the body has no wire.
QORExport QORFrFCompositeCurve* CreateCompositeCurve(QORBody* iWire, int = -1, int = -1);

/// Lengths along a composite curve. Keeps what it needs of it.
class QORExport QORFrFCompositeCurveMapping {
 public:
  double GetLength() const { return _length; }
  double GetAbscissa(int iRank, const QORCrvParam& iParam) const;
  double GetAbscissa(const QORFrFCCvParam& iPlace) const { return GetAbscissa(iPlace.GetRank(), iPlace.GetParam()); }
  /// At a joint the curve with this rank is taken when it begins or ends there, else the later one.
  long GetParam(double iAbscissa, QORFrFCCvParam& oPlace, int iImposed = -1) const;
  long EvalPoint(double iAbscissa, QORMathPoint& oPoint) const;
  long EvalTangent(double iAbscissa, QORMathVector& oTangent, int iImposed = -1) const;  // unit, along the wire
  /// Curve i lies between entries i and i + 1, both from 0; the caller frees the array.
  void GetJunctions(int& oCount, double*& oAbscissas) const;
  void Remove() { delete this; }

 private:
  friend QORExport QORFrFCompositeCurveMapping* CreatePreciseCompositeCurveMapping(const QORFrFCompositeCurve*);
  QORFrFCompositeCurveMapping() = default;
  struct Piece {
    QOREdgeCurve* curve;
    short orientation;
    std::vector<double> params, lengths;  // ascending, the lengths from the low end
    double LengthAt(double iParam) const;
    double ParamAt(double iLength) const;
  };
  std::vector<Piece> _pieces;
  std::vector<double> _joints;  // abscissas
  double _length = 0;
};
QORExport QORFrFCompositeCurveMapping* CreatePreciseCompositeCurveMapping(const QORFrFCompositeCurve* iCurve);
inline QORFrFCompositeCurveMapping* QORPGMCreatePreciseCompositeCurveMapping(const QORFrFCompositeCurve* iCurve) {
  return CreatePreciseCompositeCurveMapping(iCurve);
}

/// The place of a composite curve that is nearest to a point.
class QORExport QORFrFDistanceMin {
 public:
  void GetParam(QORFrFCCvParam& oPlace) const { oPlace = _place; }
  double GetDistance() const { return _distance; }
  void Remove() { delete this; }

 private:
  friend QORExport QORFrFDistanceMin* CreateDistanceMin(QORGeoFactory*, const QORMathPoint&, QORFrFCompositeCurve*,
                                                        int);
  QORFrFCCvParam _place;
  double _distance = 0;
};
QORExport QORFrFDistanceMin* CreateDistanceMin(QORGeoFactory* iFactory, const QORMathPoint& iPoint,
                                               QORFrFCompositeCurve* iCurve, int = 1);
