#include "Walls/DraftPolyhedron.h"

#include <algorithm>

#include "Geometry/Factory.h"
#include "Maths/Boxes.h"
#include "Meshes/LooseTriangles.h"
#include "Topology/Objects.h"

namespace {

double SagFor(QORBody* iSolid) {
  QORMathBox box;
  iSolid->GetBox(box);
  return std::max(iSolid->GetFactory()->GetResolution(), 1e-3 * (box.GetHigh() - box.GetLow()).Norm());
}

}  // namespace

QORAutoDraftPolyhedron::QORAutoDraftPolyhedron(QORBody* iSolid, double iSag) {
  for (const auto& [a, b, c, face] : QORCoverWithTriangles(iSolid, iSag)) {
    const QORMathVector normal = (b - a) ^ (c - a);
    if (!(normal.Norm() > 0)) continue;
    triangles.push_back({a, b, c, int(triangles.size()) + 1});
    attributes.push_back({face, normal.Norm(), normal * (1 / normal.Norm())});
    faces[face].triangles.push_back(triangles.back().number);
  }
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
