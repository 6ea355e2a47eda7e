/*
 * Builds machined parts from boxes and upright cylinders by booleans. Whole joins the faces and
 * edges that a boolean leaves in pieces, and Rounded then finds an edge by its middle, so it
 * depends on edges being in one piece. The last part also has its spline surfaces bent after
 * rounding.
 */
#include "Support/TurnedAndMilled.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRep_Tool.hxx>
#include <Geom_BSplineSurface.hxx>
#include <ShapeUpgrade_UnifySameDomain.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <cmath>

namespace Shapes {

namespace {

TopoDS_Shape Upright(double iX, double iY, double iZ, double iRadius, double iHeight) {
  return BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(iX, iY, iZ), gp_Dir(0, 0, 1)), iRadius, iHeight).Shape();
}

TopoDS_Shape Whole(const TopoDS_Shape& iShape) {
  ShapeUpgrade_UnifySameDomain joined(iShape);
  joined.Build();
  return joined.Shape();
}

// With the edge through this place, and all that go on smoothly from it.
TopoDS_Shape Rounded(const TopoDS_Shape& iShape, const gp_Pnt& iMiddle, double iRadius) {
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(iShape, TopAbs_EDGE, edges);
  BRepFilletAPI_MakeFillet round(iShape);
  for (int i = 1; i <= edges.Extent(); i++) {
    const BRepAdaptor_Curve edge(TopoDS::Edge(edges(i)));
    // The middle by parameter: a full circle that starts at x = 15 has it at x = -15. An edge
    // whose middle is further off than 1e-6 is not rounded.
    if (edge.Value(0.5 * (edge.FirstParameter() + edge.LastParameter())).Distance(iMiddle) < 1e-6)
      round.Add(iRadius, edge.Edge());
  }
  return round.Shape();
}

}  // namespace

QORBody* LeverWithRoundedBoss(QORGeoFactory* iFactory) {
  // Rounded before the arm is there, while the lower edge is still a full circle. The round leaves
  // a flat bottom of radius 15 - 3 = 12, which the arm from y = -12 to 12 just touches at its
  // sides.
  const TopoDS_Shape boss = Rounded(Upright(0, 0, 0, 15, 20), {-15, 0, 0}, 3);
  const TopoDS_Shape arm = BRepPrimAPI_MakeBox(gp_Pnt(0, -12, 0), gp_Pnt(40, 12, 8)).Shape();
  return FromOcct(iFactory, Whole(BRepAlgoAPI_Fuse(boss, arm).Shape()));
}

QORBody* BlockWithRoundBesideStep(QORGeoFactory* iFactory, double iStrip) {
  constexpr double kCorner = 3.5;
  // Two crossed boxes leave the corners free, and four cylinders fill them. All reach from -1 to
  // 21, beyond the block, so that no end face coincides with one of its faces.
  TopoDS_Shape pocket =
      BRepAlgoAPI_Fuse(BRepPrimAPI_MakeBox(gp_Pnt(10 + kCorner, 15, -1), gp_Pnt(40 - kCorner, 30, 21)).Shape(),
                       BRepPrimAPI_MakeBox(gp_Pnt(10, 15 + kCorner, -1), gp_Pnt(40, 30 - kCorner, 21)).Shape())
          .Shape();
  for (const double x : {10 + kCorner, 40 - kCorner})
    for (const double y : {15 + kCorner, 30 - kCorner})
      pocket = BRepAlgoAPI_Fuse(pocket, Upright(x, y, -1, kCorner, 22)).Shape();
  const TopoDS_Shape step = BRepPrimAPI_MakeBox(gp_Pnt(-1, -1, -1), gp_Pnt(51, 15 - iStrip, 6)).Shape();
  const TopoDS_Shape block = BRepAlgoAPI_Cut(BRepPrimAPI_MakeBox(50, 40, 20).Shape(), pocket).Shape();
  // The edge runs from x = 13.5 to 36.5, hence the middle 25. The round reaches 3 outwards, to y =
  // 12: with a strip of 2 the step begins at 13, so the round runs out over it.
  return FromOcct(iFactory, Rounded(Whole(BRepAlgoAPI_Cut(block, step).Shape()), {25, 15, 0}, 3));
}

QORBody* ShaftWithGroove(QORGeoFactory* iFactory) {
  // The ring goes from radius 9 to 11, 1 beyond the shaft, so that the two walls do not coincide.
  const TopoDS_Shape ring = BRepAlgoAPI_Cut(Upright(0, 0, 14.5, 11, 1), Upright(0, 0, 14, 9, 2)).Shape();
  return FromOcct(iFactory, BRepAlgoAPI_Cut(Upright(0, 0, 0, 10, 30), ring).Shape());
}

QORBody* PlateBesideBoss(QORGeoFactory* iFactory, double iLean) {
  const TopoDS_Shape plate = BRepPrimAPI_MakeBox(gp_Pnt(-12, -12, 0), gp_Pnt(12, 12, 4)).Shape();
  const TopoDS_Shape boss = Rounded(Whole(BRepAlgoAPI_Fuse(plate, Upright(0, 0, 0, 3, 7))), {-3, 0, 4}, 2);
  // Cuts at y = -3, where the plane touches the boss. The foot reaches out to radius 5, so on this
  // side the straight edge runs from x = 4 to 12, with its middle at 8.
  const TopoDS_Shape side = BRepPrimAPI_MakeBox(gp_Pnt(-20, -20, -1), gp_Pnt(20, -3, 20)).Shape();
  const TopoDS_Shape part = Rounded(BRepAlgoAPI_Cut(boss, side), {8, -3, 4}, 0.4);
  for (TopExp_Explorer x(part, TopAbs_FACE); x.More(); x.Next()) {
    const auto round = Handle(Geom_BSplineSurface)::DownCast(BRep_Tool::Surface(TopoDS::Face(x.Current())));
    for (int i = 1; !round.IsNull() && i <= round->NbVPoles(); i++) {  // its first side lies on the foot
      const gp_Pnt foot = round->Pole(1, i), next = round->Pole(2, i), side = round->Pole(3, i);
      // The double cross product is square to the first leg of the poles and points away from the
      // third one. Shifting the second pole that way by the tangent of the angle times the leg
      // turns the surface about its border by iLean degrees, while the border itself stays.
      const gp_Vec way(foot, next), up = way ^ (way ^ gp_Vec(foot, side));
      // Where the poles lie in one line or fall together there is no such direction, and
      // normalizing would throw.
      if (up.Magnitude() > 1e-12)
        round->SetPole(2, i, next.Translated(up.Normalized() * (std::tan(iLean * M_PI / 180) * way.Magnitude())));
    }
  }
  return FromOcct(iFactory, part);
}

}  // namespace Shapes
