#include "Geometry/Laws.h"

#include <algorithm>
#include <cmath>

#include "Geometry/Factory.h"

QORVUXImplementMetaClass(QORLaw, QORGeometry);

double QORLaw::Piece::Eval(double iParam) const {
  const double x = iParam - low;
  if (formula == AtanCos) return c[0] * std::atan(c[1] * std::cos(c[2] + c[3] * x));
  // An unlimited piece is a constant; zero times infinity must not come in.
  return c[1] == 0 && c[2] == 0 && c[3] == 0 ? c[0] : c[0] + x * (c[1] + x * (c[2] + x * c[3]));
}

void QORLaw::Piece::Eval(double iParam, double oDerivatives[3]) const {
  const double x = iParam - low;
  oDerivatives[0] = Eval(iParam);
  if (formula == Cubic) {
    oDerivatives[1] = c[1] + x * (2 * c[2] + x * 3 * c[3]);
    oDerivatives[2] = 2 * c[2] + 6 * c[3] * x;
    return;
  }
  const double g = c[1] * std::cos(c[2] + c[3] * x), dg = -c[1] * c[3] * std::sin(c[2] + c[3] * x);
  const double size = 1 + g * g;
  oDerivatives[1] = c[0] * dg / size;
  oDerivatives[2] = c[0] * (-c[3] * c[3] * g / size - 2 * g * dg * dg / (size * size));
}

QORLaw::QORLaw(QORGeoFactory* iFactory, std::vector<Piece> iPieces)
    : QORGeometry(iFactory), _pieces(std::move(iPieces)) {}

void QORLaw::Vanish(std::vector<QORGeometry*>&) { _pieces.clear(); }

double QORLaw::Eval(double iParam) const {
  if (_pieces.empty()) return 0;
  const double at = std::clamp(iParam, _pieces.front().low, _pieces.back().high);
  const auto piece = std::upper_bound(_pieces.begin(), _pieces.end(), at,
                                      [](double x, const Piece& iPiece) { return x < iPiece.low; });
  return (piece == _pieces.begin() ? *piece : *std::prev(piece)).Eval(at);
}

void QORLaw::GetLimits(double& oLow, double& oHigh) const {
  if (_pieces.empty()) return;
  oLow = _pieces.front().low;
  oHigh = _pieces.back().high;
}

// Creation.

static QORLaw::Piece Constant(double iValue, double iLow, double iHigh) {
  return {iLow, iHigh, QORLaw::Piece::Cubic, {iValue, 0, 0, 0}};
}

QORLaw* QORGeoFactory::CreateConstantLaw(double iValue, double iLow, double iHigh) {
  return new QORLaw(this, {Constant(iValue, std::min(iLow, iHigh), std::max(iLow, iHigh))});
}

QORLaw* QORGeoFactory::CreateLinearLaw(double iParam, double iValue, double iOtherParam, double iOtherValue) {
  const double params[] = {std::min(iParam, iOtherParam), std::max(iParam, iOtherParam)};
  const double values[] = {iParam <= iOtherParam ? iValue : iOtherValue, iParam <= iOtherParam ? iOtherValue : iValue};
  return CreateLaw(2, params, values);
}

QORLaw* QORGeoFactory::CreateLaw(int iNumber, const double* iParams, const double* iValues) {
  if (iNumber < 2) return nullptr;
  for (int i = 1; i < iNumber; i++)
    if (!(iParams[i] > iParams[i - 1])) return nullptr;
  // Slopes that let no piece overshoot its ends: the harmonic mean of the neighbours, 0 at a turn.
  std::vector<double> chords(iNumber - 1), slopes(iNumber);
  for (int i = 0; i + 1 < iNumber; i++) chords[i] = (iValues[i + 1] - iValues[i]) / (iParams[i + 1] - iParams[i]);
  for (int i = 1; i + 1 < iNumber; i++) {
    if (chords[i - 1] * chords[i] <= 0) continue;
    const double before = iParams[i] - iParams[i - 1], behind = iParams[i + 1] - iParams[i];
    const double w1 = 2 * behind + before, w2 = behind + 2 * before;
    slopes[i] = (w1 + w2) / (w1 / chords[i - 1] + w2 / chords[i]);
  }
  // At an end the slope runs on from the neighbours, as far as it stays monotone.
  auto end = [&](int iEnd, int iNext) {
    const double chord = chords[std::min(iEnd, iNext)];
    if (iNumber == 2) return chord;
    const double slope = (3 * chord - slopes[iNext]) / 2;
    return slope * chord <= 0 ? 0 : std::copysign(std::min(std::abs(slope), 3 * std::abs(chord)), chord);
  };
  slopes.front() = end(0, 1);
  slopes.back() = end(iNumber - 1, iNumber - 2);

  std::vector<QORLaw::Piece> pieces;
  for (int i = 0; i + 1 < iNumber; i++) {
    const double h = iParams[i + 1] - iParams[i];
    pieces.push_back({iParams[i],
                      iParams[i + 1],
                      QORLaw::Piece::Cubic,
                      {iValues[i], slopes[i], (3 * chords[i] - 2 * slopes[i] - slopes[i + 1]) / h,
                       (slopes[i] + slopes[i + 1] - 2 * chords[i]) / (h * h)}});
  }
  return new QORLaw(this, std::move(pieces));
}

QORLaw* QORGeoFactory::CreateLaw(const std::vector<QORLaw::Piece>& iPieces) {
  return iPieces.empty() ? nullptr : new QORLaw(this, iPieces);
}

QORLaw* QORGeoFactory::CreateCompositeLaw(const QORListPtrQORLaw& iLaws) {
  std::vector<QORLaw::Piece> pieces;
  for (const QORLaw* law : iLaws) {
    if (!law) return nullptr;
    for (int i = 1; i <= law->GetNumberOfPieces(); i++) pieces.push_back(law->GetPiece(i));
  }
  std::stable_sort(pieces.begin(), pieces.end(),
                   [](const QORLaw::Piece& a, const QORLaw::Piece& b) { return a.low < b.low; });
  return pieces.empty() ? nullptr : new QORLaw(this, std::move(pieces));
}

QORLaw* QORGeoFactory::CreateAtanCosLaw(double iRadius, const QORMathVector& iNormal, double iOffset, double iLow,
                                        double iHigh) {
  if (!(iRadius > 0) || !(iHigh > iLow) || iNormal.GetZ() == 0) return nullptr;
  // n.x·cos + n.y·sin is one cosine with a phase.
  const double size = std::hypot(iNormal.GetX(), iNormal.GetY()), phase = std::atan2(iNormal.GetY(), iNormal.GetX());
  return new QORLaw(this, {{iLow,
                            iHigh,
                            QORLaw::Piece::AtanCos,
                            {-iRadius, size / iNormal.GetZ(), iLow / iRadius + iOffset - phase, 1 / iRadius}}});
}

QORLaw* QORLawUtilities::CreateConstantLaw(double iValue, double iLow, double iHigh) {
  return _factory->CreateConstantLaw(iValue, iLow, iHigh);
}

QORLaw* QORLawUtilities::CreatePiecewiseConstantLaw(int iNumber, const double* iParams, const double* iValues) {
  QORListPtrQORLaw steps;
  if (iNumber < 2) return nullptr;
  for (int i = 0; i + 1 < iNumber; i++)
    if (!(iParams[i + 1] > iParams[i])) return nullptr;
  for (int i = 0; i + 1 < iNumber; i++) steps.Append(CreateConstantLaw(iValues[i], iParams[i], iParams[i + 1]));
  QORLaw* law = _factory->CreateCompositeLaw(steps);
  for (QORLaw* step : steps) _factory->Remove(step);
  return law;
}

QORLawUtilities* QORPGMCreateLawUtilities(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration) {
  return new QORLawUtilities(iFactory, iConfiguration);
}
