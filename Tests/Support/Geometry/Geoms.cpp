#include "Support/Geometry/Geoms.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakePolygon.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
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

#include "Geometry/OcctBoxes.h"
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

TestCurve TestCurve::Corner() {
  TColgp_Array1OfPnt poles(1, 3);
  poles(1) = gp_Pnt(0, 0, 0), poles(2) = gp_Pnt(10, 0, 0), poles(3) = gp_Pnt(10, 10, 0);
  TColStd_Array1OfReal knots(1, 3);
  TColStd_Array1OfInteger multiplicities(1, 3);
  for (int i = 1; i <= 3; i++) knots(i) = i, multiplicities(i) = i == 2 ? 1 : 2;
  TestCurve made;
  made._geom = Held<Geom_Curve>(new Geom_BSplineCurve(poles, knots, multiplicities, 1));
  return made;
}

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

QORMathOBB TestPlateBox(const std::vector<QORMathPoint>& iOutline, const std::vector<TestHole>& iHoles,
                        double iThickness, double iTurn, const QORMathTransformation& iMoved) {
  const gp_Dir turned(std::cos(iTurn), std::sin(iTurn), 0);
  BRepBuilderAPI_MakePolygon outline;
  for (const QORMathPoint& corner : iOutline) outline.Add(QORToOcct(corner));
  outline.Close();
  BRepBuilderAPI_MakeFace face(gp_Pln(gp_Ax3(gp_Pnt(3, 4, 0), gp::DZ(), turned)), outline.Wire());
  for (const TestHole& hole : iHoles) {
    const gp_Circ circle(gp_Ax2(gp_Pnt(hole.x, hole.y, 0), -gp::DZ(), turned), hole.radius);
    face.Add(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(circle)));
  }
  const TopoDS_Shape plate = BRepPrimAPI_MakePrism(face.Face(), gp_Vec(0, 0, iThickness));
  gp_Trsf move;
  const QORMath3x3Matrix& m = iMoved.GetMatrix();
  const QORMathVector &t = iMoved.GetTranslation(), &a = m.GetColumn(0), &b = m.GetColumn(1), &c = m.GetColumn(2);
  move.SetValues(a[0], b[0], c[0], t[0], a[1], b[1], c[1], t[1], a[2], b[2], c[2], t[2]);
  QORMathOBB box;
  return QORFindOrientedBox(plate.Moved(move), box) ? box : QORMathOBB();
}
