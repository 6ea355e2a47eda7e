/*
 * Extrudes a notched outline to a flange and fuses it with a box as its neck.
 */
#include "Support/NotchedFlange.h"

#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakePrism.hxx>

namespace Shapes {

QORBody* NotchedFlange(QORGeoFactory* iFactory) {
  BRepBuilderAPI_MakePolygon section;
  // The notch runs from (9.8, 20) to its tip at (0, 10.2) and back out, 9.8 both ways on each
  // side, hence the right angle.
  for (const gp_Pnt& corner : {gp_Pnt(-20, -20, 20), gp_Pnt(20, -20, 20), gp_Pnt(20, 20, 20), gp_Pnt(9.8, 20, 20),
                               gp_Pnt(0, 10.2, 20), gp_Pnt(-9.8, 20, 20), gp_Pnt(-20, 20, 20)})
    section.Add(corner);
  section.Close();
  const TopoDS_Shape flange = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section.Wire(), true), gp_Vec(0, 0, 20));
  // The neck ends at z = 20, where the flange begins, so they touch in that plane without
  // overlapping.
  return FromOcct(iFactory, BRepAlgoAPI_Fuse(flange, BRepPrimAPI_MakeBox(gp_Pnt(-10, -10, 0), 20, 20, 20)).Shape());
}

}  // namespace Shapes
