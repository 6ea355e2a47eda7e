#include "QORMidDistMeshTools.h"

#include <algorithm>
#include <cmath>

#include "Base/ParallelFor.h"
#include "Maths/Tolerance.h"

QORMidDistMeshTools::QORMidDistMeshTools(QORIPolyMesh* iMesh, const QORTessPolyMeshVertexAttributeLayer& iOnFaces,
                                         const QORTolerance& iTolerance)
    : QORPolyPointMeshDistance(iTolerance.GetResolution(), iTolerance.GetResolution()),
      _mesh(iMesh),
      _accelerator(iMesh) {
  FindBends(iOnFaces);
}

// ---------------------------------------------------------------- the skin over its mesh

namespace {

constexpr int kMostSteps = 5;

const QORTessPolyMeshVertexUV* RecordOn(const QORTessPolyMeshVertexAttribute* iRecords, const QORFace* iFace) {
  for (int i = 1; iRecords && i <= iRecords->GetNbFaces(); i++)
    if (!iFace || iRecords->GetFace(i)->face == iFace) return iRecords->GetFace(i);
  return nullptr;
}

/// The face of a triangle: the one on which all its corners lie.
const QORFace* FaceOf(const QORTessPolyMeshVertexAttribute* const iCorners[3]) {
  for (int i = 1; iCorners[0] && i <= iCorners[0]->GetNbFaces(); i++) {
    const QORFace* const face = iCorners[0]->GetFace(i)->face;
    if (RecordOn(iCorners[1], face) && RecordOn(iCorners[2], face)) return face;
  }
  return nullptr;
}

/// Of an arc over the middle of its chord; the change of its normal tells how far it turns.
double HeightOf(const QORMathVector& iChord, const QORMathVector& iTurn) {
  const double length = iChord.Norm(), sine = length > 0 ? iChord * iTurn / (2 * length) : 0;  // of half the turn
  return length / 2 * sine / (1 + std::sqrt(std::max(0.0, 1 - sine * sine)));
}

}  // namespace

void QORMidDistMeshTools::FindBends(const QORTessPolyMeshVertexAttributeLayer& iOnFaces) {
  _bends.resize(_mesh->GetMaxTriangle() + 1);
  QORParallelFor(1, _bends.size(), [&](size_t number) {
    int corners[3];
    const QORTessPolyMeshVertexAttribute* records[3];
    QORMathPoint places[3];
    if (_mesh->GetTriangle(int(number), corners) != S_OK) return;
    for (int k = 0; k < 3; k++) records[k] = iOnFaces.Get(corners[k]), _mesh->GetPosition(corners[k], places[k]);
    const QORFace* const face = FaceOf(records);
    Bend bend;
    for (int k = 0; k < 3; k++)
      if (!face || RecordOn(records[k], face)->EvalNormal(bend.normals[k], 0) != S_OK) return;
    for (int k = 0; k < 3; k++) {
      const int next = (k + 1) % 3;
      bend.heights[k] = 4 * HeightOf(places[next] - places[k], bend.normals[next] - bend.normals[k]);
    }
    _bends[number] = bend;
  });
  for (const Bend& bend : _bends) {
    double sum = 0;
    for (const double height : bend.heights) sum += std::abs(height) / 4;
    _highest = std::max(_highest, sum);
  }
}

// From the nearest place of a triangle to that of the skin: the one from which its normal leads to the point.
void QORMidDistMeshTools::FollowSkin(const QORMathPoint& iPoint, int iTriangle, const QORMathPoint iPlaces[3],
                                     Foot& ioFoot) const {
  const Bend& bend = _bends[iTriangle];
  if (std::none_of(bend.heights, bend.heights + 3, [](double height) { return height != 0; })) return;
  const QORMathVector one = iPlaces[1] - iPlaces[0], other = iPlaces[2] - iPlaces[0], across = one ^ other;
  const double area = across.SquareNorm();
  if (area == 0) return;
  const int rounds = ioFoot.beside.SquareNorm() > 0 ? 1 : kMostSteps;
  QORMathPoint best = ioFoot.point;  // on the mesh
  QORMathVector step;
  for (int round = 0; round < rounds; round++) {
    const QORMathVector way = best + step - iPlaces[0];
    const double v = (one ^ way) * across / area, u = (way ^ other) * across / area, shares[] = {1 - u - v, u, v};
    if (*std::min_element(shares, shares + 3) < -0.5) break;  // the skin is not known there
    QORMathVector normal;
    double height = 0;
    for (int k = 0; k < 3; k++) {
      normal += bend.normals[k] * shares[k];
      height += shares[k] * shares[(k + 1) % 3] * bend.heights[k];
    }
    normal /= normal.Norm();
    const QORMathPoint place = iPlaces[0] + one * u + other * v + normal * height;
    const double length = iPoint.DistanceTo(place);
    if (round > 0 && length >= ioFoot.length) {  // too far: it is bent more than the point is away
      step = step / 2;
      continue;
    }
    ioFoot.point = place, ioFoot.length = length;
    best = best + step;
    step = iPoint - normal * ((iPoint - place) * normal + height) - best;
  }
}

// ---------------------------------------------------------------- what is near

int QORMidDistMeshTools::GetSquaredDistance(const QORMathPoint& iPoint, double& oDistance) const {
  Foot foot;
  if (!FindFoot(iPoint, foot)) return 1;
  oDistance = foot.length * foot.length;
  return 0;
}

int QORMidDistMeshTools::GetClosestPoint(const QORMathPoint& iPoint, QORMathPoint& oPoint) const {
  QORTriangleTree::Hit hit;
  if (!_accelerator.GetTree().GetNearest(iPoint, hit)) return 1;
  oPoint = hit.point;
  return 0;
}

bool QORMidDistMeshTools::FindFoot(const QORMathPoint& iPoint, Foot& oFoot, const QORMathPoint* iNear) const {
  QORTriangleTree::Hit hit;
  const QORTriangleTree& tree = _accelerator.GetTree();
  // A little more than the way to the known foot, or rounding might hide its own triangle.
  const double most = iNear ? iPoint.DistanceTo(*iNear) * (1 + 1e-9) + _highest + 1e-12 : QORTriangleTree::Endless;
  if (!tree.GetNearest(iPoint, hit, most) && !(iNear && tree.GetNearest(iPoint, hit))) return false;
  oFoot = {hit.point, hit.length, {}};
  int corners[3];
  QORMathPoint places[3];
  _mesh->GetTriangle(hit.triangle, corners);
  for (int k = 0; k < 3; k++) _mesh->GetPosition(corners[k], places[k]);
  QORMathVector normal = (places[1] - places[0]) ^ (places[2] - places[0]);
  const double size = normal.Norm();
  if (size == 0) return true;
  normal /= size;
  const QORMathVector way = iPoint - hit.point, beside = way - normal * (way * normal);
  // Inside the mesh a foot lies beside its triangle only where the skin bends.
  if (beside.Norm() > 1e-9 * hit.length && LiesOnBorder(hit.point, corners, places)) oFoot.beside = beside;
  FollowSkin(iPoint, hit.triangle, places, oFoot);
  return true;
}

bool QORMidDistMeshTools::LiesOnBorder(const QORMathPoint& iPoint, const int iCorners[3],
                                       const QORMathPoint iPlaces[3]) const {
  for (int k = 0; k < 3; k++) {
    const int next = (k + 1) % 3;
    const QORMathVector side = iPlaces[next] - iPlaces[k];
    const double length = side.Norm();
    if (length == 0 || ((iPoint - iPlaces[k]) ^ side).Norm() > 1e-7 * length * length) continue;
    if (_mesh->IsBoundaryBar(iCorners[k], iCorners[next])) return true;
    // At a corner the nearest triangle may touch the border with nothing else.
    for (int end : {k, next})
      if (iPoint.DistanceTo(iPlaces[end]) <= 1e-7 * length && _mesh->IsBoundaryVertex(iCorners[end])) return true;
  }
  return false;
}
