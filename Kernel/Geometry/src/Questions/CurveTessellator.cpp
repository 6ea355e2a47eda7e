#include "Geometry/CurveTessellator.h"

#include <algorithm>

#include "Base/Error.h"
#include "Feet/ArcLength.h"
#include "Feet/Feet.h"

void QORCurveTessellator::AddCurve(QORCurve* iCurve, const QORCrvLimits& iLimits) {
  _items.push_back({QORVUXCheck(iCurve), iLimits, nullptr, nullptr});
}

int QORCurveTessellator::Run() {
  for (Item& item : _items) Tessellate(item);
  return 0;
}

void QORCurveTessellator::GetCurve(QORCurve* iCurve, QORMathSetOfPointsND*& oPoints,
                                   QORMathSetOfPointsND*& oParams) const {
  oPoints = oParams = nullptr;
  for (const Item& item : _items)
    if (item.curve == iCurve) oPoints = item.points.get(), oParams = item.params.get();
}

namespace {

struct Place {
  double t;
  QORMathPoint point;
  QORMathVector tangent;
};

Place PlaceAt(const QORCurve* iCurve, double t) {
  Place place{t, {}, {}};
  iCurve->EvalPoint(QORCrvParam(t), place.point);
  iCurve->EvalTangent(QORCrvParam(t), place.tangent);
  return place;
}

double DistanceToChord(const QORMathPoint& iPoint, const Place& iFrom, const Place& iTo) {
  const QORMathVector chord = iTo.point - iFrom.point;
  const double square = chord.SquareNorm();
  const double ratio = square > 0 ? std::clamp((iPoint - iFrom.point) * chord / square, 0.0, 1.0) : 0;
  return iPoint.DistanceTo(iFrom.point + chord * ratio);
}

}  // namespace

void QORCurveTessellator::Tessellate(Item& ioItem) const {
  ioItem.points = std::make_unique<QORMathSetOfPointsND>(3);
  ioItem.params = std::make_unique<QORMathSetOfPointsND>(1);
  QORCrvLimits limits = ioItem.limits;
  if (limits.IsEmpty()) ioItem.curve->GetLimits(limits);
  double low, high;
  limits.GetExtremities(low, high);
  if (low > high) std::swap(low, high);

  // Halve between the knots until chords are close and tangents turn little.
  std::vector<double> stops = {low};
  const std::vector<double> breaks = QORBreaksOf(ioItem.curve, low, high);
  const double least = 1e-6 * (high - low);
  for (size_t span = 0; span + 1 < breaks.size(); span++) {
    Place last = PlaceAt(ioItem.curve, breaks[span]);
    // Tangents at a knot belong to this span.
    ioItem.curve->EvalTangent(QORCrvParam(breaks[span] + 1e-9 * (breaks[span + 1] - breaks[span])), last.tangent);
    std::vector<Place> ends = {PlaceAt(ioItem.curve, breaks[span + 1])};
    ioItem.curve->EvalTangent(QORCrvParam(breaks[span + 1] - 1e-9 * (breaks[span + 1] - breaks[span])),
                              ends.back().tangent);
    while (!ends.empty()) {
      const Place next = ends.back(), middle = PlaceAt(ioItem.curve, (last.t + next.t) / 2);
      double sag = DistanceToChord(middle.point, last, next);
      for (double ratio : {0.27, 0.76})
        sag =
            std::max(sag, DistanceToChord(PlaceAt(ioItem.curve, last.t + ratio * (next.t - last.t)).point, last, next));
      const double turn = last.tangent.GetAngleTo(middle.tangent) + middle.tangent.GetAngleTo(next.tangent);
      if ((sag > _sag || turn > _angle) && next.t - last.t > least) {
        ends.push_back(middle);
        continue;
      }
      stops.push_back(next.t);
      last = next;
      ends.pop_back();
    }
  }

  auto add = [&](double t) {
    ioItem.params->AddPoint(&t);
    ioItem.points->AddPoint(PlaceAt(ioItem.curve, t).point);
  };
  add(low);
  for (size_t i = 1; i < stops.size(); i++) {
    const double length = _step < QORMathInfinite ? QORArcLength(ioItem.curve, stops[i - 1], stops[i]) : 0;
    const int parts = std::max(1, int(std::ceil(length / _step * (1 - 1e-9))));
    for (int part = 1; part < parts; part++) add(QORParamAtLength(ioItem.curve, stops[i - 1], length * part / parts));
    add(stops[i]);
  }
}

QORIVUXCurveTessellator* QORVUXCreateCurveTessellator(QORSoftwareConfiguration*, double iSag, double iAngle) {
  return new QORIVUXCurveTessellator(iSag, iAngle);
}
