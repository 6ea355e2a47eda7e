/*
 * Builds one face by hand on a cylinder: a lower arc, two upright lines and a wavy upper border
 * cut into twelve edges on one spline. The edges are made in space first, in the order of the
 * wire; then each gets a curve on the surface.
 */
#include "Support/WavyBorder.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <GeomProjLib.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <cmath>
#include <gp_Circ.hxx>
#include <vector>

namespace Shapes {

QORBody* StripWithWavyBorder(QORGeoFactory* iFactory) {
  constexpr double radius = 10, tolerance = 1e-5;
  constexpr int waves = 12, places = 16;  // on each wave
  const auto at = [](int place) {
    const double share = double(place) / (waves * places), angle = share * M_PI / 2;
    return gp_Pnt(radius * std::cos(angle), radius * std::sin(angle), 5 + 0.2 * std::sin(2 * M_PI * waves * share));
  };
  Handle(TColgp_HArray1OfPnt) way = new TColgp_HArray1OfPnt(1, waves * places + 1);
  for (int i = 0; i <= waves * places; i++) way->SetValue(i + 1, at(i));
  GeomAPI_Interpolate spline(way, false, 1e-9);
  spline.Perform();
  const Handle(Geom_BSplineCurve) border = spline.Curve();

  const TopoDS_Vertex from = BRepBuilderAPI_MakeVertex({radius, 0, 0}), to = BRepBuilderAPI_MakeVertex({0, radius, 0});
  std::vector<TopoDS_Vertex> between;
  // Every sixteenth point ends a wave, where the sine is 0 and the height 5: i * 16 / 192 = i / 12
  // of the way.
  for (int i = 0; i <= waves; i++) between.push_back(BRepBuilderAPI_MakeVertex(at(i * places)));
  std::vector<TopoDS_Edge> edges{BRepBuilderAPI_MakeEdge(gp_Circ(gp::XOY(), radius), from, to),
                                 BRepBuilderAPI_MakeEdge(to, between.back())};
  // Against the spline, from wave 11 down to 0, so that the wire goes on from the upright above to
  // and ends above from.
  for (int i = waves; i-- > 0;) {
    // Each interpolated point has its knot, counted from 1: wave 1 runs from knot 17 to knot 33.
    const double start = border->Knot(1 + i * places), end = border->Knot(1 + (i + 1) * places);
    const TopoDS_Edge wave = BRepBuilderAPI_MakeEdge(border, between[i], between[i + 1], start, end);
    edges.push_back(TopoDS::Edge(wave.Reversed()));
  }
  edges.push_back(BRepBuilderAPI_MakeEdge(between[0], from));

  const Handle(Geom_Surface) side = new Geom_CylindricalSurface(gp::XOY(), radius);
  BRep_Builder make;
  TopoDS_Face face;
  TopoDS_Wire wire;
  make.MakeFace(face, side, 1e-7);
  make.MakeWire(wire);
  for (const TopoDS_Edge& edge : edges) {
    // fit is handed over by reference and may be changed, so it starts afresh for each edge.
    double start, end, fit = 1e-6;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, start, end);
    make.UpdateEdge(edge, GeomProjLib::Curve2d(curve, start, end, side, fit), face, tolerance);
    make.Range(edge, face, start, end);
    make.Add(wire, edge);
  }
  wire.Closed(true);
  make.Add(face, wire);
  return FromOcct(iFactory, face);
}

}  // namespace Shapes
