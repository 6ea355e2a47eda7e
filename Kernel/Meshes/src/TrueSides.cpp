/*
 * Estimates how long each side of the given triangles is when measured along the curved face
 * instead of straight through space. For each side, the chord is compared with the face normals at
 * its two ends, which are worked out on first use and kept per vertex. The angles found stretch
 * the chord into an arc, and triangles that share a side end up with the same length.
 */
#include <algorithm>
#include <cmath>
#include <map>

#include "Geometry/Surfaces.h"
#include "Meshes/CldPolygon.h"
#include "Meshes/Flattening.h"
#include "Topology/Cells.h"

namespace {

/// Normals of all faces at each vertex of the mesh.
class Normals {
 public:
  Normals(const QORCldPolygon& iMesh) : _mesh(iMesh), _byVertex(size_t(iMesh.GetMaxVertex()) + 1) {}
  /// Null where the face has none, such as at a pole.
  const QORMathVector* At(int iVertex, const QORFace* iFace) {
    std::vector<Normal>& known = _byVertex[iVertex];
    // The list is filled completely before a pointer into it is handed out, so pointers returned
    // earlier stay valid.
    if (known.empty()) Find(iVertex, known);
    for (const Normal& normal : known)
      if (normal.face == iFace) return normal.exists ? &normal.direction : nullptr;
    return nullptr;
  }

 private:
  struct Normal {
    const QORFace* face;
    QORMathVector direction;
    bool exists;
  };
  void Find(int iVertex, std::vector<Normal>& ioNormals) const {
    for (QORCldAttribute* record = _mesh.GetVertexAttribute(iVertex); record; record = record->GetNext()) {
      double u, v;
      QORFace* const face = record->GetFace(u, v);
      if (!face) continue;
      Normal& normal = ioNormals.emplace_back(Normal{face, {}, false});
      const QORSurface* const surface = face->GetSurface();
      // A failed evaluation still leaves its entry, so it is not tried again.
      normal.exists = surface && surface->EvalNormal(surface->CreateParam(u, v), normal.direction);
    }
  }
  const QORCldPolygon& _mesh;
  std::vector<std::vector<Normal>> _byVertex;
};

}  // namespace

/// A curve that bends evenly leaves its chord at either end by half the angle that it turns.
std::vector<double> QORGetSidesOnSurface(const QORCldPolygon& iMesh, int iNbTriangles, const int* iCorners,
                                         const int* iVertices, const int* iTriangles) {
  Normals normals(iMesh);
  std::vector<double> sides(3 * size_t(iNbTriangles));
  std::vector<std::vector<std::pair<int, int>>> bars(size_t(iMesh.GetMaxVertex()) + 1);  // by the lower vertex
  for (int t = 0; t < iNbTriangles; t++) {
    double u, v;
    QORCldAttribute* const record = iMesh.GetTriangleAttribute(iTriangles[t]);
    // Without a face no normal is found, and the sides keep their straight length.
    const QORFace* const face = record ? record->GetFace(u, v) : nullptr;
    for (int k = 0; k < 3; k++) {
      const int corner = 3 * t + k, from = iVertices[iCorners[corner]], to = iVertices[iCorners[3 * t + (k + 1) % 3]];
      QORMathPoint a, b;
      iMesh.GetPosition(from, a), iMesh.GetPosition(to, b);
      const QORMathVector chord = b - a;
      const double length = chord.Norm();
      double squares = 0;
      // The arcsine gives the angle between chord and tangent plane, provided normals have unit
      // length. A missing normal counts as angle zero.
      for (const int end : {from, to})
        if (const QORMathVector* const normal = length > 0 ? normals.At(end, face) : nullptr)
          squares += std::pow(std::asin(std::min(std::abs(*normal * chord) / length, 1.0)), 2) / 2;
      const double half = std::sqrt(squares);
      // An arc turning by twice this angle has chord 2r sin(half) and length 2r half. A chord of 2
      // with half = pi/2 gives 3.14; tiny angles would divide zero by zero.
      double& side = sides[corner] = half > 1e-6 ? length * half / std::sin(half) : length;
      // Two faces that meet there must agree.
      auto& others = bars[std::min(from, to)];
      // Neighbours may run along the side in opposite directions, hence the lookup by lower, then
      // higher vertex. Lengths 2.0 and 2.2 both become 2.1.
      const auto twin =
          std::find_if(others.begin(), others.end(), [&](const auto& bar) { return bar.first == std::max(from, to); });
      if (twin == others.end())
        others.emplace_back(std::max(from, to), corner);
      else
        side = sides[twin->second] = (side + sides[twin->second]) / 2;
    }
  }
  return sides;
}
