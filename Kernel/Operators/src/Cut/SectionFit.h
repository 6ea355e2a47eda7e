#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <BOPDS_DS.hxx>

namespace cutting {

/// Of short intersections OCCT sometimes keeps the two ends only, with a straight line between them and a tolerance
/// that hides the arc. Such section edges get curves that follow both faces. Others end before the next one begins, in
/// a vertex as wide as the gap: they are led on up to it. To be called when a filler has ended.
void FitSections(const BOPDS_DS& iShapes);

}  // namespace cutting
