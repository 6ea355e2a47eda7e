#include "Support/CreasedSpline.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepLib.hxx>
#include <GCE2d_MakeSegment.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Wire.hxx>
#include <cmath>

namespace Shapes {

QORBody* LBesideCrease(QORGeoFactory* iFactory) {
  // Cubic, so placed that x = 100 u and y = 100 v. Only the last row is not flat, and counts beyond v = 0.5 alone.
  constexpr double inU[] = {0, 1. / 6, 1. / 3, 0.5, 2. / 3, 5. / 6, 1}, inV[] = {0, 1. / 6, 0.5, 5. / 6, 1};
  TColgp_Array2OfPnt poles(1, 7, 1, 5);
  for (int i = 1; i <= 7; i++)
    for (int j = 1; j <= 5; j++) {
      const double x = 100 * inU[i - 1];
      poles(i, j) = {x, 100 * inV[j - 1], j == 5 && x > 50 ? x - 50 : 0};
    }
  TColStd_Array1OfReal knots(1, 3);
  knots(1) = 0, knots(2) = 0.5, knots(3) = 1;
  TColStd_Array1OfInteger creased(1, 3), smooth(1, 3);
  creased(1) = 4, creased(2) = 3, creased(3) = 4;
  smooth(1) = 4, smooth(2) = 1, smooth(3) = 4;
  const Handle(Geom_Surface) surface = new Geom_BSplineSurface(poles, knots, knots, creased, smooth, 3, 3);

  const gp_Pnt2d corners[] = {{0, 0}, {1, 0}, {1, 0.45}, {0.4, 0.45}, {0.4, 1}, {0, 1}};
  BRepBuilderAPI_MakeWire border;
  for (int i = 0; i < 6; i++)
    border.Add(BRepBuilderAPI_MakeEdge(GCE2d_MakeSegment(corners[i], corners[(i + 1) % 6]).Value(), surface));
  const TopoDS_Face face = BRepBuilderAPI_MakeFace(surface, border);
  BRepLib::BuildCurves3d(face);
  return FromOcct(iFactory, face);
}

}  // namespace Shapes
