#pragma once
#include "SharpEdgeRounding.h"

/// Rounds edges as RoundEdges does. Where that leaves steps along thin ribs, which no arc can close over at their ends,
/// fillets share the room there, with radii that are known before any is laid: then nothing stays sharp.
std::unique_ptr<Rounding> RoundByPlan(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                      QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress);
