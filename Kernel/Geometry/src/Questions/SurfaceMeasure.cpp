/*
 * Measures surfaces and edge curves by sampling: how far a surface can be offset before its
 * curvature stops it, where its normal flips over, which borders collapse to a point, and how well
 * the curves of an edge agree. A feature that falls between samples can be missed. Compute fills
 * _sides for the offset operator and _found for the twist operator, so it has to run before those
 * are read. The pole search and the range of the edge curve are settled in the constructors
 * instead.
 */
#include <algorithm>
#include <queue>

#include "Base/Error.h"
#include "Geometry/Measure.h"
#include "Ground/SurfaceGrid.h"

// Largest offset.

QORMaxOffset::QORMaxOffset(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORSurface* iSurface,
                           const QORSurLimits& iLimits)
    : QORGeometryOperator(iFactory, iConfiguration), _surface(QORVUXCheck(iSurface)), _limits(iLimits) {}

/// Curvature towards the normal (side 1) or against it (-1), at least 0; -1 where there is no normal.
static double Bend(const QORSurface* iSurface, double iU, double iV, int iSide) {
  const QORSurParam place(iU, iV);
  QORMathVector normal, u, v, uu, uv, vv, first, second;
  double most, least;
  if (!iSurface->EvalNormal(place, normal) || !iSurface->EvalFirstDeriv(place, u, v) ||
      !iSurface->EvalSecondDeriv(place, uu, uv, vv))
    return -1;
  ComputePrincipalCurvatures(u, v, uu, uv, vv, most, least, first, second);
  // With curvatures 0.5 and -0.2, side 1 gives 0.5 and side -1 gives 0.2. When both are positive,
  // side -1 gives 0: nothing limits the offset there.
  return std::max(0.0, iSide > 0 ? most : -least);
}

int QORMaxOffset::Compute() {
  const QORSurfaceGrid grid(_surface, _limits, 10);
  const double flat = QORGetDefaultTolerance().GetCurvature();
  for (int side = 0; side < 2; side++) {
    const int sign = side ? -1 : 1;
    _sides[side] = Side();
    // A side on which nothing bends more than the tolerance keeps this default, with the same sign
    // that a measured limit would have.
    _sides[side].threshold *= sign;
    struct Sample {
      double bend;
      size_t i, j;
    };
    std::vector<Sample> samples;
    for (size_t i = 0; i < grid.u.size(); i++)
      for (size_t j = 0; j < grid.v.size(); j++) samples.push_back({Bend(_surface, grid.u[i], grid.v[j], sign), i, j});
    // The sharpest samples lead to the sharpest places round them.
    const size_t starts = std::min<size_t>(samples.size(), 5);
    // Flat places have 0 and places without a normal -1, so the latter come last. Only the leading
    // entries are put in order, as no others are used.
    std::partial_sort(samples.begin(), samples.begin() + starts, samples.end(),
                      [](const Sample& a, const Sample& b) { return a.bend > b.bend; });
    double sharpest = flat;
    for (size_t start = 0; start < starts; start++) {
      double u = grid.u[samples[start].i], v = grid.v[samples[start].j], bend = samples[start].bend;
      // Moves begin at one average grid step, enough to reach the neighbouring samples, and are
      // halved once none of the eight ways gives a sharper bend.
      const double reachU = (grid.u.back() - grid.u.front()) / (grid.u.size() - 1);
      const double reachV = (grid.v.back() - grid.v.front()) / (grid.v.size() - 1);
      for (double part = 1; part > 1e-7;) {
        bool better = false;
        for (int way = 0; way < 8 && !better; way++) {
          static constexpr int ways[8][2] = {{1, 0}, {-1, 0}, {0, 1}, {0, -1}, {1, 1}, {-1, -1}, {1, -1}, {-1, 1}};
          // Clamping keeps the search within the limits and still lets it end exactly on a border.
          const double nextU = std::clamp(u + ways[way][0] * part * reachU, grid.u.front(), grid.u.back());
          const double nextV = std::clamp(v + ways[way][1] * part * reachV, grid.v.front(), grid.v.back());
          const double next = Bend(_surface, nextU, nextV, sign);
          if (next > bend * (1 + 1e-12)) u = nextU, v = nextV, bend = next, better = true;
        }
        if (!better) part /= 2;
      }
      // As sharpest begins at the flat tolerance, nearly plane places never get to the division
      // below. Later starts replace the result only when they bend more.
      if (!(bend > sharpest)) continue;
      sharpest = bend;
      // The limit is the radius of curvature with the sign of the side: a bend of 0.25 on side -1
      // gives -4.
      _sides[side] = {2, sign / bend, _surface->CreateParam(u, v)};
    }
  }
  return 0;
}

// Works without Compute. Only the sign of iProbe matters, with 0 taken as positive. When the place
// is flat or has no normal, the result is 0 and oLimit is left as it was.
int QORMaxOffset::EvalLocal(const QORSurParam& iPlace, double iProbe, double& oLimit) const {
  const int sign = iProbe < 0 ? -1 : 1;
  const double bend = Bend(_surface, iPlace.GetU(), iPlace.GetV(), sign);
  if (!(bend > QORGetDefaultTolerance().GetCurvature())) return 0;
  oLimit = sign / bend;
  return 2;
}

// Twists.

QORTwistAnalysis::QORTwistAnalysis(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                   QORSurface* iSurface, const QORSurLimits& iLimits)
    : QORGeometryOperator(iFactory, iConfiguration), _surface(QORVUXCheck(iSurface)), _limits(iLimits) {}

QORTwistAnalysis* QORCreateTwistAnalysis(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                         QORSurface* iSurface, const QORSurLimits& iLimits) {
  return new QORTwistAnalysis(iFactory, iConfiguration, iSurface, iLimits);
}

namespace {

struct Place {
  double u, v;
  QORMathVector normal;
  bool regular = false;
};

Place PlaceAt(const QORSurface* iSurface, double iU, double iV) {
  Place place{iU, iV, {}};
  // The normal may be used only where regular is true; the callers of FollowNormal check this
  // first.
  place.regular = iSurface->EvalNormal(QORSurParam(iU, iV), place.normal);
  return place;
}

/// 1 when the normal turns smoothly from one place to the other, -1 when it flips over on the way. A sharp bend looks
/// smooth from near enough, a flip never does.
int FollowNormal(const QORSurface* iSurface, const Place& iFrom, const Place& iTo, int iDepth = 24) {
  // Both normals must exist. A smooth turn of 120 degrees has cosine -0.5 and is split into two of
  // 60, then into four of 30, whose cosine 0.87 passes: the product is 1. Across a flip one part
  // keeps failing, which makes the product -1.
  const double cosine = iFrom.normal * iTo.normal;
  if (cosine > 0.7) return 1;
  // By now the places are 2^-24 of the first distance apart, so a turn of more than 90 degrees
  // counts as a flip.
  if (iDepth == 0) return cosine < 0 ? -1 : 1;
  const Place middle = PlaceAt(iSurface, (iFrom.u + iTo.u) / 2, (iFrom.v + iTo.v) / 2);
  if (!middle.regular) return cosine < 0 ? -1 : 1;  // on the very line where it flips
  return FollowNormal(iSurface, iFrom, middle, iDepth - 1) * FollowNormal(iSurface, middle, iTo, iDepth - 1);
}

}  // namespace

int QORTwistAnalysis::Compute() {
  _found.clear();
  const QORSurfaceGrid grid(_surface, _limits, 12);
  const int nu = int(grid.u.size()), nv = int(grid.v.size());
  std::vector<Place> places;
  for (double u : grid.u)
    for (double v : grid.v) places.push_back(PlaceAt(_surface, u, v));
  // Places lie row by row, index = row * nv + column. With nv = 13, index 27 is row 2, column 1,
  // and its neighbours are 14, 40, 26 and 28. The tests keep a step from leaving the grid or
  // wrapping into the next row.
  auto neighbours = [&](int i) {
    std::vector<int> all;
    if (i / nv > 0) all.push_back(i - nv);
    if (i / nv + 1 < nu) all.push_back(i + nv);
    if (i % nv > 0) all.push_back(i - 1);
    if (i % nv + 1 < nv) all.push_back(i + 1);
    return all;
  };

  // Follow the normal from place to place: 1 as at the first place, -1 reversed, 0 none there (a collapsed side).
  std::vector<int> sides(places.size(), 0);
  int balance = 0;
  for (size_t first = 0; first < places.size(); first++) {
    if (!places[first].regular || sides[first]) continue;
    if (balance) break;  // what is cut off by singular places cannot be compared
    std::queue<int> due;
    due.push(int(first));
    sides[first] = 1;
    while (!due.empty()) {
      const int i = due.front();
      due.pop();
      balance += sides[i];
      for (int next : neighbours(i)) {
        if (!places[next].regular || sides[next]) continue;
        // Signs multiply along the way, so a second flip brings the normal back to 1.
        sides[next] = sides[i] * FollowNormal(_surface, places[i], places[next]);
        due.push(next);
      }
    }
  }

  // Each area that stands against the majority gives the place nearest to its middle.
  const int twisted = balance >= 0 ? -1 : 1;
  std::vector<char> seen(places.size(), 0);
  for (size_t first = 0; first < places.size(); first++) {
    if (sides[first] != twisted || seen[first]) continue;
    std::vector<int> area = {int(first)};
    seen[first] = 1;
    double u = 0, v = 0;
    // Goes by index because area grows inside the loop, and push_back may move its elements.
    for (size_t k = 0; k < area.size(); k++) {
      u += places[area[k]].u, v += places[area[k]].v;
      for (int next : neighbours(area[k]))
        if (sides[next] == twisted && !seen[next]) seen[next] = 1, area.push_back(next);
    }
    u /= double(area.size()), v /= double(area.size());
    // The mean can lie outside a bent or ring-shaped area, so the member nearest to it is taken.
    const int middle = *std::min_element(area.begin(), area.end(), [&](int a, int b) {
      return std::hypot(places[a].u - u, places[a].v - v) < std::hypot(places[b].u - u, places[b].v - v);
    });
    _found.push_back(_surface->CreateParam(places[middle].u, places[middle].v));
    if (!_all) break;
  }
  return 0;
}

bool QORTwistAnalysis::GetTwistUV(double& oU, double& oV) {
  if (!IsTwisted()) return false;
  oU = _found.front().GetU(), oV = _found.front().GetV();
  return true;
}

// The pairs go in flat, as u, v, u, v, behind whatever ioPairs already holds.
void QORTwistAnalysis::GetTwistUVs(int& oFound, QORRawColldouble& ioPairs) {
  oFound = IsTwisted();
  for (const QORSurParam& place : _found) {
    ioPairs.Append(place.GetU());
    ioPairs.Append(place.GetV());
  }
}

// Poles.

QORIsPointedSurface::QORIsPointedSurface(const QORSurface* iSurface, const QORSurLimits& iLimits, double iTolerance) {
  QORSurLimits limits = iLimits;
  if (limits.IsEmpty()) QORVUXCheck(iSurface)->GetLimits(limits);
  for (int iso = 1; iso <= 2; iso++)
    for (double end : {0.0, 1.0}) {
      QORMathPoint first;
      bool collapsed = true;
      // Nine points along the border must all lie within the tolerance of the first. A point that
      // cannot be evaluated rules the border out.
      for (int i = 0; i <= 8 && collapsed; i++) {
        QORSurParam place;
        QORMathPoint point;
        place.SetParam(iso == 1 ? i / 8.0 : end, iso == 1 ? end : i / 8.0, limits);
        collapsed = iSurface->EvalPoint(place, point) && (i == 0 || point.DistanceTo(first) <= iTolerance);
        if (i == 0) first = point;
      }
      // Two poles at most are kept, in the order of the loops: both ends for iso 1, then both for
      // iso 2.
      if (!collapsed || _poles.size() == 2) continue;
      QORSurParam middle;
      middle.SetParam(iso == 1 ? 0.5 : end, iso == 1 ? end : 0.5, limits);
      _poles.push_back({middle, iso});
    }
}

void QORIsPointedSurface::GetPole(int iRank, QORSurParam& oPlace, int& oIso) const {
  // Ranks begin at 1; at() throws for a rank that has no pole.
  oPlace = _poles.at(iRank - 1).place;
  oIso = _poles.at(iRank - 1).iso;
}

// Edge curves.

QOREdgeCurveQuality::QOREdgeCurveQuality(QORGeoFactory*, QORSoftwareConfiguration*, QOREdgeCurve* iCurve,
                                         QORPoint* iStart, QORPoint* iEnd, QORPCurve* iFirst, QORPCurve* iSecond)
    : _curve(QORVUXCheck(iCurve)), _sides{iFirst, iSecond} {
  QORCrvLimits limits;
  _curve->GetLimits(limits);
  limits.GetExtremities(_low, _high);
  // A point may lie on another curve of the edge, so its parameter is carried over to _curve.
  // Without a point, or without its place on the curve, the limit of the curve serves.
  auto paramOf = [&](QORPoint* iPoint, double iElse) {
    auto* onCurve = dynamic_cast<QORPointOnCurve*>(iPoint ? _curve->GetPointOn(iPoint) : nullptr);
    if (!onCurve) return iElse;
    QORCrvParam param;
    onCurve->GetCurve()->TransferParam(onCurve->GetParam(), _curve, param);
    return param.GetParam();
  };
  const double start = paramOf(iStart, _low), end = paramOf(iEnd, _high);
  // The start may have the greater parameter: 8 and 3 become the range 3 to 8.
  _low = std::min(start, end), _high = std::max(start, end);
}

constexpr int kEdgeSamples = 40;

void QOREdgeCurveQuality::ComputeMinMaxAngle(double& oMin, double& oMax) const {
  QORVUXCheck(_sides[0]), QORVUXCheck(_sides[1]);
  // These values remain when no sample has both normals, so oMin > oMax means that nothing was
  // measured.
  oMin = QORPI, oMax = 0;
  for (int i = 0; i <= kEdgeSamples; i++) {
    QORMathVector normals[2];
    bool defined = true;
    for (int side = 0; side < 2; side++) {
      QORCrvParam param;
      QORSurParam place;
      _curve->TransferParam(_curve->CreateParam(_low + (_high - _low) * i / kEdgeSamples), _sides[side], param);
      defined &= _sides[side]->EvalUV(param, place) && _sides[side]->GetSurface()->EvalNormal(place, normals[side]);
    }
    if (!defined) continue;
    const double angle = normals[0].GetAngleTo(normals[1]);
    // Normals at 170 degrees count as 10, which keeps results between 0 and a right angle.
    const double between = std::min(angle, QORPI - angle);  // surfaces have no side of their own
    oMin = std::min(oMin, between), oMax = std::max(oMax, between);
  }
}

// Compares the points that all curves of the edge have at the same parameter, so a shift along the
// curve counts as a gap too. A curve that fails at a sample is left out of it; a single curve
// gives 0.
double QOREdgeCurveQuality::ComputeGlobalMaxGap(int, int) const {
  double gap = 0;
  for (int i = 0; i <= kEdgeSamples; i++) {
    std::vector<QORMathPoint> places;
    for (int rank = 1; rank <= _curve->GetNumberOfCurves(); rank++) {
      QORCurve* curve = _curve->GetCurve(rank);
      QORCrvParam param;
      QORMathPoint place;
      _curve->TransferParam(_curve->CreateParam(_low + (_high - _low) * i / kEdgeSamples), curve, param);
      if (curve->EvalPoint(param, place)) places.push_back(place);
    }
    for (const QORMathPoint& a : places)
      for (const QORMathPoint& b : places) gap = std::max(gap, a.DistanceTo(b));
  }
  return gap;
}
