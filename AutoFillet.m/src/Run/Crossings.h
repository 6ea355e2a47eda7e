#pragma once
#include "SharpEdgeRounding.h"

/// Where two fillets cross they leave an edge that is not smooth. A narrow blend takes its place, pointed at both ends;
/// where none fits the edge stays. Ridges are those on which two fillets meet that leave nothing of a face between
/// them. True: the body is another one.
bool BlendCrossings(const QORListPtrQORCell& iEdges, const std::vector<SharpEdge>& iRounded, bool iWithRidges,
                    QORVUXProgressBar* iProgress, Rounding& ioMade);
