#pragma once
#include <map>
#include <vector>

#include "Base/Collection.h"
#include "Maths/PointVector.h"
#include "Maths/Tolerance.h"

class QORMathBox;

/// Whole numbers, counted from 0.
class QORExport QORMathSetOfLongs {
 public:
  void Add(int iValue) { _values.push_back(iValue); }
  void InsertAt(int iPosition, int iValue) { _values.insert(_values.begin() + iPosition, iValue); }
  int& operator[](int iPosition) { return _values[iPosition]; }
  int operator[](int iPosition) const { return _values[iPosition]; }
  int GetNumber() const { return int(_values.size()); }
  int* GetElements() const;  // a copy; the caller frees it

 private:
  std::vector<int> _values;
};

/// Vectors, counted from 0.
class QORExport QORMathSetOfVectors {
 public:
  void Add(const QORMathVector& iVector) { _vectors.push_back(iVector); }
  void InsertAt(int iPosition, const QORMathVector& iVector) { _vectors.insert(_vectors.begin() + iPosition, iVector); }
  QORMathVector& operator[](int iPosition) { return _vectors[iPosition]; }
  const QORMathVector& operator[](int iPosition) const { return _vectors[iPosition]; }
  int GetNumber() const { return int(_vectors.size()); }

 private:
  std::vector<QORMathVector> _vectors;
};

/// Points of any dimension, counted from 0. Coordinates lie one after the other, point after point.
class QORExport QORMathSetOfPointsND {
 public:
  explicit QORMathSetOfPointsND(int iDimension = 3, int iCapacity = 10);
  virtual ~QORMathSetOfPointsND();

  int GetDimension() const { return _dimension; }
  int GetNumberOfPoints() const { return int(_coords.size()) / _dimension; }
  bool IsPeriodic() const { return _periodic; }
  void SetPeriodic(bool iYes) { _periodic = iYes; }
  double* GetCoordinates() { return _coords.data(); }
  const double* GetCoordinates() const { return _coords.data(); }

  void GetPoint(int iPosition, double* oPoint) const;
  void GetPoint(int iPosition, QORMathPoint& oPoint) const;  // missing coordinates are 0
  // Walk: for (set.SetCursor(); ; ) { set.GetPoint(p); … if (!set.Next()) break; }
  void SetCursor(int iPosition = 0) { _cursor = iPosition; }
  void GetPoint(double* oPoint) const { GetPoint(_cursor, oPoint); }
  void GetPoint(QORMathPoint& oPoint) const { GetPoint(_cursor, oPoint); }
  bool Next() { return ++_cursor < GetNumberOfPoints(); }  // false past the end

  void AddPoint(const double* iPoint) { InsertPoint(iPoint, GetNumberOfPoints()); }
  void AddPoint(const QORMathPoint& iPoint) { InsertPoint(iPoint, GetNumberOfPoints()); }
  void InsertPoint(const double* iPoint, int iBefore);
  void InsertPoint(const QORMathPoint& iPoint, int iBefore);
  void ReplacePoint(const double* iPoint, int iPosition);  // beyond the end: the set grows
  void ReplacePoint(const QORMathPoint& iPoint, int iPosition);
  void ReplacePoints(const QORMathSetOfPointsND& iSet);  // takes its points in place of the own ones
  void RemovePoint(int iPosition);
  void RemovePoints(const QORMathSetOfLongs& iPositions);  // as they were before the call
  void AddSet(const QORMathSetOfPointsND& iSet);
  void Resize(int iNumber);  // new points are 0
  void Reset() { Resize(0); }
  void AutoInvert();           // the last one comes first
  void Sort(int iCoordinate);  // ascending; equals keep their order

  double Length() const;  // of the polyline
  /// Position of the nearest point, the first one on ties; -1 in an empty set.
  int DistanceMin(const double* iPoint, const QORTolerance& iTolerance, double& oDistance) const;
  void BoundingBox(QORMathBox& oBox) const;
  /// Of each run of points closer than the tolerance the first stays; the last point of the set stays too.
  void RemoveMultiplePoints(double iTolerance, int = 0);
  /// Drops points that lie within the tolerance of the remaining polyline. oKept: old positions of those that stay.
  void Simplify(double iTolerance, QORMathSetOfLongs* oKept = 0);
  /// Do all points lie on one circle, on one line? Only the listed coordinates count.
  bool FindCircle(const int iCoordinates[3], double, double, const QORTolerance& iTolerance) const;
  bool IsLinear(int iNumber, const int* iCoordinates, const QORTolerance& iTolerance) const;

 protected:
  /// What derived sets hold for each point follows these: a point came in at a position; those listed stay, in this
  /// order.
  virtual void Inserted(int iPosition, int iNumber);
  virtual void Kept(const std::vector<int>& iPositions);

 private:
  void Keep(const std::vector<int>& iPositions);
  std::vector<double> _coords;
  int _dimension, _cursor = 0;
  bool _periodic = false;
};

QORDeclareListPtr(QORMathSetOfPointsND);

/// A set with one vector for each point, zero when none was given.
class QORExport QORMathSetOfPointsNDWithVectors : public QORMathSetOfPointsND {
 public:
  using QORMathSetOfPointsND::QORMathSetOfPointsND;
  void GetVector(int iPosition, double* oVector) const;
  void GetVector(int iPosition, QORMathVector& oVector) const;
  void SetVector(int iPosition, const double* iVector);
  void SetVector(int iPosition, const QORMathVector& iVector);

 protected:
  void Inserted(int iPosition, int iNumber) override;
  void Kept(const std::vector<int>& iPositions) override;

 private:
  std::vector<double> _vectors;
};

/// A set with a tangent at each end; zero = not given.
class QORExport QORMathSetOfPointsNDTwoTangents : public QORMathSetOfPointsNDWithVectors {
 public:
  using QORMathSetOfPointsNDWithVectors::QORMathSetOfPointsNDWithVectors;
  const QORMathVector& GetFirstTangent() const { return _first; }
  const QORMathVector& GetLastTangent() const { return _last; }
  void SetFirstTangent(const QORMathVector& iTangent) { _first = iTangent; }
  void SetLastTangent(const QORMathVector& iTangent) { _last = iTangent; }

 private:
  QORMathVector _first, _last;
};

/// Pairs of a value and a number, in increasing value, equals in order of insertion; counted from 0.
class QORExport QORMathSortedArray {
 public:
  void Insert(double iValue, int iNumber) { _pairs.emplace(iValue, iNumber); }
  int GetNumber() const { return int(_pairs.size()); }
  double GetValue(int iPosition) const { return At(iPosition)->first; }
  int GetInteger(int iPosition) const { return At(iPosition)->second; }

 private:
  std::multimap<double, int>::const_iterator At(int iPosition) const;
  std::multimap<double, int> _pairs;
};

/// A table of points, counted from 0 in both directions.
class QORExport QORMathGridOfPoints {
 public:
  explicit QORMathGridOfPoints(int iNumberU = 0, int iNumberV = 0) { Resize(iNumberU, iNumberV); }
  void Resize(int iNumberU, int iNumberV);  // all points are 0 then
  void GetSize(int& oNumberU, int& oNumberV) const;
  void GetPoint(int iU, int iV, QORMathPoint& oPoint) const { oPoint = _points[iU * _numberV + iV]; }
  void SetPoint(int iU, int iV, const QORMathPoint& iPoint) { _points[iU * _numberV + iV] = iPoint; }

 private:
  std::vector<QORMathPoint> _points;
  int _numberU = 0, _numberV = 0;
};
