#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Ground/EdgeFitting.h"

namespace fillets {

/// As skins::FitEdge, for the borders of strips: their speed has kinks, so they get their knots from Stations.
TopoDS_Edge FitBorder(const std::vector<skins::OnSurface>& iWays, double iFrom, double iTo, const TopoDS_Vertex& iStart,
                      const TopoDS_Vertex& iEnd);

}  // namespace fillets
