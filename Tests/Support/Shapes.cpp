#include "Support/Shapes.h"

#include <BOPAlgo_Builder.hxx>
#include <BRepAlgoAPI_Common.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepAlgoAPI_Splitter.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepFilletAPI_MakeChamfer.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepLib.hxx>
#include <BRepOffsetAPI_ThruSections.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeRevol.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <BRepPrimAPI_MakeWedge.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <ElCLib.hxx>
#include <GC_MakeArcOfCircle.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_Curve.hxx>
#include <GeomAPI_PointsToBSplineSurface.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Precision.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array1OfPnt2d.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <cmath>
#include <functional>
#include <gp_Circ.hxx>
#include <gp_Elips.hxx>
#include <gp_Lin.hxx>
#include <gp_Pln.hxx>

#include "Geometry/OcctGeometry.h"
#include "Support/Measures.h"
#include "Topology/OcctBridge.h"

namespace Shapes {

static gp_Ax2 Upright(const QORMathPoint& iBase) { return gp_Ax2(QORToOcct(iBase), gp::DZ()); }
static TopoDS_Shape OcctBox(double iX, double iY, double iZ, const gp_Pnt& iCorner = gp_Pnt()) {
  return BRepPrimAPI_MakeBox(iCorner, iX, iY, iZ).Solid();
}
static TopoDS_Shape OcctCylinder(const gp_Pnt& iBase, const gp_Dir& iAxis, double iRadius, double iHeight) {
  return BRepPrimAPI_MakeCylinder(gp_Ax2(iBase, iAxis), iRadius, iHeight).Solid();
}
static TopoDS_Shape OcctRectangle(const gp_Pnt& iCorner, const gp_Vec& iU, const gp_Vec& iV) {
  BRepBuilderAPI_MakePolygon border(iCorner, iCorner.Translated(iU), iCorner.Translated(iU + iV),
                                    iCorner.Translated(iV), true);
  return BRepBuilderAPI_MakeFace(border.Wire(), true).Face();
}

/// All parts as they are, cut where they meet: faces and edges in common are shared.
static TopoDS_Shape Glued(std::initializer_list<TopoDS_Shape> iParts) {
  BOPAlgo_Builder builder;
  for (auto& part : iParts) builder.AddArgument(part);
  builder.Perform();
  return builder.Shape();
}

QORBody* FromOcct(QORGeoFactory* iFactory, const TopoDS_Shape& iShape) {
  return FreezeQORBody(QOROcctBridge::CreateBody(iFactory, iShape));
}

QORBody* Copy(QORGeoFactory* iFactory, QORGeometry* iBodyOrCell) {
  return FromOcct(iFactory, BRepBuilderAPI_Copy(QOROcctBridge::ToOcct(iBodyOrCell)).Shape());
}

static TopoDS_Shape AllReversed(const TopoDS_Shape& iShape) {
  if (iShape.ShapeType() >= TopAbs_EDGE) return iShape;
  const bool turns = iShape.ShapeType() != TopAbs_FACE && iShape.ShapeType() != TopAbs_COMPOUND;
  TopoDS_Shape made = iShape.Oriented(TopAbs_FORWARD).EmptyCopied();
  for (TopoDS_Iterator child(iShape, false, false); child.More(); child.Next()) {
    const TopoDS_Shape image = AllReversed(child.Value());
    BRep_Builder().Add(made, turns ? image.Reversed() : image);
  }
  made.Closed(iShape.Closed());
  made.Orientation(iShape.Orientation());
  return turns ? made.Reversed() : made;
}

QORBody* StoredReversed(QORGeoFactory* iFactory, QORBody* iBody) {
  return FromOcct(iFactory, AllReversed(BRepBuilderAPI_Copy(QOROcctBridge::ToOcct(iBody)).Shape()));
}

QORBody* Moved(QORGeoFactory* iFactory, QORGeometry* iBodyOrCell, const QORMathPoint& iOrigin,
               const QORMathDirection& iAxis, double iAngle) {
  gp_Trsf turn;
  turn.SetRotation(gp_Ax1(QORToOcct(iOrigin), gp_Dir(QORToOcct(iAxis))), iAngle);
  return FromOcct(iFactory, BRepBuilderAPI_Transform(QOROcctBridge::ToOcct(iBodyOrCell), turn, true).Shape());
}

QORBody* Box(QORGeoFactory* iFactory, double iX, double iY, double iZ, const QORMathPoint& iCorner) {
  return FromOcct(iFactory, OcctBox(iX, iY, iZ, QORToOcct(iCorner)));
}

QORBody* Cylinder(QORGeoFactory* iFactory, double iRadius, double iHeight, const QORMathPoint& iBase) {
  return FromOcct(iFactory, BRepPrimAPI_MakeCylinder(Upright(iBase), iRadius, iHeight).Solid());
}

QORBody* LeaningPost(QORGeoFactory* iFactory) {
  const TopoDS_Edge circle = BRepBuilderAPI_MakeEdge(gp_Circ(gp::XOY(), 3));
  const TopoDS_Face disc = BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(circle));
  return FromOcct(iFactory, BRepPrimAPI_MakePrism(disc, gp_Vec(0, 3, 4)).Shape());
}

QORBody* Cone(QORGeoFactory* iFactory, double iRadius, double iTopRadius, double iHeight, const QORMathPoint& iBase) {
  return FromOcct(iFactory, BRepPrimAPI_MakeCone(Upright(iBase), iRadius, iTopRadius, iHeight).Solid());
}

QORBody* Sphere(QORGeoFactory* iFactory, double iRadius, const QORMathPoint& iCentre) {
  return FromOcct(iFactory, BRepPrimAPI_MakeSphere(Upright(iCentre), iRadius).Solid());
}

QORBody* Torus(QORGeoFactory* iFactory, double iRadius, double iTubeRadius) {
  return FromOcct(iFactory, BRepPrimAPI_MakeTorus(iRadius, iTubeRadius).Solid());
}

QORBody* Tube(QORGeoFactory* iFactory, double iRadius, double iInnerRadius, double iHeight) {
  return FromOcct(iFactory, BRepAlgoAPI_Cut(OcctCylinder(gp::Origin(), gp::DZ(), iRadius, iHeight),
                                            OcctCylinder(gp_Pnt(0, 0, -1), gp::DZ(), iInnerRadius, iHeight + 2))
                                .Shape());
}

QORBody* RingedCylinder(QORGeoFactory* iFactory, double iRadius, double iHeight) {
  const gp_Circ ring(gp_Ax2(gp_Pnt(0, 0, iHeight / 2), gp::DZ()), iRadius);
  TopTools_ListOfShape cylinder, cutters;
  cylinder.Append(OcctCylinder(gp::Origin(), gp::DZ(), iRadius, iHeight));
  cutters.Append(BRepBuilderAPI_MakeEdge(ring).Edge());
  BRepAlgoAPI_Splitter splitter;
  splitter.SetArguments(cylinder);
  splitter.SetTools(cutters);
  splitter.Build();
  return FromOcct(iFactory, splitter.Shape());
}

QORBody* HollowBall(QORGeoFactory* iFactory, double iRadius, double iInnerRadius) {
  return FromOcct(
      iFactory,
      BRepAlgoAPI_Cut(BRepPrimAPI_MakeSphere(iRadius).Solid(), BRepPrimAPI_MakeSphere(iInnerRadius).Solid()).Shape());
}

QORBody* HollowBox(QORGeoFactory* iFactory) {
  return FromOcct(iFactory,
                  BRepAlgoAPI_Cut(OcctBox(20, 20, 20), BRepPrimAPI_MakeSphere(gp_Pnt(10, 10, 10), 5).Solid()).Shape());
}

QORBody* LBracket(QORGeoFactory* iFactory) {
  // One profile, so that no edge runs across the sides.
  BRepBuilderAPI_MakePolygon profile;
  for (auto [x, z] : {std::pair(0, 0), {40, 0}, {40, 4}, {4, 4}, {4, 40}, {0, 40}}) profile.Add(gp_Pnt(x, 0, z));
  profile.Close();
  TopoDS_Shape both = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(profile.Wire(), true), gp_Vec(0, 20, 0)).Shape();
  both = BRepAlgoAPI_Cut(both, OcctCylinder(gp_Pnt(20, 10, -1), gp::DZ(), 3, 6)).Shape();
  return FromOcct(iFactory, BRepAlgoAPI_Cut(both, OcctCylinder(gp_Pnt(-1, 10, 20), gp::DX(), 3, 6)).Shape());
}

QORBody* BentSheet(QORGeoFactory* iFactory) {
  // Section in the plane y = 0: the outside runs below and behind, the inside above. The turn has its centre at (30,
  // 5).
  auto point = [](double iX, double iZ) { return gp_Pnt(iX, 0, iZ); };
  auto arc = [&](double iRadius) {
    double half = iRadius * std::sqrt(0.5);
    return GC_MakeArcOfCircle(point(30, 5 - iRadius), point(30 + half, 5 - half), point(30 + iRadius, 5)).Value();
  };
  BRepBuilderAPI_MakeWire section;
  section.Add(BRepBuilderAPI_MakeEdge(point(0, 0), point(30, 0)));
  section.Add(BRepBuilderAPI_MakeEdge(arc(5)));
  section.Add(BRepBuilderAPI_MakeEdge(point(35, 5), point(35, 25)));
  section.Add(BRepBuilderAPI_MakeEdge(point(35, 25), point(33, 25)));
  section.Add(BRepBuilderAPI_MakeEdge(point(33, 25), point(33, 5)));
  section.Add(BRepBuilderAPI_MakeEdge(arc(3)));
  section.Add(BRepBuilderAPI_MakeEdge(point(30, 2), point(0, 2)));
  section.Add(BRepBuilderAPI_MakeEdge(point(0, 2), point(0, 0)));
  return FromOcct(iFactory,
                  BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(section.Wire(), true), gp_Vec(0, 20, 0)).Shape());
}

QORBody* Bar(QORGeoFactory* iFactory, const std::vector<QORMathPoint>& iProfile, const QORMathVector& iAlong) {
  BRepBuilderAPI_MakePolygon profile;
  for (const QORMathPoint& corner : iProfile) profile.Add(QORToOcct(corner));
  profile.Close();
  const TopoDS_Face base = BRepBuilderAPI_MakeFace(profile.Wire(), true);
  return FromOcct(iFactory, BRepPrimAPI_MakePrism(base, gp_Vec(iAlong[0], iAlong[1], iAlong[2])).Shape());
}

QORBody* RibbedPlate(QORGeoFactory* iFactory, int iRibs) {
  // One profile, so that the ends of plate and ribs are one face.
  std::vector<QORMathPoint> profile = {{0, 0, 0}, {60, 0, 0}, {60, 0, 3}};
  for (int i = iRibs; i > 0; i--) {
    const double middle = 60. * i / (iRibs + 1);
    for (const auto& [x, z] : {std::pair(1., 3.), {1., 13.}, {-1., 13.}, {-1., 3.}})
      profile.push_back({middle + x, 0, z});
  }
  profile.push_back({0, 0, 3});
  return Bar(iFactory, profile, {0, 40, 0});
}

QORBody* StuddedPlate(QORGeoFactory* iFactory, int iCount) {
  // The top of the plate with a square hole for each stud; all sewn by shared edges, for fusing thousands takes
  // minutes.
  BRep_Builder builder;
  TopoDS_Shell shell;
  builder.MakeShell(shell);
  const double size = 10. * iCount;
  TopoDS_Shape plate = OcctBox(size, size, 5, gp_Pnt(0, 0, -5));
  BRepBuilderAPI_MakeFace top;
  for (TopExp_Explorer face(plate, TopAbs_FACE); face.More(); face.Next()) {
    if (std::abs(Measures::Middle(face.Current()).GetZ()) > 1e-9)
      builder.Add(shell, face.Current());
    else
      top.Init(TopoDS::Face(face.Current()));
  }
  for (int i = 0; i < iCount; i++)
    for (int j = 0; j < iCount; j++) {
      TopoDS_Shape stud = OcctBox(4, 4, 3, gp_Pnt(10 * i + 3, 10 * j + 3, 0));
      for (TopExp_Explorer face(stud, TopAbs_FACE); face.More(); face.Next()) {
        if (std::abs(Measures::Middle(face.Current()).GetZ()) > 1e-9) {
          builder.Add(shell, face.Current());
          continue;
        }
        // The foot of the stud looks down: run the other way its border is a hole in what looks up.
        TopExp_Explorer border(face.Current(), TopAbs_WIRE);
        top.Add(TopoDS::Wire(border.Current()));
      }
    }
  builder.Add(shell, top.Face());
  shell.Closed(true);
  TopoDS_Solid solid;
  builder.MakeSolid(solid);
  builder.Add(solid, shell);
  return FromOcct(iFactory, solid);
}

QORBody* TwinBoxes(QORGeoFactory* iFactory) {
  return FromOcct(iFactory, Glued({OcctBox(10, 10, 10), OcctBox(10, 10, 10, gp_Pnt(10, 0, 0))}));
}

QORBody* BoxesOnOneEdge(QORGeoFactory* iFactory) {
  TopoDS_Shell shell;
  BRep_Builder().MakeShell(shell);
  const TopoDS_Shape boxes = Glued({OcctBox(10, 10, 10), OcctBox(10, 10, 10, gp_Pnt(10, 0, 10))});
  for (TopExp_Explorer face(boxes, TopAbs_FACE); face.More(); face.Next()) BRep_Builder().Add(shell, face.Current());
  return FromOcct(iFactory, shell);
}

QORBody* SplitBar(QORGeoFactory* iFactory) {
  return FromOcct(iFactory, BRepAlgoAPI_Fuse(OcctBox(10, 10, 10), OcctBox(10, 10, 10, gp_Pnt(10, 0, 0))).Shape());
}

QORBody* Plate(QORGeoFactory* iFactory, const QORMathPoint& iCorner, const QORMathVector& iU, const QORMathVector& iV) {
  return FromOcct(iFactory, OcctRectangle(QORToOcct(iCorner), QORToOcct(iU), QORToOcct(iV)));
}

QORBody* GroovedDisc(QORGeoFactory* iFactory) {
  const gp_Pnt floor(0, 0, 7);
  const TopoDS_Shape groove = BRepAlgoAPI_Cut(OcctCylinder(floor, gp::DZ(), 5, 5), OcctCylinder(floor, gp::DZ(), 4, 5));
  return FromOcct(iFactory, BRepAlgoAPI_Cut(OcctCylinder(gp::Origin(), gp::DZ(), 10, 10), groove).Shape());
}

QORBody* BoxWithHangingBox(QORGeoFactory* iFactory) {
  return FromOcct(iFactory, BRepAlgoAPI_Fuse(OcctBox(10, 10, 10), OcctBox(4, 5, 10, gp_Pnt(3, -5, -5))).Shape());
}

QORBody* ChamferedBox(QORGeoFactory* iFactory) {
  TopoDS_Shape box = OcctBox(20, 16, 12);
  // From a corner along an edge, and along both faces beside it.
  const auto chamfer = [&](const gp_Pnt& corner, const gp_Vec& along, const gp_Vec& first, const gp_Vec& second) {
    BRepBuilderAPI_MakePolygon profile(corner, corner.Translated(first * 2), corner.Translated(second * 2), true);
    box = BRepAlgoAPI_Cut(box, BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(profile.Wire()), along)).Shape();
  };
  const gp_Vec x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
  chamfer({0, 0, 12}, x * 20, y, -z);
  chamfer({0, 0, 12}, y * 16, x, -z);
  chamfer({20, 0, 0}, y * 16, -x, z);
  chamfer({20, 0, 0}, z * 12, -x, y);
  return FromOcct(iFactory, box);
}

QORBody* BlockWithChamferedPocket(QORGeoFactory* iFactory) {
  const TopoDS_Shape pocket = BRepAlgoAPI_Cut(OcctBox(20, 20, 10), OcctBox(8, 8, 5, gp_Pnt(6, 6, 5)));
  // The top, 0.05 larger all round, down to the size of the pocket.
  const gp_Ax2 down(gp_Pnt(5.95, 5.95, 10), gp::DY(), gp::DX());
  const TopoDS_Shape rim = BRepPrimAPI_MakeWedge(down, 8.1, 0.05, 8.1, 0.05, 0.05, 8.05, 8.05).Solid();
  return FromOcct(iFactory, BRepAlgoAPI_Cut(pocket, rim).Shape());
}

QORBody* BoxWithSinkAtSide(QORGeoFactory* iFactory) {
  const gp_Ax2 down(gp_Pnt(5, 2.9, 10), -gp::DZ(), gp::DX());
  return FromOcct(iFactory, BRepAlgoAPI_Cut(OcctBox(10, 10, 10), BRepPrimAPI_MakeCone(down, 3, 1, 2).Solid()).Shape());
}

QORBody* RampWithPost(QORGeoFactory* iFactory) {
  BRepBuilderAPI_MakePolygon profile(gp_Pnt(0, 0, 0), gp_Pnt(10, 0, 0), gp_Pnt(10, 0, 10), true);
  const TopoDS_Shape ramp = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(profile.Wire()), gp_Vec(0, 10, 0));
  return FromOcct(iFactory, BRepAlgoAPI_Fuse(ramp, OcctCylinder(gp_Pnt(5, 5, 1), gp::DZ(), 1, 5.2)).Shape());
}

QORBody* BoxWithGrowingRound(QORGeoFactory* iFactory) {
  const TopoDS_Shape box = OcctBox(40, 30, 20, gp_Pnt(0, 0, 0));
  BRepFilletAPI_MakeFillet round(box);
  for (TopExp_Explorer x(box, TopAbs_EDGE); x.More() && !round.NbContours(); x.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(x.Current());
    const gp_Pnt start = BRep_Tool::Pnt(TopExp::FirstVertex(edge)), end = BRep_Tool::Pnt(TopExp::LastVertex(edge));
    if (start.X() + start.Y() + end.X() + end.Y() == 0) round.Add(0.1 * start.Z(), 0.1 * end.Z(), edge);
  }
  return FromOcct(iFactory, round.Shape());
}

QORBody* PlateCutBesideItsRound(QORGeoFactory* iFactory) {
  TopoDS_Shape plate = OcctBox(20, 20, 5, gp_Pnt(0, 0, 0));
  auto roundAt = [&](double radius, const gp_Pnt& middle) {
    BRepFilletAPI_MakeFillet round(plate);
    for (TopExp_Explorer x(plate, TopAbs_EDGE); x.More() && !round.NbContours(); x.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(x.Current());
      const gp_Pnt start = BRep_Tool::Pnt(TopExp::FirstVertex(edge)), end = BRep_Tool::Pnt(TopExp::LastVertex(edge));
      if (middle.Distance((start.XYZ() + end.XYZ()) / 2) < 1e-6) round.Add(radius, edge);
    }
    plate = round.Shape();
  };
  roundAt(4, gp_Pnt(20, 0, 2.5));
  roundAt(0.8, gp_Pnt(20, 12, 5));  // it goes on round the corner
  return FromOcct(iFactory, BRepAlgoAPI_Cut(plate, OcctBox(22, 1.9, 7, gp_Pnt(-1, -1, -1))));
}

QORBody* PlateWithChamferedHole(QORGeoFactory* iFactory) {
  const TopoDS_Shape plate =
      BRepAlgoAPI_Cut(OcctBox(20, 20, 10, gp_Pnt(-10, -10, 0)), OcctBox(10, 10, 10, gp_Pnt(-5, -5, 0)));
  auto forEdgesOfHole = [](const TopoDS_Shape& shape,
                           const std::function<void(const TopoDS_Edge&, double, double)>& use) {
    for (TopExp_Explorer x(shape, TopAbs_EDGE); x.More(); x.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(x.Current());
      const gp_Pnt start = BRep_Tool::Pnt(TopExp::FirstVertex(edge)), end = BRep_Tool::Pnt(TopExp::LastVertex(edge));
      if (std::abs(start.X()) < 6) use(edge, start.Z(), end.Z());
    }
  };
  BRepFilletAPI_MakeFillet round(plate);
  forEdgesOfHole(plate, [&](const TopoDS_Edge& edge, double from, double to) {
    if (from != to) round.Add(0.5, edge);
  });
  BRepFilletAPI_MakeChamfer chamfer(round.Shape());
  forEdgesOfHole(round.Shape(), [&](const TopoDS_Edge& edge, double from, double to) {
    if (from + to > 19 && !chamfer.NbContours()) chamfer.Add(1, edge);
  });
  return FromOcct(iFactory, chamfer.Shape());
}

QORBody* BlockWithPocketsAtOneWall(QORGeoFactory* iFactory) {
  TopoDS_Shape block = OcctBox(40, 44, 10, gp_Pnt(-10, -16, 0));
  for (const TopoDS_Shape& pocket : {OcctBox(10, 10, 4, gp_Pnt(5, 0, 6)), OcctBox(6, 4.5, 4, gp_Pnt(14, 0, 6)),
                                     OcctBox(6, 4.5, 4, gp_Pnt(14, 5.5, 6)), OcctBox(8, 5, 4, gp_Pnt(12, 11, 6)),
                                     OcctBox(8, 5, 4, gp_Pnt(12, -6, 6))}) {
    BRepAlgoAPI_Cut cut(block, pocket);
    cut.SimplifyResult();
    block = cut.Shape();
  }
  return FromOcct(iFactory, block);
}

QORBody* BoxWithParabolicHole(QORGeoFactory* iFactory) {
  const double top = 10. / 3, half = std::sqrt(top);
  TColgp_Array1OfPnt poles(1, 3);
  poles(1) = gp_Pnt(-half, top, 0), poles(2) = gp_Pnt(0, -top, 0), poles(3) = gp_Pnt(half, top, 0);
  BRepBuilderAPI_MakeWire border(BRepBuilderAPI_MakeEdge(new Geom_BezierCurve(poles)).Edge(),
                                 BRepBuilderAPI_MakeEdge(poles(3), poles(1)).Edge());
  const TopoDS_Shape hole = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(border, true).Face(), gp_Vec(0, 0, 10));
  const TopoDS_Shape splines = BRepBuilderAPI_NurbsConvert(hole).Shape();
  return FromOcct(iFactory, BRepAlgoAPI_Cut(OcctBox(8, 8, 10, gp_Pnt(-4, -2, 0)), splines).Shape());
}

QORBody* EllipticBar(QORGeoFactory* iFactory, double iAlongX, double iAlongY, double iHeight) {
  const TopoDS_Edge border =
      BRepBuilderAPI_MakeEdge(gp_Elips(gp::XOY(), iAlongX, iAlongY), M_PI / 2, 2.5 * M_PI).Edge();
  const TopoDS_Face section = BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(border).Wire(), true).Face();
  return FromOcct(iFactory, BRepPrimAPI_MakePrism(section, gp_Vec(0, 0, iHeight)).Shape());
}

QORBody* BallSlice(QORGeoFactory* iFactory, double iRadius, double iFrom, double iTo) {
  const double wide = 2 * iRadius;
  const TopoDS_Shape between = BRepPrimAPI_MakeBox({iFrom, -wide, -wide}, gp_Pnt(iTo, wide, wide)).Shape();
  return FromOcct(iFactory, BRepAlgoAPI_Common(BRepPrimAPI_MakeSphere(iRadius).Shape(), between).Shape());
}

QORBody* SplineSegment(QORGeoFactory* iFactory) {
  const TopoDS_Shape below = OcctBox(20, 15, 10, gp_Pnt(-10, -10, 0));
  const TopoDS_Shape segment = BRepAlgoAPI_Cut(OcctCylinder(gp::Origin(), gp::DZ(), 10, 10), below);
  return FromOcct(iFactory, BRepBuilderAPI_NurbsConvert(segment).Shape());
}

QORBody* BlockWithBarInEdge(QORGeoFactory* iFactory) {
  return FromOcct(iFactory,
                  BRepAlgoAPI_Fuse(OcctBox(20, 30, 10), OcctCylinder(gp_Pnt(19.4, 0, 9.2), gp::DY(), 1, 30)).Shape());
}

QORBody* Tee(QORGeoFactory* iFactory) {
  const gp_Ax2 along(gp_Pnt(0, -8, 0), gp::DY(), gp::DX());
  return FromOcct(iFactory, BRepAlgoAPI_Fuse(BRepPrimAPI_MakeCylinder(along, 3, 16).Solid(),
                                             OcctCylinder(gp_Pnt(0, 0, -8), gp::DZ(), 3, 9))
                                .Shape());
}

QORBody* HexagonHead(QORGeoFactory* iFactory) {
  BRepBuilderAPI_MakePolygon hexagon;
  for (int i = 0; i < 6; i++) {
    const double angle = i * M_PI / 3;
    hexagon.Add(gp_Pnt(4 * std::sqrt(3) * std::cos(angle), 4 * std::sqrt(3) * std::sin(angle), 0));
  }
  hexagon.Close();
  const TopoDS_Shape bar = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(hexagon.Wire(), true), gp_Vec(0, 0, 5));
  return FromOcct(iFactory, BRepAlgoAPI_Common(bar, BRepPrimAPI_MakeCone(15, 5, 5).Solid()).Shape());
}

QORBody* SegmentWithLooseEdge(QORGeoFactory* iFactory) {
  constexpr double kOff = 1e-4;
  const gp_Pnt corners[] = {{0, 0, 0}, {10, 0, 0}, {10, 1, 0}, {5, 0.5, 0}};
  BRep_Builder builder;
  TopoDS_Vertex vertices[4];
  for (int i = 0; i < 4; i++) builder.MakeVertex(vertices[i], corners[i], 2 * kOff);
  const GC_MakeArcOfCircle arc(corners[0], gp_Pnt(5, -0.3, 0), corners[1]);
  BRepBuilderAPI_MakeWire border(BRepBuilderAPI_MakeEdge(arc.Value(), vertices[0], vertices[1]));
  for (int i = 1; i < 4; i++) {
    const gp_Vec way(corners[i], corners[(i + 1) % 4]), off(0, i > 1 ? -kOff : 0, 0);
    TopoDS_Edge edge;
    builder.MakeEdge(edge, new Geom_Line(corners[i].Translated(off), way), i > 1 ? 1.5 * kOff : 1e-7);
    builder.Range(edge, 0, way.Magnitude());
    builder.Add(edge, vertices[i].Oriented(TopAbs_FORWARD));
    builder.Add(edge, vertices[(i + 1) % 4].Oriented(TopAbs_REVERSED));
    border.Add(edge);
  }
  return FromOcct(iFactory, BRepBuilderAPI_MakeFace(gp_Pln(), border.Wire()).Face());
}

QORBody* BoxWithUnevenTop(QORGeoFactory* iFactory) {
  const TopoDS_Shape box = BRepAlgoAPI_Fuse(OcctBox(10, 10, 10), OcctBox(2, 2, 2, gp_Pnt(4, 4, 10)));
  TColgp_Array2OfPnt poles(1, 3, 1, 2);
  for (int i = 1; i <= 3; i++)
    for (int k = 1; k <= 2; k++) poles(i, k) = gp_Pnt(i == 2 ? 5.04 : 5 * (i - 1), 10 * (k - 1), 10);
  const Handle(Geom_Surface) top = GeomConvert::SurfaceToBSplineSurface(new Geom_BezierSurface(poles));
  BRep_Builder builder;
  for (TopExp_Explorer it(box, TopAbs_FACE); it.More(); it.Next()) {
    const TopoDS_Face& face = TopoDS::Face(it.Current());
    bool isTop = true;
    for (TopExp_Explorer corner(face, TopAbs_VERTEX); corner.More(); corner.Next())
      isTop &= BRep_Tool::Pnt(TopoDS::Vertex(corner.Current())).Z() == 10;
    if (!isTop) continue;
    for (TopExp_Explorer border(face, TopAbs_EDGE); border.More(); border.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(border.Current());
      double first, last;
      const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, first, last);
      const gp_Pnt start = curve->Value(first), end = curve->Value(last);
      TColgp_Array1OfPnt2d ends(1, 2);
      ends(1) = {start.X() / 10, start.Y() / 10}, ends(2) = {end.X() / 10, end.Y() / 10};
      TColStd_Array1OfReal knots(1, 2);
      knots(1) = first, knots(2) = last;
      TColStd_Array1OfInteger twice(1, 2);
      twice.Init(2);
      builder.UpdateEdge(edge, new Geom2d_BSplineCurve(ends, knots, twice, 1), top, {}, 0.021);
    }
    builder.UpdateFace(face, top, {}, 1e-7);
  }
  BRepLib::UpdateTolerances(box);
  return FromOcct(iFactory, box);
}

QORBody* BlockWithFadingRidge(QORGeoFactory* iFactory) {
  const double low[] = {5, -5 / 3., 5 / 9.};  // below the plane, at x = 10
  TColgp_Array2OfPnt poles(1, 2, 1, 3);
  for (int k = 0; k < 3; k++)
    poles(1, k + 1) = gp_Pnt(0, 20 * (k - 1), 10), poles(2, k + 1) = gp_Pnt(10, 20 * (k - 1), 10 - low[k]);
  const TopoDS_Shape leaning =
      BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(new Geom_BezierSurface(poles), 1e-6).Shape(), gp_Vec(0, 0, -10));
  return FromOcct(iFactory, BRepAlgoAPI_Fuse(OcctBox(10, 40, 10, gp_Pnt(-10, -20, 0)), leaning));
}

QORBody* Rectangle(QORGeoFactory* iFactory, double iX, double iY) {
  return FromOcct(iFactory, OcctRectangle(gp::Origin(), gp_Vec(iX, 0, 0), gp_Vec(0, iY, 0)));
}

QORBody* Sheet(QORGeoFactory* iFactory, const QORMathPoint& iCorner, const QORMathVector& iFirst,
               const QORMathVector& iSecond) {
  return FromOcct(iFactory, OcctRectangle(QORToOcct(iCorner), QORToOcct(iFirst), QORToOcct(iSecond)));
}

QORBody* FlatFace(QORGeoFactory* iFactory, const std::vector<QORMathPoint>& iCorners) {
  BRepBuilderAPI_MakePolygon border;
  for (const QORMathPoint& corner : iCorners) border.Add(QORToOcct(corner));
  border.Close();
  return FromOcct(iFactory, BRepBuilderAPI_MakeFace(border.Wire(), true).Face());
}

QORBody* WireOf(QORBody* iBody, const std::vector<QORMathPoint>& iPointsOnEdges) {
  QORBody* body = iBody->GetFactory()->CreateBody();
  QORDomain* wire = body->CreateDomain(1);
  for (const QORMathPoint& point : iPointsOnEdges) wire->AddCell(EdgeAt(iBody, point));
  wire->Complete();
  body->AddDomain(wire);
  body->Complete();
  return FreezeQORBody(body);
}

QORBody* RectangleWithHole(QORGeoFactory* iFactory) {
  TopoDS_Shape plate = OcctRectangle(gp::Origin(), gp_Vec(20, 0, 0), gp_Vec(0, 20, 0));
  return FromOcct(iFactory, BRepAlgoAPI_Cut(plate, OcctCylinder(gp_Pnt(10, 10, -1), gp::DZ(), 5, 2)).Shape());
}

QORBody* SquareWithTouchingHole(QORGeoFactory* iFactory) {
  BRepBuilderAPI_MakePolygon hole(gp::Origin(), gp_Pnt(2, 4, 0), gp_Pnt(4, 2, 0), true);
  const TopoDS_Shape square = OcctRectangle(gp::Origin(), gp_Vec(10, 0, 0), gp_Vec(0, 10, 0));
  return FromOcct(iFactory, BRepBuilderAPI_MakeFace(TopoDS::Face(square), hole).Face());
}

QORBody* SquareWithFatVertex(QORGeoFactory* iFactory, double iTolerance) {
  TopoDS_Shape square = BRepBuilderAPI_Copy(OcctRectangle(gp::Origin(), gp_Vec(10, 0, 0), gp_Vec(0, 10, 0))).Shape();
  BRep_Builder builder;
  for (TopExp_Explorer edges(square, TopAbs_EDGE); edges.More(); edges.Next()) {
    const TopoDS_Edge edge = TopoDS::Edge(edges.Current().Oriented(TopAbs_FORWARD));
    double first = 0, last = 0;
    BRep_Tool::Range(edge, first, last);
    for (bool atStart : {true, false}) {
      const TopoDS_Vertex end = atStart ? TopExp::FirstVertex(edge) : TopExp::LastVertex(edge);
      if (BRep_Tool::Pnt(end).Distance(gp::Origin()) > 1) continue;
      builder.UpdateVertex(end, iTolerance);
      builder.Range(edge, atStart ? first + 0.02 : first, atStart ? last : last - 0.02);
    }
  }
  return FromOcct(iFactory, square);
}

QORBody* StripWithoutEnds(QORGeoFactory* iFactory, double iWidth) {
  const BRep_Builder make;
  TopoDS_Face face;
  TopoDS_Wire wire;
  make.MakeFace(face, new Geom_Plane(gp::XOY()), Precision::Confusion());
  make.MakeWire(wire);
  constexpr double kPlaces[] = {0, 0.02, 2.98, 3};
  TopoDS_Vertex corners[4];
  for (const int i : {0, 1, 2, 3})
    make.MakeVertex(corners[i], gp_Pnt(kPlaces[i], 0, 0), i % 3 ? Precision::Confusion() : 1.1 * iWidth);
  const auto add = [&](int from, int to, double away, TopAbs_Orientation sense) {
    TopoDS_Edge side;
    make.MakeEdge(side, new Geom_Line(gp_Pnt(0, away, 0), gp::DX()), Precision::Confusion());
    make.Add(side, corners[from].Oriented(TopAbs_FORWARD)), make.Add(side, corners[to].Oriented(TopAbs_REVERSED));
    make.Range(side, kPlaces[from], kPlaces[to]);
    make.Add(wire, side.Oriented(sense));
  };
  add(0, 1, 0, TopAbs_FORWARD);
  add(0, 3, iWidth, TopAbs_REVERSED);
  add(2, 3, 0, TopAbs_FORWARD);
  add(1, 2, 0, TopAbs_FORWARD);
  make.Add(face, wire);
  return FromOcct(iFactory, face);
}

QORBody* SplineFace(QORGeoFactory* iFactory) {
  TColgp_Array2OfPnt points(1, 6, 1, 6);
  for (int i = 1; i <= 6; i++)
    for (int j = 1; j <= 6; j++)
      points(i, j) = gp_Pnt(4 * (i - 1), 4 * (j - 1), 3 * std::sin(0.6 * (i - 1)) * std::cos(0.4 * (j - 1)));
  Handle(Geom_BSplineSurface) surface = GeomAPI_PointsToBSplineSurface(points, 3, 8, GeomAbs_C2, 1e-3).Surface();
  return FromOcct(iFactory, BRepBuilderAPI_MakeFace(surface, 1e-6).Face());
}

QORBody* BulgedBlock(QORGeoFactory* iFactory, double iBulge) {
  static constexpr int kSpans = 17, kPoles = kSpans + 3;
  TColStd_Array1OfReal knots(1, kSpans + 1);
  TColStd_Array1OfInteger counts(1, kSpans + 1);
  for (int i = 0; i <= kSpans; i++) knots(i + 1) = i, counts(i + 1) = i == 0 || i == kSpans ? 4 : 1;
  // The mean of three knots in a row: so the parameters are the places.
  const auto at = [](int pole) {
    double sum = 0;
    for (const int knot : {pole - 3, pole - 2, pole - 1}) sum += std::clamp(knot, 0, kSpans);
    return sum / 3;
  };
  TColgp_Array2OfPnt poles(1, kPoles, 1, kPoles);
  for (int i = 1; i <= kPoles; i++)
    for (int j = 1; j <= kPoles; j++) poles(i, j) = gp_Pnt(at(i), at(j), i == 10 && j == 10 ? iBulge : 0);
  const Handle(Geom_BSplineSurface) surface = new Geom_BSplineSurface(poles, knots, knots, counts, counts, 3, 3);
  return FromOcct(iFactory, BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(surface, 1e-7).Face(), gp_Vec(0, 0, 10)));
}

QORBody* Trough(QORGeoFactory* iFactory, double iHalf, double iWidth, bool iTurned) {
  TColgp_Array2OfPnt poles(1, 3, 1, 2);
  const double rise = iHalf * iHalf / 2;
  for (int i : {1, 2, 3})
    for (int j : {1, 2}) poles(i, j) = gp_Pnt((i - 2) * iHalf, (j - 1) * iWidth, i == 2 ? -rise : rise);
  Handle(Geom_BezierSurface) surface = new Geom_BezierSurface(poles);
  if (iTurned) surface->ExchangeUV();
  return FromOcct(iFactory, BRepBuilderAPI_MakeFace(surface, 1e-6).Face());
}

QORBody* SplineStrip(QORGeoFactory* iFactory, const std::vector<QORMathPoint>& iPoles, const QORMathVector& iAlong) {
  const int count = int(iPoles.size()), arcs = count - 2;
  TColgp_Array1OfPnt poles(1, count);
  for (int i = 0; i < count; i++) poles(i + 1) = QORToOcct(iPoles[size_t(i)]);
  TColStd_Array1OfReal knots(1, arcs + 1);
  TColStd_Array1OfInteger multiplicities(1, arcs + 1);
  for (int i = 0; i <= arcs; i++) knots(i + 1) = i, multiplicities(i + 1) = i % arcs ? 1 : 3;
  const Handle(Geom_BSplineCurve) curve = new Geom_BSplineCurve(poles, knots, multiplicities, 2);
  return FromOcct(iFactory, BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeEdge(curve).Edge(), QORToOcct(iAlong)).Shape());
}

QORBody* Loft(QORGeoFactory* iFactory, const std::vector<QORMathPoint>& iFrom, const std::vector<QORMathPoint>& iTo) {
  BRepOffsetAPI_ThruSections loft(false, true);
  for (const auto& points : {iFrom, iTo}) {
    BRepBuilderAPI_MakePolygon line;
    for (const QORMathPoint& point : points) line.Add(QORToOcct(point));
    loft.AddWire(line.Wire());
  }
  return FromOcct(iFactory, loft.Shape());
}

QORBody* FaceWithoutArea(QORGeoFactory* iFactory) {
  BRepBuilderAPI_MakePolygon border(gp_Pnt(0, 0, 0), gp_Pnt(10, 0, 0), gp_Pnt(4, 0, 0), true);
  return FromOcct(iFactory, BRepBuilderAPI_MakeFace(gp_Pln(), border.Wire(), true).Face());
}

QORBody* SplinterOffItsEdges(QORGeoFactory* iFactory) {
  constexpr double Radius = 3, Length = 0.6, Width = 0.013, Off = 0.002, Tolerance = 1.1 * Off;
  const Handle(Geom_Surface) surface = new Geom_CylindricalSurface(gp_Ax3(), Radius);
  const gp_XY corners[] = {{0, 0}, {Length / Radius, Width / 2}, {0, Width}};
  BRep_Builder builder;
  TopoDS_Face face;
  TopoDS_Wire border;
  TopoDS_Vertex vertices[3];
  builder.MakeFace(face, surface, 1e-7), builder.MakeWire(border);
  for (int i = 0; i < 3; i++) builder.MakeVertex(vertices[i], surface->Value(corners[i].X(), corners[i].Y()), 1e-6);
  for (int i = 0; i < 3; i++) {
    const gp_XY a = corners[i], b = corners[(i + 1) % 3], middle = (a + b) / 2 - gp_XY(0, i < 2 ? Off : 0);
    const gp_Pnt from = surface->Value(a.X(), a.Y()), to = surface->Value(b.X(), b.Y());
    const double length = from.Distance(to);
    TColgp_Array1OfPnt poles(1, 3);
    poles(1) = from, poles(3) = to;
    poles(2) = surface->Value(middle.X(), middle.Y()).XYZ() * 2 - (from.XYZ() + to.XYZ()) / 2;
    TColgp_Array1OfPnt2d ends(1, 2);
    ends(1) = a, ends(2) = b;
    TColStd_Array1OfReal knots(1, 2);
    knots(1) = 0, knots(2) = length;
    TColStd_Array1OfInteger once(1, 2), twice(1, 2);
    once.Init(3), twice.Init(2);
    TopoDS_Edge edge;
    builder.MakeEdge(edge, new Geom_BSplineCurve(poles, knots, once, 2), Tolerance);
    builder.UpdateEdge(edge, new Geom2d_BSplineCurve(ends, knots, twice, 1), face, Tolerance);
    builder.Range(edge, 0, length);
    builder.Add(edge, vertices[i].Oriented(TopAbs_FORWARD));
    builder.Add(edge, vertices[(i + 1) % 3].Oriented(TopAbs_REVERSED));
    builder.Add(border, edge);
  }
  builder.Add(face, border);
  return FromOcct(iFactory, face);
}

QORBody* ClosedSpline(QORGeoFactory* iFactory) {
  TopoDS_Face side = BRepPrimAPI_MakeCylinder(2, 3).Face();
  return FromOcct(iFactory, BRepBuilderAPI_NurbsConvert(side, true).Shape());
}

std::vector<QORBody*> TubeInSectors(QORGeoFactory* iFactory, int iCount) {
  const Handle(Geom_Surface) surface = new Geom_CylindricalSurface(gp_Ax3(), 20);
  std::vector<QORBody*> sectors;
  for (int i = 0; i < iCount; i++)
    sectors.push_back(FromOcct(
        iFactory,
        BRepBuilderAPI_MakeFace(surface, 2 * M_PI * i / iCount, 2 * M_PI * (i + 1) / iCount, 0, 10, 1e-7).Face()));
  return sectors;
}

QORBody* BentStripATurnApart(QORGeoFactory* iFactory) {
  const Handle(Geom_Surface) surface = new Geom_CylindricalSurface(gp_Ax3(), 2);
  const TopoDS_Face one = BRepBuilderAPI_MakeFace(surface, M_PI - 0.8, M_PI, 0, 3, 1e-7).Face();
  const TopoDS_Face other = BRepBuilderAPI_MakeFace(surface, M_PI, M_PI + 0.8, 0, 3, 1e-7).Face();
  double first, last;
  for (TopExp_Explorer edge(other, TopAbs_EDGE); edge.More(); edge.Next()) {
    const auto curve = Handle(Geom2d_Curve)::DownCast(
        BRep_Tool::CurveOnSurface(TopoDS::Edge(edge.Current()), other, first, last)->Copy());
    curve->Translate(gp_Vec2d(2 * M_PI, 0));
    BRep_Builder().UpdateEdge(TopoDS::Edge(edge.Current()), curve, other, 1e-7);
  }
  auto edgeAt = [&](const TopoDS_Face& face, double u) {
    for (TopExp_Explorer edge(face, TopAbs_EDGE);; edge.Next())
      if (const TopoDS_Edge& found = TopoDS::Edge(edge.Current());
          std::abs(BRep_Tool::CurveOnSurface(found, face, first, last)->Value((first + last) / 2).X() - u) < 1e-9)
        return TopoDS::Edge(found.Oriented(TopAbs_FORWARD));
  };
  const TopoDS_Edge kept = edgeAt(one, M_PI), gone = edgeAt(other, 3 * M_PI);
  BRep_Builder().UpdateEdge(kept, BRep_Tool::CurveOnSurface(kept, one, first, last),
                            BRep_Tool::CurveOnSurface(gone, other, first, last), one, 1e-7);
  BRepTools_ReShape join;
  join.Replace(gone, kept);
  join.Replace(TopExp::FirstVertex(gone), TopExp::FirstVertex(kept));
  join.Replace(TopExp::LastVertex(gone), TopExp::LastVertex(kept));
  TopoDS_Shell shell;
  BRep_Builder().MakeShell(shell);
  BRep_Builder().Add(shell, one);
  BRep_Builder().Add(shell, join.Apply(other));
  return FromOcct(iFactory, shell);
}

QORBody* OpenBox(QORGeoFactory* iFactory) {
  BRep_Builder builder;
  TopoDS_Shell shell;
  builder.MakeShell(shell);
  for (TopExp_Explorer face(OcctBox(10, 10, 10), TopAbs_FACE); face.More(); face.Next())
    if (std::abs(Measures::Middle(face.Current()).GetZ() - 10) > 1e-9) builder.Add(shell, face.Current());
  return FromOcct(iFactory, shell);
}

QORBody* ThreeFacesOnOneEdge(QORGeoFactory* iFactory) {
  gp_Vec along(0, 10, 0);
  return FromOcct(iFactory, Glued({OcctRectangle(gp::Origin(), gp_Vec(10, 0, 0), along),
                                   OcctRectangle(gp::Origin(), gp_Vec(0, 0, 10), along),
                                   OcctRectangle(gp::Origin(), gp_Vec(-10, 0, 0), along)}));
}

QORBody* Polyline(QORGeoFactory* iFactory, const std::vector<QORMathPoint>& iPoints) {
  BRepBuilderAPI_MakePolygon polygon;
  for (auto& point : iPoints) polygon.Add(QORToOcct(point));
  return FromOcct(iFactory, polygon.Wire());
}

QORBody* SplineBall(QORGeoFactory* iFactory, double iRadius) {
  const Handle(Geom_BSplineSurface) surface =
      GeomConvert::SurfaceToBSplineSurface(new Geom_SphericalSurface(gp::XOY(), iRadius));
  surface->ExchangeUV();
  TopoDS_Shell shell;
  TopoDS_Solid solid;
  BRep_Builder make;
  make.MakeShell(shell);
  make.Add(shell, BRepBuilderAPI_MakeFace(surface, 1e-7).Face());
  shell.Closed(true);
  make.MakeSolid(solid);
  make.Add(solid, shell);
  BRepLib::OrientClosedSolid(solid);
  return FromOcct(iFactory, solid);
}

QORBody* Turned(QORGeoFactory* iFactory, const std::vector<QORMathPoint>& iProfile) {
  BRepBuilderAPI_MakePolygon profile;
  for (auto& point : iProfile) profile.Add(QORToOcct(point));
  profile.Close();
  return FromOcct(iFactory, BRepPrimAPI_MakeRevol(BRepBuilderAPI_MakeFace(profile.Wire()), gp::OZ()).Shape());
}

QORBody* TurnedSheet(QORGeoFactory* iFactory, const std::vector<QORMathPoint>& iProfile, const QORMathDirection& iAxis,
                     double iAngle) {
  BRepBuilderAPI_MakePolygon profile;
  for (auto& point : iProfile) profile.Add(QORToOcct(point));
  const gp_Ax1 axis(gp::Origin(), gp_Dir(iAxis[0], iAxis[1], iAxis[2]));
  return FromOcct(iFactory, BRepPrimAPI_MakeRevol(profile.Wire(), axis, iAngle).Shape());
}

QORBody* LineBesideItsVertices(QORGeoFactory* iFactory) {
  const BRep_Builder make;
  TopoDS_Edge edge;
  make.MakeEdge(edge, new Geom_Line(gp_Pnt(0, 0, 0), gp_Dir(1, 0, 0)), 2e-5);
  make.Range(edge, 0, 10);
  for (const bool isLast : {false, true}) {
    TopoDS_Vertex end;
    make.MakeVertex(end, gp_Pnt(isLast ? 10 : 0, 1e-5, 0), Precision::Confusion());
    make.Add(edge, end.Oriented(isLast ? TopAbs_REVERSED : TopAbs_FORWARD));
  }
  TopoDS_Wire wire;
  make.MakeWire(wire);
  make.Add(wire, edge);
  return FromOcct(iFactory, wire);
}

QORBody* LineWithEmptyEdge(QORGeoFactory* iFactory, const QORMathPoint& iStart) {
  const gp_Lin line(QORToOcct(iStart), gp_Dir(1, 0, 0));
  const BRep_Builder make;
  TopoDS_Vertex vertices[3];
  TopoDS_Wire wire;
  make.MakeWire(wire);
  const double ends[] = {0, 3, std::nextafter(3, 4)};
  for (int i = 0; i < 3; i++) {
    make.MakeVertex(vertices[i], ElCLib::Value(ends[i], line), Precision::Confusion());
    if (i == 0) continue;
    TopoDS_Edge edge;
    make.MakeEdge(edge, new Geom_Line(line), Precision::Confusion());
    make.Add(edge, vertices[i - 1].Oriented(TopAbs_FORWARD));
    make.Add(edge, vertices[i].Oriented(TopAbs_REVERSED));
    make.Range(edge, ends[i - 1], ends[i]);
    make.Add(wire, edge);
  }
  return FromOcct(iFactory, wire);
}
QORBody* Circle(QORGeoFactory* iFactory, double iRadius, const QORMathPoint& iCentre) {
  return FromOcct(iFactory, BRepBuilderAPI_MakeEdge(gp_Circ(Upright(iCentre), iRadius)).Edge());
}

QORBody* RingWithPost(QORGeoFactory* iFactory) {
  const TopoDS_Edge ring = BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(), 5)).Edge();
  const TopoDS_Vertex top = BRepBuilderAPI_MakeVertex(gp_Pnt(5, 0, 4)).Vertex();
  const TopoDS_Edge post = BRepBuilderAPI_MakeEdge(TopExp::FirstVertex(ring), top).Edge();
  return FromOcct(iFactory, BRepBuilderAPI_MakeWire(ring, post).Wire());
}

QORBody* HalfCircle(QORGeoFactory* iFactory, double iRadius) {
  const gp_Pnt from(iRadius, 0, 0), top(0, iRadius, 0), to(-iRadius, 0, 0);
  const TopoDS_Edge arc = BRepBuilderAPI_MakeEdge(GC_MakeArcOfCircle(from, top, to).Value());
  return FromOcct(iFactory, BRepBuilderAPI_MakeWire(arc).Wire());
}

static QORCell* Nearest(QORBody* iBody, int iDimension, const QORMathPoint& iPoint) {
  QORListPtrQORCell cells;
  iBody->GetCells(iDimension, cells);
  QORCell* best = nullptr;
  double least = 1e100;
  for (QORCell* cell : cells)
    if (double distance = Measures::Distance(cell, iPoint); distance < least - 1e-9) least = distance, best = cell;
  return best;
}

QORFace* FaceAt(QORBody* iBody, const QORMathPoint& iPoint) { return Nearest(iBody, 2, iPoint)->CastToFace(); }
QOREdge* EdgeAt(QORBody* iBody, const QORMathPoint& iPoint) { return Nearest(iBody, 1, iPoint)->CastToEdge(); }
QORVertex* VertexAt(QORBody* iBody, const QORMathPoint& iPoint) { return Nearest(iBody, 0, iPoint)->CastToVertex(); }

}  // namespace Shapes
