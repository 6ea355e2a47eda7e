#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Geom2d_Curve.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Vertex.hxx>

#include "Ground/SurfaceWalk.h"

namespace skins {

/// A border edge of a face in travel direction, the face on its left. Places on it are shares, 0 … 1.
///
/// Its rail is the border moved outwards by `step`, each place along a geodesic square to the border: exact on planes,
/// cylinders and cones. Beyond its ends the rail runs straight on.
struct Border {
  TopoDS_Edge edge;
  SurfacePtr surface;
  Handle(Geom2d_Curve) curve;
  double from = 0, to = 1;  // parameters of the curve at the shares 0 and 1
  double length = 0, step = 0;
  bool grown = false;

  // A sharp corner is rounded: the border turns about one point, by an angle from a direction.
  struct Pivot {
    bool isOne = false;
    gp_Pnt2d centre;
    gp_Vec start, axis;
    double angle = 0;
    TopoDS_Vertex vertex;
  } pivot;

  gp_Pnt2d Place(double iShare) const { return curve->Value(from + (to - from) * iShare); }
  gp_Vec Travel(double iShare) const;   // of length 1
  gp_Vec Outward(double iShare) const;  // of length 1, tangent to the face, square to the border
  gp_Pnt2d Rail(double iShare) const;
};

/// An edge as it runs in a FORWARD face; the surface is that of the face, prolonged, or another one of the same shape.
Border BorderOf(const TopoDS_Edge& iEdge, const TopoDS_Face& iForwardFace, const SurfacePtr& iSurface);

/// Many systems write flat faces and rounds as splines, which lead anywhere beyond their borders. The plane, cylinder,
/// cone, sphere or torus that such a face is, facing as it does; null when it is none, or known as one.
SurfacePtr InTruth(const TopoDS_Face& iForwardFace);

/// Where a pole of its sphere would lie in the strip round a face, the same sphere turned so that both are far off.
/// Else the surface itself.
SurfacePtr AwayFromPoles(const SurfacePtr& iSurface, const TopoDS_Face& iForwardFace, double iLength);

/// Whether a surface of the same shape has other parameters than that of the face.
bool HasOtherPlaces(const SurfacePtr& iSurface, const TopoDS_Face& iFace);

/// The angle by which the travel direction turns to the left from one border to the next.
double TurnBetween(const Border& iFirst, const Border& iNext);

/// Where the rails of two neighbouring borders meet near their common corner.
std::optional<Meeting> MeetRails(const Border& iFirst, const Border& iNext);

}  // namespace skins
