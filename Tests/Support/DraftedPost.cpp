#include "Support/DraftedPost.h"

#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <cmath>

namespace Shapes {

QORBody* DraftedPostOnPlate(QORGeoFactory* iFactory) {
  const double foot = 10 - 10 * std::tan(M_PI / 360);
  BRepBuilderAPI_MakePolygon section;
  for (const gp_Pnt& corner :
       {gp_Pnt(-20, -foot, -10), gp_Pnt(-20, foot, -10), gp_Pnt(-20, 10, 0), gp_Pnt(-20, -10, 0)})
    section.Add(corner);
  section.Close();
  const TopoDS_Shape plate = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section.Wire(), true), gp_Vec(20, 0, 0));
  const gp_Ax2 ahead(gp_Pnt(0, 0, -10), gp::DZ(), -gp::DY());
  BRepAlgoAPI_Fuse whole(plate, BRepPrimAPI_MakeCone(ahead, foot, 10, 10, M_PI));
  whole.SimplifyResult();
  BRepAlgoAPI_Fuse both(whole.Shape(), BRepPrimAPI_MakeCone(gp_Ax2(gp::Origin(), gp::DZ(), -gp::DY()), 10, foot, 10));
  return FromOcct(iFactory, both.Shape());
}

}  // namespace Shapes
