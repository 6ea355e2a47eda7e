#pragma once
#include <unordered_map>

#include "SharpEdgeRounding.h"

/// Edges joined at their ends, or with others that are named for each of them, by number.
std::vector<std::vector<size_t>> FindConnected(const std::vector<SharpEdge>& iEdges,
                                               const std::vector<std::vector<int>>& iOthers = {});

/// Letters and other features whose strokes are narrower than the ball: what fillets of its radius leave of them has
/// steps, or another shape. Each has a smaller radius that all its edges can have.
std::unordered_map<QOREdge*, double> FindFineOutlines(QORBody* iBody, const std::vector<SharpEdge>& iEdges);
