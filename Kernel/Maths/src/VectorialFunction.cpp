#include <algorithm>

#include "Maths/Functions.h"

QORVUXImplementMetaClass(QORMathVectorialFunctionX, QORVUXVirtual);

// Missing derivatives: differences of values.

void QORMathVectorialFunctionX::EvalFirstDeriv(double iT, double* oFirst) {
  const double h = 1e-5 * std::max(1.0, std::abs(iT));
  std::vector<double> before(_dimension), behind(_dimension);
  Eval(iT - h, before.data());
  Eval(iT + h, behind.data());
  for (int i = 0; i < _dimension; i++) oFirst[i] = (behind[i] - before[i]) / (2 * h);
}

void QORMathVectorialFunctionX::EvalSecondDeriv(double iT, double* oSecond) {
  const double h = 1e-4 * std::max(1.0, std::abs(iT));
  std::vector<double> before(_dimension), middle(_dimension), behind(_dimension);
  Eval(iT - h, before.data());
  Eval(iT, middle.data());
  Eval(iT + h, behind.data());
  for (int i = 0; i < _dimension; i++) oSecond[i] = (behind[i] - 2 * middle[i] + before[i]) / (h * h);
}

void QORMathVectorialFunctionX::EvalDeriv(double iT, double* oFirst, double* oSecond) {
  EvalFirstDeriv(iT, oFirst);
  EvalSecondDeriv(iT, oSecond);
}

void QORMathVectorialFunctionX::Eval(double iT, double* oValue, double* oFirst) {
  Eval(iT, oValue);
  EvalFirstDeriv(iT, oFirst);
}

void QORMathVectorialFunctionX::Eval(double iT, double* oValue, double* oFirst, double* oSecond) {
  Eval(iT, oValue);
  EvalDeriv(iT, oFirst, oSecond);
}

static double Norm(const std::vector<double>& iVector) {
  double square = 0;
  for (double c : iVector) square += c * c;
  return std::sqrt(square);
}

int QORMathVectorialFunctionX::IsFirstDerivNull(double iT) {
  std::vector<double> first(_dimension);
  EvalFirstDeriv(iT, first.data());
  return Norm(first) <= _tolerance.GetNullLength();
}

int QORMathVectorialFunctionX::EvalTangent(double iT, double* oTangent) {
  std::vector<double> first(_dimension);
  EvalFirstDeriv(iT, first.data());
  const double speed = Norm(first);
  if (speed <= _tolerance.GetNullLength()) return 0;
  for (int i = 0; i < _dimension; i++) oTangent[i] = first[i] / speed;
  return 1;
}

double QORMathVectorialFunctionX::EvalStep(double iT, double iSag) {
  double curvature;
  return EvalStepWithSquareCurvature(iT, iSag, curvature);
}

double QORMathVectorialFunctionX::EvalStepWithSquareCurvature(double iT, double iSag, double& oSquareCurvature) {
  std::vector<double> first(_dimension), second(_dimension);
  EvalDeriv(iT, first.data(), second.data());
  const double speed = Norm(first);
  oSquareCurvature = 0;
  if (speed <= _tolerance.GetNullLength()) return QORMathInfinite;
  double along = 0;
  for (int i = 0; i < _dimension; i++) along += first[i] * second[i] / speed;
  oSquareCurvature = std::max(0.0, std::pow(Norm(second), 2) - along * along) / std::pow(speed, 4);
  // A chord of length l leaves an arc of curvature k by k·l²/8.
  const double curvature = std::sqrt(oSquareCurvature);
  return curvature > _tolerance.GetCurvature() ? std::sqrt(8 * iSag / curvature) / speed : QORMathInfinite;
}

int QORMathVectorialFunctionX::SolveOnConstraint(double, double, double&) { return 0; }
int QORMathVectorialFunctionX::SolveOnDomainBorder(double, double, double&) { return 0; }
int QORMathVectorialFunctionX::SolveOnSingularity(double, double, double&) { return 0; }

int QORMathVectorialFunctionX::EqualForStorage(const double* iFirst, const double* iSecond) const {
  return std::equal(iFirst, iFirst + _dimension, iSecond);
}

// Sampling.

namespace {

struct Sample {
  double t;
  std::vector<double> value;
};

double DistanceToChord(const std::vector<double>& iPoint, const Sample& iFrom, const Sample& iTo) {
  double along = 0, square = 0, distance = 0;
  for (size_t i = 0; i < iPoint.size(); i++) {
    const double chord = iTo.value[i] - iFrom.value[i];
    along += (iPoint[i] - iFrom.value[i]) * chord;
    square += chord * chord;
  }
  const double ratio = square > 0 ? std::clamp(along / square, 0.0, 1.0) : 0;
  for (size_t i = 0; i < iPoint.size(); i++)
    distance += std::pow(iPoint[i] - iFrom.value[i] - ratio * (iTo.value[i] - iFrom.value[i]), 2);
  return std::sqrt(distance);
}

}  // namespace

void QORMathVectorialFunctionX::Sample(double iLow, double iHigh, QORMathSetOfPointsND& oPoints,
                                       QORMathSetOfPointsND& oParams, const QORMathAttrList* iOptions) {
  oPoints.Reset();
  oParams.Reset();
  SampleStepByStep(iLow, iHigh, oPoints, oParams, iOptions);
}

void QORMathVectorialFunctionX::SampleStepByStep(double iLow, double iHigh, QORMathSetOfPointsND& ioPoints,
                                                 QORMathSetOfPointsND& ioParams, const QORMathAttrList* iOptions) {
  const auto* spread = iOptions ? iOptions->Find<QORMathAttrRepartition>() : nullptr;
  const double sag = spread ? spread->sag : 0.1 * _tolerance.GetScale();
  const double least = spread ? spread->minimumStep : 0, most = spread ? spread->maximumStep : QORMathInfinite;
  _diagnostic = 0;
  if (!(iHigh > iLow) || !(sag > 0) || !(most > 0) || least > most) {
    _diagnostic = 2;
    return;
  }
  auto at = [&](double t) {
    ::Sample sample{t, std::vector<double>(_dimension)};
    Eval(t, sample.value.data());
    return sample;
  };
  auto add = [&](const ::Sample& sample) {
    ioPoints.AddPoint(sample.value.data());
    ioParams.AddPoint(&sample.t);
  };

  // Places that must be samples come first, then each stretch is cut until its chords are close and short enough.
  std::vector<double> stops = {iLow, iHigh};
  for (auto solve : {&QORMathVectorialFunctionX::SolveOnConstraint, &QORMathVectorialFunctionX::SolveOnDomainBorder,
                     &QORMathVectorialFunctionX::SolveOnSingularity})
    for (double from = iLow, t; (this->*solve)(from, iHigh, t) && t > from && t < iHigh; from = t) stops.push_back(t);
  std::sort(stops.begin(), stops.end());
  stops.erase(std::unique(stops.begin(), stops.end()), stops.end());

  add(at(iLow));
  for (size_t i = 1; i < stops.size(); i++) {
    const double length = stops[i] - stops[i - 1];
    const int pieces = most < length ? int(std::ceil(length / most * (1 - 1e-9))) : 1;
    for (int piece = 1; piece <= pieces; piece++) {
      const double from = stops[i - 1] + length * (piece - 1) / pieces;
      std::vector<::Sample> ends = {at(piece == pieces ? stops[i] : stops[i - 1] + length * piece / pieces)};
      for (::Sample last = at(from); !ends.empty();) {
        const ::Sample& next = ends.back();
        const double step = next.t - last.t, middle = last.t + step / 2;
        double distance = 0;
        // Uneven places: an S is symmetric to its middle.
        for (double ratio : {0.21, 0.5, 0.74})
          distance = std::max(distance, DistanceToChord(at(last.t + ratio * step).value, last, next));
        const bool divisible = middle > last.t && middle < next.t;
        if (distance > sag && divisible && step / 2 >= least) {
          ends.push_back(at(middle));
          continue;
        }
        if (distance > sag && spread) _diagnostic = 1;
        add(last = next);
        ends.pop_back();
      }
    }
  }
}
