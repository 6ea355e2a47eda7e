#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <memory>
#include <vector>

#include "Walls/SurfaceFoot.h"

namespace middles {

using Foot = std::shared_ptr<const walls::SurfaceFoot>;

inline Foot FootOn(const Handle(Geom_Surface) & iSurface) {
  return iSurface.IsNull() ? nullptr : std::make_shared<const walls::SurfaceFoot>(iSurface);
}

/// One to be asked beside others, on any thread: splines remember where they were asked last.
inline Foot OwnFoot(const Foot& iFoot) {
  return iFoot->Adaptor().GetType() <= GeomAbs_Torus ? iFoot : FootOn(iFoot->Surface());
}

/// A surface on which a place is to lie, with the parameters about there.
struct On {
  Foot surface;
  gp_XY uv;
  bool isMiddle = false;  // else a rim
};

struct MeetingLimits {
  double reach;                    // farther from the start is another place
  double gap;                      // to each surface: smooth edges of real files gape
  const gp_XYZ* across = nullptr;  // the place stays in the plane through the start with this normal
  /// Middles that join smoothly lie along each other. Where splines do so but roughly, they cross anywhere near: then
  /// the place keeps to the first of them, as long as the others are not farther than the gap.
  bool isOne = false;
};

/// Moves a place onto all the surfaces at once, as near as can be to where it was. False when it runs away or there is
/// no such place.
bool Meet(gp_XYZ& ioPlace, std::vector<On>& ioOn, const MeetingLimits& iLimits);

}  // namespace middles
