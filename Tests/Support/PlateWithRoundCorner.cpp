#include "Support/PlateWithRoundCorner.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <gp_Circ.hxx>

QORBody* Shapes::PlateWithRoundCorner(QORGeoFactory* iFactory, double iAngle) {
  const gp_Circ corner(gp_Ax2({10, 3, 0}, gp::DZ(), -gp::DY()), 3);
  BRepBuilderAPI_MakeWire border;
  border.Add(BRepBuilderAPI_MakeEdge(gp_Pnt(0, 0, 0), gp_Pnt(10, 0, 0)));
  border.Add(BRepBuilderAPI_MakeEdge(corner, 0, iAngle));
  border.Add(BRepBuilderAPI_MakeEdge(corner, iAngle, M_PI / 2));
  border.Add(BRepBuilderAPI_MakeEdge(gp_Pnt(13, 3, 0), gp_Pnt(13, 10, 0)));
  border.Add(BRepBuilderAPI_MakeEdge(gp_Pnt(13, 10, 0), gp_Pnt(0, 10, 0)));
  border.Add(BRepBuilderAPI_MakeEdge(gp_Pnt(0, 10, 0), gp_Pnt(0, 0, 0)));
  return FromOcct(iFactory, BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(border).Face(), gp_Vec(0, 0, 5)).Shape());
}
