// Curves through points that were found one after the other.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <memory>

#include "Geometry/CurveInterpolation.h"
#include "Geometry/CurveOnSurface.h"
#include "Geometry/Curves.h"
#include "Maths/Exactness.h"
#include "Operators/Primitives.h"
#include "QORUnFoldedAeroDataTransfo.h"
#include "QORUnFoldedAeroMessages.h"
#include "Topology/Places.h"
#include "UnFoldedAero/GeomTools.h"
#include "UnFoldedAero/TopoTools.h"

namespace {

// Positions in the vector are those of the set, both counted from 0. An empty set gives an empty
// vector.
std::vector<QORMathPoint> Read(const QORMathSetOfPointsND& iSet) {
  std::vector<QORMathPoint> points(size_t(iSet.GetNumberOfPoints()));
  for (size_t i = 0; i < points.size(); i++) iSet.GetPoint(int(i), points[i]);
  return points;
}

/// With the tangents at its ends, where they are given.
std::unique_ptr<QORQuinticInterpolation> Through(QORGeoFactory* iFactory, const QORTopData& iData,
                                                 const QORMathSetOfPointsNDTwoTangents& iPoints) {
  // A tangent shorter than this counts as not given: its flag stays 0 and the curve is free at
  // that end.
  constexpr double kNone = 1e-12;
  const int count = iPoints.GetNumberOfPoints();
  const QORMathVector first = iPoints.GetFirstTangent(), last = iPoints.GetLastTangent();
  // The interpolation takes tangents as a set of points with one entry for each point, so a vector
  // is stored as the origin plus that vector. Entries whose flag is 0 are only fillers. At least
  // one point is needed, as the first and last flags are written directly.
  QORMathSetOfPointsND tangents(3);
  tangents.Resize(count);
  std::vector<int> flags(size_t(count), 0);
  if (first.Norm() >= kNone) tangents.ReplacePoint(QORMathPoint() + first, 0), flags.front() = 1;
  if (last.Norm() >= kNone) tangents.ReplacePoint(QORMathPoint() + last, count - 1), flags.back() = 1;
  std::unique_ptr<QORQuinticInterpolation> interpolation(QORCreateCrvQuinticInterpolation(
      iFactory, iData.GetSoftwareConfiguration(), iPoints, nullptr, &tangents, nullptr, flags.data()));
  interpolation->Run();
  return interpolation;
}

// Makes a wire of one edge over the whole range of the curve, running in the sense of the curve.
QORBody* WireOn(QORGeoFactory* iFactory, const QORTopData& iData, QORCurve* iCurve) {
  QORCrvLimits limits;
  iCurve->GetLimits(limits);
  const short forwards = 1;
  const std::unique_ptr<QORTopWire> wire(QORCreateTopWire(iFactory, iData, 1, &iCurve, &limits, &forwards));
  wire->SetFreezeMode(QORBodyFreezeOff);
  wire->Run();
  return wire->GetResult();
}

}  // namespace

bool QORUnFoldedAeroGeomTools::IsLookLikeLinear(const QORMathSetOfPointsNDTwoTangents& iPoints) const {
  const std::vector<QORMathPoint> points = Read(iPoints);
  const double resolution = _factory ? _factory->GetResolution() : QORResolution;
  if (iPoints.IsPeriodic() || points.size() < 2) return false;
  // Points at the end that coincide with the first are passed over to get a chord with a length.
  // For A, B, C, A the chord runs from A to C.
  size_t last = points.size() - 1;
  while (last && points[last].DistanceTo(points[0]) <= resolution) last--;
  // All points coincide, so there is no direction to compare with.
  if (!last) return false;
  const QORMathVector chord = points[last] - points[0];
  const auto runsAlong = [&](const QORMathVector& iVector) {
    // Compares the squared sine of the angle with the resolution, without dividing. At a
    // resolution of 0.001 the sine may reach about 0.032, or 1.8 degrees. A null vector passes,
    // since both sides are 0, so a missing tangent does not speak against a line. The sense does
    // not matter here.
    return (chord ^ iVector).SquareNorm() <= chord.SquareNorm() * resolution * iVector.SquareNorm();
  };
  if (!runsAlong(iPoints.GetFirstTangent()) || !runsAlong(iPoints.GetLastTangent())) return false;
  // Directions are taken from the first point, so the allowed offset grows with the distance: 0.1
  // aside is too much at distance 1 but passes at distance 10. A step against the chord is
  // refused, which also rules out a set that comes back to its start. Repeated points are allowed.
  for (size_t i = 1; i < points.size(); i++)
    if (!runsAlong(points[i] - points[0]) || (points[i] - points[i - 1]) * chord < 0) return false;
  return true;
}

long QORUnFoldedAeroGeomTools::Interpolation(const QORMathSetOfPointsND& iPoints, const QORMathSetOfPointsND& iFirst,
                                             const QORMathSetOfPointsND& iSecond,
                                             const QORMathSetOfPointsND& iConstraints, QORCurve*& oCurve) {
  oCurve = nullptr;
  const int count = iPoints.GetNumberOfPoints();
  // Each list must have one entry for each point, because they are matched by position.
  for (const QORMathSetOfPointsND* set : {&iFirst, &iSecond, &iConstraints})
    if (set->GetNumberOfPoints() != count) return E_FAIL;
  if (!_factory) return E_FAIL;
  std::vector<int> flags;
  // The constraints are stored as coordinates, one for each point, so they are rounded to the
  // nearest whole number: 2.9999 becomes 3 where a plain cast would give 2.
  for (int i = 0; i < count; i++) flags.push_back(int(std::floor(iConstraints.GetCoordinates()[i] + 0.5)));
  const std::unique_ptr<QORQuinticInterpolation> interpolation(QORCreateCrvQuinticInterpolation(
      _factory, _data.GetSoftwareConfiguration(), iPoints, nullptr, &iFirst, &iSecond, flags.data()));
  interpolation->Run();
  oCurve = interpolation->GetResult(_factory);
  return oCurve ? S_OK : E_FAIL;
}

long QORUnFoldedAeroGeomTools::Interpolation(const QORMathSetOfPointsND& iPoints, const QORMathSetOfPointsND& iFirst,
                                             const QORMathSetOfPointsND& iSecond,
                                             const QORMathSetOfPointsND& iConstraints, QOREdge*& oEdge) {
  QORCurve* curve;
  // On failure oEdge is left as it was, so the caller has to look at the status first.
  if (const long status = Interpolation(iPoints, iFirst, iSecond, iConstraints, curve); status < 0) return status;
  QORBody* const wire = WireOn(_factory, _data, curve);
  if (!wire) return E_FAIL;
  // The wire serves only to get an edge made from the curve. Domains and cells count from 1, and
  // the wire has a single edge.
  oEdge = wire->GetDomain(1)->GetCell(1)->CastToEdge();
  _factory->Remove(wire, 0);  // the edge stays
  return S_OK;
}

namespace {

/// Points where a short step stands beside one ten times as long, across it. Where many are so, the set is like that.
QORMathSetOfLongs FindSpikes(const std::vector<QORMathPoint>& iPoints) {
  constexpr size_t kLeast = 8;  // of a shorter set no point can be spared
  constexpr double kUneven = 0.1;
  const double across = std::sqrt(0.75);  // the sine of 60 degrees
  QORMathSetOfLongs spikes;
  if (iPoints.size() < kLeast) return spikes;
  // The first and last points have only one neighbour and are never spikes.
  for (size_t i = 1; i + 1 < iPoints.size(); i++) {
    const QORMathVector before = iPoints[i] - iPoints[i - 1], after = iPoints[i + 1] - iPoints[i];
    const double a = before.Norm(), b = after.Norm();
    // Steps of 0.5 and 10 are uneven enough, as 0.5 is less than 1. The way must also turn by
    // between 60 and 120 degrees; a turn straight back has a sine near 0 and is left for
    // IsSetOfPointTwisted. A step of length 0 is no spike either, since both sides of the last
    // test are 0.
    if (std::min(a, b) < kUneven * std::max(a, b) && (before ^ after).Norm() > across * a * b) spikes.Add(int(i));
  }
  // The division is in whole numbers. With 40 points up to 4 spikes are given back and 5 give an
  // empty list; with fewer than 16 points not even one is accepted.
  return spikes.GetNumber() < int(iPoints.size() / kLeast) ? spikes : QORMathSetOfLongs();
}

/// How far the curve strays from the lines between the points through which it leads.
double GapTo(const std::vector<QORMathPoint>& iPoints, QORCurve* iCurve, const double* iParams) {
  constexpr int kPieces = 16, kRounds = 40;
  double most = 0;
  for (size_t i = 0; i + 1 < iPoints.size(); i++) {
    const QORMathVector chord = iPoints[i + 1] - iPoints[i];
    // Coinciding points have no direction to normalise, so a fixed vector takes its place.
    const QORMathVector along = chord.Norm() > 0 ? QORMathVector(QORMathDirection(chord)) : QORMathVector(QORMathI);
    const auto distanceAt = [&](double share) {
      QORMathPoint point;
      iCurve->EvalPoint(iCurve->CreateParam(std::lerp(iParams[i], iParams[i + 1], share)), point);
      // As the direction has length 1, the cross product is the distance to the endless line
      // through the two points.
      return ((point - iPoints[i]) ^ along).Norm();
    };
    double best = 0;
    // A coarse look at 15 inner positions picks the highest region, so that the finer search below
    // does not settle on a lower bump elsewhere.
    for (int k = 1; k < kPieces; k++)
      if (const double share = double(k) / kPieces; distanceAt(share) > distanceAt(best)) best = share;
    double low = std::max(0.0, best - 1.0 / kPieces), high = std::min(1.0, best + 1.0 / kPieces);
    // Each round cuts off the third that lies beside the smaller value, so the range shrinks to
    // two thirds. After 40 rounds less than a millionth of it is left. This relies on a single
    // peak within the range.
    for (int round = 0; round < kRounds; round++) {
      const double third = (high - low) / 3;
      if (distanceAt(low + third) < distanceAt(high - third))
        low += third;
      else
        high -= third;
    }
    most = std::max(most, distanceAt((low + high) / 2));
  }
  return most;
}

}  // namespace

long QORUnFoldedAeroGeomTools::InterpolateSetOfPoints(QORMathSetOfPointsNDTwoTangents& ioPoints, QORCurve*& oCurve,
                                                      unsigned char& oReversed, QORRawCollint& oTwists, double& oMaxGap,
                                                      const QORPGMUnFoldedAeroDataTransfo* iData) {
  if (!_factory || ioPoints.GetDimension() != 3 || !ioPoints.GetNumberOfPoints()) return E_FAIL;
  // Spikes leave the caller's set before anything else is computed, so the positions in oTwists
  // and the parameters of the curve refer to the shortened set.
  ioPoints.RemovePoints(FindSpikes(Read(ioPoints)));
  IsSetOfPointTwisted(_factory, ioPoints, oTwists);
  const std::unique_ptr<QORQuinticInterpolation> interpolation = Through(_factory, _data, ioPoints);
  oCurve = interpolation->GetResult(_factory);
  if (!oCurve) return E_FAIL;
  // The array is released with std::free and not with delete, hence the special deleter.
  const std::unique_ptr<double, decltype(&std::free)> params(interpolation->GetParameters(), &std::free);
  // Must come before the switch to a line or an arc, because the parameters belong to the
  // interpolated curve.
  oMaxGap = GapTo(Read(ioPoints), oCurve, params.get());
  // Without iData the curve stays as interpolated and oReversed is not written.
  if (iData) oReversed = SwitchCurveToCanonic(oCurve, *iData);
  return S_OK;
}

/// On a plane a line or an arc takes the place of a curve that is one. Whether it begins at the other end.
bool QORUnFoldedAeroGeomTools::SwitchCurveToCanonic(QORCurve*& ioCurve,
                                                    const QORPGMUnFoldedAeroDataTransfo& iData) const {
  QORSurface* surface;
  double scale = 1;
  // False also comes back when nothing was replaced, so the answer tells only about the direction
  // and not whether a line or an arc was found.
  if (!QORUnFoldedAeroTopoTools::GetPlaneSurface(iData.GetSur_FP(), surface, scale)) return false;
  QORCrvLimits limits, found;
  ioCurve->GetLimits(limits);
  const std::unique_ptr<QORCurveToCanonic> recognition(QORCreateCurveToCanonic(
      _factory, _data.GetSoftwareConfiguration(), ioCurve, limits, dynamic_cast<QORPlane*>(surface)));
  // The tolerance shrinks as the scale grows: a resolution of 0.001 and a scale of 10 give 0.0001.
  recognition->SetTolerance(_factory->GetResolution() / scale);
  QORCurve* const canonic = recognition->GetResult(found);
  if (!canonic) return false;
  QORMathPoint before, now;
  // Both starting points are needed for the answer and have to be read before the old curve is
  // removed.
  ioCurve->EvalPoint(limits.GetLow(), before), canonic->EvalPoint(found.GetLow(), now);
  canonic->SetLimits(found);
  // The old curve is removed from the factory, so other pointers to it must not be used after this
  // call.
  _factory->Remove(ioCurve, 0);
  ioCurve = canonic;
  return before.DistanceTo(now) > _factory->GetResolution();
}

namespace {

/// What keeps straight pieces of a set straight, point by point.
struct Straights {
  // Directions of length 1, stored as the origin plus the direction because the interpolation
  // takes sets of points. The origin itself means that none was set.
  std::vector<QORMathPoint> slopes;
  std::vector<double> kinds;  // 3: both derivatives are imposed
};

/// Pieces end at the breaks, to which the last position comes. `iCounts`: whether one of this length is looked at.
/// `iLeast`: points nearer than that to the one before are free.
Straights FindStraights(const QORUnFoldedAeroGeomTools& iTools, const std::vector<QORMathPoint>& iPoints,
                        QORMathSetOfPointsND& ioBreaks, const std::function<bool(double)>& iCounts, double iLeast) {
  const double end = double(iPoints.size() - 1);
  // Changes the caller's list. With 9 points the value 8 is added, which closes the last piece.
  ioBreaks.AddPoint(&end);
  const QORMathPoint none;
  Straights found{std::vector<QORMathPoint>(iPoints.size(), none), std::vector<double>(iPoints.size(), 0)};
  size_t from = 0;
  for (int piece = 0; piece < ioBreaks.GetNumberOfPoints(); piece++) {
    // Breaks are positions in iPoints kept as doubles, so they are rounded and held to the last
    // point. They should rise, since each piece starts where the one before ended.
    const size_t to = std::min(iPoints.size() - 1, size_t(std::floor(ioBreaks.GetCoordinates()[piece] + 0.5)));
    QORMathSetOfPointsNDTwoTangents part(3);
    for (size_t i = from; i <= to; i++) part.AddPoint(iPoints[i]);
    // A piece needs at least three points, so one of two points stays free. The test for a line
    // also has to pass before the direction is taken: it refuses a piece that returns to its
    // start, where the direction would have no length.
    if (to >= from + 2 && iCounts(part.Length()) && iTools.IsLookLikeLinear(part)) {
      const QORMathDirection along(iPoints[to] - iPoints[from]);
      for (size_t i = from; i <= to; i++) {
        // Between two straight pieces the corner is free.
        const bool isCorner =
            i == from && found.kinds[i] == 3 && (QORMathVector(found.slopes[i] - none) ^ along).Norm() > QORNoLength;
        // Neighbours that are very close would be tied to the same slope twice, so the later one
        // is freed. The last point of a piece is imposed even then.
        const bool isNear = i > from && iPoints[i].DistanceTo(iPoints[i - 1]) < iLeast;
        // If points 0 to 4 run along X and 4 to 8 along Y, point 4 falls back from 3 to 0 while 5
        // to 8 get 3. Had both pieces the same direction, point 4 would stay at 3.
        found.kinds[i] = isCorner || (isNear && i < to) ? 0 : 3;
        if (!isCorner) found.slopes[i] = none + along;
      }
    }
    from = to;
  }
  return found;
}

}  // namespace

long QORUnFoldedAeroGeomTools::RecognizeLineAndFixFirstAndSecondDerivatives(
    const QORMathSetOfPointsND& iPoints, QORMathSetOfPointsND& ioBreaks, QORMathSetOfPointsND& oFirst,
    QORMathSetOfPointsND& oSecond, QORMathSetOfPointsND& oConstraints, double iLength) {
  const std::vector<QORMathPoint> points = Read(iPoints);
  if (!_factory || points.size() < 2) return E_FAIL;
  // Short pieces wave with the rest.
  const double whole = iPoints.Length();
  // With iLength 100 and a set of length 20, a piece of length 3 counts, since 100 is below 200
  // and 20 below 30. A piece of 1.5 does not, as 20 is above 15. If the whole set is no longer
  // than a tenth of iLength, no piece counts.
  const auto counts = [&](double length) { return iLength < 10 * whole && whole < 10 * length; };
  const Straights found = FindStraights(*this, points, ioBreaks, counts, 5 * _factory->GetResolution());
  // The lists are added to and not cleared, so they should come in empty; Interpolation demands
  // exactly one entry for each point. Null second derivatives keep the curve from bending where
  // kind 3 imposes them.
  for (size_t i = 0; i < points.size(); i++)
    oFirst.AddPoint(found.slopes[i]), oSecond.AddPoint(QORMathPoint()), oConstraints.AddPoint(&found.kinds[i]);
  return S_OK;
}

long QORUnFoldedAeroGeomTools::NewInterpolateSetOfPoints(const QORMathSetOfPointsNDTwoTangents& iPoints,
                                                         QORMathSetOfPointsND& ioBreaks, QORCurve*& oCurve) {
  const std::vector<QORMathPoint> points = Read(iPoints);
  if (!_factory || points.size() < 2) return E_FAIL;
  // Pieces of any length count here, and with a least distance of 0 no point is freed for being
  // close to its neighbour.
  const Straights found = FindStraights(
      *this, points, ioBreaks, [](double) { return true; }, 0);
  QORMathSetOfPointsND first(3), second(3), kinds(1);
  for (size_t i = 0; i < points.size(); i++)
    first.AddPoint(found.slopes[i]), second.AddPoint(QORMathPoint()), kinds.AddPoint(&found.kinds[i]);
  if (QORCurve * curve; Interpolation(iPoints, first, second, kinds, curve) >= 0) oCurve = curve;
  return E_FAIL;
}

void QORUnFoldedAeroGeomTools::IsSetOfPointTwisted(QORGeoFactory* iFactory, const QORMathSetOfPointsND& iPoints,
                                                   QORRawCollint& ioTwists) {
  const std::vector<QORMathPoint> points = Read(iPoints);
  std::vector<int> turns;  // points at which the way turns back
  // The way turns back where two steps in a row make an angle of more than 90 degrees. A repeated
  // point gives a product of 0 and is no turn.
  for (size_t i = 1; i + 1 < points.size(); i++)
    if ((points[i] - points[i - 1]) * (points[i + 1] - points[i]) < 0) turns.push_back(int(i));
  if (turns.empty()) return;
  const int last = int(points.size()) - 1;
  int from = turns.front(), to = turns.back();
  // A single turn is accepted only next to an end, two turns anywhere, and other cases go to
  // QORFail. For positions 0, 1, 2, 1.95, 3 on a line the turns are at 2 and 3, and both points
  // are added to ioTwists.
  if (turns.size() == 1 && from == 1)
    from = 0, to = 1, ioTwists.Append(1);
  else if (turns.size() == 1 && from == last - 1)
    to = last, ioTwists.Append(last - 1);
  else if (turns.size() == 2)
    for (int i = from; i <= to; i++) ioTwists.Append(i);
  else
    QORFail(QORUnfoldedTurnsBack, iFactory);
  // The fold must also be small. At a resolution of 0.001 its ends may lie 0.1 apart, so the 0.05
  // between 2 and 1.95 passes.
  if (points[size_t(from)].DistanceTo(points[size_t(to)]) > 100 * iFactory->GetResolution())
    QORFail(QORUnfoldedTurnsBack, iFactory);
}

long QORUnFoldedAeroGeomTools::LissageNew(const QORMathSetOfPointsNDTwoTangents& iPoints, QORBody*& oWire,
                                          QORRawCollint& oTwists, double iMergeTolerance) {
  oWire = nullptr;
  if (!_factory) return E_FAIL;
  // Twists are positions in iPoints, which is why the loop below compares them with i and not with
  // the places in the shortened set. The list is added to, so entries already in it would drop
  // points as well.
  IsSetOfPointTwisted(_factory, iPoints, oTwists);
  std::vector<QORMathPoint> points = Read(iPoints);
  const double near = iMergeTolerance > 0 ? iMergeTolerance : 5 * _factory->GetResolution();
  QORMathSetOfPointsNDTwoTangents kept(3);
  kept.SetFirstTangent(iPoints.GetFirstTangent()), kept.SetLastTangent(iPoints.GetLastTangent());
  for (size_t i = 0; i < points.size(); i++) {
    const bool isEnd = i == 0 || i + 1 == points.size();
    QORMathPoint before;
    if (kept.GetNumberOfPoints()) kept.GetPoint(kept.GetNumberOfPoints() - 1, before);
    // Measured from the last point kept and not from the direct neighbour, so a chain of close
    // points is thinned but not lost. With 0.005 as the limit, 0, 0.003, 0.006 and 1 keep 0, 0.006
    // and 1.
    const bool isNear = i && points[i].DistanceTo(before) < near;
    if (!isEnd && (isNear || oTwists.Locate(int(i)))) continue;
    // The last point is always kept, so a close one before it gives way instead. The first point
    // is spared even if it is close to the last.
    if (isEnd && isNear && kept.GetNumberOfPoints() > 1) kept.RemovePoint(kept.GetNumberOfPoints() - 1);
    kept.AddPoint(points[i]);
  }
  // An empty set and a single point end here, before an interpolation is tried.
  if (kept.GetNumberOfPoints() < 2) return E_FAIL;
  QORCurve* const curve = Through(_factory, _data, kept)->GetResult(_factory);
  if (!curve) return E_FAIL;
  oWire = WireOn(_factory, _data, curve);
  // The curve served to build the wire, and only the wire is handed to the caller.
  _factory->Remove(curve, 0);
  return S_OK;
}
