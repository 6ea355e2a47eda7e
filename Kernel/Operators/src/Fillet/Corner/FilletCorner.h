#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <set>

#include "Fillet/Ball/FilletSpan.h"
#include "Fillet/Skin/FilletSurgery.h"

namespace fillets {

/// Vertices that one patch covers, with the short edges between them.
struct VertexCluster {
  std::vector<TopoDS_Vertex> vertices;
  std::vector<TopoDS_Edge> inner;
  bool isBend = false;   // of one chain: the patch goes on in line with its strips
  bool byPatch = false;  // though balls may fit
};

/// Chains that were laid together have failed: this tells for each place that does not work out which of them meet
/// there, by rank.
struct StripRefusal : Refusal {
  using Places = std::vector<std::set<size_t>>;
  StripRefusal(const Refusal& iWhy, const Places& iPlaces) : Refusal(iWhy), places(iPlaces) {}
  Places places;
};

/// A strip that stops before a vertex. Right and left as seen from the vertex outwards.
struct LooseEnd {
  size_t rank;       // of the strip plan
  TopoDS_Edge edge;  // that the strip has replaced, up to the vertex
  TopoDS_Vertex vertex;
  TopoDS_Edge end;
  bool forward;  // the end runs from right to left
  Handle(Geom_Surface) surface;
  double outward;  // 1 when its normal points out of the material
  std::array<int, 2> faces;
  std::array<TopoDS_Vertex, 2> corners;
  gp_Vec inwards;  // along the strip towards the vertex
  double radius;   // of the ball there
};

/// One face for each vertex or cluster, tangent to the strips that stop round it and to the faces between them. Edges
/// without a strip end in its border. Throws a StripRefusal that names the strips round all corners that stay open.
std::vector<Change::Strip> CloseCorners(const Skin& iSkin, const Surroundings& iAround, Surgery& ioSurgery,
                                        const std::vector<LooseEnd>& iEnds, const std::vector<VertexCluster>& iClusters,
                                        KnownSpans* ioSpans);

}  // namespace fillets
