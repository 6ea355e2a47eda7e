/*
 * Evaluates functions of one and two variables with their derivatives, by central differences in
 * general and by exact formulas where the form is known. Composed functions and linear
 * combinations pass the work on to the functions they hold. Piecewise curves first find the
 * interval for the parameter, then evaluate a polynomial there: quintic pieces count from their
 * own start, while the cubic spline solves for its second derivatives once, on construction, and
 * reuses them afterwards. The last classes measure a curve against a line and derive surface
 * normals from first derivatives.
 */
#include "Maths/Functions.h"

#include <algorithm>
#include <memory>

// A step that balances the error of the difference against rounding.
static double FirstStep(double iX) { return 1e-5 * std::max(1.0, std::abs(iX)); }
// Ten times the first step, because a second difference is divided by h squared: rounding of 1e-16
// grows to 1e-8 with h = 1e-4, but to 1e-6 with h = 1e-5.
static double SecondStep(double iX) { return 1e-4 * std::max(1.0, std::abs(iX)); }

double QORMathFunctionX::EvalFirstDeriv(double iX) const {
  // The step grows with the argument and so is not lost in rounding: at 1000 it is 0.01. Eval must
  // be defined that far to both sides of iX.
  const double h = FirstStep(iX);
  return (Eval(iX + h) - Eval(iX - h)) / (2 * h);
}

double QORMathFunctionX::EvalSecondDeriv(double iX) const {
  const double h = SecondStep(iX);
  return (Eval(iX + h) - 2 * Eval(iX) + Eval(iX - h)) / (h * h);
}

void* QORMathFunctionX::operator new(size_t iSize) { return ::operator new(iSize); }
void QORMathFunctionX::operator delete(void* iMemory) { ::operator delete(iMemory); }
void* QORMathFunctionXY::operator new(size_t iSize) { return ::operator new(iSize); }
void QORMathFunctionXY::operator delete(void* iMemory) { ::operator delete(iMemory); }

void QORMathFunctionXY::EvalFirstDeriv(double iU, double iV, double& oU, double& oV) const {
  const double hu = FirstStep(iU), hv = FirstStep(iV);
  oU = (Eval(iU + hu, iV) - Eval(iU - hu, iV)) / (2 * hu);
  oV = (Eval(iU, iV + hv) - Eval(iU, iV - hv)) / (2 * hv);
}

void QORMathFunctionXY::EvalSecondDeriv(double iU, double iV, double& oUU, double& oUV, double& oVV) const {
  // The middle value is shared by oUU and oVV, which saves an evaluation.
  const double hu = SecondStep(iU), hv = SecondStep(iV), middle = Eval(iU, iV);
  oUU = (Eval(iU + hu, iV) - 2 * middle + Eval(iU - hu, iV)) / (hu * hu);
  oVV = (Eval(iU, iV + hv) - 2 * middle + Eval(iU, iV - hv)) / (hv * hv);
  // Mixed derivative from the four diagonal neighbours. For f = u·v the sum is exactly 4·hu·hv,
  // which gives 1.
  oUV = (Eval(iU + hu, iV + hv) - Eval(iU + hu, iV - hv) - Eval(iU - hu, iV + hv) + Eval(iU - hu, iV - hv)) /
        (4 * hu * hv);
}

double QORMathComposedX::EvalFirstDeriv(double iX) const {
  double du, dv;
  // Chain rule: the outer partial derivatives are taken at the values of the inner functions, not
  // at iX.
  _function->EvalFirstDeriv(_u->Eval(iX), _v->Eval(iX), du, dv);
  return du * _u->EvalFirstDeriv(iX) + dv * _v->EvalFirstDeriv(iX);
}

QORMathLinearCombinationX::QORMathLinearCombinationX(int iNumber, const QORMathFunctionX* const* iFunctions,
                                                     const double* iCoefficients, double iConstant)
    : _constant(iConstant) {
  // Both arrays must hold iNumber entries. With iNumber 0 there are no terms, and Eval returns the
  // constant.
  for (int i = 0; i < iNumber; i++) _terms.emplace_back(iCoefficients[i], iFunctions[i]);
}

double QORMathLinearCombinationX::Eval(double iX) const {
  double sum = _constant;
  for (const auto& [coefficient, function] : _terms) sum += coefficient * function->Eval(iX);
  return sum;
}

double QORMathLinearCombinationX::EvalFirstDeriv(double iX) const {
  double sum = 0;
  for (const auto& [coefficient, function] : _terms) sum += coefficient * function->EvalFirstDeriv(iX);
  return sum;
}

double QORMathLinearCombinationX::EvalSecondDeriv(double iX) const {
  double sum = 0;
  for (const auto& [coefficient, function] : _terms) sum += coefficient * function->EvalSecondDeriv(iX);
  return sum;
}

// Quintic pieces.

QORMathQuinticX::QORMathQuinticX(double iValue0, double iFirst0, double iSecond0, double iValue1, double iFirst1,
                                 double iSecond1, double iLength) {
  const double h = iLength;
  // The lower three coefficients already meet the conditions at x = 0. The upper three must supply
  // what is missing at x = iLength, which must not be 0 because it is divided by below.
  const double step = iValue1 - iValue0 - iFirst0 * h - iSecond0 * h * h / 2;  // what the upper terms must add
  // Multiplied by h, and bend by h squared, so that all three remainders have the unit of the
  // value and the factors below hold for any length.
  const double slope = (iFirst1 - iFirst0 - iSecond0 * h) * h;
  const double bend = (iSecond1 - iSecond0) * h * h;
  _c[0] = iValue0;
  _c[1] = iFirst0;
  _c[2] = iSecond0 / 2;
  // Solves the three end conditions. From value 0 to 1 over length 1 with zero derivatives the
  // result is 10x³ - 15x⁴ + 6x⁵, which is 0.5 in the middle.
  _c[3] = (10 * step - 4 * slope + bend / 2) / (h * h * h);
  _c[4] = (-15 * step + 7 * slope - bend) / (h * h * h * h);
  _c[5] = (6 * step - 3 * slope + bend / 2) / (h * h * h * h * h);
}

double QORMathQuinticX::Eval(double x) const {
  return _c[0] + x * (_c[1] + x * (_c[2] + x * (_c[3] + x * (_c[4] + x * _c[5]))));
}
double QORMathQuinticX::EvalFirstDeriv(double x) const {
  return _c[1] + x * (2 * _c[2] + x * (3 * _c[3] + x * (4 * _c[4] + x * 5 * _c[5])));
}
double QORMathQuinticX::EvalSecondDeriv(double x) const {
  return 2 * _c[2] + x * (6 * _c[3] + x * (12 * _c[4] + x * 20 * _c[5]));
}
double QORMathQuinticX::EvalThirdDeriv(double x) const { return 6 * _c[3] + x * (24 * _c[4] + x * 60 * _c[5]); }

// Needs at least two knots, in ascending order, and one piece fewer than knots. The coordinates
// are read as one number per knot.
QORMathPiecewiseX::QORMathPiecewiseX(const QORMathSetOfPointsND& iKnots, QORMathQuinticX* const* iPieces)
    : _knots(iKnots.GetCoordinates(), iKnots.GetCoordinates() + iKnots.GetNumberOfPoints()),
      _pieces(iPieces, iPieces + iKnots.GetNumberOfPoints() - 1) {}

const QORMathQuinticX& QORMathPiecewiseX::PieceAt(double& ioX) const {
  // The search leaves out the first and last knot, so parameters beyond the ends extend the outer
  // pieces. With knots 0, 1, 3 the parameter 1 falls to piece 1, -5 to piece 0 and 9 to piece 1.
  const size_t piece = std::upper_bound(_knots.begin() + 1, _knots.end() - 1, ioX) - _knots.begin() - 1;
  // Changes the caller's variable, since a piece counts from its own start.
  ioX -= _knots[piece];
  return *_pieces[piece];
}

// Relies on PieceAt running before the argument x is read, an order that C++17 guarantees. Reading
// x earlier would hand the piece the global parameter.
double QORMathPiecewiseX::Eval(double x) const { return PieceAt(x).Eval(x); }
double QORMathPiecewiseX::EvalFirstDeriv(double x) const { return PieceAt(x).EvalFirstDeriv(x); }
double QORMathPiecewiseX::EvalSecondDeriv(double x) const { return PieceAt(x).EvalSecondDeriv(x); }

// Cubic interpolation.

namespace {

class CubicSpline : public QORMathFunctionX {
 public:
  // _m takes its size from _x, not from iX, which has been moved from by then; _x must therefore
  // stay declared before _m.
  CubicSpline(std::vector<double> iX, std::vector<double> iY) : _x(std::move(iX)), _y(std::move(iY)), _m(_x.size(), 0) {
    // Second derivatives at the knots: a tridiagonal system, 0 at both ends.
    const size_t n = _x.size();
    std::vector<double> upper(n, 0);
    for (size_t i = 1; i + 1 < n; i++) {
      const double before = _x[i] - _x[i - 1], behind = _x[i + 1] - _x[i];
      // With ascending knots, upper stays below 1/2 and the pivot positive, so no rows need
      // swapping.
      const double pivot = 2 * (before + behind) - before * upper[i - 1];
      upper[i] = behind / pivot;
      // For the points (0,0), (1,1), (2,0) the pivot is 4 and the second derivative in the middle
      // is 6·(-1 - 1)/4 = -3.
      _m[i] = (6 * ((_y[i + 1] - _y[i]) / behind - (_y[i] - _y[i - 1]) / before) - before * _m[i - 1]) / pivot;
    }
    // Back substitution from n - 2 down to 1, leaving both ends at 0. Two points skip both loops
    // and give a straight line.
    for (size_t i = n - 1; i-- > 1;) _m[i] -= upper[i] * _m[i + 1];
  }

  double Eval(double x) const override {
    const size_t i = PieceAt(x);
    const double h = _x[i + 1] - _x[i], a = (_x[i + 1] - x) / h, b = (x - _x[i]) / h;
    // a and b blend the end values linearly, and the cubic part vanishes at both knots. In the
    // example of the constructor, x = 0.5 gives 0.5 + 0.1875 = 0.6875.
    return a * _y[i] + b * _y[i + 1] + ((a * a * a - a) * _m[i] + (b * b * b - b) * _m[i + 1]) * h * h / 6;
  }
  double EvalFirstDeriv(double x) const override {
    const size_t i = PieceAt(x);
    const double h = _x[i + 1] - _x[i], a = (_x[i + 1] - x) / h, b = (x - _x[i]) / h;
    return (_y[i + 1] - _y[i]) / h + ((3 * b * b - 1) * _m[i + 1] - (3 * a * a - 1) * _m[i]) * h / 6;
  }
  double EvalSecondDeriv(double x) const override {
    const size_t i = PieceAt(x);
    const double b = (x - _x[i]) / (_x[i + 1] - _x[i]);
    return (1 - b) * _m[i] + b * _m[i + 1];
  }

 private:
  // Outside the knots the first or last interval is used; unlike in QORMathPiecewiseX, x stays
  // global.
  size_t PieceAt(double x) const { return std::upper_bound(_x.begin() + 1, _x.end() - 1, x) - _x.begin() - 1; }
  std::vector<double> _x, _y, _m;
};

}  // namespace

// Returns a new object that the caller must delete, or null for fewer than two points, differing
// counts or abscissas that do not strictly ascend.
QORMathFunctionX* QORMathFunctionX::CreateCubicInterpolation(const QORMathSetOfPointsND& iAbscissas,
                                                             const QORMathSetOfPointsND& iValues, const QORTolerance&) {
  const int number = iAbscissas.GetNumberOfPoints();
  if (number < 2 || iValues.GetNumberOfPoints() != number) return nullptr;
  std::vector<double> x(number), y(number);
  for (int i = 0; i < number; i++) {
    // Takes the first coordinate of a point, whatever its dimension.
    x[i] = iAbscissas.GetCoordinates()[i * iAbscissas.GetDimension()];
    y[i] = iValues.GetCoordinates()[i * iValues.GetDimension()];
    // Written as a negation so that NaN is refused too; equal abscissas would make the spline
    // divide by 0.
    if (i && !(x[i] > x[i - 1])) return nullptr;
  }
  return new CubicSpline(std::move(x), std::move(y));
}

// Distance to a line.

double QORFunctionSquareDistLnCrv::Eval(double iX) const {
  const QORMathPoint point(_curve[0]->Eval(iX), _curve[1]->Eval(iX), _curve[2]->Eval(iX));
  // The length of the cross product is the distance times the length of _direction, so this is the
  // true square distance for a unit direction.
  return ((point - _point) ^ _direction).SquareNorm();
}

double QORFunctionSquareDistLnCrv::EvalFirstDeriv(double iX) const {
  const QORMathPoint point(_curve[0]->Eval(iX), _curve[1]->Eval(iX), _curve[2]->Eval(iX));
  const QORMathVector speed(_curve[0]->EvalFirstDeriv(iX), _curve[1]->EvalFirstDeriv(iX),
                            _curve[2]->EvalFirstDeriv(iX));
  // Derivative of w·w, which is 2·w·w'; _point and _direction are constant, so only the curve's
  // speed enters w'.
  return 2 * (((point - _point) ^ _direction) * (speed ^ _direction));
}

// Normals.

void QORMathNormal::SetFunctions(const QORMathFunctionXY* iX, const QORMathFunctionXY* iY,
                                 const QORMathFunctionXY* iZ) {
  _surface[0] = iX, _surface[1] = iY, _surface[2] = iZ;
}

bool QORMathNormal::Eval(double iU, double iV, QORMathVector& oNormal) const {
  double u[3], v[3];
  for (int i = 0; i < 3; i++) _surface[i]->EvalFirstDeriv(iU, iV, u[i], v[i]);
  const QORMathVector normal = QORMathVector(u[0], u[1], u[2]) ^ QORMathVector(v[0], v[1], v[2]);
  // Fails where the partial derivatives vanish or are parallel, and leaves oNormal as it was.
  if (!(normal.Norm() > _tolerance.GetNullLength())) return false;
  oNormal = normal / normal.Norm();
  return true;
}

double QOREquationNormalToSurface::Eval(double iU, double iV) const {
  QORMathVector normal;
  // The result is 0 where the normal stands across _direction, but also where there is no normal.
  return _normal->Eval(iU, iV, normal) ? normal * _direction : 0;
}
