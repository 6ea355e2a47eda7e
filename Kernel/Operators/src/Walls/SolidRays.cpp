#include "Walls/SolidRays.h"

namespace walls {

namespace {

constexpr double kTurn = 0.2;  // between neighbours along edges: a round edge needs some triangles, however small

}  // namespace

SolidRays::SolidRays(const TopoDS_Shape& iSolid, double iSag, double iLongest)
    : _sag(iSag), _mesh(QORMeshShape(iSolid, {iSag, iLongest, kTurn})) {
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

SolidRays::Hit SolidRays::HitOf(const QORTriangleTree::Hit& iHit) const {
  const QORShapeMesh::Triangle& triangle = _mesh.triangles[iHit.triangle - 1];
  Hit hit{triangle.face - 1, iHit.length, ToXYZ(iHit.point), _outs[iHit.triangle - 1], {}};
  // the parameters by the shares that the corners have in the place
  const gp_XYZ &a = _mesh.vertices[triangle.corners[0]].point, &b = _mesh.vertices[triangle.corners[1]].point,
               &c = _mesh.vertices[triangle.corners[2]].point;
  const double whole = (b - a).Crossed(c - a).Dot(hit.out);
  double atB = 1. / 3, atC = 1. / 3;
  if (whole > 1e-14)
    atB = (hit.place - a).Crossed(c - a).Dot(hit.out) / whole,
    atC = (b - a).Crossed(hit.place - a).Dot(hit.out) / whole;
  hit.uv = triangle.uv[0] * (1 - atB - atC) + triangle.uv[1] * atB + triangle.uv[2] * atC;
  return hit;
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

double SolidRays::GetBall(const gp_XYZ& iPlace, const gp_XYZ& iInward, int iFace, double iMost) const {
  int stop = 0;
  return 2 * _tree->GetLargestSphere(PointOf(iPlace), VectorOf(iInward), _sag, iMost, stop, iFace + 1);
}

}  // namespace walls
