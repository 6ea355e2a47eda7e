#include "Support/KinkedSheet.h"

#include <BRepBuilderAPI_MakeFace.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_OffsetSurface.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopoDS_Face.hxx>

#include "Support/Shapes.h"

QORBody* Shapes::KinkedSheet(QORGeoFactory* iFactory) {
  TColgp_Array2OfPnt poles(1, 3, 1, 2);
  TColStd_Array1OfReal u(1, 3), v(1, 2);
  TColStd_Array1OfInteger inU(1, 3), inV(1, 2);
  for (int i = 1; i <= 3; i++) {
    for (int k = 1; k <= 2; k++) poles(i, k) = gp_Pnt(10 * (i - 1), 10 * (k - 1), i == 3 ? 1e-5 : 0);
    u(i) = 10 * (i - 1), inU(i) = i == 2 ? 1 : 2;
  }
  for (int k = 1; k <= 2; k++) v(k) = 10 * (k - 1), inV(k) = 2;
  const Handle(Geom_Surface) basis = new Geom_BSplineSurface(poles, u, v, inU, inV, 1, 1);
  return FromOcct(iFactory, BRepBuilderAPI_MakeFace(new Geom_OffsetSurface(basis, 1, true), 1e-6).Face());
}
