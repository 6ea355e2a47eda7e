// How far a curve is from its image on a surface. Booleans ask this of every line in which two faces cross, and
// validity checks of every edge. OCCT looks for the answer with a swarm of some thousand places, which takes a third of
// the time of a boolean; here some dozens do.
#include <Adaptor3d_CurveOnSurface.hxx>
#include <GeomLib_CheckCurveOnSurface.hxx>
#include <Standard_Failure.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <algorithm>
#include <cmath>
#include <vector>

namespace {

// The places where the polynomials of the curve change, or those of its image: at its own joints and where it crosses
// the knots of the surface.
std::vector<double> Joints(const Adaptor3d_Curve& iCurve, const Adaptor3d_CurveOnSurface& iImage, double iFirst,
                           double iLast) {
  std::vector<double> joints{iFirst, iLast};
  const auto add = [&](const auto& curve) {
    TColStd_Array1OfReal places(1, curve.NbIntervals(GeomAbs_CN) + 1);
    curve.Intervals(places, GeomAbs_CN);
    for (const double place : places)
      if (place > iFirst && place < iLast) joints.push_back(place);
  };
  add(iCurve), add(iImage);
  std::ranges::sort(joints);
  const double least = 1e-6 * (iLast - iFirst);
  const auto same = std::unique(joints.begin(), joints.end(), [&](double a, double b) { return b - a < least; });
  joints.erase(same, joints.end());
  joints.back() = iLast;
  return joints;
}

}  // namespace

void GeomLib_CheckCurveOnSurface::Perform(const Handle(Adaptor3d_CurveOnSurface) & iImage, bool) {
  constexpr int kPlaces = 8;    // between two joints: the gap of two cubic curves has at most five hills there
  constexpr int kHalvings = 8;  // the top of a hill is flat: it need not be met exactly
  myErrorStatus = myCurve.IsNull() || iImage.IsNull() ? 1 : 0;
  if (myErrorStatus) return;
  const double first = myCurve->FirstParameter(), last = myCurve->LastParameter();
  if (std::abs(first - iImage->FirstParameter()) > myTolRange || std::abs(last - iImage->LastParameter()) > myTolRange)
    myErrorStatus = 2;
  if (myErrorStatus) return;
  try {
    const auto gap = [&](double place) { return myCurve->Value(place).SquareDistance(iImage->Value(place)); };
    double most = -1, where = first, reach = 0;
    const std::vector<double> joints = Joints(*myCurve, *iImage, first, last);
    for (size_t i = 0; i + 1 < joints.size(); i++)
      for (int k = i ? 1 : 0; k <= kPlaces; k++) {
        const double place = std::lerp(joints[i], joints[i + 1], double(k) / kPlaces);
        if (const double now = gap(place); now > most)
          most = now, where = place, reach = (joints[i + 1] - joints[i]) / kPlaces;
      }
    for (int i = 0; i < kHalvings; i++) {
      reach *= 0.5;
      const double centre = where;
      for (const double place : {centre - reach, centre + reach})
        if (place >= first && place <= last)
          if (const double now = gap(place); now > most) most = now, where = place;
    }
    if (most < 0) myErrorStatus = 3;  // no distance was a number
    myMaxDistance = std::sqrt(most), myMaxParameter = where;
  } catch (const Standard_Failure&) {
    myErrorStatus = 3;
  }
}
