/*
 * Checks a shared triangle mesh for defects, finds and fills its holes, splits it into connected
 * parts, smooths it and measures its curvature at a vertex. Vertices and triangles count from 1
 * and numbers may be out of use, so the loops run to the highest number and skip the dead ones.
 * Filling first has all border loops collected from the untouched mesh, then adds triangles along
 * them. Checks, hole search and parts only read the mesh, while filling and smoothing change it in
 * place. The operators keep their results in members, which a new run replaces.
 */
#include "Meshes/Edits.h"

#include <Eigen/Dense>
#include <algorithm>
#include <array>
#include <cmath>
#include <set>

namespace {

// The status is dropped, so callers pass only numbers that the mesh itself gave them or that they
// tested.
QORMathPoint Position(const QORIPolyMesh& iMesh, int iVertex) {
  QORMathPoint point;
  iMesh.GetPosition(iVertex, point);
  return point;
}

// Not of unit length: it is twice the area long. Sums of it therefore weigh large triangles more,
// and it is zero for a triangle without area.
QORMathVector Normal(const QORIPolyMesh& iMesh, const int iCorners[3]) {
  const QORMathPoint a = Position(iMesh, iCorners[0]);
  return (Position(iMesh, iCorners[1]) - a) ^ (Position(iMesh, iCorners[2]) - a);
}

/// Triangles around a vertex that hang together across its bars.
int CountFans(const QORIPolyMesh& iMesh, int iVertex) {
  // Floods from one triangle to the next over the bars that end in the vertex; each new start is
  // one more fan. Two cones that touch only at their tips give 2.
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
        // The other two corners give the two bars of this triangle that end in the vertex. The
        // side opposite to it must not lead on.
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
  // A border vertex ends at least two border bars; the set lists it once, and in rising order.
  std::set<int> onHoles;
  std::set<std::array<int, 3>> known;
  for (int t = 1, corners[3]; t <= _mesh->GetMaxTriangle(); t++) {
    if (_mesh->GetTriangle(t, corners) != S_OK) continue;
    // Sorting makes the key independent of first corner and sense: 4, 7, 2 and 7, 4, 2 both become
    // 2, 4, 7. The first such triangle is not reported, only those after it.
    std::array<int, 3> sorted{corners[0], corners[1], corners[2]};
    std::sort(sorted.begin(), sorted.end());
    if (!known.insert(sorted).second) _duplicates.Append(t);
    // Compared with exact zero, so a very thin triangle still passes.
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
  // Sides are marked, not vertices, because a border may pass through the same vertex twice.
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
        // Only the start of each side is kept, so the loop runs in the sense of the triangles
        // along it.
        loop.push_back(corners[k]);
        const int pivot = corners[(k + 1) % 3];
        // Turns about the end of the bar. In triangle 1, 2, 3 with border 1–2 the pivot is 2; if
        // 2–3 is an inner bar, the neighbour 3, 2, 5 is entered and its side 2–5 tried next.
        for (k = (k + 1) % 3; !isBorder(triangle, k);) {
          const int next = neighbours[k];
          if (!next) return E_FAIL;  // more than two triangles meet there: the border has no one way on
          triangle = next;
          _mesh->GetTriangle(triangle, corners, neighbours);
          k = 0;
          while (corners[k] != pivot) k++;
        }
        if (corners[k] != pivot) return E_FAIL;  // neighbours of opposite senses
      }
    }
  return S_OK;
}

/// Clips the roundest corner again and again, but never along a bar that the mesh has already.
static bool FillLoop(QORIPolyMesh& ioMesh, std::vector<int> iLoop) {
  // A loop of n corners takes n − 2 triangles. When it fails halfway, those added so far stay in
  // the mesh.
  while (iLoop.size() > 2) {
    const size_t n = iLoop.size();
    size_t best = n;
    double most = -1;
    for (size_t i = 0; i < n; i++) {
      const int a = iLoop[(i + n - 1) % n], b = iLoop[i], c = iLoop[(i + 1) % n];
      QORRawCollint on;
      ioMesh.GetTrianglesOnBar(a, c, on);
      // With three corners left, a–c is the last side of the hole and must exist already. Before
      // that, a new triangle on an existing bar could become the third one there.
      if (a == c || (n > 3 && on.Size())) continue;
      const QORMathPoint pa = Position(ioMesh, a), pb = Position(ioMesh, b), pc = Position(ioMesh, c);
      const double sides = pa.SquareDistanceTo(pb) + pb.SquareDistanceTo(pc) + pc.SquareDistanceTo(pa);
      // Twice the area over the sum of the squared sides: 0.29 for equal sides, 0.25 for half a
      // square, 0 for a flat corner, which is still taken when there is no better one.
      const double roundness = sides > 0 ? ((pb - pa) ^ (pc - pa)).Norm() / sides : 0;
      if (roundness > most) most = roundness, best = i;
    }
    int number;
    // Against the sense of the loop: where the triangle at the border runs from 1 to 2, the new
    // one must run from 2 to 1 to face the same way.
    if (best == n || ioMesh.AddTriangle(iLoop[(best + 1) % n], iLoop[best], iLoop[(best + n - 1) % n], number) != S_OK)
      return false;
    if (n == 3) return true;
    iLoop.erase(iLoop.begin() + best);
  }
  return false;
}

// The longest loop counts as the outer border and stays open, even when it is the only one.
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
  // Starts at 1 for the loop left open, or 0 without any border. A hole that fails adds one, and
  // the others are still filled.
  _left = longest > 0;
  for (int i = 1; i <= holes.GetNbHoles(); i++)
    if (i != longest && !FillLoop(*_mesh, holes.GetHole(i))) _left++, result = E_FAIL;
  return result;
}

// Components.

void QORPolyAttributeDomains::GetTriangles(int iRank, QORRawCollint& ioTriangles) const {
  if (iRank < 1 || iRank > GetNbDomains()) QORRaiseBadPosition(__LINE__);
  // Appends without clearing the caller's list.
  for (int triangle : _domains[iRank - 1]) ioTriangles.Append(triangle);
}

// Triangles belong together when they share a bar; a common vertex alone does not join them.
long QORPolyMeshComponentOper::Run() {
  if (!_mesh) return E_FAIL;
  _domains._domains.clear();
  std::vector<char> known(_mesh->GetMaxTriangle() + 1);
  for (int start = 1; start <= _mesh->GetMaxTriangle(); start++) {
    if (!_mesh->IsTriangle(start) || known[start]) continue;
    std::vector<int>& domain = _domains._domains.emplace_back();
    domain.push_back(start), known[start] = true;
    // The domain is also the queue and grows during the loop, hence the index: iterators would not
    // survive its growth.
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

long QORPolyMeshMeanFilterOper::Run() {
  if (!_mesh) return E_FAIL;
  _deviation = 0;
  const int count = _mesh->GetMaxVertex();
  // New places are gathered here and written only after the whole pass, so the result does not
  // depend on the order of the vertices.
  std::vector<QORMathPoint> starts(count + 1), targets(count + 1);
  std::vector<QORRawCollint> around(count + 1);
  std::vector<char> border(count + 1);
  for (int v = 1; v <= count; v++) {
    if (!_mesh->IsVertexUsed(v)) continue;
    starts[v] = Position(*_mesh, v);
    border[v] = _mesh->IsBoundaryVertex(v);
    QORRawCollint all;
    // A border vertex listens only to its neighbours along the border; inner ones would pull the
    // border inwards.
    _mesh->GetVerticesAround(v, all);
    for (int other : all)
      if (!border[v] || _mesh->IsBoundaryBar(v, other)) around[v].Append(other);
  }
  for (int pass = 0; pass < _passes; pass++) {
    double moved = 0;
    for (int v = 1; v <= count; v++) {
      if (!around[v].Size()) continue;
      const QORMathPoint from = Position(*_mesh, v);
      QORMathVector move;
      for (int other : around[v]) move += Position(*_mesh, other) - from;
      move /= around[v].Size();
      if (border[v]) {  // along the border only, and not at its corners, where it would be cut off
        const QORMathVector along =
            around[v].Size() == 2 ? Position(*_mesh, around[v][2]) - Position(*_mesh, around[v][1]) : QORMathVector();
        // Keeps the part of the move along the chord between both neighbours: a move of (1, 1, 0)
        // with a chord of (2, 0, 0) becomes (1, 0, 0). Without exactly two neighbours the vertex
        // stays.
        move = along.SquareNorm() > 0 ? along * (move * along / along.SquareNorm()) : QORMathVector();
      }
      // Measured from the place before the first pass, so that many passes together cannot exceed
      // the limit. With a limit of 2, a way of 3 is cut to two thirds.
      const QORMathVector whole = from + move - starts[v];
      targets[v] = whole.Norm() > _most ? starts[v] + whole * (_most / whole.Norm()) : from + move;
      moved = std::max(moved, targets[v].DistanceTo(from));
    }
    for (int v = 1; v <= count; v++)
      if (around[v].Size()) _mesh->SetPosition(v, targets[v]);
    if (moved <= _stop) break;
  }
  for (int v = 1; v <= count; v++)
    if (around[v].Size()) _deviation = std::max(_deviation, starts[v].DistanceTo(Position(*_mesh, v)));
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
  // The fit has five unknowns; there is no constant term, as the surface runs through the vertex
  // itself.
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
  // Takes an axis well off the normal: the product is at least 0.8 long with the first axis, 0.6
  // with the second, and so never near zero.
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
    // Lengths in units of the farthest neighbour keep the columns of the matrix comparable for any
    // size of mesh.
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
  // Principal curvatures solve second · v = k · first · v, and dividing by the size undoes the
  // scaling. For a radius of 10 and a size of 2 the fit gives a = c = 0.1, hence 0.2 / 2 = 0.1.
  const Eigen::GeneralizedSelfAdjointEigenSolver<Eigen::Matrix2d> solver(second / (root * size), first);
  if (!solver.eigenvalues().allFinite()) return E_FAIL;
  // The solver sorts upwards, so the greater value, by sign, comes first.
  _curvatures[0] = solver.eigenvalues()[1], _curvatures[1] = solver.eigenvalues()[0];
  return S_OK;
}
