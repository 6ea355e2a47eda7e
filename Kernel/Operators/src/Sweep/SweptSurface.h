#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Geom2d_Line.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Line.hxx>
#include <Geom_Surface.hxx>
#include <gp_Ax1.hxx>
#include <gp_Trsf.hxx>

namespace skins {

/// The way of a profile: straight along an axis, or turning about it. Lengths on a turn are angles.
struct SweepWay {
  static SweepWay Straight(const gp_Vec& iHeight);
  static SweepWay Turning(const gp_Ax1& iAxis, double iAngle);

  bool IsFullTurn() const;
  gp_Trsf At(double iLength) const;
  gp_Vec TangentAt(const gp_Pnt& iPoint) const;
  Handle(Geom_Curve) PathOf(const gp_Pnt& iPoint) const;  // null on the axis of a turn

  gp_Ax1 axis;
  double length;  // > 0
  bool turns;
};

/// What a curve covers on its way. The normal is way × curve.
class SweptSurface {
 public:
  enum Kind {
    Other,    // not made here
    Nothing,  // the curve lies on the axis
    Plane,
    Round,  // cylinder, cone, sphere or torus
    FreeForm
  };
  SweptSurface() = default;
  SweptSurface(const SweepWay& iWay, const Handle(Geom_Curve) & iCurve, double iFrom, double iTo);

  Kind GetKind() const { return _kind; }
  const Handle(Geom_Surface) & Get() const { return _surface; }
  // On the surface, except on a plane.
  Handle(Geom2d_Curve) CurveAt(double iLength) const;    // the curve after a length of the way
  Handle(Geom2d_Curve) PathAt(double iParameter) const;  // the way of one of its points

 private:
  static bool StaysInPlane(const SweepWay& iWay, const Geom_Conic& iConic, double iFrom, double iTo);
  void CoverPlane(const SweepWay& iWay, const Geom_Conic& iConic, double iFrom, double iTo);
  void GoStraight(const SweepWay& iWay, const Handle(Geom_Curve) & iCurve);
  void Turn(const gp_Ax1& iAxis, const Handle(Geom_Curve) & iCurve, double iFrom, double iTo);
  void TurnLine(const gp_Ax1& iAxis, const Handle(Geom_Line) & iLine, double iFrom, double iTo);
  void TurnCircle(const gp_Ax1& iAxis, const Handle(Geom_Circle) & iCircle, double iFrom, double iTo);
  void Set(Kind iKind, const Handle(Geom_Surface) & iSurface, double iZero = 0);

  Kind _kind = Other;
  Handle(Geom_Surface) _surface;
  // On a straight way U runs with the curve and V against the way, on a turn U with the way and V with the curve.
  bool _turns = false;
  double _zero = 0;  // coordinate where the parameter of the curve is 0
};

}  // namespace skins
