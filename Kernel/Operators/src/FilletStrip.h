#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "FilletChain.h"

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

/// Lets a ball roll along the chain and puts the surface it leaves in the place of the edges. Both ends are cut off by
/// the faces they run into; those give way or grow. Throws a Refusal, or Standard_Failure. New borders are checked
/// against what lies near them; thoroughly means all that BRepCheck knows, which takes most of the time on large faces.
Change LayStrip(const Skin& iSkin, const Chain& iChain, double iRadius, bool iThoroughly = false);

/// A chain for a ball, and how long before its open ends the strip is to stop: a patch closes the corner there.
struct Lay {
  Chain chain;
  double radius;
  std::array<double, 2> setbacks = {0, 0};
};

/// Several chains at once, with one patch wherever strips stop round a vertex.
Change LayStrips(const Skin& iSkin, const std::vector<Lay>& iLays, bool iThoroughly = false);

}  // namespace fillets
