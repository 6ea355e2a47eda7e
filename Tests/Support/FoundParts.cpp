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
#include <Geom_BSplineSurface.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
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

}  // namespace Shapes
