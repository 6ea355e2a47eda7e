#include "Support/Polyhedra.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <TopoDS_Wire.hxx>
#include <gp_Pln.hxx>
#include <map>

#include "Geometry/OcctGeometry.h"
#include "Support/Shapes.h"

namespace Shapes {

QORBody* Polyhedron(QORGeoFactory* iFactory, const std::vector<QORMathPoint>& iCorners,
                    const std::vector<std::vector<std::vector<int>>>& iFaces) {
  BRep_Builder make;
  std::vector<TopoDS_Vertex> vertices;
  for (const QORMathPoint& corner : iCorners) vertices.push_back(BRepBuilderAPI_MakeVertex(QORToOcct(corner)));
  std::map<std::pair<int, int>, TopoDS_Edge> edges;
  TopoDS_Shell shell;
  make.MakeShell(shell);
  for (const auto& loops : iFaces) {
    TopoDS_Wire wire;
    make.MakeWire(wire);
    for (const std::vector<int>& loop : loops)
      for (size_t i = 0; i < loop.size(); i++) {
        const int from = loop[i], to = loop[(i + 1) % loop.size()];
        TopoDS_Edge& edge = edges[std::minmax(from, to)];
        const bool isFirst = edge.IsNull();
        if (isFirst) edge = BRepBuilderAPI_MakeEdge(vertices[from], vertices[to]);
        make.Add(wire, edge.Oriented(isFirst ? TopAbs_FORWARD : TopAbs_REVERSED));
      }
    wire.Closed(true);
    const auto at = [&](int i) { return QORToOcct(iCorners[loops[0][i]]); };
    const gp_Vec normal = gp_Vec(at(0), at(1)) ^ gp_Vec(at(0), at(2));
    make.Add(shell, BRepBuilderAPI_MakeFace(gp_Pln(at(0), normal), wire, false).Face());
  }
  shell.Closed(true);
  TopoDS_Solid solid;
  make.MakeSolid(solid);
  make.Add(solid, shell);
  return FromOcct(iFactory, solid);
}

QORBody* BoxWithDentAtEdge(QORGeoFactory* iFactory) {
  return Polyhedron(iFactory,
                    {{0, 0, 0},
                     {20, 0, 0},
                     {20, 20, 0},
                     {0, 20, 0},
                     {0, 0, 10},
                     {20, 0, 10},
                     {20, 20, 10},
                     {0, 20, 10},
                     {10, 0, 10},
                     {11, 2, 10},
                     {9, 2, 10},
                     {10, 1.2, 9.5}},
                    {{{0, 3, 2, 1}},
                     {{0, 1, 5, 8, 4}},
                     {{1, 2, 6, 5}},
                     {{2, 3, 7, 6}},
                     {{3, 0, 4, 7}},
                     {{5, 6, 7, 4, 8}, {8, 10, 9}},
                     {{8, 9, 11}},
                     {{9, 10, 11}},
                     {{10, 8, 11}}});
}

QORBody* BoxWithCrossingEdges(QORGeoFactory* iFactory) {
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(20, 20, 10).Shape();
  const gp_Pnt corner(20, 0, 10);
  BRep_Builder make;
  TopTools_MapOfShape seen;
  for (TopExp_Explorer edges(box, TopAbs_EDGE); edges.More(); edges.Next()) {
    const TopoDS_Edge edge = TopoDS::Edge(edges.Current().Oriented(TopAbs_FORWARD));
    const TopoDS_Vertex start = TopExp::FirstVertex(edge), end = TopExp::LastVertex(edge);
    const bool starts = BRep_Tool::Pnt(start).Distance(corner) < 1e-3;
    const bool isFlat = BRep_Tool::Pnt(start).Z() == BRep_Tool::Pnt(end).Z();
    if (!isFlat || (!starts && BRep_Tool::Pnt(end).Distance(corner) > 1e-3) || !seen.Add(edge)) continue;
    double first, last;
    BRep_Tool::Range(edge, first, last);
    make.UpdateVertex(starts ? start : end, 0.021);
    make.Range(edge, starts ? first - 0.01 : first, starts ? last : last + 0.01);
  }
  return FromOcct(iFactory, box);
}

}  // namespace Shapes
