#include "Support/LooseSheet.h"

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_Curve.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>

#include "Support/Shapes.h"

QORBody* Shapes::LooseSheet(QORGeoFactory* iFactory, double iGap) {
  TColgp_Array2OfPnt poles(1, 3, 1, 3);
  for (const int i : {1, 2, 3})
    for (const int k : {1, 2, 3}) poles(i, k) = gp_Pnt(20 * (i - 1), 20 * (k - 1), i == 2 && k == 2 ? 16 : 0);
  const TopoDS_Face sheet =
      BRepBuilderAPI_MakeFace(GeomConvert::SurfaceToBSplineSurface(new Geom_BezierSurface(poles)), 1e-6);
  const BRep_Builder builder;
  for (TopExp_Explorer edges(sheet, TopAbs_EDGE); edges.More(); edges.Next()) {
    const TopoDS_Edge edge = TopoDS::Edge(edges.Current());
    double first, last;
    const auto curve = Handle(Geom_Curve)::DownCast(BRep_Tool::Curve(edge, first, last)->Copy());
    curve->Translate(gp_Vec(0, 0, iGap));
    builder.UpdateEdge(edge, curve, 1.1 * iGap);
  }
  for (TopExp_Explorer vertices(sheet, TopAbs_VERTEX); vertices.More(); vertices.Next())
    builder.UpdateVertex(TopoDS::Vertex(vertices.Current()), 1.2 * iGap);
  return FromOcct(iFactory, sheet);
}
