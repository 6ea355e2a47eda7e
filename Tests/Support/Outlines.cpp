/*
 * Builds a flat face from lists of points with BRep_Builder, which checks nothing, so outlines
 * that cross themselves or have sides without length are taken too. Each outline becomes one wire,
 * and each side between two corners one edge.
 */
#include "Support/Outlines.h"

#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRep_Builder.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_Plane.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>

#include "Support/Shapes.h"

QORBody* Shapes::FaceWithin(QORGeoFactory* iFactory, const std::vector<std::vector<OutlinePoint>>& iOutlines) {
  BRep_Builder builder;
  TopoDS_Face face;
  builder.MakeFace(face, new Geom_Plane(gp::XOY()), 1e-7);
  for (const std::vector<OutlinePoint>& points : iOutlines) {
    // Weighted points get a vertex as well, though no edge uses it, so that both lists have the
    // same indices.
    std::vector<TopoDS_Vertex> corners;
    for (const OutlinePoint& point : points) corners.push_back(BRepBuilderAPI_MakeVertex({point.x, point.y, 0}));
    TopoDS_Wire wire;
    builder.MakeWire(wire);
    // A side goes from one corner to the next over the weighted points between. If only the second
    // of four points has a weight, the sides are 0 to 2, 2 to 3 and 3 to 0. The first point is
    // taken as a corner whatever its weight.
    for (size_t from = 0, to = 1; from < points.size(); from = to++) {
      while (to < points.size() && points[to].weight > 0) to++;
      TColgp_Array1OfPnt poles(1, int(to - from) + 1);
      TColStd_Array1OfReal weights(1, poles.Size());
      for (int i = 1; i <= poles.Size(); i++) {
        // The remainder leads the last side back to the first point.
        const OutlinePoint& point = points[(from + size_t(i) - 1) % points.size()];
        poles(i) = {point.x, point.y, 0}, weights(i) = point.weight > 0 ? point.weight : 1;
      }
      const Handle(Geom_Curve) curve = GeomConvert::CurveToBSplineCurve(new Geom_BezierCurve(poles, weights));
      TopoDS_Edge edge;  // which may have no length
      builder.MakeEdge(edge, curve, 1e-7);
      builder.Add(edge, corners[from].Oriented(TopAbs_FORWARD));
      builder.Add(edge, corners[to % points.size()].Oriented(TopAbs_REVERSED));
      // A converted Bezier curve runs from 0 to 1, so this is its whole length.
      builder.Range(edge, 0, 1);
      builder.Add(wire, edge);
    }
    builder.Add(face, wire);
  }
  return FromOcct(iFactory, face);
}
