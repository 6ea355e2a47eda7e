/*
 * Fits a B-spline surface to a grid of points and makes a face of its whole extent, which FromOcct
 * turns into a body. The two formula faces share FaceThrough; NetFace has its own fit and also
 * sets tolerances.
 */
#include "Support/NetFace.h"

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRep_Builder.hxx>
#include <GeomAPI_PointsToBSplineSurface.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Face.hxx>
#include <cmath>

#include "Support/Shapes.h"

QORBody* Shapes::NetFace(QORGeoFactory* iFactory, const std::array<double, 25>& iHeights, double iTolerance) {
  TColgp_Array2OfPnt points(1, 5, 1, 5);
  // The first index goes along x and the second along y: height 7 is i = 1, j = 2 and stands at
  // (10, 20).
  for (int i = 0; i < 5; i++)
    for (int j = 0; j < 5; j++) points(i + 1, j + 1) = gp_Pnt(10 * i, 10 * j, iHeights[size_t(5 * i + j)]);
  const GeomAPI_PointsToBSplineSurface through(points, 4, 4, GeomAbs_C2, 1e-3);
  const TopoDS_Face face = BRepBuilderAPI_MakeFace(through.Surface(), 1e-7);
  const BRep_Builder builder;
  // UpdateEdge and UpdateVertex only raise a tolerance, so a smaller one than the face was made
  // with changes nothing. The vertices follow because theirs must not be less than that of their
  // edges.
  for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next())
    builder.UpdateEdge(TopoDS::Edge(edge.Current()), iTolerance);
  for (TopExp_Explorer vertex(face, TopAbs_VERTEX); vertex.More(); vertex.Next())
    builder.UpdateVertex(TopoDS::Vertex(vertex.Current()), iTolerance);
  return FromOcct(iFactory, face);
}

namespace {

QORBody* FaceThrough(QORGeoFactory* iFactory, const TColgp_Array2OfPnt& iPoints) {
  const GeomAPI_PointsToBSplineSurface through(iPoints, 3, 8, GeomAbs_C2, 1e-3);
  return Shapes::FromOcct(iFactory, BRepBuilderAPI_MakeFace(through.Surface(), 1e-6).Face());
}

}  // namespace

QORBody* Shapes::WavyFace(QORGeoFactory* iFactory) {
  TColgp_Array2OfPnt points(1, 21, 1, 21);
  for (int i = 1; i <= 21; i++)
    for (int j = 1; j <= 21; j++) {
      // Index 1 gives -20, 11 gives 0 and 21 gives 20.
      const double x = 2 * (i - 11), y = 2 * (j - 11);
      points(i, j) = gp_Pnt(x, y, 4 * std::sin(x / 6) * std::cos(y / 6));
    }
  return FaceThrough(iFactory, points);
}

// Five rows along y are enough, as the height depends on x alone. At a crest the curvature is 10 /
// 10², which gives the radius of 10.
QORBody* Shapes::CorrugatedFace(QORGeoFactory* iFactory) {
  TColgp_Array2OfPnt points(1, 65, 1, 5);
  for (int i = 1; i <= 65; i++)
    for (int j = 1; j <= 5; j++) points(i, j) = gp_Pnt(2 * (i - 1), 10 * (j - 1), 10 * std::sin(0.2 * (i - 1)));
  return FaceThrough(iFactory, points);
}
