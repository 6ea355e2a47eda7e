#include "Support/HalvedBall.h"

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeSolid.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepLib.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Solid.hxx>
#include <cmath>
#include <gp.hxx>

#include "Support/Shapes.h"

QORBody* Shapes::HalvedBall(QORGeoFactory* iFactory, double iRadius, double iHeight) {
  const double pi = std::acos(-1.);
  BRepBuilderAPI_Sewing sewing(1e-6);
  for (const double start : {0., pi}) {
    const Handle(Geom_BSplineSurface) half = GeomConvert::SurfaceToBSplineSurface(new Geom_RectangularTrimmedSurface(
        new Geom_SphericalSurface(gp_Ax3(gp_Pnt(0, 0, iHeight), gp::DZ(), gp::DX()), iRadius), start, start + pi,
        -pi / 2, pi / 2));
    half->ExchangeUV();
    sewing.Add(BRepBuilderAPI_MakeFace(half, 1e-6).Shape());
  }
  sewing.Perform();
  TopoDS_Solid ball = BRepBuilderAPI_MakeSolid(TopoDS::Shell(sewing.SewedShape())).Solid();
  BRepLib::OrientClosedSolid(ball);
  return FromOcct(iFactory, ball);
}
