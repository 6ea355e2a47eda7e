#pragma once
#include "SharpEdgeRounding.h"

/// Rounds edges on the engine, each with exactly its radius. What cannot be laid stays sharp and is named. Where no
/// patch closes a corner, fillets may stop before it in flat walls. Who needs them all or none can have it end as soon
/// as one edge has to stay sharp.
std::unique_ptr<Rounding> RoundByZones(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                       QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress,
                                       bool iMayStop = true, bool iAllOrNone = false);
