/*
 * Approximates a vector function of one parameter by a spline of quintic pieces and shifts or adds
 * parameters until the spline is close enough. Run drives it: Interpolate samples the function and
 * builds the pieces, MeasurePieces compares them with the function between the samples, and
 * Respread moves the parameters towards the pieces that deviate most. Parameters, points and
 * pieces must match, so each change of the parameters is followed by Interpolate before anything
 * is measured. The best set of parameters seen is what remains at the end.
 */
#include <algorithm>

#include "Maths/Functions.h"

// The tolerance is a squared distance and is compared with squared deviations without taking
// roots. Parameters are kept as points of dimension 1, so a coordinate index is also a parameter
// index.
QORMathExplicitInterpol::QORMathExplicitInterpol(QORSoftwareConfiguration*, int iDimension,
                                                 QORMathVectorialFunctionX* iFunction, double iSquareTolerance,
                                                 const QORTolerance& iTolerance)
    : _function(iFunction),
      _dimension(iDimension),
      _squareTolerance(iSquareTolerance),
      _tolerance(iTolerance),
      _params(1),
      _points(iDimension) {}

double QORMathExplicitInterpol::GetPieceLength(int iPiece) const {
  return _params.GetCoordinates()[iPiece + 1] - _params.GetCoordinates()[iPiece];
}

double QORMathExplicitInterpol::SquareDistance(const double* iFirst, const double* iSecond) const {
  double square = 0;
  for (int i = 0; i < _dimension; i++) square += (iFirst[i] - iSecond[i]) * (iFirst[i] - iSecond[i]);
  return square;
}

bool QORMathExplicitInterpol::FindClosestParam(int iPiece, const double* iSample, double& ioParam) const {
  const double length = GetPieceLength(iPiece);
  // Newton's method on half the squared distance, with slope and bend as its first two
  // derivatives. For a piece p(t) = t, sample 3 and start 2, slope is -1 and bend 1, so one step
  // reaches 3.
  for (int step = 0; step < 10; step++) {
    double slope = 0, bend = 0;
    for (int c = 0; c < _dimension; c++) {
      const QORMathQuinticX& piece = GetPiece(iPiece, c);
      const double gap = piece.Eval(ioParam) - iSample[c], first = piece.EvalFirstDeriv(ioParam);
      slope += gap * first;
      bend += first * first + gap * piece.EvalSecondDeriv(ioParam);
    }
    // Without positive curvature the step would not lead to a minimum; the negated test also
    // catches NaN.
    if (!(bend > 0)) return false;
    ioParam -= slope / bend;
    if (std::abs(slope / bend) <= 1e-12 * length) break;
  }
  // The parameter counts from the start of the piece, so a result outside 0 to its length belongs
  // to no point of this piece.
  return ioParam >= 0 && ioParam <= length;
}

double QORMathExplicitInterpol::GetSquareDeviation(int iPiece, double iLow, double iHigh, double iRatio) const {
  std::vector<double> sample(_dimension), image(_dimension);
  _function->Eval(iLow + iRatio * (iHigh - iLow), sample.data());
  const double start = iRatio * GetPieceLength(iPiece);
  double closest = start;
  // The failed search may have moved the parameter, so it is set back to the same relative
  // position as the sample.
  if (!FindClosestParam(iPiece, sample.data(), closest)) closest = start;
  for (int c = 0; c < _dimension; c++) image[c] = GetPiece(iPiece, c).Eval(closest);
  return SquareDistance(sample.data(), image.data());
}

void QORMathExplicitInterpol::Interpolate() {
  const int number = _params.GetNumberOfPoints();
  std::vector<double> first(size_t(number) * _dimension), second(first.size());
  _points.Resize(number);
  for (int i = 0; i < number; i++)
    _function->Eval(_params.GetCoordinates()[i], _points.GetCoordinates() + size_t(i) * _dimension,
                    &first[size_t(i) * _dimension], &second[size_t(i) * _dimension]);
  // Built anew each time, as the number of parameters may have changed.
  _pieces.clear();
  for (int i = 0; i + 1 < number; i++)
    for (int c = 0; c < _dimension; c++) {
      // Values lie point after point, so b is the same coordinate at the next point: with
      // dimension 3, point 1 and coordinate 2, a is 5 and b is 8. Neighbouring pieces receive the
      // same value and derivatives at their common end.
      const size_t a = size_t(i) * _dimension + c, b = a + _dimension;
      const double* values = _points.GetCoordinates();
      _pieces.emplace_back(values[a], first[a], second[a], values[b], first[b], second[b], GetPieceLength(i));
    }
}

/// The largest squared deviation, and that of each piece.
double QORMathExplicitInterpol::MeasurePieces(std::vector<double>& oDeviations) const {
  const double* params = _params.GetCoordinates();
  // Run insists on two parameters, so there is at least one piece and the maximum below exists.
  oDeviations.assign(_params.GetNumberOfPoints() - 1, 0);
  for (size_t i = 0; i < oDeviations.size(); i++)
    for (double ratio : {0.3, 0.5, 0.7})
      oDeviations[i] = std::max(oDeviations[i], GetSquareDeviation(int(i), params[i], params[i + 1], ratio));
  return *std::max_element(oDeviations.begin(), oDeviations.end());
}

/// As many parameters between the same ends, so that each piece gets an equal share of a density that is constant on
/// each former piece.
static void Respread(QORMathSetOfPointsND& ioParams, const std::vector<double>& iShares) {
  const int number = ioParams.GetNumberOfPoints();
  // A copy, because the parameters are overwritten while the former ones are still read.
  const std::vector<double> old(ioParams.GetCoordinates(), ioParams.GetCoordinates() + number);
  std::vector<double> sums(number, 0);
  // Shares must be positive, or the division below could be by zero; both callers add a small
  // amount for that. Parameters 0, 1, 2 with shares 3 and 1 give sums 0, 3, 4; the middle one
  // wants 2 and moves to 2/3.
  for (int i = 1; i < number; i++) sums[i] = sums[i - 1] + iShares[i - 1];
  for (int i = 1, piece = 0; i + 1 < number; i++) {
    const double wanted = sums.back() * i / (number - 1);
    while (piece + 2 < number && sums[piece + 1] < wanted) piece++;
    ioParams.GetCoordinates()[i] =
        old[piece] + (old[piece + 1] - old[piece]) * (wanted - sums[piece]) / (sums[piece + 1] - sums[piece]);
  }
}

int QORMathExplicitInterpol::Run(const QORMathSetOfPointsND& iParams) {
  const int number = iParams.GetNumberOfPoints();
  // Returns -1 for fewer than two parameters or for any that do not strictly increase, 0 when the
  // tolerance is met, 1 when only the best attempt can be offered.
  if (number < 2) return -1;
  for (int i = 1; i < number; i++)
    if (!(iParams.GetCoordinates()[i] > iParams.GetCoordinates()[i - 1])) return -1;
  _params.ReplacePoints(iParams);
  Interpolate();
  if (_bestParametrisation) {
    // Spreads the parameters by chord length; the null length keeps the share positive where two
    // samples coincide.
    std::vector<double> lengths;
    for (int i = 0; i + 1 < number; i++)
      lengths.push_back(std::sqrt(SquareDistance(_points.GetCoordinates() + size_t(i) * _dimension,
                                                 _points.GetCoordinates() + size_t(i + 1) * _dimension)) +
                        _tolerance.GetNullLength());
    Respread(_params, lengths);
    Interpolate();
  }

  std::vector<double> deviations;
  double worst = MeasurePieces(deviations);
  QORMathSetOfPointsND best = _params;
  double least = worst;
  for (int pass = 0; pass < 30 && worst > _squareTolerance; pass++) {
    if (_insertion && pass % 3 == 2) {
      // Moving alone does not do: more samples where the spline is too far away.
      for (int i = int(deviations.size()) - 1; i >= 0; i--)
        if (deviations[i] > _squareTolerance) {
          // Running from the last piece to the first keeps the positions of the pieces still to be
          // visited valid.
          const double middle = (_params.GetCoordinates()[i] + _params.GetCoordinates()[i + 1]) / 2;
          _params.InsertPoint(&middle, i + 1);
        }
    } else {
      // The deviation of a piece grows with the 6th power of its length, its square with the 12th.
      std::vector<double> shares;
      // A twentieth of the largest share, so that pieces with hardly any deviation are not
      // stretched without limit. Apart from it, a squared deviation 4096 times as large only
      // doubles the share.
      const double floor = std::pow(worst, 1 / 12.0) * 0.05;
      for (double deviation : deviations) shares.push_back(std::pow(deviation, 1 / 12.0) + floor);
      Respread(_params, shares);
    }
    Interpolate();
    worst = MeasurePieces(deviations);
    // A pass can also make things worse, so the best parameters are kept aside.
    if (worst < least) least = worst, best = _params;
  }
  if (least < worst) {
    // The last pass was not the best one: points and pieces are rebuilt to match the parameters
    // put back.
    _params = best;
    Interpolate();
  }
  return least <= _squareTolerance ? 0 : 1;
}
