#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <optional>

#include "Offset/Roads/OffsetRoads.h"

namespace offsets {

/// Of these faces of a skin those that bend more tightly than they move: they fold over themselves.
std::optional<QORShapeFault> FindTightBends(const Part& iPart, const QORShapes& iFaces);

/// Of a sheet of several faces: the first one, or the first two over a smooth edge, that would have to end at itself
/// behind such a bend. A bend that vanishes between its neighbours, as a round does, is none.
std::optional<QORShapeFault> FindCreases(const Part& iPart);

}  // namespace offsets
