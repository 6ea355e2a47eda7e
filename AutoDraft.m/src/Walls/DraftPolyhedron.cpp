#include "Walls/DraftPolyhedron.h"

#include <algorithm>
#include <cmath>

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

bool IsAlongAxis(const QORMathVector& iDirection) {
  return std::max({std::abs(iDirection[0]), std::abs(iDirection[1]), std::abs(iDirection[2])}) > 1 - 1e-12;
}

QORMathTransformation FindFrame(const QORMathDirection& iPulling) {
  if (IsAlongAxis(iPulling)) return {};
  const QORMathAxis frame(QORMathPoint(), iPulling);
  const auto column = [&](int i) { return QORMathVector(frame.GetI()[i], frame.GetJ()[i], frame.GetK()[i]); };
  return {QORMath3x3Matrix(column(0), column(1), column(2)), {}};
}

}  // namespace

QORAutoDraftPolyhedron::QORAutoDraftPolyhedron(QORBody* iSolid, const QORMathDirection& iPulling)
    : fromModel(FindFrame(iPulling)), sag(SagFor(iSolid)) {
  for (const auto& triangle : QORCoverWithTriangles(iSolid, sag)) {
    const QORMathPoint a = fromModel * triangle.a, b = fromModel * triangle.b, c = fromModel * triangle.c;
    QORFace* const face = triangle.face;
    const QORMathVector normal = (b - a) ^ (c - a);
    if (!(normal.Norm() > 0)) continue;
    AddTriangle(a, b, c, {face, normal.Norm(), normal * (1 / normal.Norm())});
    faces[face].triangles.push_back(triangles.back().number);
  }
}

QORAutoDraftPolyhedronInRegularGrid::QORAutoDraftPolyhedronInRegularGrid(QORAutoDraftPolyhedron iMesh)
    : QORAutoBaseOrientedPolyhedronInGrid(std::move(iMesh), iMesh.fromModel),
      _sag(iMesh.sag),
      _faces(std::move(iMesh.faces)) {}

bool QORAutoDraftPolyhedronInRegularGrid::IsFor(const QORMathDirection& iPulling) const {
  return IsAlongAxis(GetTransformation() * iPulling);
}

QORAutoDraftPolyhedronVertexAttribute QORAutoDraftPolyhedronInRegularGrid::CreateVertexAttribute(
    int iTriangle, const QORMathDirection& iPulling) const {
  constexpr double kWall = .3;  // of the slope of one that hangs over: up to 17 degrees
  const QORTriangleTree::Triangle& triangle = GetTree()->GetTriangle(iTriangle);
  const QORAutoDraftPolyhedronTriangleAttribute& there = GetAttribute(iTriangle);
  const double slope = there.normal * iPulling;
  const QORMathVector middle = (triangle.b - triangle.a + (triangle.c - triangle.a)) * (1. / 3);
  return {there.area, triangle.a + middle + there.normal * (2 * _sag), there.normal, slope,
          slope < 0 && slope > -kWall ? QORMathDirection(iPulling - there.normal * slope) : iPulling};
}

std::vector<int> QORAutoDraftPolyhedronInRegularGrid::GetTrianglesOf(QORFace* iFace) const {
  const auto found = _faces.find(iFace);
  return found == _faces.end() ? std::vector<int>() : found->second.triangles;
}
