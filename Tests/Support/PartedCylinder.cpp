#include "Support/PartedCylinder.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <gp_Circ.hxx>

QORBody* Shapes::PartedCylinder(QORGeoFactory* iFactory, double iRadius, double iHeight, int iPieces,
                                const QORMathPoint& iBase) {
  const gp_Circ rim(gp_Ax2({iBase.GetX(), iBase.GetY(), iBase.GetZ()}, gp::DZ()), iRadius);
  BRepBuilderAPI_MakeWire wire;
  for (int i = 0; i < iPieces; i++)
    wire.Add(BRepBuilderAPI_MakeEdge(rim, 2 * M_PI * i / iPieces, 2 * M_PI * (i + 1) / iPieces));
  return FromOcct(iFactory, BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(wire).Face(), gp_Vec(0, 0, iHeight)).Shape());
}
