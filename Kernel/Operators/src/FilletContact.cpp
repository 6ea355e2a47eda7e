#include "Operators/FilletContact.h"

#include "Base/Error.h"
#include "Geometry/LeastSquares.h"

QORConnectSphereReconverge::QORConnectSphereReconverge(
    QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORSurface* iFirst, short iFirstSide,
    const QORSurLimits&, const QORSurParam& iFirstStart, QORSurface* iSecond, short iSecondSide, const QORSurLimits&,
    const QORSurParam& iSecondStart, QORSurface* iThird, short iThirdSide, const QORSurLimits&,
    const QORSurParam& iThirdStart, const QORConstantFilletTool* iTool, int)
    : QORGeometryOperator(iFactory, iConfiguration),
      _surfaces{QORVUXCheck(iFirst), QORVUXCheck(iSecond), QORVUXCheck(iThird)},
      _starts{iFirstStart, iSecondStart, iThirdStart} {
  const double radius = QORVUXCheck(iTool)->GetRadius();
  // All three centres are one: that of the first and of the third surface meet the second one's.
  _meetings[0] = {0, 1, iFirstSide * radius, iSecondSide * radius};
  _meetings[1] = {2, 1, iThirdSide * radius, iSecondSide * radius};
}

QORConnectSphereReconverge::QORConnectSphereReconverge(
    QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORSurface* iFirst, short iFirstSide,
    const QORSurLimits&, const QORSurParam& iFirstStart, const QORConstantFilletTool* iToolA, QORSurface* iShared,
    short iSharedSideA, short iSharedSideB, const QORSurLimits&, const QORSurParam& iSharedStart, QORSurface* iLast,
    short iLastSide, const QORSurLimits&, const QORSurParam& iLastStart, const QORConstantFilletTool* iToolB, int)
    : QORGeometryOperator(iFactory, iConfiguration),
      _surfaces{QORVUXCheck(iFirst), QORVUXCheck(iShared), QORVUXCheck(iLast)},
      _starts{iFirstStart, iSharedStart, iLastStart} {
  const double a = QORVUXCheck(iToolA)->GetRadius(), b = QORVUXCheck(iToolB)->GetRadius();
  _meetings[0] = {0, 1, iFirstSide * a, iSharedSideA * a};
  _meetings[1] = {2, 1, iLastSide * b, iSharedSideB * b};
}

namespace {

/// Centre of a ball that touches a surface at a place, and how it moves with the place.
struct Centre {
  QORMathPoint point;
  QORMathVector u, v;
};

bool FindCentre(const QORSurface* iSurface, const QORSurParam& iPlace, double iOffset, Centre& oCentre) {
  QORMathVector u, v, uu, uv, vv;
  if (!iSurface->EvalPoint(iPlace, oCentre.point) || !iSurface->EvalFirstDeriv(iPlace, u, v) ||
      !iSurface->EvalSecondDeriv(iPlace, uu, uv, vv))
    return false;
  const QORMathVector across = u ^ v;
  const double size = across.Norm();
  if (!(size > 1e-12)) return false;
  const QORMathVector normal = across / size;
  // The unit normal turns with the part of the derivative that lies across it.
  auto turn = [&](const QORMathVector& iDerivative) { return (iDerivative - normal * (iDerivative * normal)) / size; };
  oCentre.point = oCentre.point + normal * iOffset;
  oCentre.u = u + turn((uu ^ v) + (u ^ uv)) * iOffset;
  oCentre.v = v + turn((uv ^ v) + (u ^ vv)) * iOffset;
  return true;
}

}  // namespace

int QORConnectSphereReconverge::Compute() {
  std::vector<double> places(6);
  for (int i = 0; i < 3; i++) places[2 * i] = _starts[i].GetU(), places[2 * i + 1] = _starts[i].GetV();
  const double gap = QORSolveLeastSquares(
      [&](const std::vector<double>& at, std::vector<double>& oGaps, std::vector<double>& oDerivatives) {
        oGaps.assign(6, 0);
        oDerivatives.assign(36, 0);
        for (int m = 0; m < 2; m++) {
          const Meeting& meeting = _meetings[m];
          const int own = meeting.surface, common = meeting.common;
          Centre a, b;
          if (!FindCentre(_surfaces[own], QORSurParam(at[2 * own], at[2 * own + 1]), meeting.offset, a) ||
              !FindCentre(_surfaces[common], QORSurParam(at[2 * common], at[2 * common + 1]), meeting.commonOffset, b))
            return false;
          for (int c = 0; c < 3; c++) {
            const int row = 3 * m + c;
            oGaps[row] = a.point[c] - b.point[c];
            oDerivatives[row * 6 + 2 * own] = a.u[c], oDerivatives[row * 6 + 2 * own + 1] = a.v[c];
            oDerivatives[row * 6 + 2 * common] = -b.u[c], oDerivatives[row * 6 + 2 * common + 1] = -b.v[c];
          }
        }
        return true;
      },
      places);
  _solved = gap <= QORGetDefaultTolerance().GetSmallLength() / 10;
  for (int i = 0; i < 3; i++)
    _places[i] = _solved ? _surfaces[i]->CreateParam(places[2 * i], places[2 * i + 1]) : _starts[i];
  return _solved ? 0 : 1;
}
