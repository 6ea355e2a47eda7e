#include "Support/FittedCurves.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Line.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColStd_HArray1OfReal.hxx>
#include <TColgp_Array1OfPnt.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Circ.hxx>
#include <gp_Lin.hxx>
#include <gp_Pln.hxx>
#include <vector>

#include "Support/Shapes.h"
#include "Topology/OcctBridge.h"

QORBody* Shapes::WithStrayingArcs(QORGeoFactory* iFactory, QORBody* iBody) {
  constexpr double height = 8e-4, tolerance = 1e-3, reach = 0.05;
  const TopoDS_Shape shape = BRepBuilderAPI_Copy(QOROcctBridge::ToOcct(iBody)).Shape();
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(shape, TopAbs_EDGE, edges);
  for (int i = 1; i <= edges.Extent(); i++) {
    const TopoDS_Edge& edge = TopoDS::Edge(edges(i));
    const BRepAdaptor_Curve arc(edge);
    if (arc.GetType() != GeomAbs_Circle) continue;
    const double first = arc.FirstParameter(), last = arc.LastParameter(), end = reach / arc.Circle().Radius();
    std::vector<double> at{(first + last) / 2};
    const double step = end / 10;
    for (double way = 0; way < (last - first) / 2 - step; way += std::max(step, (way - end) / 2))
      at.push_back(first + way), at.push_back(last - way);  // evenly enough for a spline not to swing
    std::ranges::sort(at);
    const Handle(TColgp_HArray1OfPnt) points = new TColgp_HArray1OfPnt(1, int(at.size()));
    const Handle(TColStd_HArray1OfReal) parameters = new TColStd_HArray1OfReal(1, int(at.size()));
    for (size_t k = 0; k < at.size(); k++) {
      const double way = std::min({at[k] - first, last - at[k], end});
      const gp_Vec up = gp_Vec(arc.Circle().Axis().Direction()) * height * std::sin(M_PI * way / end);
      points->SetValue(int(k) + 1, arc.Value(at[k]).Translated(up)), parameters->SetValue(int(k) + 1, at[k]);
    }
    GeomAPI_Interpolate spline(points, parameters, false, 1e-9);
    spline.Perform();
    BRep_Builder().UpdateEdge(edge, spline.Curve(), tolerance);
    for (const TopoDS_Vertex& vertex : {TopExp::FirstVertex(edge), TopExp::LastVertex(edge)})
      BRep_Builder().UpdateVertex(vertex, tolerance);
  }
  return FromOcct(iFactory, shape);
}

QORBody* Shapes::BoxWithCreasedTop(QORGeoFactory* iFactory) {
  constexpr double size = 10, depth = 7.5e-4, tolerance = 1e-3;
  constexpr int degree = 3;
  TColgp_Array2OfPnt poles(1, 2 * degree + 1, 1, 2);
  for (int i = 0; i <= 2 * degree; i++)
    for (const int j : {0, 1}) {
      const double x = i * size / (2 * degree);
      poles(i + 1, j + 1) = {x, j * size, size - depth * (1 - std::abs(2 * x / size - 1))};
    }
  TColStd_Array1OfReal along(1, 3), across(1, 2);
  TColStd_Array1OfInteger alongTimes(1, 3), acrossTimes(1, 2);
  for (const int i : {0, 1, 2}) along(i + 1) = i * size / 2, alongTimes(i + 1) = i == 1 ? degree : degree + 1;
  across(1) = 0, across(2) = size, acrossTimes.Init(2);
  const Handle(Geom_BSplineSurface) top =
      new Geom_BSplineSurface(poles, along, across, alongTimes, acrossTimes, degree, 1);

  const TopoDS_Shape shape = BRepPrimAPI_MakeBox(size, size, size).Solid();
  for (TopExp_Explorer faces(shape, TopAbs_FACE); faces.More(); faces.Next()) {
    const TopoDS_Face& face = TopoDS::Face(faces.Current());
    const gp_Pln plane = BRepAdaptor_Surface(face).Plane();
    if (plane.Location().Z() < size / 2 || !plane.Axis().IsParallel(gp::OZ(), 0.1)) continue;
    for (TopExp_Explorer edges(face, TopAbs_EDGE); edges.More(); edges.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(edges.Current());
      const gp_Lin line = BRepAdaptor_Curve(edge).Line();
      const gp_Pnt start = line.Location();
      const gp_Dir way = line.Direction();
      BRep_Builder().UpdateEdge(edge, new Geom2d_Line({start.X(), start.Y()}, gp_Dir2d(way.X(), way.Y())), top, {},
                                tolerance);
    }
    BRep_Builder().UpdateFace(face, top, {}, tolerance);
  }
  return FromOcct(iFactory, shape);
}

QORBody* Shapes::PostWithHiddenBumps(QORGeoFactory* iFactory) {
  constexpr double radius = 5, height = 8, bump = 1e-5, place = 7 * 7. / 22, step = 0.02;
  constexpr int degree = 3;
  std::vector<double> at(degree + 1, 0);
  for (int i = -2; i <= 2; i++) at.push_back(place + i * step);
  at.insert(at.end(), degree + 1, height);
  const int count = int(at.size()) - degree - 1;
  TColStd_Array1OfReal knots(1, count - degree + 1);
  TColStd_Array1OfInteger times(1, knots.Length());
  times.Init(1), times(1) = times(times.Length()) = degree + 1;
  for (int i = 1; i <= knots.Length(); i++) knots(i) = at[size_t(degree + i - 1)];

  const TopoDS_Shape shape = BRepBuilderAPI_Copy(QOROcctBridge::ToOcct(Cylinder(iFactory, radius, height))).Shape();
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(shape, TopAbs_EDGE, edges);
  for (int i = 1; i <= edges.Extent(); i++) {
    const TopoDS_Edge& edge = TopoDS::Edge(edges(i));
    const BRepAdaptor_Curve seam(edge);
    if (seam.GetType() != GeomAbs_Line) continue;
    TColgp_Array1OfPnt poles(1, count);
    for (size_t k = 0; k < size_t(count); k++) poles(int(k) + 1) = seam.Value((at[k + 1] + at[k + 2] + at[k + 3]) / 3);
    poles(degree + 2).Translate({0, 1.5 * bump, 0});  // which ends where the others of the bump's knots do
    BRep_Builder().UpdateEdge(edge, new Geom_BSplineCurve(poles, knots, times, degree), 1e-7);
  }
  return FromOcct(iFactory, shape);
}

QORBody* Shapes::WithDrawnPlanes(QORGeoFactory* iFactory, QORBody* iBody) {
  constexpr double far = 100;
  const TopoDS_Shape shape = BRepBuilderAPI_Copy(QOROcctBridge::ToOcct(iBody)).Shape();
  for (TopExp_Explorer faces(shape, TopAbs_FACE); faces.More(); faces.Next()) {
    const TopoDS_Face& face = TopoDS::Face(faces.Current());
    const BRepAdaptor_Surface surface(face);
    if (surface.GetType() != GeomAbs_Plane) continue;
    const gp_Ax3 axes = surface.Plane().Position();  // lengths along them are the parameters, of the new surface, too
    TColgp_Array1OfPnt ends(1, 2);
    TColStd_Array1OfReal knots(1, 2);
    TColStd_Array1OfInteger times(1, 2);
    times.Init(2);
    for (const int i : {1, 2}) {
      knots(i) = i == 1 ? -far : far;
      ends(i) = axes.Location().Translated(gp_Vec(axes.XDirection()) * knots(i));
    }
    const Handle(Geom_Surface) drawn =
        new Geom_SurfaceOfLinearExtrusion(new Geom_BSplineCurve(ends, knots, times, 1), axes.YDirection());
    for (TopExp_Explorer edges(face, TopAbs_EDGE); edges.More(); edges.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(edges.Current());
      double first, last;
      const Handle(Geom2d_Curve) way = BRep_Tool::CurveOnSurface(edge, face, first, last);
      BRep_Builder().UpdateEdge(edge, way, drawn, {}, BRep_Tool::Tolerance(edge));
    }
    BRep_Builder().UpdateFace(face, drawn, {}, BRep_Tool::Tolerance(face));
  }
  return FromOcct(iFactory, shape);
}
