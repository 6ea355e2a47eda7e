/*
 * Makes solids with OCCT's own primitives and then gives the edges of a periodic face other curves
 * in its parameter plane, while surfaces and curves in space stay as they were. Each function
 * finds its face, reads the present curves from it, moves them by whole turns and writes them back
 * with BRep_Builder. Faces and edges found in a shape share their data with it, so the changes
 * reach the solid that goes to FromOcct last.
 */
#include "Support/MisledCorner.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeRevol.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array1OfPnt2d.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>

#include <algorithm>
#include <cmath>

QORBody* Shapes::MisledCorner(QORGeoFactory* iFactory) {
  const gp_Pnt foot(2, 0, 0), top(1, 0, 1), middle(0, 0, 1);
  TColgp_Array1OfPnt poles(1, 3);
  poles(1) = foot, poles(2) = {2, 0, 1}, poles(3) = top;
  const Handle(Geom_Curve) profile = GeomConvert::CurveToBSplineCurve(new Geom_BezierCurve(poles));
  BRepBuilderAPI_MakeWire outline(BRepBuilderAPI_MakeEdge(gp::Origin(), foot), BRepBuilderAPI_MakeEdge(profile),
                                  BRepBuilderAPI_MakeEdge(top, middle), BRepBuilderAPI_MakeEdge(middle, gp::Origin()));
  const TopoDS_Shape corner =
      BRepPrimAPI_MakeRevol(BRepBuilderAPI_MakeFace(outline.Wire()).Face(), gp::OZ(), M_PI / 2).Shape();
  for (TopExp_Explorer faces(corner, TopAbs_FACE); faces.More(); faces.Next()) {
    const TopoDS_Face& face = TopoDS::Face(faces.Current());
    // The other faces come from straight lines and are planes, which have no period to be misled
    // by.
    if (!BRep_Tool::Surface(face)->IsKind(STANDARD_TYPE(Geom_SurfaceOfRevolution))) continue;
    // Two of its corners are a turn away from where the others are.
    const auto mislead = [](gp_Pnt2d place) {
      // The corners lie at u = 0 or π/2 and v = 0 or 1. So (0, 0) and (π/2, 1) stay, (0, 1) goes
      // to (2π, 1) and (π/2, 0) to (-3π/2, 0).
      const bool isEnd = place.X() > 1, isTop = place.Y() > .5;
      return place.Translated(gp_Vec2d(isEnd == isTop ? 0 : isTop ? 2 * M_PI : -2 * M_PI, 0));
    };
    for (TopExp_Explorer edges(face, TopAbs_EDGE); edges.More(); edges.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(edges.Current());
      // The knots are the edge's own range, so the new line runs over the same parameters as the
      // curve in space. Each has multiplicity 2, degree plus one, which makes the line start and
      // end exactly in its two poles.
      TColStd_Array1OfReal knots(1, 2);
      const Handle(Geom2d_Curve) border = BRep_Tool::CurveOnSurface(edge, face, knots(1), knots(2));
      TColgp_Array1OfPnt2d ends(1, 2);
      for (const int i : {1, 2}) ends(i) = mislead(border->Value(knots(i)));
      TColStd_Array1OfInteger times(1, 2);
      times.Init(2);
      // Between the corners the line leaves the curve in space: halfway along the foot it is at u
      // = -3π/4 instead of π/4, on the other side of a circle of radius 2. The tolerance of 4
      // covers that.
      BRep_Builder().UpdateEdge(edge, new Geom2d_BSplineCurve(ends, knots, times, 1), face, 4);
    }
  }
  return FromOcct(iFactory, corner);
}

QORBody* Shapes::CylinderInTwoTurns(QORGeoFactory* iFactory) {
  const TopoDS_Shape cylinder = BRepPrimAPI_MakeCylinder(2, 3).Shape();
  for (TopExp_Explorer faces(cylinder, TopAbs_FACE); faces.More(); faces.Next()) {
    // On a reversed face OCCT swaps the two curves of a seam, so face and edges are turned forward
    // before any are read or written.
    const TopoDS_Face face = TopoDS::Face(faces.Current().Oriented(TopAbs_FORWARD));
    if (!BRep_Tool::Surface(face)->IsKind(STANDARD_TYPE(Geom_CylindricalSurface))) continue;
    // The map holds the seam once, though the face has it twice. A second visit would find the
    // moved curve still below u = 1 and move it by another turn.
    TopTools_IndexedMapOfShape edges;
    TopExp::MapShapes(face, TopAbs_EDGE, edges);
    for (int i = 1; i <= edges.Extent(); i++) {
      const TopoDS_Edge edge = TopoDS::Edge(edges(i).Oriented(TopAbs_FORWARD));
      double first, last;
      const auto astray = [&](const TopoDS_Edge& side) {
        const Handle(Geom2d_Curve) border = BRep_Tool::CurveOnSurface(side, face, first, last);
        const gp_Pnt2d middle = border->Value((first + last) / 2);
        // The side of the seam at u = 0 has its middle at (0, 1.5) and moves, the one at 2π stays.
        // The upper circle, with its middle at (π, 3), moves too; the lower one at (π, 0) stays.
        const bool isAstray = middle.X() < 1 || (middle.X() < 4 && middle.Y() > 2);
        return Handle(Geom2d_Curve)::DownCast(border->Translated(gp_Vec2d(isAstray ? -2 * M_PI : 0, 0)));
      };
      const Handle(Geom2d_Curve) one = astray(edge), other = astray(TopoDS::Edge(edge.Reversed()));
      // A seam needs both curves in one call, as the other form would leave it with a single one.
      // An edge that is no seam gives the same curve in both directions, so there the second is
      // not needed.
      if (BRep_Tool::IsClosed(edge, face))
        BRep_Builder().UpdateEdge(edge, one, other, face, 1e-7);
      else
        BRep_Builder().UpdateEdge(edge, one, face, 1e-7);
    }
  }
  return FromOcct(iFactory, cylinder);
}

QORBody* Shapes::TorusInTwoTurns(QORGeoFactory* iFactory) {
  const TopoDS_Shape torus = BRepPrimAPI_MakeTorus(5, 1).Shape();
  const TopoDS_Face face = TopoDS::Face(TopExp_Explorer(torus, TopAbs_FACE).Current().Oriented(TopAbs_FORWARD));
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(torus, TopAbs_EDGE, edges);
  // Every edge of a whole torus is a seam, hence always two curves. Only that of the forward side
  // moves, and as a turn along u leads to the same points in space, the small tolerance still
  // holds.
  for (int i = 1; i <= edges.Extent(); i++) {
    const TopoDS_Edge edge = TopoDS::Edge(edges(i).Oriented(TopAbs_FORWARD));
    double first, last;
    const Handle(Geom2d_Curve) one = BRep_Tool::CurveOnSurface(edge, face, first, last),
                               other = BRep_Tool::CurveOnSurface(TopoDS::Edge(edge.Reversed()), face, first, last);
    const auto astray = Handle(Geom2d_Curve)::DownCast(one->Translated(gp_Vec2d(2 * M_PI, 0)));
    BRep_Builder().UpdateEdge(edge, astray, other, face, 1e-7);
  }
  return FromOcct(iFactory, torus);
}
