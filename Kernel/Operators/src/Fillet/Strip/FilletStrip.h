#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <optional>

#include "Fillet/Corner/FilletCorner.h"

namespace fillets {

/// How long before an open end the strip is to stop: a patch closes the corner there. 0 = at the vertex itself, in a
/// flat wall. None: whatever lies there cuts the strip off.
using Setbacks = std::array<std::optional<double>, 2>;

/// A chain for a ball.
struct StripPlan {
  Chain chain;
  double radius;
  Setbacks setbacks = {};
  /// Whether the strip only enters the first or last edge: it ends at the setback in a flat wall, and the rest of the
  /// edge stays as it is.
  std::array<bool, 2> enters = {};
  /// Whether it may run over faces lower than the ball, and end on those behind them.
  bool over = false;
  /// At which ends the ball may lean on the edge beyond a face that narrows to nothing there.
  std::array<bool, 2> leans = {};
  /// Where edges of the chain have radii of their own: for each edge its own. The strip passes from one to the next
  /// within the edge of the smaller one, if that is long enough, or always of the larger one.
  std::vector<double> radii = {};
  bool changesInLarger = false;
  /// With radii of their own, too: a smaller one at an open end, where the corner has no room for more. 0 = none.
  std::array<double, 2> ends = {};
  /// At which ends it goes on across a parting: in a mitre with the strip beyond, if that is laid with it.
  std::array<bool, 2> crosses = {};
  /// Whether the ball finds its way by itself, not led by the chain: see FilletTrail.h. With one radius only.
  bool roams = false;
  /// Where it finds no other end, the ball shrinks to nothing and the strip runs out in the vertex.
  struct Fade {
    double length = 0;     // within the edge there; 0 = it does not
    double bluntness = 1;  // of its point: 0 = a cusp, between borders that meet side by side; 1 = the most
    bool operator==(const Fade&) const = default;
  };
  std::array<Fade, 2> fades = {};
  /// Or the radius is given all along each edge, from its start to its end; then `radii` are those in their middles.
  struct Knot {
    double at, radius;
    bool operator==(const Knot&) const = default;
  };
  std::vector<std::vector<Knot>> profiles = {};
  bool operator==(const StripPlan&) const = default;
};

/// Strips that could be drawn on a skin as it is, while chains that are laid together look for their radii. Most tries
/// fail, and most of these at strips that have changed since the one before.
struct DrawnStrips {
  struct One {
    StripPlan plan;
    double largest, excess;  // radius of those beside it, and how far they may reach
    bool operator==(const One&) const = default;
  };
  std::vector<One> all;
  std::vector<TopoDS_Face> faces;  // that were looked at
};

/// Whether a face beside an open chain narrows to nothing at an end, between edges tangent to each other.
bool Narrows(const Skin& iSkin, const Chain& iChain, bool iAtEnd);

/// A strip would cut through old edges: its cells.
struct CutsThrough : StripRefusal {
  using StripRefusal::StripRefusal;
};

/// Lets balls roll along chains and puts the surfaces they leave in the place of the edges, with one patch wherever
/// strips stop round a vertex or a cluster. Other ends are cut off by the faces they run into; those give way or grow.
/// Throws a StripRefusal, a Refusal or Standard_Failure. New borders are checked against what lies near them;
/// thoroughly means all that BRepCheck knows, which takes most of the time on large faces.
Change BuildStrips(const Skin& iSkin, const std::vector<StripPlan>& iPlans, bool iThoroughly = false,
                   const std::vector<VertexCluster>& iClusters = {}, KnownSpans* ioSpans = nullptr,
                   DrawnStrips* ioDrawn = nullptr);

/// Where a new edge meets another one of its face elsewhere than at their ends: both, or none. Only what is near is
/// compared, for large faces have hundreds of edges.
std::vector<TopoDS_Edge> CrossingOn(const Skin& iSkin, const TopoDS_Face& iFace);

}  // namespace fillets
