#include "Support/LooseSheet.h"

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_Curve.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <gp.hxx>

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

QORBody* Shapes::BoxWithShortEdges(QORGeoFactory* iFactory, double iSize, double iGap) {
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(iSize, iSize, iSize).Shape();
  const BRep_Builder builder;
  for (TopExp_Explorer edges(box, TopAbs_EDGE); edges.More(); edges.Next())
    builder.Range(TopoDS::Edge(edges.Current()), iGap, iSize - iGap);
  for (TopExp_Explorer vertices(box, TopAbs_VERTEX); vertices.More(); vertices.Next())
    builder.UpdateVertex(TopoDS::Vertex(vertices.Current()), 1.1 * iGap);
  return FromOcct(iFactory, box);
}

QORBody* Shapes::SquareWithCrossedEdges(QORGeoFactory* iFactory, double iOfCorner, double iOfEdges) {
  constexpr double kPast = 0.003;
  const gp_Pnt corners[] = {{0, 0, 0}, {10 + kPast, -kPast, 0}, {10, 10, 0}, {0, 10, 0}};
  const gp_Pnt starts[] = {{0, 0, 0}, {10, -kPast, 0}, {10, 10, 0}, {0, 10, 0}};
  const gp_Pnt ends[] = {{10 + kPast, 0, 0}, {10, 10, 0}, {0, 10, 0}, {0, 0, 0}};
  const BRep_Builder builder;
  TopoDS_Vertex vertices[4];
  for (const int i : {0, 1, 2, 3}) builder.MakeVertex(vertices[i], corners[i], i == 1 ? iOfCorner : 1e-6);
  TopoDS_Wire border;
  builder.MakeWire(border);
  for (const int i : {0, 1, 2, 3}) {
    TopoDS_Edge edge;
    builder.MakeEdge(edge, new Geom_Line(starts[i], gp_Vec(starts[i], ends[i])), iOfEdges);
    builder.Add(edge, vertices[i].Oriented(TopAbs_FORWARD));
    builder.Add(edge, vertices[(i + 1) % 4].Oriented(TopAbs_REVERSED));
    builder.Range(edge, 0, starts[i].Distance(ends[i]));
    builder.Add(border, edge);
  }
  TopoDS_Face square;
  builder.MakeFace(square, new Geom_Plane(gp_Ax3(gp::XOY())), 1e-7);
  builder.Add(square, border);
  return FromOcct(iFactory, square);
}
