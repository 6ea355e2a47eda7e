#include "QORUnFoldedAeroCompositeWire.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "Base/Diagnosis.h"
#include "Geometry/Curves.h"
#include "Maths/Exactness.h"
#include "QORUnFoldedAeroMessages.h"
#include "Topology/Places.h"

namespace {

/// A root between two places where the function has opposite signs.
template <class Function>
double FindRoot(const Function& iFunction, double iLow, double iAtLow, double iHigh, double iAtHigh) {
  if (std::abs(iAtLow) < 1e-10) return iLow;  // the start of a wire has no place before it to close in from
  for (int round = 0; round < 60 && iHigh - iLow > QORNoLength; round++) {
    // Regula falsi, kept away from the ends so that both of them move.
    double place = iLow + (iHigh - iLow) * std::clamp(iAtLow / (iAtLow - iAtHigh), 0.02, 0.98);
    double value = iFunction(place);
    if (std::abs(value) < 1e-10) return place;
    (value > 0) == (iAtLow > 0) ? (iLow = place, iAtLow = value) : (iHigh = place, iAtHigh = value);
  }
  return iLow + (iHigh - iLow) * std::clamp(iAtLow / (iAtLow - iAtHigh), 0., 1.);
}

}  // namespace

QORUnFoldedAeroCompositeWire::QORUnFoldedAeroCompositeWire(QORBody* iWire) : _body(iWire) {
  if (iWire && iWire->GetNbDomains() == 1) _wire = iWire->GetDomain(1)->CastToWire();
  if (!_wire || !_wire->GetNbEdges()) {
    QORListPtrQORCell cells;
    if (iWire) iWire->GetCells(-1, cells);
    QORFail(QORUnfoldedNotOneWire, iWire ? iWire->GetFactory() : nullptr, cells);
  }
  _closed = _wire->IsClosed();
  _curve.reset(CreateCompositeCurve(iWire));
  _mapping.reset(CreatePreciseCompositeCurveMapping(_curve.get()));
  _length = _mapping->GetLength();
  int count = 0;
  double* joints = nullptr;
  _mapping->GetJunctions(count, joints);
  for (int i = 0; i < count; i++) _joints.push_back(joints[i] * _length);
  std::free(joints);

  // So close that nothing on the wire turns by more than a few degrees between two of them.
  constexpr int Pieces = 48;
  for (int edge = 0; edge < GetNbEdges(); edge++)
    for (int i = 0; i < Pieces; i++) {
      const double place = _joints[size_t(edge)] + (_joints[size_t(edge) + 1] - _joints[size_t(edge)]) * i / Pieces;
      _samples.push_back({place, GetPoint(place)});
    }
  _samples.push_back({_length, GetPoint(_length)});
}

double QORUnFoldedAeroCompositeWire::Wrap(double iPlace) const {
  if (_closed && (iPlace < 0 || iPlace > _length)) iPlace -= _length * std::floor(iPlace / _length);
  return std::clamp(iPlace, 0., _length);
}

int QORUnFoldedAeroCompositeWire::GetEdgeAt(double iPlace) const {
  const auto next = std::upper_bound(_joints.begin(), _joints.end(), Wrap(iPlace) + QORNoLength);
  return std::clamp(int(next - _joints.begin()) - 1, 0, GetNbEdges() - 1);
}

QORUnFoldedAeroCompositeWire::Leg QORUnFoldedAeroCompositeWire::GetLeg(double iFrom) const {
  const double before = _closed && iFrom > _length - QORSamePlace ? _length : 0;
  const int edge = GetEdgeAt(std::max(iFrom - before, 0.));
  return {edge, GetJoint(edge + 1) + before, before};
}

QORMathPoint QORUnFoldedAeroCompositeWire::GetPoint(double iPlace) const {
  QORMathPoint point;
  _mapping->EvalPoint(Wrap(iPlace) / _length, point);
  return point;
}

QORMathVector QORUnFoldedAeroCompositeWire::GetTangent(double iPlace) const {
  QORMathVector tangent;
  _mapping->EvalTangent(Wrap(iPlace) / _length, tangent);
  return tangent;
}

double QORUnFoldedAeroCompositeWire::GetParam(double iPlace, int iEdge) const {
  QORFrFCCvParam place;
  _mapping->GetParam(Wrap(iPlace) / _length, place, iEdge);
  return place.GetParam().GetParam();
}

double QORUnFoldedAeroCompositeWire::GetPlace(int iEdge, double iParam) const {
  return _mapping->GetAbscissa(iEdge, GetCurve(iEdge)->CreateParam(iParam)) * _length;
}

double QORUnFoldedAeroCompositeWire::Project(const QORMathPoint& iPoint, double* oBehind) const {
  const auto distance = [&](const Sample& iSample) { return iSample.point.SquareDistanceTo(iPoint); };
  const size_t nearest = size_t(std::ranges::min_element(_samples, {}, distance) - _samples.begin());
  const size_t last = _samples.size() - 1;
  double low = _samples[nearest ? nearest - 1 : 0].place, high = _samples[std::min(nearest + 1, last)].place;
  if (_closed && nearest == 0) low = _samples[last - 1].place - _length;
  if (_closed && nearest == last) high = _samples[1].place + _length;
  const double atLow = Reach(iPoint, low), atHigh = Reach(iPoint, high);
  if (oBehind) *oBehind = 0;
  if (atLow >= 0 && atHigh <= 0 && atLow - atHigh > 0)
    return Wrap(FindRoot([&](double iPlace) { return Reach(iPoint, iPlace); }, low, atLow, high, atHigh));
  const double end = atHigh > 0 ? high : low;
  if (oBehind) *oBehind = std::abs(atHigh > 0 ? atHigh : atLow);
  return Wrap(end);
}

std::vector<double> QORUnFoldedAeroCompositeWire::Cross(const QORMathPoint& iOrigin,
                                                        const QORMathVector& iNormal) const {
  const auto height = [&](double iPlace) { return (GetPoint(iPlace) - iOrigin) * iNormal; };
  std::vector<double> places;
  double before = height(_samples[0].place);
  if (std::abs(before) < 1e-6) places.push_back(_samples[0].place);
  for (size_t i = 1; i < _samples.size(); i++) {
    const double here = (_samples[i].point - iOrigin) * iNormal;
    const double place = std::abs(here) < 1e-6 ? _samples[i].place
                         : (before > 0) != (here > 0) && std::abs(before) >= 1e-6
                             ? FindRoot(height, _samples[i - 1].place, before, _samples[i].place, here)
                             : -1;
    if (place >= 0 && (places.empty() || place - places.back() > 1e-6)) places.push_back(place);
    before = here;
  }
  return places;
}
