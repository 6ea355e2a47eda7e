/*
 * Fuses the upper half of a bar along x with an upright post, then puts a trimmed part of the
 * cylinder under the round face of the bar and makes a body of the result. The trimmed surface
 * keeps the parameters of the whole one, so the edges can use their 2D curves again.
 */
#include "Support/TrimmedBar.h"

#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Curve.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Solid.hxx>

QORBody* Shapes::TrimmedBar(QORGeoFactory* iFactory, bool& oStaysValid) {
  const TopoDS_Shape bar = BRepPrimAPI_MakeCylinder(gp_Ax2(gp::Origin(), gp::DX(), gp::DY()), 10, 40, M_PI).Solid();
  const TopoDS_Shape post = BRepPrimAPI_MakeCylinder(gp_Ax2({20, 0, 5}, gp::DZ()), 3, 10).Solid();
  const TopoDS_Shape shape = BRepAlgoAPI_Fuse(bar, post).Shape();
  for (TopExp_Explorer it(shape, TopAbs_FACE); it.More(); it.Next()) {
    const TopoDS_Face& face = TopoDS::Face(it.Current());
    const auto whole = Handle(Geom_CylindricalSurface)::DownCast(BRep_Tool::Surface(face));
    // Flat faces give a null handle and the post has radius 3, so just the bar is left.
    if (whole.IsNull() || whole->Radius() < 10) continue;
    const Handle(Geom_Surface) part = new Geom_RectangularTrimmedSurface(whole, 0., M_PI, 0., 40.);
    for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next()) {
      double first, last;
      // The curve is found by the current surface of the face, so the edges must come before
      // UpdateFace.
      const Handle(Geom2d_Curve) way = BRep_Tool::CurveOnSurface(TopoDS::Edge(edge.Current()), face, first, last);
      BRep_Builder().UpdateEdge(TopoDS::Edge(edge.Current()), way, part, {}, 1e-7);
    }
    BRep_Builder().UpdateFace(face, part, {}, 1e-7);
  }
  QORBody* const body = FromOcct(iFactory, shape);
  oStaysValid = BRepCheck_Analyzer(shape).IsValid();
  return body;
}
