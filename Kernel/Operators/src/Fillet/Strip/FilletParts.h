#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Strip/FilletStrip.h"

namespace fillets {

/// Chains in parts that a ball can roll along, with the clusters between them.
struct Parts {
  std::vector<StripPlan> plans;
  std::vector<size_t> origins;  // of each part: the rank of its chain
  std::vector<VertexCluster> clusters;
};

/// Where a chain goes round a short bend that is tighter than the ball, as along a plate with slightly rounded corners,
/// no ball can follow it. The strips beside such a bend stop before it, and a patch covers it.
Parts PartAtBends(const Skin& iSkin, const std::vector<StripPlan>& iPlans, const std::vector<VertexCluster>& iClusters);

/// Whether an edge bends so much that the centre of a ball which follows it would run back all along it.
bool IsTight(const Skin& iSkin, const TopoDS_Edge& iEdge, double iRadius);

/// The same for the ball on the other side of the wall as well, in some of the corners of a ring.
bool HasTightCorners(const Chain& iRing, double iRadius);

}  // namespace fillets
