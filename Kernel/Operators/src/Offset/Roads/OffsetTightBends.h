#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <optional>

#include "Offset/Roads/OffsetRoads.h"

namespace offsets {

/// Of these faces of a skin those that bend more tightly than they move: they fold over themselves.
std::optional<QORShapeFault> FindTightBends(const Part& iPart, const QORShapes& iFaces);

}  // namespace offsets
