#pragma once
#include "SharpEdgeRounding.h"

/// The part as the balls of its fillets find it: chamfers and facets that they pass have given way to sharp edges, as
/// in the kernel's fillet. Answers what is to be rounded there. Where nothing gives way, the ground has no body, and
/// the edges are the same.
std::vector<SharpEdge> FindGround(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                  QORSoftwareConfiguration* iConfiguration, Rounding& oGround);
