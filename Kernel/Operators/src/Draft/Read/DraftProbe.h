#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <array>
#include <memory>

#include "Offset/Surface/OffsetCarrier.h"

class Geom_BSplineSurface;

namespace drafts {

using offsets::Carrier;
using Sheet = std::shared_ptr<const Carrier>;

/// A surface that remembers where it was asked last: for splines the next foot is near.
class Probe {
 public:
  explicit Probe(const Carrier& iOn) : _on(&iOn) {}
  /// Height of a point over the surface, and the outward normal at its foot.
  double operator()(const gp_Pnt& iPoint, gp_Vec& oNormal) {
    if (!_isPlaced) _place = _on->Locate(iPoint);
    _isPlaced = true;
    return -_on->Lack(iPoint, _place, oNormal);
  }

 private:
  const Carrier* _on;
  gp_Pnt2d _place;
  bool _isPlaced = false;
};

/// A curve, which goes on straight beyond its ends.
void GoAlong(const Geom_Curve& iCurve, double iPlace, gp_Pnt& oPoint, gp_Vec& oAlong);
/// The step that has three given lengths along three directions. False: there is none.
bool Solve(const std::array<gp_Vec, 3>& iNormals, const std::array<double, 3>& iValues, gp_Vec& oStep);
/// The place with three given heights over three surfaces.
gp_Pnt WithHeights(std::array<Probe, 3> iOver, const std::array<double, 3>& iHeights, gp_Pnt iStart);
/// The sharp corner that a chamfer took away, or fills, seen at a place on its border.
gp_Pnt CornerBehind(const Carrier& iOne, const Carrier& iOther, const gp_Pnt& iNear, const gp_Vec& iAlong);

Sheet PlaneAt(const gp_Pnt& iPoint, const gp_Vec& iNormal);
/// Straight lines from one row of points to another.
Handle(Geom_BSplineSurface) Ruled(const std::vector<gp_Pnt>& iLow, const std::vector<gp_Pnt>& iHigh,
                                  const std::vector<double>& iPlaces, double iWidth);

}  // namespace drafts
