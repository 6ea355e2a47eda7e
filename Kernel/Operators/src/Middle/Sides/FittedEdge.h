#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Vertex.hxx>

#include "Middle/Sides/Meeting.h"

namespace middles {

/// A way through space, and the same places on each surface that is to share it.
struct SharedWay {
  std::vector<gp_XYZ> places;
  struct OnFace {
    Foot surface;
    std::vector<gp_XY> uvs;
  };
  std::vector<OnFace> surfaces;
};

struct FittedEdge {
  TopoDS_Edge edge;      // null: no curve leads along the way
  double tolerance = 0;  // by which it leaves its surfaces
};
/// An edge along a way, without its vertices yet: a line or an arc where it is one, a shifted copy of the old curve
/// where all of that was shifted alike, else a spline.
FittedEdge FitAlong(const SharedWay& iWay, const TopoDS_Edge& iOld, double iFine);
/// Its ends become as wide as it is.
void EndAt(const FittedEdge& iFitted, const TopoDS_Vertex& iStart, const TopoDS_Vertex& iEnd);

/// The edge without length at a pole of a surface that has the same parameters as that of the old face.
TopoDS_Edge PoleAt(const TopoDS_Edge& iOld, const TopoDS_Face& iFace, const Foot& iSurface,
                   const TopoDS_Vertex& iVertex);
/// Where that pole lies.
gp_XYZ PlaceOfPole(const TopoDS_Edge& iOld, const TopoDS_Face& iFace, const Foot& iSurface);

}  // namespace middles
