#pragma once
#include <unordered_set>

#include "Maths/PointVector.h"
#include "SharpEdgeRounding.h"

/// Where a fillet stops before the end of its edge, in a flat wall, and the way to the part that is rounded.
struct Stop {
  QORMathPoint place;
  QORMathVector inwards;
};

/// At a length from one end of the edge.
Stop StopNear(const SharpEdge& iEdge, bool iAtEnd, double iLength);

constexpr const char* kCrossing = "its fillet would cross others";

/// The kernel's fillet. Edges get their radius or, where that does not fit, the largest down to their smallest. Where
/// fillets that stop cross others, edges are left out until none do.
std::unique_ptr<Rounding> RoundByKernel(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                        QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress,
                                        const std::vector<Stop>& iStops);

/// Its first attempt, which may leave more edges sharp and cross others: to see what else the fillets would change.
std::unique_ptr<Rounding> TryByKernel(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                      QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress,
                                      const std::vector<Stop>& iStops);

/// Each with its radius, which fades to nothing towards the ends at which the fillet finds no other way to end.
std::unique_ptr<Rounding> FadeByKernel(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                       QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress);

/// Those that have their radius along most of them, though other steps may have rounded a short piece with less.
std::unordered_set<QOREdge*> FindMostlyWhole(const std::vector<SharpEdge>& iEdges, const Rounding& iRounding);
