#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <BRep_Tool.hxx>
#include <Geom2d_Curve.hxx>
#include <Geom_Surface.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Face.hxx>
#include <tuple>
#include <vector>

/// All that tells where a curved face lies. Each operator works on a copy of its solid, and faces share this with their
/// copies: what one has found out about a face is known to the next.
struct QORFaceBasis {
  explicit QORFaceBasis(const TopoDS_Face& iFace)
      : geometry{BRep_Tool::Surface(iFace)}, values{double(iFace.Orientation())} {
    for (TopExp_Explorer edges(iFace, TopAbs_EDGE); edges.More(); edges.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(edges.Current());
      double first = 0, last = 0;
      geometry.push_back(BRep_Tool::CurveOnSurface(edge, iFace, first, last));
      values.insert(values.end(), {first, last, double(BRep_Tool::Degenerated(edge)), double(edge.Orientation())});
    }
  }
  bool operator<(const QORFaceBasis& iOther) const {
    return std::tie(geometry, values) < std::tie(iOther.geometry, iOther.values);
  }

  std::vector<Handle(Standard_Transient)> geometry;  // the surface, and the borders on it
  std::vector<double> values;
};
