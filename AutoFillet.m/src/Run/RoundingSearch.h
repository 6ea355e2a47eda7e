#pragma once
// How the automatic fillet searches. It builds no surface itself: every strip is laid by the kernel's fillet, which
// also decides how two of them share a face (Geometry/FaceRoom.h). The search chooses which edges go into a call, in
// what order, with which radii and where they stop. Within a call the kernel makes attempts of its own: kWays and
// kManners at the top of FilletShape.cpp.
//
//   attempt  one way to round the whole part as it was given: a plan of radii and order. Search::kWays in
//            RoundingSearch.cpp has all of them in their order. A new one is a line there and a function that gives its
//            plan, from what the best one so far has left; without edges where it is not worth it
//   step     within an attempt, a call for what is left, on the result of the one before: Rounder::kSteps in
//            StepwiseRounding.cpp. The first one asks for all radii; each later one lets edges have less: a stop before
//            their end, a strip that runs out, a smaller radius
//   score    which attempt stays: RoundingAttempt::IsBetterThan. A later one must be better, not just as good
//
// Zones that a caller forces, and parts without their kept features, go through the same.
#include "SharpEdgeRounding.h"

/// Rounds every edge with its own radius; what stays sharp then gets the largest smaller one that fits. With cells that
/// are to stay, or an empty list of them, a small part is also tried without the seams between its other faces. Who
/// knows which edges the others should run over at their corners can name them: that order is one more attempt.
std::unique_ptr<Rounding> RoundEdges(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                     QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress,
                                     const QORListPtrQORCell* iKeep = nullptr,
                                     const std::vector<QOREdge*>& iFirst = {});
