#include "Support/Geometry/Geoms.h"

#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BezierCurve.hxx>
#include <Geom_BezierSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array2OfPnt.hxx>

#include "Geometry/OcctGeometry.h"

template <class T>
static std::shared_ptr<void> Held(const opencascade::handle<T>& iGeom) {
  return std::make_shared<opencascade::handle<Standard_Transient>>(iGeom);
}
template <class T>
static opencascade::handle<T> Geom(const std::shared_ptr<void>& iHeld) {
  return opencascade::handle<T>::DownCast(*static_cast<opencascade::handle<Standard_Transient>*>(iHeld.get()));
}

TestCurve TestCurve::Circle(double iRadius) {
  TestCurve made;
  made._geom = Held<Geom_Curve>(new Geom_Circle(gp_Ax2(), iRadius));
  return made;
}

TestCurve TestCurve::Ellipse(double iMajor, double iMinor) {
  TestCurve made;
  made._geom = Held<Geom_Curve>(new Geom_Ellipse(gp_Ax2(), iMajor, iMinor));
  return made;
}

TestCurve TestCurve::Spline(const std::vector<QORMathPoint>& iPoles, double iLow, double iHigh) {
  TColgp_Array1OfPnt poles(1, int(iPoles.size()));
  for (int i = 1; i <= poles.Length(); i++) poles(i) = QORToOcct(iPoles[i - 1]);
  TColStd_Array1OfReal knots(1, 2);
  knots(1) = iLow, knots(2) = iHigh;
  TColStd_Array1OfInteger multiplicities(1, 2);
  multiplicities.Init(poles.Length());
  TestCurve made;
  made._geom = Held<Geom_Curve>(new Geom_BSplineCurve(poles, knots, multiplicities, poles.Length() - 1));
  return made;
}

void TestCurve::AddTo(QOREdgeCurve* ioEdge, QORCurve* iCurve) { QOROcctGeometry::AddCurve(ioEdge, iCurve); }

QORCurve* TestCurve::In(QORGeoFactory* iFactory) const {
  return QOROcctGeometry::FindOrCreate(iFactory, Geom<Geom_Curve>(_geom));
}

TestSurface TestSurface::Torus(double iMajor, double iMinor) {
  TestSurface made;
  made._geom = Held<Geom_Surface>(new Geom_ToroidalSurface(gp_Ax3(), iMajor, iMinor));
  return made;
}

TestSurface TestSurface::Cone(double iRadius, double iHalfAngle) {
  TestSurface made;
  made._geom = Held<Geom_Surface>(new Geom_ConicalSurface(gp_Ax3(), iHalfAngle, iRadius));
  return made;
}

TestSurface TestSurface::Patch(int iNumberU, int iNumberV, const std::vector<QORMathPoint>& iPoles) {
  TColgp_Array2OfPnt poles(1, iNumberU, 1, iNumberV);
  for (int i = 0; i < iNumberU; i++)
    for (int j = 0; j < iNumberV; j++) poles(i + 1, j + 1) = QORToOcct(iPoles[i * iNumberV + j]);
  TestSurface made;
  made._geom = Held<Geom_Surface>(GeomConvert::SurfaceToBSplineSurface(new Geom_BezierSurface(poles)));
  return made;
}

TestSurface TestSurface::Extrusion(const TestCurve& iCurve) {
  TestSurface made;
  made._geom = Held<Geom_Surface>(new Geom_SurfaceOfLinearExtrusion(Geom<Geom_Curve>(iCurve._geom), gp::DZ()));
  return made;
}

TestSurface TestSurface::Revolution(const TestCurve& iCurve) {
  TestSurface made;
  made._geom = Held<Geom_Surface>(new Geom_SurfaceOfRevolution(Geom<Geom_Curve>(iCurve._geom), gp::OZ()));
  return made;
}

TestSurface TestSurface::Offset(const TestSurface& iSurface, double iDistance) {
  TestSurface made;
  made._geom = Held<Geom_Surface>(new Geom_OffsetSurface(Geom<Geom_Surface>(iSurface._geom), iDistance));
  return made;
}

QORSurface* TestSurface::In(QORGeoFactory* iFactory) const {
  return QOROcctGeometry::FindOrCreate(iFactory, Geom<Geom_Surface>(_geom));
}

QORSurface* TestSurface::In(QORGeoFactory* iFactory, double iVLow, double iVHigh) const {
  return QOROcctGeometry::FindOrCreate(iFactory, Geom<Geom_Surface>(_geom), 0, QOR2PI, iVLow, iVHigh);
}
