/*
 * Cuts a tube out of two cylinders, turns it into splines if asked, and keeps what lies within a
 * sector.
 */
#include "Support/TubePiece.h"

#include <BRepAlgoAPI_Common.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <cmath>
#include <gp_Ax2.hxx>

#include "Support/Shapes.h"

QORBody* Shapes::TubePiece(QORGeoFactory* iFactory, double iRadius, double iInnerRadius, double iHeight, double iAngle,
                           double iFrom, bool iIsOfSplines) {
  TopoDS_Shape tube = BRepAlgoAPI_Cut(BRepPrimAPI_MakeCylinder(iRadius, iHeight).Shape(),
                                      BRepPrimAPI_MakeCylinder(iInnerRadius, iHeight).Shape());
  if (iIsOfSplines) tube = BRepBuilderAPI_NurbsConvert(tube).Shape();
  // The sector begins at iFrom, in radians: pi / 2 with an angle of pi / 2 keeps the quarter from
  // y to -x. Its double radius keeps its round wall clear of the tube.
  const gp_Ax2 axes(gp::Origin(), gp::DZ(), gp_Dir(std::cos(iFrom), std::sin(iFrom), 0));
  return FromOcct(iFactory,
                  BRepAlgoAPI_Common(tube, BRepPrimAPI_MakeCylinder(axes, 2 * iRadius, iHeight, iAngle).Shape()));
}
