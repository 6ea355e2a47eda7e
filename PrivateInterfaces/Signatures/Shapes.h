#pragma once
// Shapes of dimension 0, 1 and 2 that give random points, each place as likely as any other.
//
//   ShapeSetOf2DShapes surface(triangles);
//   PointOnFace place;
//   if (surface.GetRandomPoint(place) == S_OK) …
#include <type_traits>
#include <vector>

#include "Base/Collection.h"
#include "Base/ObjectModel.h"
#include "Base/Text.h"
#include "Maths/Numerics.h"
#include "Maths/PointVector.h"

QORDeclareListPtr(QORMathDirection);

// Places with the directions known there. Without any, a direction is (1, 0, 0).

class QORExport PointOnFace {
 public:
  PointOnFace() = default;
  PointOnFace(const QORMathPoint& iPoint, const QORMathDirection& iNormal) : _point(iPoint), _normal(iNormal) {}
  long GetPoint(QORMathPoint& oPoint) const { return oPoint = _point, S_OK; }
  long GetNormal(QORMathDirection& oNormal) const { return oNormal = _normal, S_OK; }
  const QORMathPoint& GetPoint() const { return _point; }
  const QORMathDirection& GetNormal() const { return _normal; }

 private:
  QORMathPoint _point;
  QORMathDirection _normal;
};

class QORExport PointOnEdge {
 public:
  PointOnEdge() = default;
  /// Normals of the faces on both sides, null where there is none.
  PointOnEdge(const QORMathPoint& iPoint, const QORMathDirection& iTangent, const QORMathDirection* iLeft,
              const QORMathDirection* iRight);
  long GetPoint(QORMathPoint& oPoint) const { return oPoint = _point, S_OK; }
  long GetTangent(QORMathDirection& oTangent) const { return oTangent = _tangent, S_OK; }
  // E_FAIL when there is none.
  long GetLeftFaceNormal(QORMathDirection& oNormal) const { return oNormal = _left, _hasLeft ? S_OK : E_FAIL; }
  long GetRightFaceNormal(QORMathDirection& oNormal) const { return oNormal = _right, _hasRight ? S_OK : E_FAIL; }
  const QORMathPoint& GetPoint() const { return _point; }
  const QORMathDirection& GetTangent() const { return _tangent; }
  const QORMathDirection& GetLeftFaceNormal() const { return _left; }
  const QORMathDirection& GetRightFaceNormal() const { return _right; }
  bool HasLeftFaceNormal() const { return _hasLeft; }
  bool HasRightFaceNormal() const { return _hasRight; }

 private:
  QORMathPoint _point;
  QORMathDirection _tangent, _left, _right;
  bool _hasLeft = false, _hasRight = false;
};

class QORExport PointOnVertex {
 public:
  PointOnVertex() = default;
  /// Of the edges and the faces there; the directions stay the caller's.
  PointOnVertex(const QORMathPoint& iPoint, const QORListPtrQORMathDirection& iTangents,
                const QORListPtrQORMathDirection& iNormals);
  long GetPoint(QORMathPoint& oPoint) const { return oPoint = _point, S_OK; }
  long GetNormal(QORMathDirection& oNormal) const { return oNormal = _normal, S_OK; }
  long GetTangent(QORMathDirection& oTangent) const { return oTangent = _tangent, S_OK; }
  const QORMathPoint& GetPoint() const { return _point; }
  const QORMathDirection& GetNormal() const { return _normal; }    // their mean
  const QORMathDirection& GetTangent() const { return _tangent; }  // their mean
  bool HasTangents() const { return _tangents.Size() > 0; }
  bool HasNormals() const { return _normals.Size() > 0; }

 private:
  QORMathPoint _point;
  QORListPtrQORMathDirection _tangents, _normals;
  QORMathDirection _normal, _tangent;
};

/// Where all draws come from. Each thread has a sequence of its own, and each signature starts it anew: what came
/// before, and on how many threads, does not show.
class QORExport RandomNumberGen {
 public:
  static double rand0to1();
  static void Restart();

 private:
  static thread_local QORPolyUniformRandomGenerator _RandGen;
};

// Shapes. They are counted and never change. Results are S_OK or E_FAIL.

class QORExport ShapeBase : public QORPolyRefCounted {
 public:
  virtual QORUnicodeString ID() { return QORUnicodeString(); }
  virtual short GetDimension() const = 0;
  virtual long GetCentreOfMass(QORMathPoint& oCentre) const = 0;
  virtual long GetMass(double& oMass) const = 0;
  /// Fills what Mass and CentreOfMass keep. Call it before several threads share the shape.
  virtual long ComputeMass();

  // Computed on first call.
  long Mass(double& oMass) const;
  long CentreOfMass(QORMathPoint& oCentre) const;

 private:
  bool _computed = false;
  double _mass = 0;
  QORMathPoint _centre;
};

class QORExport Shape0D : public ShapeBase {
 public:
  short GetDimension() const override { return 0; }
  long GetCentreOfMass(QORMathPoint& oCentre) const override;
  long GetMass(double& oMass) const override { return oMass = 1, S_OK; }
  virtual long GetRandomPoint(PointOnVertex& oPoint) const { return GetPoint(oPoint); }
  virtual long GetPoint(PointOnVertex& oPoint) const = 0;
};

class QORExport Shape1D : public ShapeBase {
 public:
  using Point = PointOnEdge;
  short GetDimension() const override { return 1; }
  long GetMass(double& oMass) const override { return GetLength(oMass); }
  virtual long GetRandomPoint(PointOnEdge& oPoint) const = 0;
  virtual long GetLength(double& oLength) const = 0;
};

class QORExport Shape2D : public ShapeBase {
 public:
  using Point = PointOnFace;
  short GetDimension() const override { return 2; }
  long GetMass(double& oMass) const override { return GetArea(oMass); }
  virtual long GetRandomPoint(PointOnFace& oPoint) const = 0;
  virtual long GetArea(double& oArea) const = 0;
  virtual long GetPerimeter(double& oPerimeter) const = 0;
};

class QORExport ShapePoint : public Shape0D {
 public:
  explicit ShapePoint(const PointOnVertex& iPoint) : _point(iPoint) {}
  long GetPoint(PointOnVertex& oPoint) const override;  // its position only

 private:
  PointOnVertex _point;
};

class QORExport ShapeBar : public Shape1D {
 public:
  ShapeBar(const PointOnEdge& iFirst, const PointOnEdge& iSecond) : _first(iFirst), _second(iSecond) {}
  long GetCentreOfMass(QORMathPoint& oCentre) const override;
  long GetRandomPoint(PointOnEdge& oPoint) const override;
  long GetLength(double& oLength) const override;

 private:
  PointOnEdge _first, _second;
};

class QORExport ShapeTriangle : public Shape2D {
 public:
  ShapeTriangle(const PointOnFace& iFirst, const PointOnFace& iSecond, const PointOnFace& iThird)
      : _vertices{iFirst, iSecond, iThird} {}
  const PointOnFace& GetVertex(int i) const { return _vertices[i]; }  // from 0
  long GetCentreOfMass(QORMathPoint& oCentre) const override;
  long GetRandomPoint(PointOnFace& oPoint) const override;
  long GetArea(double& oArea) const override;
  long GetPerimeter(double& oPerimeter) const override;

 private:
  void GetSides(double oSides[3]) const;
  PointOnFace _vertices[3];
};

class QORExport ShapeSetOf0DShapes : public Shape0D {
 public:
  explicit ShapeSetOf0DShapes(const QORRawCollPV& iShapes);  // ShapeBase pointers, the set takes its own references
  long GetCentreOfMass(QORMathPoint& oCentre) const override;
  long GetMass(double& oMass) const override { return oMass = double(_shapes.size()), S_OK; }
  long GetRandomPoint(PointOnVertex& oPoint) const override;
  long GetPoint(PointOnVertex& oPoint) const override { return GetRandomPoint(oPoint); }

 private:
  std::vector<QORVar<Shape0D>> _shapes;
};

/// What sets of lengths and of areas have in common: a draw picks a shape by its measure, and that shape the point.
template <class Shape>
class QORExport MeasuredShapeSet : public Shape {
 public:
  /// ShapeBase pointers of the dimension of the set, which takes its own references; nulls are left out.
  explicit MeasuredShapeSet(const QORRawCollPV& iShapes);
  long GetCentreOfMass(QORMathPoint& oCentre) const override;
  long GetRandomPoint(typename Shape::Point& oPoint) const override;
  int GetNbShapes() const { return int(_shapes.size()); }
  const Shape& GetShape(int iRank) const { return *_shapes[iRank - 1]; }
  double GetTotal() const { return _cumulated.empty() ? 0 : _cumulated.back(); }
  double GetTotal(int iRank) const { return iRank > 0 ? _cumulated[iRank - 1] : 0; }  // of the first ones
  int Locate(double iMeasure) const;  // the shape so far along the set; 0 outside it

 protected:
  long Draw(typename Shape::Point& oPoint, int& oRank) const;  // and from which shape

 private:
  std::vector<QORVar<Shape>> _shapes;
  std::vector<double> _cumulated;
};

class QORExport ShapeSetOf1DShapes : public MeasuredShapeSet<Shape1D> {
 public:
  using MeasuredShapeSet::MeasuredShapeSet;
  long GetLength(double& oLength) const override { return oLength = GetTotal(), S_OK; }
};

class QORExport ShapeSetOf2DShapes : public MeasuredShapeSet<Shape2D> {
 public:
  struct DrawnPoint {
    PointOnFace point;
    int shape;
  };
  using MeasuredShapeSet::MeasuredShapeSet;
  long GetArea(double& oArea) const override { return oArea = GetTotal(), S_OK; }
  long GetPerimeter(double&) const override { return E_FAIL; }
  /// Draws points in advance, for all the sets without one.
  long DrawPoints(int iCount);
  const std::vector<DrawnPoint>& GetDrawnPoints() const { return _drawn; }

 private:
  std::vector<DrawnPoint> _drawn;
};

/// A set without one of its shapes, or without any. It costs nothing to make, and little to ask: it gives the points
/// that were drawn from the whole set, past those of that shape. For one thread.
class QORExport ShapeSetWithoutOne : public Shape2D {
 public:
  explicit ShapeSetWithoutOne(ShapeSetOf2DShapes* iAll, int iLeftOut = 0) : _all(iAll), _leftOut(iLeftOut) {}
  long GetCentreOfMass(QORMathPoint& oCentre) const override;
  long GetRandomPoint(PointOnFace& oPoint) const override;
  long GetArea(double& oArea) const override;
  long GetPerimeter(double&) const override { return E_FAIL; }

 private:
  QORVar<ShapeSetOf2DShapes> _all;
  int _leftOut;
  mutable size_t _next = 0;
};

/// The same curve run the other way: the tangents turn, left and right change places.
class QORExport ShapeReversed : public Shape1D {
 public:
  explicit ShapeReversed(Shape1D* iShape) : _shape(iShape) {}
  long GetCentreOfMass(QORMathPoint& oCentre) const override { return _shape->CentreOfMass(oCentre); }
  long GetRandomPoint(PointOnEdge& oPoint) const override;
  long GetLength(double& oLength) const override { return _shape->GetLength(oLength); }

 private:
  QORVar<Shape1D> _shape;
};
