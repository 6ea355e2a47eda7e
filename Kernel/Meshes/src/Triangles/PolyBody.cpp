#include "Meshes/PolyBody.h"

#include <algorithm>

#include "Maths/LinePlaneFrame.h"
#include "Meshes/TriangleTree.h"

QORPolyFace* QORPolyBody::MakeFace(QORIPolyMesh* iMesh) {
  return _faces.emplace_back(std::make_unique<QORPolyFace>(iMesh)).get();
}

QORPolyFace* QORPolyBody::GetFace(int iRank) const {
  return iRank > 0 && iRank <= GetNbFaces() ? _faces[iRank - 1].get() : nullptr;
}

QORPolyBody* QORPolyCreatePolyBodyForNativePolyhedralObjects() { return new QORPolyBody; }

QORPolyBodyBVHTreeSet::QORPolyBodyBVHTreeSet(int) {}
QORPolyBodyBVHTreeSet::~QORPolyBodyBVHTreeSet() = default;

long QORPolyBodyBVHTreeSet::AddPolyBody(QORPolyBody* iBody, const QORMathTransformation* iPlace) {
  if (!iBody) return E_FAIL;
  std::vector<QORTriangleTree::Triangle> triangles;
  for (int f = 1; f <= iBody->GetNbFaces(); f++) {
    const QORVar<QORIPolyMesh> mesh = iBody->GetFace(f)->GetSurfaceMesh();
    if (!mesh) continue;
    mesh->Release();
    for (int t = 1, corners[3]; t <= mesh->GetMaxTriangle(); t++) {
      if (mesh->GetTriangle(t, corners) != S_OK) continue;
      QORMathPoint points[3];
      for (int k = 0; k < 3; k++) {
        mesh->GetPosition(corners[k], points[k]);
        if (iPlace) points[k] = *iPlace * points[k];
      }
      triangles.push_back({points[0], points[1], points[2], int(triangles.size()) + 1});
    }
  }
  if (!triangles.empty()) _trees.push_back(std::make_unique<QORTriangleTree>(std::move(triangles)));
  return S_OK;
}

long QORPolyBodyRayCastingIntersection::GetIntersectionPoint(QORMathPoint& oPoint) const {
  if (_at >= _points.size()) return E_FAIL;
  oPoint = _points[_at];
  return S_OK;
}

long QORPolyBodyRayCastingOper::CastRay(const QORMathPoint& iOrigin, const QORMathVector& iDirection,
                                        QORPolyBodyRayCastingIntersection*& oHits, double iMaxLength, int) const {
  oHits = nullptr;
  if (!_set || iDirection.SquareNorm() == 0) return E_FAIL;
  const QORMathVector direction = iDirection / iDirection.Norm();
  const double most = iMaxLength < 0 ? QORTriangleTree::Endless : iMaxLength, closest = _tolerance.GetSmallLength();
  std::vector<double> lengths;
  // From just behind the origin: a point on a triangle hits it.
  for (const auto& tree : _set->GetTrees())
    for (const QORTriangleTree::Hit& hit : tree->CastThrough(iOrigin, direction, -closest, most))
      lengths.push_back(std::max(hit.length, 0.0));
  std::sort(lengths.begin(), lengths.end());
  std::vector<QORMathPoint> points;
  double last = 0;
  for (double length : lengths) {
    if (!points.empty() && length - last <= closest) continue;  // the neighbour across a common side
    points.push_back(iOrigin + direction * length);
    last = length;
  }
  oHits = new QORPolyBodyRayCastingIntersection(std::move(points));
  return S_OK;
}
