#pragma once
#include <cstdint>

#include "SharpEdgeRounding.h"

/// Rounds edges on the engine, each with exactly its radius. What cannot be laid stays sharp and is named. Who has no
/// use for a result with more than some sharp edges can have it end as soon as so many have been given up.
std::unique_ptr<Rounding> RoundByZones(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                       QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress,
                                       size_t iMostSharp = SIZE_MAX);
