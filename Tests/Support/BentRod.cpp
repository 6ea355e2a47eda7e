#include "Support/BentRod.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepLib.hxx>
#include <BRep_Builder.hxx>
#include <Geom_Circle.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS_Solid.hxx>
#include <gp_Circ.hxx>

namespace Shapes {

QORBody* BentRod(QORGeoFactory* iFactory) { return BentRod(iFactory, 1); }

QORBody* BentRod(QORGeoFactory* iFactory, double iBend) {
  BRepBuilderAPI_Sewing sewing;
  const Handle(Geom_Circle) round = new Geom_Circle(gp_Ax2(gp_Pnt(iBend, 0, 0), gp::DY(), -gp::DX()), 1);
  sewing.Add(BRepBuilderAPI_MakeFace(new Geom_SurfaceOfRevolution(round, gp::OZ()), 0, M_PI / 2, 0, 2 * M_PI, 1e-7));
  const gp_Ax3 ends[] = {{gp_Pnt(iBend, 0, 0), -gp::DY(), -gp::DX()}, {gp_Pnt(0, iBend, 0), -gp::DX(), -gp::DY()}};
  for (const gp_Ax3& end : ends) {
    sewing.Add(BRepBuilderAPI_MakeFace(new Geom_CylindricalSurface(end, 1), 0, 2 * M_PI, 0, 3, 1e-7));
    const gp_Ax2 tip(end.Location().Translated(gp_Vec(end.Direction()) * 3), end.Direction(), end.XDirection());
    const TopoDS_Edge rim = BRepBuilderAPI_MakeEdge(gp_Circ(tip, 1));
    sewing.Add(BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(rim).Wire(), true));
  }
  sewing.Perform();
  BRep_Builder make;
  TopoDS_Solid rod;
  make.MakeSolid(rod);
  make.Add(rod, TopExp_Explorer(sewing.SewedShape(), TopAbs_SHELL).Current());
  BRepLib::OrientClosedSolid(rod);
  return FromOcct(iFactory, rod);
}

}  // namespace Shapes
