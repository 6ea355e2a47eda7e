#include "Support/LoosePost.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRep_Builder.hxx>
#include <GeomConvert_ApproxCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Circle.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <cmath>

namespace Shapes {

QORBody* LoosePost(QORGeoFactory* iFactory, double iRadius, double iHeight, double iGap) {
  const TopoDS_Shape post = BRepPrimAPI_MakeCylinder(iRadius, iHeight, M_PI).Shape();
  const BRep_Builder builder;
  for (TopExp_Explorer edges(post, TopAbs_EDGE); edges.More(); edges.Next())
    if (const TopoDS_Edge edge = TopoDS::Edge(edges.Current()); BRepAdaptor_Curve(edge).GetType() == GeomAbs_Circle) {
      const double first = iGap / iRadius, last = M_PI - first;
      const Handle(Geom_Curve) arc = new Geom_Circle(BRepAdaptor_Curve(edge).Circle());
      GeomConvert_ApproxCurve spline(new Geom_TrimmedCurve(arc, first, last), 1e-7, GeomAbs_C2, 100, 8);
      builder.UpdateEdge(edge, spline.Curve(), 1e-6);
      builder.Range(edge, first, last);
    }
  for (TopExp_Explorer vertices(post, TopAbs_VERTEX); vertices.More(); vertices.Next())
    builder.UpdateVertex(TopoDS::Vertex(vertices.Current()), 1.1 * iGap);
  return FromOcct(iFactory, post);
}

}  // namespace Shapes
