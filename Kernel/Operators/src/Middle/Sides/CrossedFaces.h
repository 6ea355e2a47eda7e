#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Face.hxx>

#include "Walls/Pairing.h"

namespace middles {

/// Which faces of the solid a sheet may meet, of some. By their triangles, as boxes of round faces overlap nearly
/// always, and each face that is cut in vain takes its time.
std::vector<int> FindCrossed(const walls::Pairing& iPairing, const TopoDS_Face& iSheet, const std::vector<int>& iFaces,
                             double iPlay);

}  // namespace middles
