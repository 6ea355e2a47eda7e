#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Geom_Curve.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Vertex.hxx>
#include <map>
#include <optional>
#include <vector>

#include "Ground/SurfaceWalk.h"

namespace skins {

/// The side of a strip: where it begins or ends beside an edge that does not grow. The side starts at that edge's
/// vertex and runs on one or on both of its faces; places on it are lengths from there.
struct Side {
  TopoDS_Vertex corner;
  double reach = 0;  // how far it is known

  Handle(Geom_Curve) curve;  // place = curve(start + length * rate)
  double start = 0, rate = 1;
  bool prolongsEdge = false;  // the curve is the edge's own line or circle
  Path straight;              // used instead of the curve when the strip leaves its corner on a geodesic

  struct Feet {
    SurfacePtr surface;
    std::vector<gp_Pnt2d> table;  // places at even lengths: starts for the search
  };
  std::map<int, Feet> faces;

  struct End {
    double length;
    TopoDS_Vertex vertex;
    int face;
    bool begins;  // the strip, when one runs along its border
  };
  std::vector<End> ends;            // where the outline of each face meets it
  std::vector<int> joined;          // old borders of other faces that run along it, from the corner
  Side* onward = nullptr;           // the side beyond these, of the next strip, as which it goes on
  std::map<int, Path> guests;       // places on the faces of sides that go on as this one
  std::vector<TopoDS_Edge> pieces;  // up to the nearer end both faces share the side, the rest is free

  gp_Pnt Point(double iLength) const { return curve->Value(start + iLength * rate); }
  gp_Pnt2d Place(int iFace, double iLength) const;
};

/// The place of the corner on a face that the side must follow.
struct SideStart {
  int face;
  SurfacePtr surface;
  gp_Pnt2d place;
};

/// How an edge goes on beyond its vertex while it stays on all the given surfaces: a line or a circle as it is, else
/// the common curve of the surfaces, on a single one with the edge's last curvature. Nothing when they part.
std::optional<Side> ProlongEdge(const TopoDS_Edge& iEdge, const TopoDS_Vertex& iVertex,
                                const std::vector<SideStart>& iStarts, double iReach);

/// A side that leaves a vertex in a direction and stays on all the surfaces. Nothing when they part.
std::optional<Side> CommonSide(const TopoDS_Vertex& iVertex, const gp_Vec& iDirection,
                               const std::vector<SideStart>& iStarts, double iReach);

}  // namespace skins
