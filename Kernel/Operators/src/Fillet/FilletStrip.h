#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <optional>

#include "Fillet/FilletChain.h"

namespace fillets {

/// What changes in a skin when one chain of edges is rounded.
struct Change {
  std::vector<int> gone;  // faces, by number
  std::vector<TopoDS_Face> faces;
  /// Old cell, new cell: shortened edges, trimmed faces.
  std::vector<std::pair<TopoDS_Shape, TopoDS_Shape>> modified;
  /// Faces of the strip with the edges they stand for and the faces they lie against, right and left of the chain.
  struct Strip {
    TopoDS_Face face;
    std::vector<TopoDS_Edge> edges;
    std::array<TopoDS_Face, 2> supports;
  };
  std::vector<Strip> strips;
};

/// How long before an open end the strip is to stop: a patch closes the corner there. 0 = at the vertex itself, in a
/// flat wall. None: whatever lies there cuts the strip off.
using Setbacks = std::array<std::optional<double>, 2>;

/// A chain for a ball.
struct Lay {
  Chain chain;
  double radius;
  Setbacks setbacks = {};
};

/// Lets balls roll along chains and puts the surfaces they leave in the place of the edges, with one patch wherever
/// strips stop round a vertex. Other ends are cut off by the faces they run into; those give way or grow. Throws a
/// Refusal, or Standard_Failure. New borders are checked against what lies near them; thoroughly means all that
/// BRepCheck knows, which takes most of the time on large faces.
Change LayStrips(const Skin& iSkin, const std::vector<Lay>& iLays, bool iThoroughly = false);

}  // namespace fillets
