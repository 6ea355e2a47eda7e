#pragma once
// How the automatic fillet searches. RoundEdges rounds a part step by step: the steps, each on the result of the one
// before, are the list in StepwiseRounding.cpp. Where something is left to be desired, the part is rounded in further
// ways, the list in RoundingSearch.cpp; RoundingAttempt has the score that decides which result stays. Zones that a
// caller forces, and parts without their seams or kept features, go through the same.
#include <functional>

#include "SharpEdgeRounding.h"

using RoundingRun = std::function<std::unique_ptr<Rounding>(QORBody* iBody, const std::vector<SharpEdge>& iEdges)>;

/// Where edges of a small part have not got their fillets, it is rounded again without the seams in its faces; what
/// does better stays. Cells to keep keep their seams.
std::unique_ptr<Rounding> RoundPastSeams(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                         const RoundingRun& iRound, const QORListPtrQORCell& iKeep,
                                         QORSoftwareConfiguration* iConfiguration);
