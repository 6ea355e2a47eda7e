#include "Support/Measures.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepClass3d_SolidClassifier.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepTools.hxx>
#include <BRep_TEdge.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <Geom_Surface.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>

#include "Geometry/OcctGeometry.h"
#include "Meshes/ShapeFolds.h"
#include "Meshes/ShapeMesh.h"
#include "Topology/OcctBridge.h"
#include "Topology/RoughMass.h"
#include "Topology/ShapeMass.h"

namespace Measures {

double Volume(QORGeometry* iObject, const QORMathPoint* iSeenFrom) {
  return Volume(QOROcctBridge::ToOcct(iObject), iSeenFrom);
}

double RoughVolume(QORGeometry* iSolid) { return QORRoughVolume(QOROcctBridge::ToOcct(iSolid)); }

int CurvesOfEdges(QORGeometry* iObject) {
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(QOROcctBridge::ToOcct(iObject), TopAbs_EDGE, edges);
  int count = 0;
  for (int i = 1; i <= edges.Extent(); i++)
    count += static_cast<BRep_TEdge*>(edges(i).TShape().get())->Curves().Extent();
  return count;
}

std::vector<bool> AreInside(QORGeometry* iSolid, const std::vector<QORMathPoint>& iPoints) {
  BRepClass3d_SolidClassifier classifier(QOROcctBridge::ToOcct(iSolid));
  std::vector<bool> inside;
  for (auto& point : iPoints) {
    classifier.Perform(QORToOcct(point), 1e-7);
    inside.push_back(classifier.State() == TopAbs_IN);
  }
  return inside;
}

double Volume(const TopoDS_Shape& iShape, const QORMathPoint* iSeenFrom) {
  gp_Pnt from;
  if (iSeenFrom) from = QORToOcct(*iSeenFrom);
  double sum = 0;
  for (TopExp_Explorer solid(iShape, TopAbs_SOLID); solid.More(); solid.Next())
    sum += QORVolumeProperties(solid.Current(), iSeenFrom ? &from : nullptr).Mass();
  return sum;
}

double Area(QORGeometry* iObject) {
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(QOROcctBridge::ToOcct(iObject), TopAbs_FACE, faces);
  double sum = 0;
  for (int i = 1; i <= faces.Extent(); i++) sum += QORAreaProperties(faces(i)).Mass();
  return sum;
}

double Length(QORGeometry* iObject) {
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(QOROcctBridge::ToOcct(iObject), TopAbs_EDGE, edges);
  double sum = 0;
  for (int i = 1; i <= edges.Extent(); i++)
    if (!BRep_Tool::Degenerated(TopoDS::Edge(edges(i))))
      sum += GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(TopoDS::Edge(edges(i))), 1e-9);
  return sum;
}

static double ShapeDistance(const TopoDS_Shape& iOne, const TopoDS_Shape& iOther) {
  BRepExtrema_DistShapeShape extrema(iOne, iOther);
  return extrema.IsDone() ? extrema.Value() : 1e100;
}

double Distance(QORGeometry* iObject, const QORMathPoint& iPoint) {
  return ShapeDistance(QOROcctBridge::ToOcct(iObject), BRepBuilderAPI_MakeVertex(QORToOcct(iPoint)).Vertex());
}

double Distance(QORGeometry* iOne, QORGeometry* iOther) {
  return ShapeDistance(QOROcctBridge::ToOcct(iOne), QOROcctBridge::ToOcct(iOther));
}

bool IsValid(QORGeometry* iObject) { return BRepCheck_Analyzer(QOROcctBridge::ToOcct(iObject)).IsValid(); }

bool KeepToSurfaces(QORGeometry* iObject) {
  constexpr double kPlay = 1e-3;  // of its size
  for (TopExp_Explorer x(QOROcctBridge::ToOcct(iObject), TopAbs_FACE); x.More(); x.Next()) {
    const TopoDS_Face& face = TopoDS::Face(x.Current());
    const Handle(Geom_Surface) surface = BRep_Tool::Surface(face);
    double ends[4], used[4];
    surface->Bounds(ends[0], ends[1], ends[2], ends[3]);
    BRepTools::UVBounds(face, used[0], used[1], used[2], used[3]);
    for (const int i : {0, 2}) {
      if (i ? surface->IsVPeriodic() : surface->IsUPeriodic()) continue;
      const double play = kPlay * (ends[i + 1] - ends[i]);
      if (used[i] < ends[i] - play || used[i + 1] > ends[i + 1] + play) return false;
    }
  }
  return true;
}

bool CanBeMeshed(QORGeometry* iObject, double iSag) { return QORCanBeMeshed(QOROcctBridge::ToOcct(iObject), iSag); }

double AreaOfQuickMesh(QORGeometry* iObject, double iSag) {
  const QORShapeMesh mesh = QORMeshShape(QOROcctBridge::ToOcct(iObject), {.sag = iSag, .isQuick = true});
  double sum = 0;
  for (const QORShapeMesh::Triangle& triangle : mesh.triangles) {
    const auto corner = [&](int k) { return mesh.vertices[triangle.corners[k]].point; };
    sum += (corner(1) - corner(0)).Crossed(corner(2) - corner(0)).Modulus() / 2;
  }
  return sum;
}

QORMathPoint Middle(const TopoDS_Shape& iShape) {
  Bnd_Box box;
  BRepBndLib::AddOptimal(iShape, box, false, false);
  return QORFromOcct(gp_Pnt((box.CornerMin().XYZ() + box.CornerMax().XYZ()) / 2));
}

QORMathPoint Middle(QORGeometry* iObject) { return Middle(QOROcctBridge::ToOcct(iObject)); }

}  // namespace Measures
