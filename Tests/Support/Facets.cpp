#include "Support/Facets.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRep_Builder.hxx>
#include <Poly_Polygon3D.hxx>
#include <Poly_Triangulation.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>

#include "Support/Shapes.h"

namespace Shapes {

QORBody* TriangleWithoutSurface(QORGeoFactory* iFactory) {
  const Handle(Poly_Triangulation) triangle = new Poly_Triangulation(3, 1, false);
  triangle->SetNode(1, {0, 0, 0}), triangle->SetNode(2, {8, 0, 0}), triangle->SetNode(3, {0, 6, 0});
  triangle->SetTriangle(1, {1, 2, 3});
  TopoDS_Face face;
  BRep_Builder().MakeFace(face, triangle);
  return FromOcct(iFactory, face);
}

QORBody* MeshedLine(QORGeoFactory* iFactory) {
  TColgp_Array1OfPnt ends(1, 2);
  ends(1) = {8, 0, 0}, ends(2) = {0, 6, 0};
  const TopoDS_Edge line = BRepBuilderAPI_MakeEdge(ends(1), ends(2));
  BRep_Builder().UpdateEdge(line, new Poly_Polygon3D(ends));
  return FromOcct(iFactory, line);
}

}  // namespace Shapes
