#pragma once
#include <functional>

#include "SharpEdgeRounding.h"

using RoundingRun = std::function<std::unique_ptr<Rounding>(QORBody* iBody, const std::vector<SharpEdge>& iEdges)>;

/// Where edges of a small part have not got their fillets, it is rounded again without the seams in its faces; what
/// does better stays. Cells to keep keep their seams.
std::unique_ptr<Rounding> RoundPastSeams(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                         const RoundingRun& iRound, const QORListPtrQORCell& iKeep,
                                         QORSoftwareConfiguration* iConfiguration);
