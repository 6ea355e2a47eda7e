#include "Support/TubePiece.h"

#include <BRepAlgoAPI_Common.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>

#include "Support/Shapes.h"

QORBody* Shapes::TubePiece(QORGeoFactory* iFactory, double iRadius, double iInnerRadius, double iHeight,
                           double iAngle) {
  const TopoDS_Shape tube = BRepAlgoAPI_Cut(BRepPrimAPI_MakeCylinder(iRadius, iHeight).Shape(),
                                            BRepPrimAPI_MakeCylinder(iInnerRadius, iHeight).Shape());
  return FromOcct(iFactory, BRepAlgoAPI_Common(tube, BRepPrimAPI_MakeCylinder(2 * iRadius, iHeight, iAngle).Shape()));
}
