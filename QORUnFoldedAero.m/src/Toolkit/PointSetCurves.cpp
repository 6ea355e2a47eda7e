// Curves through points that were found one after the other.
#include <algorithm>
#include <cmath>
#include <memory>

#include "Geometry/CurveInterpolation.h"
#include "Geometry/Curves.h"
#include "Operators/Primitives.h"
#include "QORUnFoldedAeroMessages.h"
#include "Topology/Places.h"
#include "UnFoldedAero/GeomTools.h"

namespace {

std::vector<QORMathPoint> Read(const QORMathSetOfPointsND& iSet) {
  std::vector<QORMathPoint> points(size_t(iSet.GetNumberOfPoints()));
  for (size_t i = 0; i < points.size(); i++) iSet.GetPoint(int(i), points[i]);
  return points;
}

}  // namespace

bool QORUnFoldedAeroGeomTools::IsLookLikeLinear(const QORMathSetOfPointsNDTwoTangents& iPoints) const {
  const std::vector<QORMathPoint> points = Read(iPoints);
  const double resolution = _factory ? _factory->GetResolution() : QORResolution;
  if (iPoints.IsPeriodic() || points.size() < 2) return false;
  size_t last = points.size() - 1;
  while (last && points[last].DistanceTo(points[0]) <= resolution) last--;
  if (!last) return false;
  const QORMathVector chord = points[last] - points[0];
  const auto runsAlong = [&](const QORMathVector& iVector) {
    return (chord ^ iVector).SquareNorm() <= chord.SquareNorm() * resolution * iVector.SquareNorm();
  };
  if (!runsAlong(iPoints.GetFirstTangent()) || !runsAlong(iPoints.GetLastTangent())) return false;
  for (size_t i = 1; i < points.size(); i++)
    if (!runsAlong(points[i] - points[0]) || (points[i] - points[i - 1]) * chord < 0) return false;
  return true;
}

long QORUnFoldedAeroGeomTools::Interpolation(const QORMathSetOfPointsND& iPoints, const QORMathSetOfPointsND& iFirst,
                                             const QORMathSetOfPointsND& iSecond,
                                             const QORMathSetOfPointsND& iConstraints, QORCurve*& oCurve) {
  oCurve = nullptr;
  const int count = iPoints.GetNumberOfPoints();
  for (const QORMathSetOfPointsND* set : {&iFirst, &iSecond, &iConstraints})
    if (set->GetNumberOfPoints() != count) return E_FAIL;
  if (!_factory) return E_FAIL;
  std::vector<int> flags;
  for (int i = 0; i < count; i++) flags.push_back(int(std::floor(iConstraints.GetCoordinates()[i] + 0.5)));
  const std::unique_ptr<QORQuinticInterpolation> interpolation(QORCreateCrvQuinticInterpolation(
      _factory, _data.GetSoftwareConfiguration(), iPoints, nullptr, &iFirst, &iSecond, flags.data()));
  interpolation->Run();
  oCurve = interpolation->GetResult(_factory);
  return oCurve ? S_OK : E_FAIL;
}

long QORUnFoldedAeroGeomTools::RecognizeLineAndFixFirstAndSecondDerivatives(
    const QORMathSetOfPointsND& iPoints, QORMathSetOfPointsND& ioBreaks, QORMathSetOfPointsND& oFirst,
    QORMathSetOfPointsND& oSecond, QORMathSetOfPointsND& oConstraints, double iLength) {
  const std::vector<QORMathPoint> points = Read(iPoints);
  if (!_factory || points.size() < 2) return E_FAIL;
  const double end = double(points.size() - 1), whole = iPoints.Length();
  ioBreaks.AddPoint(&end);
  const QORMathPoint none;
  std::vector<QORMathPoint> slopes(points.size(), none);
  std::vector<double> kinds(points.size(), 0);
  size_t from = 0;
  for (int piece = 0; piece < ioBreaks.GetNumberOfPoints(); piece++) {
    const size_t to = std::min(points.size() - 1, size_t(std::floor(ioBreaks.GetCoordinates()[piece] + 0.5)));
    QORMathSetOfPointsNDTwoTangents part(3);
    for (size_t i = from; i <= to; i++) part.AddPoint(points[i]);
    // Short pieces wave with the rest.
    const bool counts = iLength < 10 * whole && whole < 10 * part.Length();
    if (to >= from + 2 && counts && IsLookLikeLinear(part)) {
      const QORMathDirection along(points[to] - points[from]);
      for (size_t i = from; i <= to; i++) {
        // Between two straight pieces the corner is free.
        const bool isCorner = i == from && kinds[i] == 3 && (QORMathVector(slopes[i] - none) ^ along).Norm() > 1e-9;
        const bool isNear = i > from && points[i].DistanceTo(points[i - 1]) < 5 * _factory->GetResolution();
        kinds[i] = isCorner || (isNear && i < to) ? 0 : 3;
        if (!isCorner) slopes[i] = none + along;
      }
    }
    from = to;
  }
  for (size_t i = 0; i < points.size(); i++)
    oFirst.AddPoint(slopes[i]), oSecond.AddPoint(none), oConstraints.AddPoint(&kinds[i]);
  return S_OK;
}

void QORUnFoldedAeroGeomTools::IsSetOfPointTwisted(QORGeoFactory* iFactory, const QORMathSetOfPointsND& iPoints,
                                                   QORRawCollint& ioTwists) {
  const std::vector<QORMathPoint> points = Read(iPoints);
  std::vector<int> turns;  // points at which the way turns back
  for (size_t i = 1; i + 1 < points.size(); i++)
    if ((points[i] - points[i - 1]) * (points[i + 1] - points[i]) < 0) turns.push_back(int(i));
  if (turns.empty()) return;
  const int last = int(points.size()) - 1;
  int from = turns.front(), to = turns.back();
  if (turns.size() == 1 && from == 1)
    from = 0, to = 1, ioTwists.Append(1);
  else if (turns.size() == 1 && from == last - 1)
    to = last, ioTwists.Append(last - 1);
  else if (turns.size() == 2)
    for (int i = from; i <= to; i++) ioTwists.Append(i);
  else
    QORFail(QORUnfoldedTurnsBack, iFactory);
  if (points[size_t(from)].DistanceTo(points[size_t(to)]) > 100 * iFactory->GetResolution())
    QORFail(QORUnfoldedTurnsBack, iFactory);
}

long QORUnFoldedAeroGeomTools::LissageNew(const QORMathSetOfPointsNDTwoTangents& iPoints, QORBody*& oWire,
                                          QORRawCollint& oTwists, double iMergeTolerance) {
  oWire = nullptr;
  if (!_factory) return E_FAIL;
  IsSetOfPointTwisted(_factory, iPoints, oTwists);
  std::vector<QORMathPoint> points = Read(iPoints);
  const double near = iMergeTolerance > 0 ? iMergeTolerance : 5 * _factory->GetResolution();
  QORMathSetOfPointsND kept(3), tangents(3);
  for (size_t i = 0; i < points.size(); i++) {
    const bool isEnd = i == 0 || i + 1 == points.size();
    QORMathPoint before;
    if (kept.GetNumberOfPoints()) kept.GetPoint(kept.GetNumberOfPoints() - 1, before);
    const bool isNear = i && points[i].DistanceTo(before) < near;
    if (!isEnd && (isNear || oTwists.Locate(int(i)))) continue;
    if (isEnd && isNear && kept.GetNumberOfPoints() > 1) kept.RemovePoint(kept.GetNumberOfPoints() - 1);
    kept.AddPoint(points[i]);
  }
  const int count = kept.GetNumberOfPoints();
  if (count < 2) return E_FAIL;
  std::vector<int> flags(size_t(count), 0);
  const QORMathPoint none;
  for (int i = 0; i < count; i++) {
    const QORMathVector tangent = i == 0           ? iPoints.GetFirstTangent()
                                  : i == count - 1 ? iPoints.GetLastTangent()
                                                   : QORMathVector();
    flags[size_t(i)] = tangent.Norm() > 1e-12;
    tangents.AddPoint(none + tangent);
  }
  const std::unique_ptr<QORQuinticInterpolation> interpolation(QORCreateCrvQuinticInterpolation(
      _factory, _data.GetSoftwareConfiguration(), kept, nullptr, &tangents, nullptr, flags.data()));
  interpolation->Run();
  QORCurve* const curve = interpolation->GetResult(_factory);
  if (!curve) return E_FAIL;
  QORCrvLimits limits;
  curve->GetLimits(limits);
  const short forwards = 1;
  const std::unique_ptr<QORTopWire> wire(QORCreateTopWire(_factory, _data, 1, &curve, &limits, &forwards));
  wire->SetFreezeMode(QORBodyFreezeOff);
  wire->Run();
  oWire = wire->GetResult();
  _factory->Remove(curve, 0);
  return S_OK;
}
