#pragma once
#include <functional>

#include "SharpEdgeRounding.h"

using RoundingRun = std::function<std::unique_ptr<Rounding>(QORBody* iBody, const std::vector<SharpEdge>& iEdges)>;

/// Parts put together from others have seams within their faces, on which corners can fail that are plain without them.
/// Where edges of a small part have not got their fillets, it is rounded again without these seams; what does better
/// stays. Faces to keep do so with all their edges.
std::unique_ptr<Rounding> RoundPastSeams(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                         const QORListPtrQORCell& iKeep, QORSoftwareConfiguration* iConfiguration,
                                         const RoundingRun& iRound);
