#pragma once
#include <vector>

#include "Base/Collection.h"
#include "Base/ObjectModel.h"
#include "Maths/LinePlaneFrame.h"
#include "Maths/PointSets.h"
#include "Maths/Tolerance.h"

class QORBody;
class QORSoftwareConfiguration;

/// A function of one variable. Derivatives that a class does not give are taken by differences.
class QORExport QORMathFunctionX {
 public:
  virtual ~QORMathFunctionX() = default;
  virtual double Eval(double iX) const = 0;
  virtual double EvalFirstDeriv(double iX) const;
  virtual double EvalSecondDeriv(double iX) const;
  static void* operator new(size_t iSize);
  static void operator delete(void* iMemory);

  /// The natural cubic spline through the values (C2); null when the abscissas do not increase.
  static QORMathFunctionX* CreateCubicInterpolation(const QORMathSetOfPointsND& iAbscissas,
                                                    const QORMathSetOfPointsND& iValues,
                                                    const QORTolerance& iTolerance = QORGetDefaultTolerance());
};

/// A function of two variables.
class QORExport QORMathFunctionXY {
 public:
  virtual ~QORMathFunctionXY() = default;
  virtual double Eval(double iU, double iV) const = 0;
  virtual void EvalFirstDeriv(double iU, double iV, double& oU, double& oV) const;
  virtual void EvalSecondDeriv(double iU, double iV, double& oUU, double& oUV, double& oVV) const;
  static void* operator new(size_t iSize);
  static void operator delete(void* iMemory);
};

/// x → f(u(x), v(x)). The functions stay the caller's; so for the next one.
class QORExport QORMathComposedX : public QORMathFunctionX {
 public:
  QORMathComposedX(const QORMathFunctionXY* iFunction, const QORMathFunctionX* iU, const QORMathFunctionX* iV)
      : _function(iFunction), _u(iU), _v(iV) {}
  double Eval(double iX) const override { return _function->Eval(_u->Eval(iX), _v->Eval(iX)); }
  double EvalFirstDeriv(double iX) const override;

 private:
  const QORMathFunctionXY* _function;
  const QORMathFunctionX *_u, *_v;
};

/// x → constant + sum of coefficient · function(x).
class QORExport QORMathLinearCombinationX : public QORMathFunctionX {
 public:
  QORMathLinearCombinationX(int iNumber, const QORMathFunctionX* const* iFunctions, const double* iCoefficients,
                            double iConstant);
  double Eval(double iX) const override;
  double EvalFirstDeriv(double iX) const override;
  double EvalSecondDeriv(double iX) const override;

 private:
  std::vector<std::pair<double, const QORMathFunctionX*>> _terms;
  double _constant;
};

/// The polynomial of degree 5 on [0, h] with this value, first and second derivative at both ends.
class QORExport QORMathQuinticX : public QORMathFunctionX {
 public:
  QORMathQuinticX(double iValue0, double iFirst0, double iSecond0, double iValue1, double iFirst1, double iSecond1,
                  double iLength);
  double Eval(double iX) const override;
  double EvalFirstDeriv(double iX) const override;
  double EvalSecondDeriv(double iX) const override;
  double EvalThirdDeriv(double iX) const;

 private:
  double _c[6];
};

/// Polynomials one after the other: piece i on [knot i, knot i + 1], in x - knot i. The pieces stay the caller's.
class QORExport QORMathPiecewiseX : public QORMathFunctionX {
 public:
  QORMathPiecewiseX(const QORMathSetOfPointsND& iKnots, QORMathQuinticX* const* iPieces);
  double Eval(double iX) const override;
  double EvalFirstDeriv(double iX) const override;
  double EvalSecondDeriv(double iX) const override;

 private:
  const QORMathQuinticX& PieceAt(double& ioX) const;
  std::vector<double> _knots;
  std::vector<const QORMathQuinticX*> _pieces;
};

/// Squared distance from a point of a curve, given by its coordinates, to a line.
class QORExport QORFunctionSquareDistLnCrv : public QORMathFunctionX {
 public:
  QORFunctionSquareDistLnCrv(QORSoftwareConfiguration*, const QORMathFunctionX* iX, const QORMathFunctionX* iY,
                             const QORMathFunctionX* iZ, const QORMathPoint& iPoint, const QORMathDirection& iDirection,
                             const QORTolerance& = QORGetDefaultTolerance())
      : _curve{iX, iY, iZ}, _point(iPoint), _direction(iDirection) {}
  double Eval(double iX) const override;
  double EvalFirstDeriv(double iX) const override;

 private:
  const QORMathFunctionX* _curve[3];
  QORMathPoint _point;
  QORMathDirection _direction;
};

// Solvers.

/// An option of a search or sampling.
class QORExport QORMathAttr {
 public:
  virtual ~QORMathAttr() = default;
};
class QORExport QORMathAttrList {
 public:
  QORMathAttrList() = default;
  explicit QORMathAttrList(const QORMathAttr* iAttribute) { Add(iAttribute); }
  void Add(const QORMathAttr* iAttribute) { _attributes.push_back(iAttribute); }  // stays the caller's
  template <class Attribute>
  const Attribute* Find() const {
    for (const QORMathAttr* attribute : _attributes)
      if (auto* found = dynamic_cast<const Attribute*>(attribute)) return found;
    return nullptr;
  }

 private:
  std::vector<const QORMathAttr*> _attributes;
};
/// How densely to sample. QORMathInfinite: no limit.
class QORExport QORMathAttrRepartition : public QORMathAttr {
 public:
  QORMathAttrRepartition(double iSag, double iMinimumStep, double iMaximumStep)
      : sag(iSag), minimumStep(iMinimumStep), maximumStep(iMaximumStep) {}
  const double sag, minimumStep, maximumStep;
};

/// Roots in [a, b], ascending, those included where the function only touches zero. Gives their number.
QORExport int SolveFunctionX(const QORMathFunctionX* iFunction, double iLow, double iHigh, const QORMathAttrList*,
                             QORSoftwareConfiguration*, QORRawColldouble& ioRoots);
/// Local maxima strictly inside [a, b]: where and how high. A constant function has none.
QORExport int MaximizeFunctionX(const QORMathFunctionX* iFunction, double iLow, double iHigh, const QORMathAttrList*,
                                QORSoftwareConfiguration*, QORRawColldouble& ioAt, QORRawColldouble& ioValues);

// Normals.

/// Unit normal of a surface given by its coordinates.
class QORExport QORMathNormal {
 public:
  explicit QORMathNormal(const QORTolerance& iTolerance, QORSoftwareConfiguration* = 0) : _tolerance(iTolerance) {}
  void SetFunctions(const QORMathFunctionXY* iX, const QORMathFunctionXY* iY, const QORMathFunctionXY* iZ);
  bool Eval(double iU, double iV, QORMathVector& oNormal) const;  // false at a pole

 private:
  QORTolerance _tolerance;
  const QORMathFunctionXY* _surface[3] = {};
};

/// (u, v) → component of the normal along a direction.
class QORExport QOREquationNormalToSurface : public QORMathFunctionXY {
 public:
  QOREquationNormalToSurface(QORSoftwareConfiguration*, const QORMathNormal* iNormal, const QORMathVector& iDirection)
      : _normal(iNormal), _direction(iDirection) {}
  double Eval(double iU, double iV) const override;

 private:
  const QORMathNormal* _normal;
  QORMathVector _direction;
};

// Functions with several values.

/// A curve in any dimension. Derive it, give Eval(t, f) and what else is known.
class QORExport QORMathVectorialFunctionX : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORMathVectorialFunctionX);

 public:
  QORMathVectorialFunctionX(QORSoftwareConfiguration* iConfiguration, int iDimension,
                            const QORTolerance& iTolerance = QORGetDefaultTolerance())
      : _configuration(iConfiguration), _dimension(iDimension), _tolerance(iTolerance) {}
  int GetDimension() const { return _dimension; }

  /// Can all of these be evaluated? Bits: 1 value, 2 first, 4 second derivative.
  virtual int IsAnOption(int iOption) const { return (iOption & ~1) == 0; }
  /// Points from a to b, both included, strictly increasing, close enough for a polyline: option
  /// QORMathAttrRepartition. Without options it always succeeds.
  virtual void Sample(double iLow, double iHigh, QORMathSetOfPointsND& oPoints, QORMathSetOfPointsND& oParams,
                      const QORMathAttrList* iOptions = 0);
  /// The same, but the caller's points are kept and the new ones follow.
  virtual void SampleStepByStep(double iLow, double iHigh, QORMathSetOfPointsND& ioPoints,
                                QORMathSetOfPointsND& ioParams, const QORMathAttrList* iOptions = 0);
  virtual int GetDiagnostic() const { return _diagnostic; }  // of the last sampling, 0 = done

  virtual void Eval(double iT, double* oValue, double* oFirst, double* oSecond);
  virtual void Eval(double iT, double* oValue, double* oFirst);
  virtual void Eval(double iT, double* oValue) = 0;
  virtual void EvalFirstDeriv(double iT, double* oFirst);
  virtual void EvalSecondDeriv(double iT, double* oSecond);
  virtual void EvalDeriv(double iT, double* oFirst, double* oSecond);
  virtual int EvalTangent(double iT, double* oTangent);  // unit; 0 at a zero derivative
  virtual double EvalStep(double iT, double iSag);       // parameter step with this sag
  virtual int IsFirstDerivNull(double iT);
  virtual double EvalStepWithSquareCurvature(double iT, double iSag, double& oSquareCurvature);
  // Places strictly between two parameters where sampling must put a point: 0 when there is none.
  virtual int SolveOnConstraint(double iLow, double iHigh, double& oT);
  virtual int SolveOnDomainBorder(double iLow, double iHigh, double& oT);
  virtual int SolveOnSingularity(double iLow, double iHigh, double& oT);
  virtual int EqualForStorage(const double* iFirst, const double* iSecond) const;  // one point for both will do

 protected:
  QORSoftwareConfiguration* _configuration;
  int _dimension;
  QORTolerance _tolerance;
  int _diagnostic = 0;
};

/// Moves samples of a function along it until the quintic spline through them is equally close to it everywhere. The
/// ends stay, and so does the order.
class QORExport QORMathExplicitInterpol {
 public:
  QORMathExplicitInterpol(QORSoftwareConfiguration* iConfiguration, int iDimension,
                          QORMathVectorialFunctionX* iFunction, double iSquareTolerance,
                          const QORTolerance& iTolerance);
  virtual ~QORMathExplicitInterpol() = default;

  void SetInsertion(bool iYes) { _insertion = iYes; }                      // off: the number of samples stays
  void SetBestParametrisation(bool iYes) { _bestParametrisation = iYes; }  // on: parameters by arc length first
  /// 0 = the spline lies within the tolerance; 1 = it does not, the samples are the best found; negative = failed.
  int Run(const QORMathSetOfPointsND& iParams);
  const QORMathSetOfPointsND& GetParameters() const { return _params; }
  const QORMathSetOfPointsND& GetPoints() const { return _points; }

 protected:
  /// How far two samples are apart.
  virtual double SquareDistance(const double* iFirst, const double* iSecond) const;
  /// Place of the piece nearest to a sample, from a start; both counted from the beginning of the piece.
  virtual bool FindClosestParam(int iPiece, const double* iSample, double& ioParam) const;
  /// Squared distance between the function at a ratio of the way from a to b and the piece.
  virtual double GetSquareDeviation(int iPiece, double iLow, double iHigh, double iRatio) const;

  double GetPieceLength(int iPiece) const;  // pieces count from 0
  const QORMathQuinticX& GetPiece(int iPiece, int iCoordinate) const {
    return _pieces[iPiece * _dimension + iCoordinate];
  }
  QORMathVectorialFunctionX* GetFunction() const { return _function; }
  const QORTolerance& GetTolerance() const { return _tolerance; }

 private:
  void Interpolate();
  double MeasurePieces(std::vector<double>& oDeviations) const;

  QORMathVectorialFunctionX* _function;
  int _dimension;
  double _squareTolerance;
  QORTolerance _tolerance;
  bool _insertion = true, _bestParametrisation = true;
  QORMathSetOfPointsND _params, _points;
  std::vector<QORMathQuinticX> _pieces;
};

// Transformations of a plane.

/// (x, y) = T(u, v). Derive it and give Eval; the way back is solved here.
class QORExport QORVUXTransfo2D {
 public:
  QORVUXTransfo2D(QORSoftwareConfiguration* iConfiguration, const QORTolerance& iTolerance = QORGetDefaultTolerance())
      : _configuration(iConfiguration), _tolerance(iTolerance) {}
  virtual ~QORVUXTransfo2D() = default;
  /// Order 1: the point (x, y) of (u, v); order 2: the direction (dx, dy) into which (du, dv) turns there. 0 = done.
  virtual int Eval(double iU, double iV, int iOrder, double iDU, double iDV, double& oX, double& oY, double& oDX,
                   double& oDY) = 0;
  virtual int SetPlane(QORMathPlane* iPlane) = 0;
  virtual int GetPlane(QORMathPlane*& oPlane) = 0;
  virtual int SetSupport(QORBody* iSupport) = 0;
  virtual int GetSupport(QORBody*& oSupport) = 0;
  // The way back, with the same arguments; negative when no (x, y) leads to (u, v).
  virtual int ReverseEval(double iU, double iV, int iOrder, double iDU, double iDV, double& oX, double& oY, double& oDX,
                          double& oDY);
  virtual int ReverseEvalPoint(double iU, double iV, double& oX, double& oY);
  virtual int ReverseEvalFirstDeriv(double iU, double iV, double iDU, double iDV, double& oDX, double& oDY);
  virtual int Spare1() { return 0; }
  virtual int Spare2() { return 0; }

 protected:
  QORSoftwareConfiguration* _configuration;
  QORTolerance _tolerance;
};

/// Builds a transformation for a support and a line on it.
class QORExport QORVUXTransfo2DDefine {
 public:
  virtual ~QORVUXTransfo2DDefine() = default;
  virtual long Run() = 0;
  virtual QORVUXTransfo2D* GetResult() = 0;
  virtual int GetSupport(QORBody*& oSupport) = 0;
  virtual int GetBodyBTL(QORBody*& oLine) = 0;
  virtual int SetSupport(QORBody* iSupport) = 0;
  virtual int SetBodyBTL(QORBody* iLine) = 0;
  virtual int Spare1() { return 0; }
  virtual int Spare2() { return 0; }
};
