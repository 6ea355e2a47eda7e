#include "Walls/SolidRays.h"

namespace walls {

namespace {

constexpr double kTurn = 0.2;  // between neighbours along edges: a round edge needs some triangles, however small

}  // namespace

SolidRays::SolidRays(const TopoDS_Shape& iSolid, double iSag, double iLongest, double iShortest)
    : SolidRays(QORMeshShape(iSolid,
                             {.sag = iSag, .step = iLongest, .angle = kTurn, .leastStep = iShortest, .isQuick = true}),
                iSag) {}

SolidRays::SolidRays(QORShapeMesh iMesh, double iSag) : _sag(iSag), _mesh(std::move(iMesh)) {
  std::vector<QORTriangleTree::Triangle> triangles;
  for (const QORShapeMesh::Triangle& triangle : _mesh.triangles) {
    const gp_XYZ corners[] = {_mesh.vertices[triangle.corners[0]].point, _mesh.vertices[triangle.corners[1]].point,
                              _mesh.vertices[triangle.corners[2]].point};
    gp_XYZ out = (corners[1] - corners[0]).Crossed(corners[2] - corners[0]);
    if (out.Modulus() > 1e-14)
      out.Normalize();
    else
      out = gp_XYZ();
    _outs.push_back(out);
    triangles.push_back({PointOf(corners[0]), PointOf(corners[1]), PointOf(corners[2]), int(triangles.size()) + 1,
                         float(iSag), triangle.face});
  }
  _tree = std::make_unique<QORTriangleTree>(std::move(triangles));
}

gp_XY ParametersOn(const QORShapeMesh& iMesh, const QORShapeMesh::Triangle& iTriangle, const gp_XYZ& iPlace) {
  const gp_XYZ &a = iMesh.vertices[iTriangle.corners[0]].point, &b = iMesh.vertices[iTriangle.corners[1]].point,
               &c = iMesh.vertices[iTriangle.corners[2]].point;
  const gp_XYZ normal = (b - a).Crossed(c - a);
  const double whole = normal.SquareModulus();
  double atB = 1. / 3, atC = 1. / 3;
  if (whole > 1e-28) {
    atB = (iPlace - a).Crossed(c - a).Dot(normal) / whole;
    atC = (b - a).Crossed(iPlace - a).Dot(normal) / whole;
  }
  return iTriangle.uv[0] * (1 - atB - atC) + iTriangle.uv[1] * atB + iTriangle.uv[2] * atC;
}

SolidRays::Hit SolidRays::HitOf(const QORTriangleTree::Hit& iHit) const {
  const QORShapeMesh::Triangle& triangle = _mesh.triangles[iHit.triangle - 1];
  const gp_XYZ place = ToXYZ(iHit.point);
  return {triangle.face - 1, iHit.length, place, _outs[iHit.triangle - 1], ParametersOn(_mesh, triangle, place)};
}

bool SolidRays::Cast(const gp_XYZ& iFrom, const gp_XYZ& iWay, Hit& oHit, double iLeast, double iMost) const {
  QORTriangleTree::Hit hit;
  if (!_tree->CastRay(PointOf(iFrom), VectorOf(iWay), hit, iLeast, iMost)) return false;
  oHit = HitOf(hit);
  return true;
}

std::vector<SolidRays::Hit> SolidRays::CastThrough(const gp_XYZ& iFrom, const gp_XYZ& iWay) const {
  std::vector<Hit> hits;
  for (const QORTriangleTree::Hit& hit : _tree->CastThrough(PointOf(iFrom), VectorOf(iWay))) hits.push_back(HitOf(hit));
  return hits;
}

bool SolidRays::FindNearest(const gp_XYZ& iPlace, Hit& oHit, double iMost) const {
  QORTriangleTree::Hit hit;
  if (!_tree->GetNearest(PointOf(iPlace), hit, iMost)) return false;
  oHit = HitOf(hit);
  return true;
}

bool SolidRays::IsInside(const gp_XYZ& iPlace) const {
  const gp_XYZ any = gp_XYZ(0.1234, 0.7345, 0.6673).Normalized();  // along no axis: there it would graze faces
  Hit hit;
  return Cast(iPlace, any, hit) && hit.out.Dot(any) > 0;
}

bool SolidRays::HasRoom(const gp_XYZ& iPlace, const gp_XYZ& iInward, int iFace, double iDiameter) const {
  int stop = 0;
  const double most = iDiameter / 2;
  return _tree->GetLargestSphere(PointOf(iPlace), VectorOf(iInward), _sag, most, stop, iFace + 1, most) >= most;
}

}  // namespace walls
