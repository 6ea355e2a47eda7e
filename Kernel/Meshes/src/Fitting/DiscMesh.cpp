#include "Fitting/DiscMesh.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <queue>
#include <set>

#include "Meshes/Edits.h"

namespace {

using Side = std::pair<int, int>;  // the lower vertex first

/// Finds ways along which a mesh can be cut. They lead to its border, round closed holes where they can.
class Opener {
 public:
  explicit Opener(const QORDisc& iDisc)
      : _mesh(*iDisc.mesh),
        _points(_mesh.GetMaxVertex() + 1),
        _onHole(_points.size()),
        _ways(_points.size(), HUGE_VAL),
        _next(_points.size()) {
    for (int v = 1; v <= _mesh.GetMaxVertex(); v++) _mesh.GetPosition(v, _points[v]);
    for (int t = 1, corners[3]; t <= _mesh.GetMaxTriangle(); t++) {
      if (_mesh.GetTriangle(t, corners) != S_OK) continue;
      for (int k = 0; k < 3; k++) _sides[std::minmax(corners[k], corners[(k + 1) % 3])].push_back(t);
      for (const int corner : corners) _onHole[corner] |= t >= iDisc.firstFilling;
    }
    MeasureWays();
  }

  double GetWay(int iVertex) const { return _ways[iVertex]; }
  std::set<Side> FindWay(int iVertex) const {
    std::set<Side> way;
    for (; _next[iVertex]; iVertex = _next[iVertex]) way.insert(std::minmax(iVertex, _next[iVertex]));
    return way;
  }

  /// Two ways for each handle: cut along them, the mesh is a disc.
  std::set<Side> FindCuts() const {
    std::set<Side> cuts;
    for (const Side& side : FindLinks()) {
      cuts.insert(side);
      cuts.merge(FindWay(side.first)), cuts.merge(FindWay(side.second));
    }
    return cuts;
  }

 private:
  const QORIPolyMesh& _mesh;
  std::vector<QORMathPoint> _points;
  std::vector<char> _onHole;
  std::vector<double> _ways;                // to the border, by vertex
  std::vector<int> _next;                   // vertex on the way
  std::map<Side, std::vector<int>> _sides;  // with their triangles

  void MeasureWays() {
    std::vector<std::vector<int>> around(_points.size());
    std::priority_queue<std::pair<double, int>> queue;
    for (const auto& [side, triangles] : _sides) {
      around[side.first].push_back(side.second), around[side.second].push_back(side.first);
      for (const int vertex : {side.first, side.second})
        if (triangles.size() == 1 && _ways[vertex] > 0) _ways[vertex] = 0, queue.push({0, vertex});
    }
    while (!queue.empty()) {
      const auto [way, vertex] = queue.top();
      queue.pop();
      if (-way > _ways[vertex]) continue;
      for (const int other : around[vertex]) {
        const double detour = _onHole[vertex] || _onHole[other] ? 1000 : 1;
        const double longer = _ways[vertex] + detour * _points[vertex].DistanceTo(_points[other]);
        if (longer >= _ways[other]) continue;
        _ways[other] = longer, _next[other] = vertex;
        queue.push({-longer, other});
      }
    }
  }

  /// Triangles are joined across sides that are on no way, the longest loops first. The sides that would close a ring
  /// of triangles then are the links sought, and their loops are short.
  std::vector<Side> FindLinks() const {
    std::vector<std::pair<double, Side>> sides;
    for (const auto& [side, triangles] : _sides) {
      const auto& [a, b] = side;
      if (triangles.size() == 2 && _next[a] != b && _next[b] != a)
        sides.emplace_back(-(_ways[a] + _ways[b] + _points[a].DistanceTo(_points[b])), side);
    }
    std::sort(sides.begin(), sides.end());
    std::vector<int> leaders(_mesh.GetMaxTriangle() + 1);
    std::iota(leaders.begin(), leaders.end(), 0);
    const auto leaderOf = [&](int t) {
      while (leaders[t] != t) t = leaders[t] = leaders[leaders[t]];
      return t;
    };
    std::vector<Side> links;
    for (const auto& [length, side] : sides) {
      const std::vector<int>& triangles = _sides.at(side);
      const int one = leaderOf(triangles[0]), other = leaderOf(triangles[1]);
      if (one == other)
        links.push_back(side);
      else
        leaders[one] = other;
    }
    return links;
  }
};

/// A copy in which triangles on both sides of the cuts have vertices of their own.
QORVar<QORIPolyMesh> CutAlong(const QORIPolyMesh& iMesh, const std::set<Side>& iCuts) {
  const QORVar<QORIPolyMesh> cut = QORPolyMeshImpl::New();
  cut->Release();                              // the handle keeps it
  std::map<std::pair<int, int>, int> numbers;  // by vertex and triangle
  for (int v = 1; v <= iMesh.GetMaxVertex(); v++) {
    QORRawCollint around;
    if (!iMesh.IsVertexUsed(v) || iMesh.GetTrianglesAround(v, around) != S_OK) continue;
    QORMathPoint point;
    iMesh.GetPosition(v, point);
    for (const int first : around) {
      if (numbers.count({v, first})) continue;
      int number;
      cut->AddVertex(point, number);
      std::vector<int> fan{first};
      numbers[{v, first}] = number;
      for (size_t i = 0; i < fan.size(); i++) {
        int corners[3], neighbours[3];
        iMesh.GetTriangle(fan[i], corners, neighbours);
        for (int k = 0; k < 3; k++) {
          const Side side = std::minmax(corners[k], corners[(k + 1) % 3]);
          if (!neighbours[k] || (side.first != v && side.second != v) || iCuts.count(side)) continue;
          if (numbers.try_emplace({v, neighbours[k]}, number).second) fan.push_back(neighbours[k]);
        }
      }
    }
  }
  for (int t = 1, corners[3], number; t <= iMesh.GetMaxTriangle(); t++)
    if (iMesh.GetTriangle(t, corners) == S_OK)
      cut->AddTriangle(numbers[{corners[0], t}], numbers[{corners[1], t}], numbers[{corners[2], t}], number);
  return cut;
}

int CountHandles(const QORIPolyMesh& iMesh) {  // of a mesh with one border
  std::set<Side> sides;
  int vertices = 0;
  for (int v = 1; v <= iMesh.GetMaxVertex(); v++) vertices += iMesh.IsVertexUsed(v);
  for (int t = 1, corners[3]; t <= iMesh.GetMaxTriangle(); t++)
    if (iMesh.GetTriangle(t, corners) == S_OK)
      for (int k = 0; k < 3; k++) sides.insert(std::minmax(corners[k], corners[(k + 1) % 3]));
  return (1 - (vertices - int(sides.size()) + iMesh.GetNbTriangles())) / 2;
}

}  // namespace

QORDisc QORMakeDisc(const QORIPolyMesh& iMesh) {
  QORDisc disc{QORPolyMeshImpl::New(), 0, false};
  disc.mesh->Release();  // the handle keeps it
  QORPolyMeshCopier::Copy(&iMesh, disc.mesh);
  disc.firstFilling = disc.mesh->GetMaxTriangle() + 1;
  QORPolyFillAllHolesOper fill(disc.mesh);
  if (fill.Run() != S_OK || fill.GetNbHoles() != 1) return {};
  if (CountHandles(*disc.mesh) == 0) return disc;
  disc.mesh = CutAlong(*disc.mesh, Opener(disc).FindCuts());
  disc.isCut = true;
  QORPolyGetHolesOper holes(disc.mesh);
  if (holes.Run() != S_OK || holes.GetNbHoles() != 1 || CountHandles(*disc.mesh) != 0) return {};
  return disc;
}

bool QOROpenFurther(QORDisc& ioDisc, const QORIPolyMesh& iFlat) {
  constexpr double Much = 4;     // times smaller, in length
  constexpr double Near = 0.05;  // as a share of the size of the disc: a cut so short changes nothing
  std::vector<double> real(ioDisc.mesh->GetMaxVertex() + 1), flat(real.size());
  double allReal = 0, allFlat = 0;
  for (int t = 1, corners[3]; t <= ioDisc.mesh->GetMaxTriangle(); t++) {
    QORMathPoint p[3], q[3];
    if (ioDisc.mesh->GetTriangle(t, corners) != S_OK) continue;
    for (int k = 0; k < 3; k++) ioDisc.mesh->GetPosition(corners[k], p[k]), iFlat.GetPosition(corners[k], q[k]);
    const double one = ((p[1] - p[0]) ^ (p[2] - p[0])).Norm(), other = ((q[1] - q[0]) ^ (q[2] - q[0])).Norm();
    for (const int corner : corners) real[corner] += one, flat[corner] += other;
    allReal += one, allFlat += other;
  }
  const Opener opener(ioDisc);
  const double least = Near * std::sqrt(allReal);
  int worst = 0;
  double most = Much * Much;
  for (size_t v = 1; v < real.size(); v++)
    if (const double shrunk = real[v] * allFlat / std::max(flat[v] * allReal, 1e-300);
        real[v] > 0 && shrunk > most && opener.GetWay(int(v)) > least)
      most = shrunk, worst = int(v);
  if (!worst) return false;
  ioDisc.mesh = CutAlong(*ioDisc.mesh, opener.FindWay(worst));
  return ioDisc.isCut = true;
}
