#pragma once
#include "Operators/Fillet.h"
#include "QORAutoConstantFilletTool.h"
#include "SharpEdgeRounding.h"

using StripLines = decltype(QORDynAdvancedFillet::Ground::lines);

/// The part as the balls of its fillets find it: chamfers and facets that they pass have given way to sharp edges, as
/// in the kernel's fillet. Answers what is to be rounded there. Where nothing gives way, the ground has no body. Over
/// walls lower than the fillets two balls touch each other: their strips are there as lines, and the edges are left
/// out.
std::vector<SharpEdge> FindGround(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                  QORSoftwareConfiguration* iConfiguration, Rounding& oGround, StripLines& oLow,
                                  std::vector<LaidBall>& oLaid);
