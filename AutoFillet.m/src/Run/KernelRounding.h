#pragma once
#include <unordered_set>

#include "Operators/Fillet.h"
#include "SharpEdgeRounding.h"

/// The kernel's fillet. Edges get their radius or, where that does not fit, the largest down to their smallest. With
/// cells that are to stay, or an empty list of them, the seams between other flat faces may go. Corners are closed as
/// they are told.
std::unique_ptr<Rounding> RoundByKernel(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                        QORSoftwareConfiguration* iConfiguration,
                                        const QORListPtrQORCell* iKeep = nullptr,
                                        const std::vector<QORDynFilletCorner>& iCorners = {});

/// Those that have their radius along most of them, though other steps may have rounded a short piece with less.
std::unordered_set<QOREdge*> FindMostlyWhole(const std::vector<SharpEdge>& iEdges, const Rounding& iRounding);
