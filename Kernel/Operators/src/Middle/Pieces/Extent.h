#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Bnd_Box.hxx>
#include <array>

#include "Walls/Pairing.h"

namespace middles {

/// The room that a shape takes up, in boxes along several ways of the part. What counts as near, and so what a cut
/// would cost, does not depend on how the part lies in space.
class Extent {
 public:
  Extent(const walls::Pairing& iPairing, const TopoDS_Shape& iShape);
  bool IsNear(const Extent& iOther) const;

 private:
  std::array<Bnd_Box, 4> _boxes;
};

}  // namespace middles
