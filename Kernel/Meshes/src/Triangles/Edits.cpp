#include "Meshes/Edits.h"

#include <Eigen/Dense>
#include <algorithm>
#include <array>
#include <cmath>
#include <set>

#include "Base/Progress.h"
#include "Meshes/TriangleTree.h"
#include "Triangles/EarClipping.h"

namespace {

QORMathPoint Position(const QORIPolyMesh& iMesh, int iVertex) {
  QORMathPoint point;
  iMesh.GetPosition(iVertex, point);
  return point;
}

QORMathVector Normal(const QORIPolyMesh& iMesh, const int iCorners[3]) {
  const QORMathPoint a = Position(iMesh, iCorners[0]);
  return (Position(iMesh, iCorners[1]) - a) ^ (Position(iMesh, iCorners[2]) - a);
}

/// Triangles around a vertex that hang together across its bars.
int CountFans(const QORIPolyMesh& iMesh, int iVertex) {
  QORRawCollint around;
  iMesh.GetTrianglesAround(iVertex, around);
  std::set<int> left(around.begin(), around.end());
  int fans = 0;
  while (!left.empty()) {
    fans++;
    std::vector<int> reached{*left.begin()};
    left.erase(left.begin());
    while (!reached.empty()) {
      int corners[3];
      iMesh.GetTriangle(reached.back(), corners);
      reached.pop_back();
      for (int corner : corners) {
        if (corner == iVertex) continue;
        QORRawCollint on;
        iMesh.GetTrianglesOnBar(iVertex, corner, on);
        for (int other : on)
          if (left.erase(other)) reached.push_back(other);
      }
    }
  }
  return fans;
}

}  // namespace

long QORPolyMeshChecker::Run() {
  if (!_mesh) return E_FAIL;
  for (QORRawCollint* list :
       {&_unreferenced, &_holeVertices, &_nonManifoldVertices, &_degenerateTriangles, &_duplicates})
    list->Size(0);
  _holeBars = _nonManifoldBars = _degenerateBars = QORPolyBars();
  std::set<int> onHoles;
  std::set<std::array<int, 3>> known;
  for (int t = 1, corners[3]; t <= _mesh->GetMaxTriangle(); t++) {
    if (_mesh->GetTriangle(t, corners) != S_OK) continue;
    std::array<int, 3> sorted{corners[0], corners[1], corners[2]};
    std::sort(sorted.begin(), sorted.end());
    if (!known.insert(sorted).second) _duplicates.Append(t);
    if (_degenerateToo && Normal(*_mesh, corners).SquareNorm() == 0) _degenerateTriangles.Append(t);
    for (int k = 0; k < 3; k++) {
      const int a = corners[k], b = corners[(k + 1) % 3];
      QORRawCollint on;
      _mesh->GetTrianglesOnBar(a, b, on);
      if (_holesToo && on.Size() == 1) _holeBars.Insert(a, b), onHoles.insert(a), onHoles.insert(b);
      if (_nonManifoldBarsToo && on.Size() > 2) _nonManifoldBars.Insert(a, b);
      if (_degenerateToo && Position(*_mesh, a).SquareDistanceTo(Position(*_mesh, b)) == 0)
        _degenerateBars.Insert(a, b);
    }
  }
  for (int v : onHoles) _holeVertices.Append(v);
  for (int v = 1; v <= _mesh->GetMaxVertex(); v++) {
    if (_mesh->IsVertex(v) && !_mesh->IsVertexUsed(v)) _unreferenced.Append(v);
    if (_nonManifoldVerticesToo && _mesh->IsVertexUsed(v) && CountFans(*_mesh, v) > 1) _nonManifoldVertices.Append(v);
  }
  return S_OK;
}

// Holes.

/// At the end of a border bar the next one is found by turning through the triangles: where the border touches itself
/// in a vertex, several bars start there.
long QORPolyGetHolesOper::Run() {
  if (!_mesh) return E_FAIL;
  _loops.clear();
  std::set<std::pair<int, int>> done;  // triangle and side
  auto isBorder = [&](int triangle, int k) {
    int corners[3];
    return _mesh->GetTriangle(triangle, corners) == S_OK && _mesh->IsBoundaryBar(corners[k], corners[(k + 1) % 3]);
  };
  for (int start = 1; start <= _mesh->GetMaxTriangle(); start++)
    for (int side = 0; side < 3; side++) {
      if (!isBorder(start, side) || done.count({start, side})) continue;
      std::vector<int>& loop = _loops.emplace_back();
      int triangle = start, k = side, corners[3], neighbours[3];
      while (done.insert({triangle, k}).second) {
        _mesh->GetTriangle(triangle, corners, neighbours);
        loop.push_back(corners[k]);
        const int pivot = corners[(k + 1) % 3];
        for (k = (k + 1) % 3; !isBorder(triangle, k);) {
          const int next = neighbours[k];
          if (!next) return E_FAIL;  // more than two triangles meet there: the border has no one way on
          const int across = corners[(k + 1) % 3];
          triangle = next;
          _mesh->GetTriangle(triangle, corners, neighbours);
          k = 0;
          while (corners[k] != pivot) k++;
          if (corners[(k + 1) % 3] == across) return E_FAIL;  // neighbours of opposite senses
        }
      }
    }
  return S_OK;
}

/// Triangles between the vertices of a loop, turned as those around it.
static std::vector<std::array<int, 3>> Span(const QORIPolyMesh& iMesh, const std::vector<int>& iLoop) {
  const QORMathPoint origin = Position(iMesh, iLoop[0]);
  QORMathVector normal;
  for (size_t i = 0; i < iLoop.size(); i++)  // the loop runs against what fills it
    normal += (Position(iMesh, iLoop[(i + 1) % iLoop.size()]) - origin) ^ (Position(iMesh, iLoop[i]) - origin);
  if (normal.SquareNorm() == 0) return {};
  const QORMathVector x =
      QORMathDirection(std::abs(normal[0]) < 0.6 * normal.Norm() ? normal ^ QORMathI : normal ^ QORMathJ);
  const QORMathVector y = QORMathDirection(normal ^ x);
  std::vector<gp_XY> places;
  std::vector<int> ranks;
  for (int vertex : iLoop) {
    const QORMathVector way = Position(iMesh, vertex) - origin;
    ranks.push_back(int(places.size()));
    places.push_back({way * x, way * y});
  }
  std::vector<std::array<int, 3>> triangles = QORClipEars(places, {ranks});
  for (auto& corners : triangles)
    for (int& corner : corners) corner = iLoop[corner];
  return triangles;
}

/// Where the mesh already has a bar between two vertices of the loop, all triangles meet in a new vertex instead.
static bool FillLoop(QORIPolyMesh& ioMesh, const std::vector<int>& iLoop) {
  if (std::set<int>(iLoop.begin(), iLoop.end()).size() < iLoop.size()) return false;  // it touches itself
  std::set<std::pair<int, int>> bars;
  for (size_t i = 0; i < iLoop.size(); i++) bars.insert(std::minmax(iLoop[i], iLoop[(i + 1) % iLoop.size()]));
  std::vector<std::array<int, 3>> triangles = Span(ioMesh, iLoop);
  auto isDoubled = [&](int a, int b) {
    QORRawCollint on;
    ioMesh.GetTrianglesOnBar(a, b, on);
    return on.Size() && !bars.count(std::minmax(a, b));
  };
  if (triangles.empty() || std::any_of(triangles.begin(), triangles.end(), [&](const std::array<int, 3>& corners) {
        return isDoubled(corners[0], corners[1]) || isDoubled(corners[1], corners[2]) ||
               isDoubled(corners[2], corners[0]);
      })) {
    QORMathVector sum;
    for (int vertex : iLoop) sum += Position(ioMesh, vertex) - Position(ioMesh, iLoop[0]);
    int middle;
    ioMesh.AddVertex(Position(ioMesh, iLoop[0]) + sum / double(iLoop.size()), middle);
    triangles.clear();
    for (size_t i = 0; i < iLoop.size(); i++) triangles.push_back({iLoop[(i + 1) % iLoop.size()], iLoop[i], middle});
  }
  int number;
  for (const auto& [a, b, c] : triangles) ioMesh.AddTriangle(a, b, c, number);
  return true;
}

long QORPolyFillAllHolesOper::Run() {
  QORPolyGetHolesOper holes(_mesh);
  if (const long failed = holes.Run()) return failed;
  int longest = 0;
  double most = -1;
  for (int i = 1; i <= holes.GetNbHoles(); i++) {
    const std::vector<int>& loop = holes.GetHole(i);
    double length = 0;
    for (size_t k = 0; k < loop.size(); k++)
      length += Position(*_mesh, loop[k]).DistanceTo(Position(*_mesh, loop[(k + 1) % loop.size()]));
    if (length > most) most = length, longest = i;
  }
  long result = S_OK;
  _left = longest > 0;
  for (int i = 1; i <= holes.GetNbHoles(); i++) {
    if (_progress && !_progress->SetProgress(i, holes.GetNbHoles())) return E_ABORT;
    if (i != longest && !FillLoop(*_mesh, holes.GetHole(i))) _left++, result = E_FAIL;
  }
  return result;
}

// Components.

void QORPolyAttributeDomains::GetTriangles(int iRank, QORRawCollint& ioTriangles) const {
  if (iRank < 1 || iRank > GetNbDomains()) QORRaiseBadPosition(__LINE__);
  for (int triangle : _domains[iRank - 1]) ioTriangles.Append(triangle);
}

long QORPolyMeshComponentOper::Run() {
  if (!_mesh) return E_FAIL;
  _domains._domains.clear();
  std::vector<char> known(_mesh->GetMaxTriangle() + 1);
  for (int start = 1; start <= _mesh->GetMaxTriangle(); start++) {
    if (!_mesh->IsTriangle(start) || known[start]) continue;
    std::vector<int>& domain = _domains._domains.emplace_back();
    domain.push_back(start), known[start] = true;
    for (size_t i = 0; i < domain.size(); i++) {
      int corners[3];
      _mesh->GetTriangle(domain[i], corners);
      for (int k = 0; k < 3; k++) {
        QORRawCollint on;
        _mesh->GetTrianglesOnBar(corners[k], corners[(k + 1) % 3], on);
        for (int other : on)
          if (!known[other]) known[other] = true, domain.push_back(other);
      }
    }
    std::sort(domain.begin(), domain.end());
  }
  return S_OK;
}

// Smoothing.

/// Vertices of the border have only their neighbours along it, and none at its corners, which would be cut off.
static std::vector<QORRawCollint> GetPullers(const QORIPolyMesh& iMesh, std::vector<char>& oOnBorder) {
  constexpr double LeastCosine = 0.87;  // of the turn: 30 degrees
  std::vector<QORRawCollint> pullers(iMesh.GetMaxVertex() + 1);
  oOnBorder.assign(pullers.size(), false);
  for (int v = 1; v <= iMesh.GetMaxVertex(); v++) {
    if (!iMesh.IsVertexUsed(v)) continue;
    QORRawCollint all, along;
    iMesh.GetVerticesAround(v, all);
    for (int other : all)
      if (iMesh.IsBoundaryBar(v, other)) along.Append(other);
    oOnBorder[v] = along.Size() > 0;
    if (!oOnBorder[v]) pullers[v] = all;
    if (along.Size() != 2) continue;
    const QORMathVector in = Position(iMesh, v) - Position(iMesh, along[1]);
    const QORMathVector out = Position(iMesh, along[2]) - Position(iMesh, v);
    if (in * out > LeastCosine * in.Norm() * out.Norm()) pullers[v] = along;
  }
  return pullers;
}

/// The border as it is, to slide on: bars are triangles without area.
static std::vector<QORTriangleTree::Triangle> GetBorder(const QORIPolyMesh& iMesh) {
  std::vector<QORTriangleTree::Triangle> bars;
  for (int t = 1, corners[3]; t <= iMesh.GetMaxTriangle(); t++)
    for (int k = 0; k < 3 && iMesh.GetTriangle(t, corners) == S_OK; k++) {
      const int a = corners[k], b = corners[(k + 1) % 3];
      if (!iMesh.IsBoundaryBar(a, b)) continue;
      const QORMathPoint end = Position(iMesh, b);
      bars.push_back({Position(iMesh, a), end, end, int(bars.size()) + 1});
    }
  return bars;
}

long QORPolyMeshMeanFilterOper::Run() {
  if (!_mesh) return E_FAIL;
  _deviation = 0;
  std::vector<char> onBorder;
  const std::vector<QORRawCollint> pullers = GetPullers(*_mesh, onBorder);
  const QORTriangleTree border(GetBorder(*_mesh));
  std::vector<QORMathPoint> starts(pullers.size());
  for (size_t v = 1; v < starts.size(); v++) starts[v] = Position(*_mesh, int(v));
  std::vector<QORMathPoint> places = starts, targets = starts;
  for (int pass = 0; pass < _passes; pass++) {
    if (_progress && !_progress->SetProgress(pass, _passes)) return E_ABORT;
    double moved = 0;
    for (size_t v = 1; v < places.size(); v++) {
      if (!pullers[v].Size()) continue;
      QORMathVector move;
      for (int other : pullers[v]) move += places[other] - places[v];
      QORMathPoint target = places[v] + move / double(pullers[v].Size());
      QORTriangleTree::Hit hit;
      if (onBorder[v] && border.GetNearest(target, hit)) target = hit.point;
      const QORMathVector whole = target - starts[v];
      if (whole.Norm() > _most) target = onBorder[v] ? places[v] : starts[v] + whole * (_most / whole.Norm());
      targets[v] = target;
      moved = std::max(moved, target.DistanceTo(places[v]));
    }
    places = targets;
    if (moved <= _stop) break;
  }
  for (size_t v = 1; v < places.size(); v++) {
    if (!pullers[v].Size()) continue;
    _mesh->SetPosition(int(v), places[v]);
    _deviation = std::max(_deviation, starts[v].DistanceTo(places[v]));
  }
  return S_OK;
}

// Curvature.

/// In a frame on the normal the surface is z = a x² + b xy + c y² + d x + e y near the vertex.
long QORPolyMeshCurvatureComputer::Compute(int iVertex) {
  if (!_mesh) return E_FAIL;
  QORRawCollint ring, triangles;
  if (_mesh->GetVerticesAround(iVertex, ring) != S_OK || !ring.Size()) return E_FAIL;
  std::set<int> near(ring.begin(), ring.end());
  for (int v : ring) {
    QORRawCollint second;
    _mesh->GetVerticesAround(v, second);
    near.insert(second.begin(), second.end());
  }
  near.erase(iVertex);
  if (near.size() < 5) return E_FAIL;

  QORMathVector normal;
  _mesh->GetTrianglesAround(iVertex, triangles);
  for (int triangle : triangles) {
    int corners[3];
    _mesh->GetTriangle(triangle, corners);
    normal += Normal(*_mesh, corners);
  }
  if (normal.SquareNorm() == 0) return E_FAIL;
  normal = normal / (_intoMatter ? normal.Norm() : -normal.Norm());  // into the matter
  const QORMathVector x = QORMathDirection(std::abs(normal[0]) < 0.6 ? normal ^ QORMathI : normal ^ QORMathJ);
  const QORMathVector y = normal ^ x;
  const QORMathPoint origin = Position(*_mesh, iVertex);
  double size = 0;
  for (int v : near) size = std::max(size, origin.DistanceTo(Position(*_mesh, v)));
  if (size == 0) return E_FAIL;

  Eigen::MatrixXd matrix(near.size(), 5);
  Eigen::VectorXd heights(near.size());
  int row = 0;
  for (int v : near) {
    const QORMathVector way = (Position(*_mesh, v) - origin) / size;
    const double u = way * x, w = way * y;
    matrix.row(row) << u * u, u * w, w * w, u, w;
    heights[row++] = way * normal;
  }
  const Eigen::VectorXd fit = matrix.colPivHouseholderQr().solve(heights);
  const double d = fit[3], e = fit[4], root = std::sqrt(1 + d * d + e * e);
  Eigen::Matrix2d first, second;
  first << 1 + d * d, d * e, d * e, 1 + e * e;
  second << 2 * fit[0], fit[1], fit[1], 2 * fit[2];
  const Eigen::GeneralizedSelfAdjointEigenSolver<Eigen::Matrix2d> solver(second / (root * size), first);
  if (!solver.eigenvalues().allFinite()) return E_FAIL;
  _curvatures[0] = solver.eigenvalues()[1], _curvatures[1] = solver.eigenvalues()[0];
  return S_OK;
}
