#include "Support/RidgedShapes.h"

#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeSolid.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepLib.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <GeomAPI_PointsToBSplineSurface.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierSurface.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <cmath>

#include "Support/Shapes.h"

namespace Shapes {

QORBody* RidgedRing(QORGeoFactory* iFactory) {
  constexpr int kPoints = 33;  // along half a turn
  constexpr double kRadius = 10, kTube = 3, kRise = 0.8;
  const auto rise = [&](double turn) { return 1 + kRise * (1 - std::sin(turn / 2)); };  // with a kink at 0
  BRepBuilderAPI_Sewing sewing(1e-4);
  for (const double along : {0., M_PI})
    for (const double round : {0., M_PI}) {
      TColgp_Array2OfPnt points(1, kPoints, 1, kPoints);
      for (int i = 0; i < kPoints; i++)
        for (int k = 0; k < kPoints; k++) {
          const double u = along + M_PI * i / (kPoints - 1), v = round + M_PI * k / (kPoints - 1);
          const double radius = kTube * rise(u) * rise(v), out = kRadius + radius * std::cos(v);
          points(i + 1, k + 1) = gp_Pnt(out * std::cos(u), out * std::sin(u), radius * std::sin(v));
        }
      const GeomAPI_PointsToBSplineSurface quarter(points, 3, 8, GeomAbs_C2, 1e-6);
      sewing.Add(BRepBuilderAPI_MakeFace(quarter.Surface(), 1e-6).Shape());
    }
  sewing.Perform();
  const TopExp_Explorer shell(sewing.SewedShape(), TopAbs_SHELL);
  TopoDS_Solid solid = BRepBuilderAPI_MakeSolid(TopoDS::Shell(shell.Current()));
  BRepLib::OrientClosedSolid(solid);
  return FromOcct(iFactory, solid);
}

QORBody* BlockWithTwistedTop(QORGeoFactory* iFactory) {
  TColgp_Array2OfPnt corners(1, 2, 1, 2);
  for (const int x : {0, 1})
    for (const int y : {0, 1}) corners(x + 1, y + 1) = gp_Pnt(10 * x, 40 * y - 20, 10 + x * (6 * y - 3));
  const TopoDS_Shape twisted =
      BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(new Geom_BezierSurface(corners), 1e-6).Shape(), gp_Vec(0, 0, -15));
  return FromOcct(iFactory, BRepAlgoAPI_Fuse(BRepPrimAPI_MakeBox(gp_Pnt(-10, -20, -10), 10, 40, 20).Shape(), twisted));
}

}  // namespace Shapes
