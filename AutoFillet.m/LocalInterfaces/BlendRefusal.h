#pragma once
#include <string>
#include <vector>

#include "Maths/PointVector.h"

/// Why there is no blend along an edge, though blends were asked for. The edge may be one of a body on the way, which
/// is gone: it is known by its places.
struct BlendRefusal {
  std::string reason;
  std::vector<QORMathPoint> places;  // in their order
};
