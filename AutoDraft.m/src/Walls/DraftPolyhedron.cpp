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

QORAutoDraftPolyhedron::QORAutoDraftPolyhedron(QORBody* iSolid) : sag(SagFor(iSolid)) {
  for (const auto& [a, b, c, face] : QORCoverWithTriangles(iSolid, sag)) {
    const QORMathVector normal = (b - a) ^ (c - a);
    if (!(normal.Norm() > 0)) continue;
    AddTriangle(a, b, c, {face, normal.Norm(), normal * (1 / normal.Norm())});
    faces[face].triangles.push_back(triangles.back().number);
  }
}

QORAutoDraftPolyhedronInRegularGrid::QORAutoDraftPolyhedronInRegularGrid(QORAutoDraftPolyhedron iMesh)
    : QORAutoBasePolyhedronInGrid(std::move(iMesh)), _sag(iMesh.sag), _faces(std::move(iMesh.faces)) {}

std::vector<int> QORAutoDraftPolyhedronInRegularGrid::GetTrianglesOf(QORFace* iFace) const {
  const auto found = _faces.find(iFace);
  return found == _faces.end() ? std::vector<int>() : found->second.triangles;
}
