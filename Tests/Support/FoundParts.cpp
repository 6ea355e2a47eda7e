#include "Support/FoundParts.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeSolid.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepLib.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GeomConvert.hxx>
#include <GeomConvert_CompCurveToBSplineCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Solid.hxx>
#include <cmath>
#include <gp_Circ.hxx>
#include <gp_Elips.hxx>

namespace Shapes {

namespace {

TopoDS_Shape Sewn(const std::vector<TopoDS_Shape>& iFaces) {
  BRepBuilderAPI_Sewing sewing(1e-6);
  for (const TopoDS_Shape& face : iFaces) sewing.Add(face);
  sewing.Perform();
  TopoDS_Solid solid = BRepBuilderAPI_MakeSolid(TopoDS::Shell(sewing.SewedShape()));
  BRepLib::OrientClosedSolid(solid);
  return solid;
}

template <class Curve>
TopoDS_Shape Disc(const Curve& iBorder) {
  return BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(iBorder)));
}

}  // namespace

QORBody* FrustumBeyondApex(QORGeoFactory* iFactory, double iRadius, double iTopRadius, double iHeight) {
  const double slope = (iRadius - iTopRadius) / iHeight, apex = iRadius / slope, angle = std::atan(slope);
  // As wide beyond the apex as at the foot.
  const Handle(Geom_Surface) cone = new Geom_ConicalSurface(gp_Ax3(gp_Pnt(0, 0, 2 * apex), gp::DZ()), angle, iRadius);
  const double foot = -2 * apex / std::cos(angle);
  return FromOcct(
      iFactory,
      Sewn({BRepBuilderAPI_MakeFace(cone, 0, 2 * M_PI, foot, foot + iHeight / std::cos(angle), 1e-7),
            Disc(gp_Circ(gp::XOY(), iRadius)), Disc(gp_Circ(gp_Ax2(gp_Pnt(0, 0, iHeight), gp::DZ()), iTopRadius))}));
}

QORBody* EllipticBarAcrossJoint(QORGeoFactory* iFactory, double iAlongX, double iAlongY, double iHeight) {
  const Handle(Geom_Surface) side =
      new Geom_SurfaceOfLinearExtrusion(new Geom_Ellipse(gp::XOY(), iAlongX, iAlongY), gp::DZ());
  const Handle(Geom_BSplineSurface) spline =
      GeomConvert::SurfaceToBSplineSurface(new Geom_RectangularTrimmedSurface(side, 0, iHeight, false));
  double u0, u1, v0, v1;
  spline->Bounds(u0, u1, v0, v1);
  const double half = 0.5 * (u1 - u0), first = u0 + 0.5 * half;
  return FromOcct(iFactory, Sewn({BRepBuilderAPI_MakeFace(spline, first, first + half, v0, v1, 1e-7),
                                  BRepBuilderAPI_MakeFace(spline, first + half, first + 2 * half, v0, v1, 1e-7),
                                  Disc(gp_Elips(gp::XOY(), iAlongX, iAlongY)),
                                  Disc(gp_Elips(gp_Ax2(gp_Pnt(0, 0, iHeight), gp::DZ()), iAlongX, iAlongY))}));
}

QORBody* BoxWithLiftedStrip(QORGeoFactory* iFactory) {
  constexpr double kLift = 0.005;
  BRepBuilderAPI_MakePolygon profile;
  for (const auto& [x, z] : {std::pair(0, 0), {10, 0}, {10, 5}, {6, 5}, {4, 5}, {0, 5}}) profile.Add(gp_Pnt(x, 0, z));
  profile.Close();
  const TopoDS_Shape box = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(profile.Wire()), gp_Vec(0, 10, 0));
  BRep_Builder builder;
  for (TopExp_Explorer it(box, TopAbs_FACE); it.More(); it.Next()) {
    const TopoDS_Face& face = TopoDS::Face(it.Current());
    bool isStrip = true;
    for (TopExp_Explorer corner(face, TopAbs_VERTEX); corner.More(); corner.Next()) {
      const gp_Pnt place = BRep_Tool::Pnt(TopoDS::Vertex(corner.Current()));
      isStrip &= place.Z() == 5 && std::abs(place.X() - 5) < 2;
    }
    if (!isStrip) continue;
    builder.UpdateFace(face, new Geom_Plane(gp_Pnt(0, 0, 5 + kLift), gp::DZ()), {}, 1e-7);
    for (const auto cell : {TopAbs_EDGE, TopAbs_VERTEX})
      for (TopExp_Explorer border(face, cell); border.More(); border.Next())
        cell == TopAbs_EDGE ? builder.UpdateEdge(TopoDS::Edge(border.Current()), 1.1 * kLift)
                            : builder.UpdateVertex(TopoDS::Vertex(border.Current()), 1.2 * kLift);
  }
  return FromOcct(iFactory, box);
}

QORBody* VaultedBar(QORGeoFactory* iFactory, double iRadius, double iLength) {
  std::vector<gp_Pnt> round;  // the way between the first two runs at 45 degrees
  for (double angle = 42.5; angle < 140; angle += 5)
    round.push_back({iRadius * std::cos(angle * M_PI / 180), 0, iRadius * std::sin(angle * M_PI / 180)});
  round.insert(round.begin() + 1, round[0].Translated(gp_Vec(round[0], round[1]) / 3));
  round.insert(round.end() - 1, round.back().Translated(gp_Vec(round.back(), round.end()[-2]) / 3));
  const int count = int(round.size());
  TColgp_Array1OfPnt poles(round[0], 1, count);
  TColStd_Array1OfReal knots(1, count - 2);
  TColStd_Array1OfInteger times(1, count - 2);
  for (int i = 1; i <= count - 2; i++) knots(i) = double(i) / count, times(i) = i == 1 || i == count - 2 ? 4 : 1;
  const gp_Pnt foot(0, 0, poles(1).Z() - poles(1).X());
  BRepBuilderAPI_MakePolygon walls(poles(count), foot, poles(1));
  BRepBuilderAPI_MakeWire border(walls.Wire());
  border.Add(BRepBuilderAPI_MakeEdge(new Geom_BSplineCurve(poles, knots, times, 3)));
  return FromOcct(iFactory, BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(border.Wire()), gp_Vec(0, iLength, 0)));
}

QORBody* BarWithOneRoundSide(QORGeoFactory* iFactory, double iHeight) {
  GeomConvert_CompCurveToBSplineCurve border(new Geom_TrimmedCurve(new Geom_Line(gp_Pnt(-5, -5, 0), gp::DX()), 0, 10));
  border.Add(new Geom_TrimmedCurve(new Geom_Circle(gp_Ax2(gp_Pnt(5, 0, 0), gp::DZ()), 5), -M_PI / 2, M_PI / 2), 1e-6);
  border.Add(new Geom_TrimmedCurve(new Geom_Line(gp_Pnt(5, 5, 0), -gp::DX()), 0, 10), 1e-6);
  border.Add(new Geom_TrimmedCurve(new Geom_Circle(gp_Ax2(gp_Pnt(-5, 0, 0), gp::DZ()), 5), M_PI / 2, 1.5 * M_PI), 1e-6);
  const Handle(Geom_Surface) side = new Geom_SurfaceOfLinearExtrusion(border.BSplineCurve(), gp::DZ());
  const Handle(Geom_BSplineSurface) spline =
      GeomConvert::SurfaceToBSplineSurface(new Geom_RectangularTrimmedSurface(side, 0, iHeight, false));
  spline->InsertVKnot(0.5 * iHeight, 1, 1e-9);
  double u0, u1, v0, v1;
  spline->Bounds(u0, u1, v0, v1);
  const TopoDS_Shape foot =
      BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(border.BSplineCurve())));
  gp_Trsf up;
  up.SetTranslation({0, 0, iHeight});
  return FromOcct(iFactory,
                  Sewn({BRepBuilderAPI_MakeFace(spline, u0, 0.5 * (u0 + u1), v0, v1, 1e-7),
                        BRepBuilderAPI_MakeFace(spline, 0.5 * (u0 + u1), u1, v0, v1, 1e-7), foot, foot.Moved(up)}));
}

QORBody* FoldedSkin(QORGeoFactory* iFactory) {
  constexpr int kPoles = 5;
  constexpr double x[] = {-15, 13.5, -33.8, 23.1, 25}, z[] = {-40, -29.5, -21.2, -9.2, 0};
  constexpr double y[kPoles][kPoles] = {{17.2, 11.4, 18.3, 9.1, 13.4},
                                        {4.5, -43.7, 121.9, -31.9, 9.3},
                                        {42.7, 22.7, -55.1, 43.7, 14.9},
                                        {.6, 53.7, -12.2, 21.9, 18.6},
                                        {17, 18.1, 16.1, 26, 11.3}};
  TColgp_Array2OfPnt poles(1, kPoles, 1, kPoles);
  for (int i = 0; i < kPoles; i++)
    for (int k = 0; k < kPoles; k++) poles(i + 1, k + 1) = gp_Pnt(x[i], y[i][k], z[k]);
  return FromOcct(iFactory, BRepBuilderAPI_MakeFace(new Geom_BezierSurface(poles), 1e-7));
}

}  // namespace Shapes
