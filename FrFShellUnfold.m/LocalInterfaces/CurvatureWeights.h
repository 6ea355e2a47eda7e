#pragma once
#include <vector>

#include "UnfoldMesh.h"

/// The radius from which on a plate counts as flat, unless a caller says otherwise.
double GetFlatLimit();

/// For plates of which parts are nearly flat: these weigh more, so that the curved parts take the strain. One weight
/// for each triangle corner. Limits are radii: corners bent more gently than the first one weigh 10 × scale + 1, up to
/// the second one by and by less. Empty when it is not asked for, or when all corners are alike.
std::vector<double> GetCurvatureWeights(const UnfoldMesh& iMesh, const double iLimits[2], double iScale);
