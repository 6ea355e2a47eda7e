#pragma once
#include <vector>

#include "Maths/PointVector.h"

/// A box along the axes of the model. Empty until something is added.
class QORExport QORMathBox {
 public:
  QORMathBox() = default;
  QORMathBox(const QORMathPoint& iLow, const QORMathPoint& iHigh);

  bool IsEmpty() const { return _low[0] > _high[0]; }
  void AddPoint(const QORMathPoint& iPoint);
  void AddBox(const QORMathBox& iBox);

  // Asking for limits of an empty box raises.
  QORMathPoint GetLow() const;
  QORMathPoint GetHigh() const;
  void GetExtremities(double& oXMin, double& oXMax, double& oYMin, double& oYMax, double& oZMin, double& oZMax) const;
  QORMathPoint GetBoxCenter() const;
  void GetSides(double& oX, double& oY, double& oZ) const;
  double GetDiagonal() const;
  double Volume() const;  // 0 when empty

  void LocalScale(double iFactor);  // about the centre
  void Inflate(double iDistance);   // on every side; a negative distance may leave nothing

  bool IsContaining(const QORMathPoint& iPoint, double iTolerance = 0) const;
  bool IsContaining(const QORMathBox& iBox) const;
  bool IsIntersecting(const QORMathBox& iBox, double iTolerance = 0) const;
  double SquareDistanceTo(const QORMathPoint& iPoint) const;
  double SquareDistanceTo(const QORMathBox& iBox) const;

 private:
  void Check() const;
  double _low[3] = {QORdoubleMax, QORdoubleMax, QORdoubleMax};
  double _high[3] = {-QORdoubleMax, -QORdoubleMax, -QORdoubleMax};
};

/// A box along axes of its own: a corner, three unit axes, an extent along each.
class QORExport QORMathOBBBase {
 public:
  /// Tight box of the points, along their principal axes. Congruent sets get boxes that correspond: equal moments and
  /// the senses of the axes are decided by third moments. 0, or negative without points.
  long DefineElements(const QORListValQORMathPoint& iPoints);
  /// The same for what is known by samples that stand for pieces of its length, area or volume: the samples and their
  /// weights give the axes, the other points the extents.
  long DefineElements(const std::vector<QORMathPoint>& iSamples, const std::vector<double>& iWeights,
                      const std::vector<QORMathPoint>& iHull);

  const QORMathVector& GetAxis(int iRank) const { return _axes[iRank - 1]; }  // 1 longest spread … 3 shortest
  const QORMathPoint& GetPoint() const { return _corner; }
  const QORMathVector& GetExtents() const { return _extents; }  // along the axes
  void SetExtents(const QORMathPoint& iCorner, const QORMathVector& iExtents);
  long GetCorners(QORMathPoint oCorners[8]) const;  // corner 1 + i + 2j + 4k at i, j, k extents along the axes
  QORMathVector UVWtoXYZv(const QORMathVector& iAlongAxes) const;
  QORMathBox GetBox() const;
  void Inflate(double iDistance);
  bool IsContaining(const QORMathPoint& iPoint, double iTolerance = 0) const;
  double SquareDistanceTo(const QORMathPoint& iPoint) const;

 private:
  QORMathPoint _corner;
  QORMathVector _axes[3] = {QORMathI, QORMathJ, QORMathK}, _extents;
};

class QORExport QORMathOBB : public QORMathOBBBase {};

/// Several oriented boxes taken as one region.
class QORExport QORMathOBBCloud {
 public:
  void Add(const QORMathOBB& iBox) { _boxes.push_back(iBox); }
  void Inflate(double iDistance);
  bool IsContaining(const QORMathPoint& iPoint, double iTolerance = 0) const;
  double SquareDistanceTo(const QORMathPoint& iPoint) const;
  double SquareDistanceTo(const QORMathOBBCloud& iCloud) const;  // never more than the true one: for ranking
  QORMathBox GetBox() const;

 private:
  std::vector<QORMathOBB> _boxes;
};
