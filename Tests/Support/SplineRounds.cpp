#include "Support/SplineRounds.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <ShapeFix_Solid.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <TopoDS_Wire.hxx>
#include <gp_Circ.hxx>
#include <gp_Cylinder.hxx>
#include <utility>

QORBody* Shapes::PostWithSplineRounds(QORGeoFactory* iFactory) {
  BRepBuilderAPI_Sewing sewing;
  sewing.Add(BRepBuilderAPI_MakeFace(gp_Cylinder(gp::XOY(), 8), 0, 2 * M_PI, 0, 3).Face());
  for (const bool isTop : {false, true}) {
    const gp_Circ rim(gp_Ax2({0, 0, isTop ? 4. : -1.}, gp::DZ(), gp::DX()), 7);
    sewing.Add(BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(rim).Edge()).Wire()).Face());
    const Handle(Geom_Surface) torus =
        new Geom_ToroidalSurface(gp_Ax3({0, 0, isTop ? 3. : 0.}, gp::DZ(), gp::DX()), 7, 1);
    const double from = isTop ? 0 : 1.5 * M_PI;
    for (const auto& [first, last] : {std::pair(0., 1.5 * M_PI), {1.5 * M_PI, 2 * M_PI}})
      sewing.Add(BRepBuilderAPI_MakeFace(GeomConvert::SurfaceToBSplineSurface(new Geom_RectangularTrimmedSurface(
                                             torus, first, last, from, from + M_PI / 2)),
                                         1e-7)
                     .Face());
  }
  sewing.Perform();
  return FromOcct(iFactory, ShapeFix_Solid().SolidFromShell(TopoDS::Shell(sewing.SewedShape())));
}
