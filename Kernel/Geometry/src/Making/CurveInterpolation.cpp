#include "Geometry/CurveInterpolation.h"

#include <algorithm>
#include <cstdlib>

#include "Base/Error.h"
#include "Geometry/OcctGeometry.h"
#include "Ground/QuinticSpline.h"

static QORMathSetOfPointsND CopyOf(const QORMathSetOfPointsND* iSet, int iDimension) {
  QORMathSetOfPointsND copy(iDimension);
  if (iSet) copy.AddSet(*iSet);
  return copy;
}

QORQuinticInterpolation::QORQuinticInterpolation(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                                 const QORMathSetOfPointsND& iPoints, const double* iParams,
                                                 const QORMathSetOfPointsND* iFirst,
                                                 const QORMathSetOfPointsND* iSecond, const int* iFlags)
    : QORGeometryOperator(iFactory, iConfiguration),
      _points(CopyOf(&iPoints, iPoints.GetDimension())),
      _first(CopyOf(iFirst, iPoints.GetDimension())),
      _second(CopyOf(iSecond, iPoints.GetDimension())),
      _firstFound(iPoints.GetDimension()),
      _secondFound(iPoints.GetDimension()) {
  const int number = _points.GetNumberOfPoints();
  if (iParams) _params.assign(iParams, iParams + number);
  const int given = iFirst ? (iSecond ? QORQuinticDerivatives : QORQuinticTangent) : QORQuinticFree;
  _flags.assign(number, given);
  if (iFlags) SetFlags(iFlags);
}

QORQuinticInterpolation::~QORQuinticInterpolation() = default;

void QORQuinticInterpolation::SetFlags(const int* iFlags) {
  _flags.assign(iFlags, iFlags + _points.GetNumberOfPoints());
  Changed();
}

int QORQuinticInterpolation::Compute() {
  const int number = _points.GetNumberOfPoints(), dimension = _points.GetDimension();
  _spline.reset();
  _firstFound.Reset();
  _secondFound.Reset();
  _paramsFound.clear();
  const std::vector<double> all(_points.GetCoordinates(), _points.GetCoordinates() + size_t(number) * dimension);
  const std::vector<double> params = _params.empty() ? QORChordLengths(all, dimension) : _params;

  // A point that only repeats the one before adds nothing, as long as its parameter does not ask for a stop.
  QORQuinticSpline spline;
  spline.dimension = dimension;
  std::vector<int> flags, ranks;
  for (auto* list : {&spline.points, &spline.first, &spline.second}) list->reserve(all.size());
  for (auto* list : {&flags, &ranks}) list->reserve(number);
  spline.params.reserve(number);
  const double nothing = QORGetDefaultTolerance().GetNullLength();
  for (int i = 0; i < number; i++) {
    if (i && params[i] - spline.params.back() <= nothing && params[i] >= spline.params.back()) {
      ranks.push_back(int(flags.size()) - 1);
      continue;
    }
    spline.params.push_back(params[i]);
    auto add = [&](std::vector<double>& ioTo, const QORMathSetOfPointsND& iFrom) {
      const size_t from = size_t(i) * dimension;
      for (int c = 0; c < dimension; c++)
        ioTo.push_back(i < iFrom.GetNumberOfPoints() ? iFrom.GetCoordinates()[from + c] : 0);
    };
    add(spline.points, _points);
    add(spline.first, _first);
    add(spline.second, _second);
    flags.push_back(_flags[i]);
    ranks.push_back(int(flags.size()) - 1);
  }
  if (!spline.Solve(flags)) return 1;
  _firstFound.Resize(number);
  _secondFound.Resize(number);
  _paramsFound.resize(number);
  for (int i = 0; i < number; i++) {
    const size_t from = size_t(ranks[i]) * dimension, to = size_t(i) * dimension;
    _paramsFound[i] = spline.params[ranks[i]];
    std::copy_n(&spline.first[from], dimension, _firstFound.GetCoordinates() + to);
    std::copy_n(&spline.second[from], dimension, _secondFound.GetCoordinates() + to);
  }
  _spline = std::make_unique<QORQuinticSpline>(std::move(spline));
  return 0;
}

/// On a line, run through at even speed.
bool QORQuinticInterpolation::IsStraight() const {
  const int dimension = _spline->dimension;
  const size_t last = (_spline->GetNumberOfPoints() - 1) * dimension;
  const double length = _spline->params.back() - _spline->params.front();
  std::vector<double> speed(dimension);
  double size = 0;
  for (int c = 0; c < dimension; c++) {
    speed[c] = (_spline->points[last + c] - _spline->points[c]) / length;
    size += speed[c] * speed[c];
  }
  if (std::abs(std::sqrt(size) - 1) > 1e-9) return false;
  const double small = QORGetDefaultTolerance().GetNullLength() * 100;
  for (size_t i = 0; i < _spline->GetNumberOfPoints(); i++)
    for (int c = 0; c < dimension; c++) {
      const double even = _spline->points[c] + speed[c] * (_spline->params[i] - _spline->params.front());
      if (std::abs(_spline->points[i * dimension + c] - even) > small * (1 + length) ||
          std::abs(_spline->first[i * dimension + c] - speed[c]) > 1e-7 ||
          std::abs(_spline->second[i * dimension + c]) * length > 1e-6)
        return false;
    }
  return true;
}

QORCurve* QORQuinticInterpolation::GetResult(QORGeoFactory* iFactory, int) {
  Ensure();
  QORGeoFactory* factory = QORVUXCheck(iFactory ? iFactory : GetFactory());
  if (!_spline) return nullptr;
  QORQuinticSpline spline = *_spline;
  if (spline.dimension != 3) {
    auto raise = [&](std::vector<double>& ioArray) {
      std::vector<double> raised;
      for (size_t i = 0; i < spline.GetNumberOfPoints(); i++)
        for (int c = 0; c < 3; c++) raised.push_back(c < spline.dimension ? ioArray[i * spline.dimension + c] : 0);
      return raised;
    };
    spline.points = raise(spline.points), spline.first = raise(spline.first), spline.second = raise(spline.second);
    spline.dimension = 3;
  }
  const double low = spline.params.front(), high = spline.params.back();
  if (IsStraight()) {
    const QORMathPoint from(spline.points[0], spline.points[1], spline.points[2]);
    const size_t last = spline.points.size() - 3;
    const QORMathPoint to(spline.points[last], spline.points[last + 1], spline.points[last + 2]);
    const QORMathDirection direction(to - from);
    QORCurve* line = factory->CreateLine(from - direction * low, direction);
    line->SetLimits(QORCrvLimits(line->CreateParam(low), line->CreateParam(high)));
    return line;
  }
  return QOROcctGeometry::FindOrCreate(factory, spline.ToCurve(), 0, 0, 1);  // it runs on the parameters of the points
}

QORPCurve* QORQuinticInterpolation::CreatePCurve(QORGeoFactory* iFactory, QORSurface* iSurface, int) {
  Ensure();
  if (!_spline || !iSurface || _spline->dimension != 2) return nullptr;
  QORGeoFactory* factory = iFactory ? iFactory : iSurface->GetFactory();
  const double low = _spline->params.front(), high = _spline->params.back();
  if (IsStraight() && low == 0) {
    const size_t last = _spline->points.size() - 2;
    return factory->CreatePLine(iSurface, iSurface->CreateParam(_spline->points[0], _spline->points[1]),
                                iSurface->CreateParam(_spline->points[last], _spline->points[last + 1]));
  }
  double u, v;
  QOROcctGeometry::GetFactors(iSurface, u, v);
  return QOROcctGeometry::FindOrCreate(factory, _spline->ToCurve2d(1 / u, 1 / v), iSurface, 1, low, high);
}

double* QORQuinticInterpolation::GetParameters() {
  Ensure();
  if (!_spline) return nullptr;
  auto* copy = static_cast<double*>(std::malloc(_paramsFound.size() * sizeof(double)));
  if (copy) std::copy(_paramsFound.begin(), _paramsFound.end(), copy);
  return copy;
}

const QORMathSetOfPointsND* QORQuinticInterpolation::GetFirstDerivatives() {
  Ensure();
  return _spline ? &_firstFound : nullptr;
}

const QORMathSetOfPointsND* QORQuinticInterpolation::GetSecondDerivatives() {
  Ensure();
  return _spline ? &_secondFound : nullptr;
}

QORQuinticInterpolation* QORCreateCrvQuinticInterpolation(QORGeoFactory* iFactory,
                                                          QORSoftwareConfiguration* iConfiguration,
                                                          const QORMathSetOfPointsND& iPoints, const double* iParams,
                                                          const QORMathSetOfPointsND* iFirst,
                                                          const QORMathSetOfPointsND* iSecond, const int* iFlags, int) {
  return new QORQuinticInterpolation(iFactory, iConfiguration, iPoints, iParams, iFirst, iSecond, iFlags);
}

QORQuinticInterpolation* QORCreateCrvQuinticInterpolation(QORSoftwareConfiguration* iConfiguration,
                                                          const QORMathSetOfPointsND& iPoints, const double* iParams,
                                                          const QORMathSetOfPointsND* iFirst,
                                                          const QORMathSetOfPointsND* iSecond, const int* iFlags, int) {
  return new QORQuinticInterpolation(nullptr, iConfiguration, iPoints, iParams, iFirst, iSecond, iFlags);
}

QORQuinticInterpolation* QORCreateCrvQuinticInterpolation(const QORMathSetOfPointsND& iPoints, int) {
  return new QORQuinticInterpolation(nullptr, nullptr, iPoints);
}
