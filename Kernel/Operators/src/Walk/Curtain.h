#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <GeomAdaptor_Curve.hxx>
#include <TopoDS_Edge.hxx>
#include <gp_Dir.hxx>
#include <optional>
#include <vector>

#include "Topology/ShapeHistory.h"

namespace skins {

/// An edge seen along a direction, and the curtain that hangs from it both ways: where it cuts a support lie the images
/// of the edge.
class Curtain {
 public:
  Curtain(const TopoDS_Edge& iSource, const gp_Dir& iDirection);
  /// An edge in parts, none of which turns back as it is seen along the direction. One that runs along it has none.
  static std::vector<TopoDS_Edge> PartsOf(const TopoDS_Edge& iSource, const gp_Dir& iDirection);

  struct Image {
    TopoDS_Edge edge;                // without ends; oriented like the source
    gp_Pnt start, end;               // of its curve
    TopoDS_Shape carrier;            // face or edge of the support
    std::pair<double, double> over;  // parameters of the source
    double least;                    // distance
  };
  /// Each image ends where it leaves its carrier or turns back on the silhouette. Nothing when the cut fails.
  std::optional<std::vector<Image>> CutOut(const TopoDS_Shape& iSupport, double iFarthest) const;

 private:
  double ParameterOf(const gp_Pnt& iPlace) const;
  double SpeedOf(const Adaptor3d_Curve& iCurve, double iPlace) const;
  std::vector<double> StretchesOf(const Adaptor3d_Curve& iCurve) const;
  double WidthOf(const Adaptor3d_Curve& iCurve, double iFrom, double iTo) const;
  std::pair<double, double> StretchOver(const Adaptor3d_Curve& iCurve, double iFrom, double iTo) const;
  double DistanceTo(const gp_Pnt& iPlace) const;

  TopoDS_Edge _source;
  gp_Dir _direction;
  GeomAdaptor_Curve _curve, _seen;  // flat, with the same parameters
};

}  // namespace skins
