#pragma once
#include "SharpEdgeRounding.h"

/// Where two fillets cross they leave an edge that is not smooth. A narrow blend takes its place, pointed at both ends;
/// where none fits the edge stays: these are given back.
QORListPtrQORCell BlendCrossings(const QORListPtrQORCell& iEdges, const std::vector<SharpEdge>& iRounded,
                    QORVUXProgressBar* iProgress, Rounding& ioMade);
