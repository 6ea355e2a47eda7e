#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Geom2d_Curve.hxx>
#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <array>
#include <gp_Pnt2d.hxx>
#include <vector>

#include "Base/Export.h"

namespace offsets {

/// The curve on a surface of one that lies there. Where its places change fast, as they do beside a pole or in a sharp
/// bend, they have to stand closer than elsewhere.
struct QORExport CloserPrint {
  /// `iPlaces`: first guesses, evenly from start to end. `iFree`: for each end the coordinate that may be anything
  /// there, or 0. `iMost`: what the curve may miss; it aims at a fifth of that.
  CloserPrint(const Geom_Curve& iCurve, double iStart, double iEnd, const Geom_Surface& iSurface,
              const std::vector<gp_Pnt2d>& iPlaces, const std::array<int, 2>& iFree, double iMost);

  std::vector<gp_Pnt2d> places;
  Handle(Geom2d_Curve) flat;  // null: the places stand still
  double miss = 1e300;
};

}  // namespace offsets
