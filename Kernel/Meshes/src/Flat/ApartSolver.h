#pragma once
#include "Flat/FlatSolver.h"

/// From a flat state in which no part lies on another one to that with the least strain in which this still holds. What
/// lies between the borders and round them is filled with triangles that may stretch as they like, but not turn over.
/// The loops are all borders, each with the surface on its left. False when the room between them cannot be filled.
bool QORRelaxApart(const std::vector<QORFlatSolver::Triangle>& iTriangles,
                   const std::vector<QORFlatSolver::Sides>& iSides, const std::vector<double>& iWeights,
                   const std::vector<std::vector<int>>& iLoops, std::vector<QORFlatSolver::Point>& ioFlat);
