#pragma once
#include <vector>

#include "Geometry/Objects.h"

/// Kernel parameters over a rectangle of a surface, so many between each two knots, ends included.
struct QORSurfaceGrid {
  QORSurfaceGrid(const QORSurface* iSurface, const QORSurLimits& iLimits, int iPerSpan, int iAtMost = 120);
  std::vector<double> u, v;
};
