#include "Walls/DraftPolyhedron.h"

#include <algorithm>

#include "Geometry/Factory.h"
#include "Maths/Boxes.h"
#include "Meshes/Tessellation.h"
#include "Topology/Objects.h"

namespace {

double SagFor(QORBody* iSolid) {
  QORMathBox box;
  iSolid->GetBox(box);
  return std::max(iSolid->GetFactory()->GetResolution(), 1e-3 * (box.GetHigh() - box.GetLow()).Norm());
}

}  // namespace

QORAutoDraftPolyhedron::QORAutoDraftPolyhedron(QORBody* iSolid, double iSag) {
  QORGeoFactory* const factory = iSolid->GetFactory();
  QORCldPolygon* const mesh = QORGeoFactoryProtected(factory).CreateCldPolygon();
  TesselateInCl(iSolid, QORTessSettings(iSag, 0, 0.5, 0, 0, 0, ""), mesh, 1, 0, 0, nullptr, "");
  for (int t = 1, corners[3]; t <= mesh->GetMaxTriangle(); t++) {
    QORTriangleTree::Triangle one{{}, {}, {}, int(triangles.size()) + 1};
    mesh->GetTriangle(t, corners);
    mesh->GetPosition(corners[0], one.a), mesh->GetPosition(corners[1], one.b), mesh->GetPosition(corners[2], one.c);
    const QORMathVector normal = (one.b - one.a) ^ (one.c - one.a);
    const std::unique_ptr<QORCldAttribute> record(mesh->GetTriangleAttribute(t));
    if (!(normal.Norm() > 0)) continue;
    double u, v;
    QORFace* const face = record->GetFace(u, v);
    triangles.push_back(one);
    attributes.push_back({face, normal.Norm(), normal * (1 / normal.Norm())});
    faces[face].triangles.push_back(one.number);
  }
  factory->Remove(mesh, 1);
}

QORAutoDraftPolyhedronInRegularGrid::QORAutoDraftPolyhedronInRegularGrid(QORBody* iSolid) : _sag(SagFor(iSolid)) {
  QORAutoDraftPolyhedron mesh(iSolid, _sag);
  _attributes = std::move(mesh.attributes), _faces = std::move(mesh.faces);
  if (!mesh.triangles.empty()) _tree = std::make_unique<QORTriangleTree>(std::move(mesh.triangles));
}

std::vector<int> QORAutoDraftPolyhedronInRegularGrid::GetTrianglesOf(QORFace* iFace) const {
  const auto found = _faces.find(iFace);
  return found == _faces.end() ? std::vector<int>() : found->second.triangles;
}
