/*
 * Builds seven bodies of one face each: three faces swept from each of two end circles, then the
 * bend, a surface of revolution bounded by the same six arcs. Both circles pass the origin and
 * their arcs share one vertex there, so the border of the bend touches itself at that point.
 */
#include "Support/TightElbow.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRep_Builder.hxx>
#include <ElCLib.hxx>
#include <Geom_Circle.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <ShapeFix_Face.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <cmath>
#include <gp.hxx>

#include "Support/Shapes.h"

std::vector<QORBody*> Shapes::TightElbow(QORGeoFactory* iFactory) {
  constexpr double kRadius = 5, kLength = 20;
  // The x direction of each circle points at the origin, so parameter 0 lies there; pi / 2 gives
  // (5, 0, 5) on the first and (0, 5, 5) on the second.
  const gp_Circ ends[] = {gp_Circ(gp_Ax2(gp_Pnt(kRadius, 0, 0), gp::DY(), -gp::DX()), kRadius),
                          gp_Circ(gp_Ax2(gp_Pnt(0, kRadius, 0), -gp::DX(), -gp::DY()), kRadius)};
  const gp_Vec ways[] = {gp_Vec(0, -kLength, 0), gp_Vec(-kLength, 0, 0)};
  const BRep_Builder builder;
  const TopoDS_Vertex touch = BRepBuilderAPI_MakeVertex(gp::Origin());
  TopoDS_Wire border;
  builder.MakeWire(border);
  std::vector<QORBody*> faces;
  for (const int end : {0, 1}) {
    const TopoDS_Vertex vertices[] = {touch, BRepBuilderAPI_MakeVertex(ElCLib::Value(M_PI / 2, ends[end])),
                                      BRepBuilderAPI_MakeVertex(ElCLib::Value(3 * M_PI / 2, ends[end]))};
    for (const int i : {0, 1, 2}) {
      const TopoDS_Edge arc = BRepBuilderAPI_MakeEdge(ends[end], vertices[i], vertices[(i + 1) % 3]);
      // The circles bound the bend at opposite ends, so their arcs go round it in opposite senses.
      builder.Add(border, arc.Oriented(end ? TopAbs_FORWARD : TopAbs_REVERSED));
      faces.push_back(FromOcct(iFactory, BRepPrimAPI_MakePrism(arc, ways[end]).Shape()));
    }
  }
  TopoDS_Face bend;
  // A quarter turn about z carries the first circle onto the second.
  builder.MakeFace(bend, new Geom_SurfaceOfRevolution(new Geom_Circle(ends[0]), gp::OZ()), 1e-7);
  builder.Add(bend, border);
  ShapeFix_Face fixer(bend);  // adds the curves on the face, and its poles
  fixer.Perform();
  faces.push_back(FromOcct(iFactory, fixer.Face()));
  return faces;
}
