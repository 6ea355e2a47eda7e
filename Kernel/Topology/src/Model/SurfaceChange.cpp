// A surface was redefined under its faces: their edges get new curves from their p-curves, their vertices new places.
#include <BRepLib.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Vertex.hxx>
#include <set>

#include "Geometry/Factory.h"
#include "Model/Access.h"
#include "Topology/CellTables.h"

void QORTopoAccess::ForgetGeometry(QOREdge* ioEdge) {
  for (auto& point : ioEdge->_endPoints)
    if (QORPoint* former = point.exchange(nullptr)) QORGeometry::Drop(former);
  if (QOREdgeCurve* former = ioEdge->_curve.exchange(nullptr)) QORGeometry::Drop(former);
}

void QORTopoAccess::ForgetGeometry(QORVertex* ioVertex) {
  if (QORPoint* former = ioVertex->_point.exchange(nullptr)) QORGeometry::Drop(former);
}

namespace {

constexpr double kPrecision = 1e-6;

void AdaptEdge(const TopoDS_Edge& iEdge) {
  BRep_Builder builder;
  builder.UpdateEdge(iEdge, Handle(Geom_Curve)(), kPrecision);
  BRepLib::BuildCurve3d(iEdge, kPrecision);
  builder.SameParameter(iEdge, false);
  BRepLib::SameParameter(iEdge, kPrecision);
}

/// To the end of one of its edges; the tolerance covers the ends of the others.
void AdaptVertex(const TopoDS_Vertex& iVertex, const std::vector<gp_Pnt>& iEnds) {
  double gap = kPrecision;
  for (const gp_Pnt& end : iEnds) gap = std::max(gap, end.Distance(iEnds.front()));
  BRep_Builder().UpdateVertex(iVertex, iEnds.front(), gap);
}

void AdaptToSurface(QORSurface* iSurface) {
  std::vector<QOREdge*> edges;
  std::set<QOREdge*> known;
  QORGeoFactory* factory = iSurface->GetFactory();
  for (QORGeometry* next = nullptr; (next = factory->Next(next, 0x8012005));) {
    auto* face = static_cast<QORFace*>(next);
    if (face->GetSurface() != iSurface || QORTopoAccess::GetShape(face).IsNull()) continue;
    QORListPtrQORCell cells;
    face->GetCells(1, cells);
    for (QORCell* cell : cells)
      if (known.insert(cell->CastToEdge()).second) edges.push_back(cell->CastToEdge());
  }
  std::map<QORVertex*, std::vector<gp_Pnt>, QORCellLess> ends;
  for (QOREdge* edge : edges) {
    const TopoDS_Edge shape = TopoDS::Edge(QORTopoAccess::GetShape(edge));
    if (shape.IsNull()) continue;
    AdaptEdge(shape);
    QORTopoAccess::ForgetGeometry(edge);
    double first, last;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(shape, first, last);
    if (curve.IsNull()) continue;
    ends[edge->GetStartVertex()].push_back(curve->Value(first));
    ends[edge->GetEndVertex()].push_back(curve->Value(last));
  }
  for (const auto& [vertex, places] : ends) {
    AdaptVertex(TopoDS::Vertex(QORTopoAccess::GetShape(vertex)), places);
    QORTopoAccess::ForgetGeometry(vertex);
  }
}

const bool registered = [] {
  QORObjectMakers::Get().adaptToSurface = AdaptToSurface;
  return true;
}();

}  // namespace
