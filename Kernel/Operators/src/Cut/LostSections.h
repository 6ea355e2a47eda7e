#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Cut/CutEngine.h"

namespace cutting {

/// Section curves that an intersection lost, as edges. OCCT drops some where round faces lie in regular positions to
/// each other: a pole or a seam of one on the other. Then the cut stops short and an overlap is overlooked.
///
/// From each place where two bodies meet a curve must lead into every pair of faces that cross there. One that is not
/// among the places is followed over both faces to the next such place. With short ones: down to the resolution,
/// else only those longer than 0.02.
QORShapes FindLostSections(const QORShapes& iBodies, const std::vector<Engine::Place>& iPlaces, bool iWithShort);

}  // namespace cutting
