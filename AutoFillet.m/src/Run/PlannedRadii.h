#pragma once
#include "SharpEdgeRounding.h"

/// Rounds a part at once, with radii for which there is room: along thin ribs that stand on others, fillets share it.
/// That is known before any is laid. Null where there are no such ribs, or where anything would stay sharp: then it
/// takes a search.
std::unique_ptr<Rounding> RoundByPlan(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                      QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress);
