#pragma once
#include <unordered_set>

#include "Run/FineOutlines.h"

/// How an attempt takes the edges of a part.
struct RoundingPlan {
  std::vector<SharpEdge> edges;                // with the radii that they are to have
  std::unordered_set<QOREdge*> yielding = {};  // these may get less from the first step on, others only in the last
  std::vector<QOREdge*> first = {};            // these are laid before all others
  size_t mostLeft = SIZE_MAX;                  // it is given up where its first call leaves as many edges sharp
  std::unordered_set<QOREdge*> had = {};       // … or several of these, which have had their radius before
};

/// Step by step, each on the result of the one before: first all edges with their radii, in the end what has no room
/// for its own.
std::unique_ptr<Rounding> RoundStepByStep(QORBody* iBody, const RoundingPlan& iPlan,
                                          QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress);
