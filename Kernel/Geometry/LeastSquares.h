#pragma once
#include <functional>
#include <vector>
#include "Base/Export.h"

/// Residuals at a place and their derivatives, row by row; false where undefined.
using QORResiduals = std::function<bool(const std::vector<double>&, std::vector<double>&, std::vector<double>&)>;

/// Moves the unknowns to where the residuals are smallest round the start; gives the root of the sum of their squares.
QORExport double QORSolveLeastSquares(const QORResiduals& iResiduals, std::vector<double>& ioUnknowns);
