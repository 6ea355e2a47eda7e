#include "Fillet/Ball/FilletSpline.h"

#include <Standard_ConstructionError.hxx>
#include <algorithm>
#include <array>

namespace fillets {
namespace {

constexpr int kFirstSpans = 8;
constexpr size_t kMostSpans = 256;
// Beyond so many halvings, spans get shorter only as long as that helps, as it does beside a kink, and not at the ends:
// before a tip the faces are nearly tangent, the ball has play, and a closer look only finds more of that. A way that
// begins beside a pole gets much closer by each halving.
constexpr int kSureHalvings = 5, kMostHalvings = 7, kLastHalvings = 12;
constexpr double kHelps = 0.7, kHelpsMuch = 0.25;

// How the slope at the first of four knots follows from the values at all of them, for the cubic through these.
std::array<double, 4> SlopeShares(const std::array<double, 4>& knots) {
  std::array<double, 4> shares{};
  for (size_t i = 1; i < 4; i++) {
    shares[i] = 1 / (knots[i] - knots[0]);
    for (size_t k = 1; k < 4; k++)
      if (k != i) shares[i] *= (knots[0] - knots[k]) / (knots[i] - knots[k]);
    shares[0] -= shares[i];
  }
  return shares;
}

}  // namespace

// The slopes with which the bend is the same on both sides of each knot: three of them in each equation.
Spline::Spline(std::vector<double> iKnots, std::vector<double> iRows)
    : _knots(std::move(iKnots)), _rows(std::move(iRows)), _slopes(_rows.size()), _size(_rows.size() / _knots.size()) {
  const size_t last = _knots.size() - 1;
  for (size_t i = 0; i < last; i++)
    if (!(_knots[i + 1] > _knots[i])) throw Standard_ConstructionError("a way turns back");
  for (const bool atEnd : {false, true}) {
    const auto rank = [&](size_t i) { return atEnd ? last - i : i; };
    const auto shares = SlopeShares({_knots[rank(0)], _knots[rank(1)], _knots[rank(2)], _knots[rank(3)]});
    for (size_t i = 1; i < 4; i++)
      for (size_t k = 0; k < _size; k++)
        _slopes[rank(0) * _size + k] += shares[i] * (_rows[rank(i) * _size + k] - _rows[rank(0) * _size + k]);
  }
  std::vector<double> ofNext(last);
  for (size_t i = 1; i < last; i++) {
    const double before = _knots[i] - _knots[i - 1], after = _knots[i + 1] - _knots[i];
    const double scale = 1 / (2 * (before + after) - after * ofNext[i - 1]);
    const double rising = 3 * after / before, risingOn = 3 * before / after;
    ofNext[i] = before * scale;
    for (size_t at = i * _size; at < (i + 1) * _size; at++)
      _slopes[at] = scale * (rising * (_rows[at] - _rows[at - _size]) + risingOn * (_rows[at + _size] - _rows[at]) -
                             after * _slopes[at - _size]);
  }
  for (size_t i = last - 1; i > 0; i--)
    for (size_t at = i * _size; at < (i + 1) * _size; at++) _slopes[at] -= ofNext[i] * _slopes[at + _size];
}

void Spline::At(size_t iSpan, double iShare, std::span<double> oRow) const {
  const double length = _knots[iSpan + 1] - _knots[iSpan], rest = 1 - iShare;
  const double rise = iShare * iShare * (3 - 2 * iShare);
  const double leaving = length * iShare * rest * rest, arriving = -length * iShare * iShare * rest;
  for (size_t k = 0, at = iSpan * _size; k < oRow.size(); k++, at++)
    oRow[k] =
        _rows[at] + rise * (_rows[at + _size] - _rows[at]) + leaving * _slopes[at] + arriving * _slopes[at + _size];
}

double Spline::GetPole(size_t iPole, size_t iColumn) const {
  const size_t last = _knots.size() - 1, knot = std::clamp<size_t>(iPole, 1, last + 1) - 1, at = knot * _size + iColumn;
  if (iPole == 0 || iPole == last + 2) return _rows[at];
  const double before = knot > 0 ? _knots[knot] - _knots[knot - 1] : 0;
  if (knot == last) return _rows[at] - before / 3 * _slopes[at];
  const double after = _knots[knot + 1] - _knots[knot];
  const double bend = 3 * (_rows[at + _size] - _rows[at]) / after - 2 * _slopes[at] - _slopes[at + _size];
  return _rows[at] + (after - before) / 3 * _slopes[at] - before / 3 * bend;
}

TColStd_Array1OfReal Spline::GetKnots() const {
  TColStd_Array1OfReal knots(1, int(_knots.size()));
  std::ranges::copy(_knots, &knots.ChangeFirst());
  return knots;
}

TColStd_Array1OfInteger Spline::GetMultiplicities() const {
  TColStd_Array1OfInteger counts(1, int(_knots.size()));
  counts.Init(1);
  counts.ChangeFirst() = counts.ChangeLast() = 4;
  return counts;
}

Stations::Stations(double iFrom, double iTo, bool iMayPassPoles) : _mayPassPoles(iMayPassPoles), _spans(kFirstSpans) {
  for (int i = 0; i < kFirstSpans; i++) _places.push_back(iFrom + (iTo - iFrom) * i / kFirstSpans);
  _places.push_back(iTo);
}

std::vector<bool> Stations::Refine(const std::vector<double>& iOff, double iFit, double iMost) {
  constexpr double kSoon = 0.5;  // what nearly fails would do so once its neighbours have changed
  const size_t count = CountSpans();
  if (count >= kMostSpans) return {};
  std::vector<bool> halved(count);
  bool isOff = false;
  for (size_t i = 0; i < count; i++) {
    const Span& span = _spans[i];
    const int more = _mayPassPoles && iOff[i] < kHelpsMuch * span.offBefore ? kMostHalvings
                     : iOff[i] < kHelps * span.offBefore                    ? int(std::min(i, count - 1 - i))
                                                                            : 0;
    if (span.halvings >= (iOff[i] > iMost ? kLastHalvings : std::min(kSureHalvings + more, kMostHalvings))) continue;
    halved[i] = !(iOff[i] <= kSoon * iFit);
    isOff |= !(iOff[i] <= iFit);
  }
  if (!isOff) return {};
  // Beside a much shorter span a spline swings.
  const auto follow = [&](size_t span, size_t beside) {
    if (_spans[beside].halvings + halved[beside] > _spans[span].halvings + 1) halved[span] = true;
  };
  for (size_t i = 1; i < count; i++) follow(i, i - 1);
  for (size_t i = count - 1; i > 0; i--) follow(i - 1, i);
  std::vector<Span> spans;
  for (size_t i = 0; i < count; i++)
    spans.insert(spans.end(), 1 + halved[i], halved[i] ? Span{_spans[i].halvings + 1, iOff[i]} : _spans[i]);
  _spans = std::move(spans);
  AddMiddles(_places, halved, [&](size_t span, size_t) { return MiddleOf(span); });
  return halved;
}

}  // namespace fillets
