#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Geom2d_Curve.hxx>
#include <Geom_Curve.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Vertex.hxx>
#include <vector>

#include "Ground/SurfaceWalk.h"

/// A way becomes an edge: a line or an arc where it is one, else a spline, with its curves on the surfaces it runs on.
namespace skins {

/// Points of a way with their parameters. Each call sets the parameters to those of the curve that it gives.
struct Samples {
  std::vector<double> parameters;
  std::vector<gp_Pnt> points;
};
Handle(Geom_Curve) AsLine(Samples& ioSamples);    // null when the points do not lie on one
Handle(Geom_Curve) AsCircle(Samples& ioSamples);  // null when the points do not lie on one
Handle(Geom_Curve) AsSpline(Samples& ioSamples);  // through all points, parameters by length
Handle(Geom_Curve) CurveThrough(Samples& ioSamples);

/// The curve in (u, v) that reaches each place at its parameter.
Handle(Geom2d_Curve) CurveInPlane(const std::vector<gp_Pnt2d>& iPlaces, const std::vector<double>& iParameters);

struct OnSurface {
  SurfacePtr surface;
  Path place;
};
/// The edge from one vertex to the other along a way that lies on all the given surfaces.
TopoDS_Edge FitEdge(const std::vector<OnSurface>& iWays, double iFrom, double iTo, const TopoDS_Vertex& iStart,
                    const TopoDS_Vertex& iEnd);

/// The same along a way through space.
TopoDS_Edge FitEdge(const std::function<gp_Pnt(double)>& iWay, double iFrom, double iTo, const TopoDS_Vertex& iStart,
                    const TopoDS_Vertex& iEnd);

/// On one surface. No curve in (u, v) follows a way closely past a pole: there the edge has none.
TopoDS_Edge FitEdgePastPoles(const OnSurface& iWay, double iFrom, double iTo, const TopoDS_Vertex& iStart,
                             const TopoDS_Vertex& iEnd);

/// Gives an edge its curve on a surface; the way leads from the edge's parameter to the place.
void PutOnSurface(const TopoDS_Edge& iEdge, const SurfacePtr& iSurface, const Path& iPlace);

TopoDS_Vertex VertexAt(const gp_Pnt& iPoint);

}  // namespace skins
