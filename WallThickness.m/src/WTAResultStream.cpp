#include "WTAResultStream.h"

#include <algorithm>
#include <cmath>

#include "Base/Stream.h"
#include "Base/Trace.h"
#include "Meshes/PolyMesh.h"

namespace {

/// A sum that does not lose small values beside a large one (Kahan).
class Sum {
 public:
  void Add(double iValue) {
    const double value = iValue - _lost, sum = _sum + value;
    _lost = (sum - _sum) - value;
    _sum = sum;
  }
  double Get() const { return _sum; }

 private:
  double _sum = 0, _lost = 0;
};

bool IsNear(const char* iWhere, const char* iName, double iValue, double iRef, double iTolerance, QORVUXOutput& ioOut) {
  if (!(std::fabs(iValue - iRef) > iTolerance)) return true;  // no numbers, of faces without vertices, are the same
  ioOut << iWhere << " " << iName << " mismatch : " << iValue << " vs " << iRef << "\n";
  return false;
}

bool IsSame(const char* iWhere, const char* iName, int iValue, int iRef, QORVUXOutput& ioOut) {
  if (iValue == iRef) return true;
  ioOut << iWhere << " " << iName << " mismatch : " << iValue << " vs " << iRef << "\n";
  return false;
}

}  // namespace

// ------------------------------------------------------------------ filling

WTAResultStreamFace::WTAResultStreamFace(int iId, QORPGMWallThicknessPolyhedralFace* iFace) : id(iId) {
  const QORIPolyMesh* mesh = iFace ? iFace->GetMesh() : nullptr;
  if (!mesh) return;
  Sum sum, squares;
  for (int i = 1; i <= mesh->GetMaxVertex(); i++) {
    WTAResultStreamVertex vertex{i, -1, {}, {}};
    if (FAILED(mesh->GetPosition(i, vertex.point))) continue;
    const auto* attribute = QORVUXCheck(iFace->GetVertexAttribute(i));
    vertex.thickness = attribute->thickness, vertex.direction = attribute->direction;
    vertices.push_back(vertex);
    sum.Add(vertex.thickness);
    squares.Add(vertex.thickness * vertex.thickness);
    thicknessMin = std::min(thicknessMin, vertex.thickness);
    thicknessMax = std::max(thicknessMax, vertex.thickness);
  }
  thicknessMean = sum.Get() / double(vertices.size());
  thicknessStdDev = std::sqrt(std::fabs(squares.Get() / double(vertices.size()) - thicknessMean * thicknessMean));
}

WTAResultStream::WTAResultStream(QORTopOracle* iOracle, QORPGMWallThicknessPolyhedralBody* iBody)
    : QOROracleObject(iOracle) {
  for (int i = 1; iBody && i <= iBody->GetNbFaces(); i++) {
    QORPGMWallThicknessPolyhedralFace* face = nullptr;
    iBody->GetFace(i, face);
    _faces.emplace_back(i, face);
  }
}

void WTAResultStream::Scale(double iRatio) {
  for (WTAResultStreamFace& face : _faces) {
    for (double* length : {&face.thicknessMin, &face.thicknessMax, &face.thicknessMean, &face.thicknessStdDev})
      *length *= iRatio;
    for (WTAResultStreamVertex& vertex : face.vertices) {
      vertex.thickness *= iRatio;
      vertex.point = QORMathPoint() + (vertex.point - QORMathPoint()) * iRatio;
    }
  }
}

// ------------------------------------------------------------------ recording

void WTAResultStream::Write(QORVUXStream& ioStream) const {
  ioStream.WriteLong(int(_faces.size()));
  for (const WTAResultStreamFace& face : _faces) {
    ioStream.WriteLong(face.id);
    ioStream.WriteLong(int(face.vertices.size()));
    for (const WTAResultStreamVertex& vertex : face.vertices) {
      ioStream.WriteLong(vertex.id);
      ioStream.WriteDouble(vertex.thickness);
      ioStream.WritePoint(vertex.point);
      ioStream.WriteVector(vertex.direction);
    }
    for (double value : {face.thicknessMin, face.thicknessMax, face.thicknessMean, face.thicknessStdDev})
      ioStream.WriteDouble(value);
  }
}

void WTAResultStream::Read(QORVUXStream& ioStream, QORVUXOutput&, int iVersion) {
  _faces.clear();
  int faces = 0;
  for (ioStream.ReadCount(faces); faces > 0; faces--) {
    WTAResultStreamFace& face = _faces.emplace_back(0, nullptr);
    int vertices = 0;
    ioStream.ReadLong(face.id);
    ioStream.ReadCount(vertices);
    face.vertices.resize(size_t(vertices));
    for (WTAResultStreamVertex& vertex : face.vertices) {
      ioStream.ReadLong(vertex.id);
      ioStream.ReadDouble(vertex.thickness);
      ioStream.ReadPoint(vertex.point);
      if (iVersion >= 2) ioStream.ReadVector(vertex.direction);
    }
    for (double* value : {&face.thicknessMin, &face.thicknessMax, &face.thicknessMean, &face.thicknessStdDev})
      ioStream.ReadDouble(*value);
  }
}

// ------------------------------------------------------------------ comparing

bool WTAResultStream::Compare(const WTAResultStream& iRef, QORVUXOutput& ioOut, int, const double& iTolerance) const {
  constexpr const char* where = "WTAResultStream::Compare";
  bool same = IsSame(where, "_nFaces", int(_faces.size()), int(iRef._faces.size()), ioOut);
  if (same) {
    for (size_t i = 0; i < _faces.size() && same; i++) {
      same = _faces[i].Compare(iRef._faces[i], ioOut, iTolerance);
      if (!same) ioOut << where << " face " << i + 1 << " : compare status KO\n";
    }
    if (same) ioOut << where << " all faces OK\n";
  }
  ioOut << where << " returning " << (same ? "TRUE" : "FALSE") << "\n";
  return same;
}

/// The vertices as another mesh with the same places counts them: a body that was made anew, in another size, may
/// number them otherwise. Those without a partner stay where they are.
static std::vector<WTAResultStreamVertex> InOrderOf(const std::vector<WTAResultStreamVertex>& iRef,
                                                    std::vector<WTAResultStreamVertex> ioVertices, double iTolerance) {
  std::vector<std::pair<double, size_t>> order;
  for (size_t i = 0; i < ioVertices.size(); i++) order.emplace_back(ioVertices[i].point[0], i);
  std::ranges::sort(order);
  std::vector<size_t> at(ioVertices.size()), held(ioVertices.size());  // of each vertex, and of each place
  for (size_t i = 0; i < at.size(); i++) at[i] = held[i] = i;
  for (size_t i = 0; i < iRef.size(); i++) {
    const QORMathPoint& place = iRef[i].point;
    if (!(ioVertices[i].point.DistanceTo(place) > iTolerance)) continue;
    for (auto next = std::ranges::lower_bound(order, std::pair(place[0] - iTolerance, size_t(0)));
         next != order.end() && next->first <= place[0] + iTolerance; ++next) {
      const size_t found = at[next->second];
      if (found < i || ioVertices[found].point.DistanceTo(place) > iTolerance) continue;
      std::swap(ioVertices[i], ioVertices[found]), std::swap(ioVertices[i].id, ioVertices[found].id);
      std::swap(held[i], held[found]);
      at[held[i]] = i, at[held[found]] = found;
      break;
    }
  }
  return ioVertices;
}

bool WTAResultStreamFace::Compare(const WTAResultStreamFace& iRef, QORVUXOutput& ioOut, double iTolerance) const {
  constexpr const char* where = "WTAResultStreamFace::Compare";
  if (!IsSame(where, "_id", id, iRef.id, ioOut) ||
      !IsSame(where, "_nVertices", int(vertices.size()), int(iRef.vertices.size()), ioOut))
    return false;
  bool same = IsNear(where, "_thicknessMin", thicknessMin, iRef.thicknessMin, iTolerance, ioOut);
  same &= IsNear(where, "_thicknessMax", thicknessMax, iRef.thicknessMax, iTolerance, ioOut);
  same &= IsNear(where, "_thicknessMean", thicknessMean, iRef.thicknessMean, iTolerance, ioOut);
  same &= IsNear(where, "_thicknessStdDev", thicknessStdDev, iRef.thicknessStdDev, iTolerance, ioOut);
  const std::vector<WTAResultStreamVertex> ordered = InOrderOf(iRef.vertices, vertices, iTolerance);
  for (size_t i = 0; i < ordered.size() && same; i++) {
    same = ordered[i].Compare(iRef.vertices[i], ioOut, iTolerance);
    if (!same) ioOut << where << " vertex " << i + 1 << " compare status KO\n";
  }
  return same;
}

bool WTAResultStreamVertex::Compare(const WTAResultStreamVertex& iRef, QORVUXOutput& ioOut, double iTolerance) const {
  constexpr const char* where = "WTAResultStreamVertex::Compare";
  if (!IsSame(where, "_id", id, iRef.id, ioOut)) return false;
  const bool same = IsNear(where, "_thickness", thickness, iRef.thickness, iTolerance, ioOut);
  const double distance = point.DistanceTo(iRef.point);
  if (!(distance > iTolerance)) return same;
  ioOut << where << " vertex " << id << " MathPoint distance issue : " << distance << "\n";
  return false;
}
