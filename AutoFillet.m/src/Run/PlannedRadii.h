#pragma once
#include "SharpEdgeRounding.h"

/// Rounds edges with the radii that there is room for, as far as that is known beforehand: along thin walls that stand
/// on others, fillets share the room.
std::unique_ptr<Rounding> RoundByPlan(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                      QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress);
