#pragma once
#include <vector>

#include "QORFlattenerODFStrategyNew.h"
#include "Topology/Body.h"

/// How the plating of a ship lies, and where it must be cut.
struct HullAnalysis {
  /// The vector along the ship and the normal of its plane of symmetry, refused when they tell no direction. A strip is
  /// left out on either side of a station.
  HullAnalysis(QORBody* iPlating, const QORMathPoint& iOrigin, const QORMathVector& iAlong,
               const QORMathVector& iSymmetry, double iStrip);

  QORFlattenerODFStrategyNew::Frame frame;  // along the main axis nearest to the ship's own
  QORFlattenerODFStrategyNew::Frame given;  // the ship's own, which need not be square
  std::vector<double> stations;             // along the frame's length axis, ascending, at least a strip apart
  void TakeGivenFrame();                    // refused unless it is square
  /// Flat bulkheads, in planes across the ship.
  QORListPtrQORCell FindTransverseFaces() const;

 private:
  QORBody* _plating;
  void ComputeWorkingFrame(double iStrip);  // from the given one
  void ComputeStations(double iStrip);
  QORListPtrQORCell FindFoldEdges(const QORListPtrQORCell& iTransverse) const;  // there the plating turns back
  bool IsAcross(QORFace* iFace) const;
  bool IsFold(QOREdge* iEdge) const;
  double StationOf(const QORMathPoint& iPoint) const { return (iPoint - frame.origin) * frame.length; }
};
