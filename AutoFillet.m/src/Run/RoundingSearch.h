#pragma once
// How the automatic fillet searches. It builds no surface itself: every strip is laid by the kernel's fillet, which
// also decides what becomes of a face without room for two (Fillet/Rewrite/FilletWidth.h). The search chooses which
// edges go into a call, in what order, with which radii and where they stop.
//
//   attempt  one way to round the whole part: a plan of radii and order. A new one is a line in Search::kWays, in
//            RoundingSearch.cpp, and a function that gives its plan, without edges where it is not worth it
//   step     within an attempt, a call for what is left, on the result of the one before: StepwiseRounding.cpp. It
//            remembers its calls, makes none twice, and notes what came of each edge in the ledger
//   score    which attempt stays: RoundingAttempt::IsBetterThan
//
// Zones that a caller forces, and parts without their seams or kept features, go through the same.
#include <functional>

#include "SharpEdgeRounding.h"

/// Rounds every edge with its own radius; what stays sharp then gets the largest smaller one that fits. Who knows which
/// edges the others should run over at their corners can name them: that order is one more attempt.
std::unique_ptr<Rounding> RoundEdges(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                     QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress,
                                     const std::vector<QOREdge*>& iFirst = {});

using RoundingRun = std::function<std::unique_ptr<Rounding>(QORBody* iBody, const std::vector<SharpEdge>& iEdges)>;

/// Where edges of a small part have not got their fillets, it is rounded again without the seams in its faces; what
/// does better stays. Cells to keep keep their seams.
std::unique_ptr<Rounding> RoundPastSeams(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                         const RoundingRun& iRound, const QORListPtrQORCell& iKeep,
                                         QORSoftwareConfiguration* iConfiguration);
