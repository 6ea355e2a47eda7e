#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <functional>
#include <gp_Ax3.hxx>
#include <optional>
#include <utility>
#include <vector>

#include "Topology/ShapeHistory.h"
#include "Wires/WireLeave.h"

namespace skins {

/// A band of straight segments along a guide, at an angle to a skin that carries it. Places on the guide are shares of
/// its length, 0 … 1.
class SegmentSweep {
 public:
  struct Laws {
    std::function<double(double)> angle;          // radians, from left on the skin towards its normal
    std::function<double(double)> back, forward;  // lengths on either side of the guide
  };
  using Stretch = std::pair<double, double>;
  /// On bridged stretches the segments go evenly from the first to the last one.
  SegmentSweep(const TopoDS_Shape& iGuide, const TopoDS_Shape& iReference, const Laws& iLaws,
               const std::vector<Stretch>& iBridged = {});

  /// Where the band would fold: there the guide is bent more than the segments are long.
  std::vector<Stretch> GetFolds() const;
  /// History: guide edge → its border (23), then → the free edge (21); guide edge and skin face → face (21).
  QORShapeOutcome Build() const;
  gp_Ax3 FrameAt(double iShare) const;  // on the guide: x along the segment, z along the guide
  double ShareOf(const gp_Pnt& iPoint) const;

 private:
  gp_Vec DirectionAt(const Track::Place& iPlace, double iShare) const;
  gp_Vec SegmentAt(int iEdge, double iLength, bool iForward) const;
  gp_Vec CornerAt(int iRank, bool iForward) const;
  gp_Pnt OuterAt(int iEdge, double iLength, bool iForward) const;
  bool IsGuideBorder(bool iForward) const;
  TopoDS_Shape OuterWire(bool iForward, std::vector<std::pair<TopoDS_Shape, TopoDS_Shape>>& ioOrigins) const;

  Track _track;
  Leave _leave;
  Laws _laws;
  std::vector<Stretch> _bridged;
  std::vector<gp_Vec> _corners[2];  // segments at the vertices, back and forward
};

}  // namespace skins
