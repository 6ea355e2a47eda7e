// The distance to the mesh is known exactly at each place. Where it has the wished value runs a closed envelope round
// the whole mesh: it is found in a grid whose cells are refined only there, by cutting each into six tetrahedra, and
// its vertices are then put exactly where they belong. One side of it is kept. Between the two sides of an open mesh
// the envelope bends round the border, and there it is cut.
#include "Envelope.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <map>
#include <unordered_map>

#include "Base/ParallelFor.h"
#include "Base/Progress.h"
#include "Maths/Boxes.h"
#include "Meshes/TriangleTree.h"

class QOREnvelope::Field {
 public:
  Field(const QORIPolyMesh& iMesh, double iDistance);

  double DistanceTo(const QORMathPoint& iPoint) const {
    QORTriangleTree::Hit hit;
    _tree.GetNearest(iPoint, hit);
    return hit.length;
  }
  /// The place on the envelope that is nearest on the way to the mesh.
  QORMathPoint Settled(const QORMathPoint& iPoint) const {
    QORTriangleTree::Hit hit;
    _tree.GetNearest(iPoint, hit);
    return hit.length > 0 ? hit.point + (iPoint - hit.point) * (_size / hit.length) : iPoint;
  }
  /// Way along the envelope from the end of the wished side: positive on that side.
  double WayFromEnd(const QORMathPoint& iPoint, double iMost) const;
  bool IsClosed() const { return !_border; }

 private:
  struct Feature {
    QORMathVector normal;
    bool onBorder;
  };
  const QORIPolyMesh& _mesh;
  QORTriangleTree _tree;
  std::unique_ptr<QORTriangleTree> _border;
  double _size;
  int _side;
  std::vector<QORMathVector> _normals;  // by vertex, weighted by angle
  std::vector<char> _onBorder;

  Feature FeatureAt(const QORTriangleTree::Hit& iHit) const;
  QORMathVector NormalOf(int iTriangle) const {
    const QORTriangleTree::Triangle& triangle = _tree.GetTriangle(iTriangle);
    const QORMathVector normal = (triangle.b - triangle.a) ^ (triangle.c - triangle.a);
    return normal.SquareNorm() > 0 ? normal / normal.Norm() : normal;
  }
};

QOREnvelope::Field::Field(const QORIPolyMesh& iMesh, double iDistance)
    : _mesh(iMesh),
      _tree(iMesh),
      _size(std::abs(iDistance)),
      _side(iDistance < 0 ? -1 : 1),
      _normals(iMesh.GetMaxVertex() + 1),
      _onBorder(_normals.size()) {
  std::vector<QORTriangleTree::Triangle> bars;
  for (int t = 1, corners[3]; t <= iMesh.GetMaxTriangle(); t++) {
    if (iMesh.GetTriangle(t, corners) != S_OK) continue;
    QORMathPoint p[3];
    for (int k = 0; k < 3; k++) iMesh.GetPosition(corners[k], p[k]);
    for (int k = 0; k < 3; k++) {
      const int next = (k + 1) % 3;
      const QORMathVector one = p[next] - p[k], other = p[(k + 2) % 3] - p[k];
      _normals[corners[k]] += NormalOf(t) * std::atan2((one ^ other).Norm(), one * other);
      if (!iMesh.IsBoundaryBar(corners[k], corners[next])) continue;
      _onBorder[corners[k]] = _onBorder[corners[next]] = true;
      bars.push_back({p[k], p[next], p[next], int(bars.size()) + 1});
    }
  }
  if (!bars.empty()) _border = std::make_unique<QORTriangleTree>(std::move(bars));
}

/// Normal at the foot: of the triangle, of both at a bar, of all at a vertex. Only so the sign of a side is always
/// right.
QOREnvelope::Field::Feature QOREnvelope::Field::FeatureAt(const QORTriangleTree::Hit& iHit) const {
  constexpr double Near = 1e-6;  // feet on sharp bars must not pass for inner ones of one side
  const QORTriangleTree::Triangle& triangle = _tree.GetTriangle(iHit.triangle);
  const QORMathPoint p[3] = {triangle.a, triangle.b, triangle.c};
  const QORMathVector normal = (p[1] - p[0]) ^ (p[2] - p[0]);
  int corners[3];
  _mesh.GetTriangle(iHit.triangle, corners);
  std::vector<int> against;  // corners that have no share in the foot
  for (int k = 0; k < 3; k++) {
    const QORMathPoint &a = p[(k + 1) % 3], &b = p[(k + 2) % 3];
    if (((b - a) ^ (iHit.point - a)) * normal <= Near * normal.SquareNorm()) against.push_back(k);
  }
  if (against.empty()) return {NormalOf(iHit.triangle), false};
  if (against.size() > 1) {
    const int vertex = corners[against.size() == 2 ? 3 - against[0] - against[1] : 0];
    return {_normals[vertex], bool(_onBorder[vertex])};
  }
  const int from = corners[(against[0] + 1) % 3], to = corners[(against[0] + 2) % 3];
  QORRawCollint on;
  _mesh.GetTrianglesOnBar(from, to, on);
  QORMathVector sum;
  for (const int other : on) sum += NormalOf(other);
  return {sum, on.Size() == 1};
}

double QOREnvelope::Field::WayFromEnd(const QORMathPoint& iPoint, double iMost) const {
  QORTriangleTree::Hit hit;
  _tree.GetNearest(iPoint, hit);
  const auto [normal, onBorder] = FeatureAt(hit);
  const QORMathVector up = normal * double(_side), way = iPoint - hit.point;
  if (onBorder) return -_size * std::atan2((way ^ up).Norm(), way * up);
  if (way * up < 0) return -M_PI * _size;
  QORTriangleTree::Hit border;
  return _border && _border->GetNearest(hit.point, border, iMost) ? border.length : iMost;
}

/// The steps of one run, in their order.
class QOREnvelope::Grid {
 public:
  Grid(const QOREnvelope& iEnvelope)
      : _cell(iEnvelope._cell),
        _size(std::abs(iEnvelope._distance)),
        _depth(iEnvelope._depth),
        _corner(iEnvelope._corner),
        _field(iEnvelope._mesh, iEnvelope._distance),
        _outwards(iEnvelope._distance > 0) {}
  Result FindCells(const std::function<bool(double)>& iGoesOn);
  void MeasureCorners();
  void March();
  void Settle();
  void Deliver(QORIPolyMesh& ioSkin) const;

 private:
  using Place = std::array<int, 3>;
  const double _cell, _size;
  const int _depth;
  const QORMathPoint _corner;
  const Field _field;
  const bool _outwards;
  std::vector<Place> _cells, _corners;
  std::vector<std::array<int, 8>> _cornersOf;     // by cell
  std::vector<double> _heights;                   // of the corners over the envelope
  std::map<std::pair<int, int>, int> _crossings;  // between two corners
  std::vector<QORMathPoint> _points;
  std::vector<std::array<int, 3>> _triangles;
  std::vector<double> _ways;  // of the points from the end of the wished side

  QORMathPoint At(const Place& iPlace, double iOffset = 0, double iScale = 1) const {
    return _corner + QORMathVector(iPlace[0] + iOffset, iPlace[1] + iOffset, iPlace[2] + iOffset) * (iScale * _cell);
  }
  int Crossing(int iOne, int iOther);
  void Add(int iA, int iB, int iC) {  // seen from outside the envelope
    _triangles.push_back(_outwards ? std::array{iA, iB, iC} : std::array{iA, iC, iB});
  }
  void Agree();
};

/// Cells through which the envelope may run, level by level.
QOREnvelope::Result QOREnvelope::Grid::FindCells(const std::function<bool(double)>& iGoesOn) {
  constexpr size_t Most = 30000000;
  _cells = {{0, 0, 0}};
  for (int level = _depth; level >= 0; level--) {
    const double scale = std::ldexp(1, level), reach = std::sqrt(3.0) / 2 * scale * _cell * (1 + 1e-9);
    std::vector<char> met(_cells.size());
    QORParallelFor(0, _cells.size(),
                   [&](size_t i) { met[i] = std::abs(_field.DistanceTo(At(_cells[i], 0.5, scale)) - _size) <= reach; });
    std::vector<Place> next;
    for (size_t i = 0; i < _cells.size(); i++) {
      const auto& [x, y, z] = _cells[i];
      if (met[i] && !level) next.push_back(_cells[i]);
      for (int k = 0; met[i] && level && k < 8; k++)
        next.push_back({2 * x + (k & 1), 2 * y + (k >> 1 & 1), 2 * z + (k >> 2 & 1)});
    }
    if (next.size() > Most) return TooFine;
    _cells = std::move(next);
    if (!iGoesOn(double(_depth - level) / (_depth + 1))) return Interrupted;
  }
  return Done;
}

void QOREnvelope::Grid::MeasureCorners() {
  const double least = 0.01 * _cell;  // the envelope avoids corners: triangles there would have no area
  std::unordered_map<long long, int> ranks;
  _cornersOf.resize(_cells.size());
  for (size_t i = 0; i < _cells.size(); i++)
    for (int k = 0; k < 8; k++) {
      const Place place{_cells[i][0] + (k & 1), _cells[i][1] + (k >> 1 & 1), _cells[i][2] + (k >> 2 & 1)};
      const long long key =
          (static_cast<long long>(place[0]) << 42) + (static_cast<long long>(place[1]) << 21) + place[2];
      const auto [known, isNew] = ranks.try_emplace(key, int(_corners.size()));
      if (isNew) _corners.push_back(place);
      _cornersOf[i][k] = known->second;
    }
  _heights.resize(_corners.size());
  QORParallelFor(0, _corners.size(), [&](size_t i) {
    const double height = _field.DistanceTo(At(_corners[i])) - _size;
    _heights[i] = std::abs(height) < least ? std::copysign(least, height) : height;
  });
}

int QOREnvelope::Grid::Crossing(int iOne, int iOther) {
  const auto [a, b] = std::minmax(iOne, iOther);
  const auto [known, isNew] = _crossings.try_emplace({a, b}, int(_points.size()));
  if (isNew) {
    const QORMathPoint from = At(_corners[a]), to = At(_corners[b]);
    _points.push_back(from + (to - from) * (_heights[a] / (_heights[a] - _heights[b])));
  }
  return known->second;
}

/// One or two triangles in each tetrahedron that has corners on both sides.
void QOREnvelope::Grid::March() {
  // Corners of a cell by their bits x, y, z; all six turn the same way.
  constexpr int Tetrahedra[6][4] = {{0, 1, 3, 7}, {0, 5, 1, 7}, {0, 3, 2, 7}, {0, 2, 6, 7}, {0, 4, 5, 7}, {0, 6, 4, 7}};
  // Even orders of four, by which of them are inside: those come first, or the one that is alone.
  constexpr int Orders[16][4] = {
      {},           {0, 1, 2, 3}, {1, 0, 3, 2}, {0, 1, 2, 3}, {2, 0, 1, 3}, {0, 2, 3, 1}, {1, 2, 0, 3}, {3, 0, 2, 1},
      {3, 0, 2, 1}, {0, 3, 1, 2}, {1, 3, 2, 0}, {2, 0, 1, 3}, {2, 3, 0, 1}, {1, 0, 3, 2}, {0, 1, 2, 3}, {}};
  for (const std::array<int, 8>& corners : _cornersOf)
    for (const auto& four : Tetrahedra) {
      int inside = 0, count = 0;
      for (int k = 0; k < 4; k++)
        if (_heights[corners[four[k]]] < 0) inside |= 1 << k, count++;
      if (count == 0 || count == 4) continue;
      int ends[4];
      for (int k = 0; k < 4; k++) ends[k] = corners[four[Orders[inside][k]]];
      if (count == 2) {
        const int a = Crossing(ends[0], ends[2]), b = Crossing(ends[0], ends[3]), c = Crossing(ends[1], ends[3]),
                  d = Crossing(ends[1], ends[2]);
        Add(a, b, c), Add(a, c, d);
      } else {
        const int a = Crossing(ends[0], ends[1]), b = Crossing(ends[0], ends[2]), c = Crossing(ends[0], ends[3]);
        count == 1 ? Add(a, b, c) : Add(a, c, b);
      }
    }
}

/// Vertices go where they belong, and tell how far they are on the wished side.
void QOREnvelope::Grid::Settle() {
  _ways.resize(_points.size());
  QORParallelFor(0, _points.size(), [&](size_t i) {
    const QORMathPoint settled = _field.Settled(_points[i]);
    if (settled.DistanceTo(_points[i]) < _cell / 2) _points[i] = settled;
    _ways[i] = _field.WayFromEnd(_points[i], 4 * _cell);
    if (std::abs(_ways[i]) < 0.05 * _cell) _ways[i] = 0;  // no slivers along the cut
  });
  if (_field.IsClosed()) Agree();
}

/// Round a closed mesh each part of the envelope lies on one side as a whole: so a fold in the mesh does no harm.
void QOREnvelope::Grid::Agree() {
  std::vector<int> leaders(_points.size()), votes(_points.size());
  for (size_t i = 0; i < leaders.size(); i++) leaders[i] = int(i);
  auto leaderOf = [&](int i) {
    while (leaders[i] != i) i = leaders[i] = leaders[leaders[i]];
    return i;
  };
  for (const auto& [a, b, c] : _triangles) leaders[leaderOf(b)] = leaderOf(a), leaders[leaderOf(c)] = leaderOf(a);
  for (size_t i = 0; i < _ways.size(); i++) votes[leaderOf(int(i))] += _ways[i] < 0 ? -1 : 1;
  for (size_t i = 0; i < _ways.size(); i++) _ways[i] = votes[leaderOf(int(i))];
}

/// Cuts off what lies beyond the end.
void QOREnvelope::Grid::Deliver(QORIPolyMesh& ioSkin) const {
  std::vector<int> numbers(_points.size());
  std::map<std::pair<int, int>, int> cuts;
  int number;
  for (const std::array<int, 3>& triangle : _triangles) {
    std::vector<int> kept;
    for (int k = 0; k < 3; k++) {
      const int from = triangle[k], to = triangle[(k + 1) % 3];
      if (_ways[from] >= 0) {
        if (!numbers[from]) ioSkin.AddVertex(_points[from], numbers[from]);
        kept.push_back(numbers[from]);
      }
      if (_ways[from] * _ways[to] >= 0) continue;
      const auto [a, b] = std::minmax(from, to);
      int& cut = cuts[{a, b}];
      if (!cut) ioSkin.AddVertex(_points[a] + (_points[b] - _points[a]) * (_ways[a] / (_ways[a] - _ways[b])), cut);
      kept.push_back(cut);
    }
    for (size_t k = 2; k < kept.size(); k++) ioSkin.AddTriangle(kept[0], kept[k - 1], kept[k], number);
  }
  for (const int vertex : numbers)  // where only a corner was on this side
    if (vertex && !ioSkin.IsVertexUsed(vertex)) ioSkin.RemoveVertex(vertex);
}

QOREnvelope::QOREnvelope(const QORIPolyMesh& iMesh, double iDistance, double iCell)
    : _mesh(iMesh), _distance(iDistance) {
  constexpr double Share = 0.6;  // a cell may not reach from one side of the mesh to the other
  _cell = std::min(iCell, Share * std::abs(iDistance));
  QORMathBox box;
  if (iMesh.GetBox(box) != S_OK) return;
  box.Inflate(std::abs(iDistance) + 2 * _cell);
  double x, y, z;
  box.GetSides(x, y, z);
  _depth = int(std::ceil(std::log2(std::max({x, y, z}) / _cell)));
  _corner = box.GetLow();
}

QOREnvelope::Result QOREnvelope::Run(QORIPolyMesh& ioSkin, QORVUXProgressBar* iProgress) const {
  constexpr int Deepest = 20;  // three numbers of a place fit into one key
  if (_depth > Deepest) return TooFine;
  if (!_mesh.GetNbTriangles()) return Done;
  auto goesOn = [&](double done) { return !iProgress || iProgress->SetProgress(done); };
  Grid grid(*this);
  if (const Result result = grid.FindCells([&](double share) { return goesOn(50 * share); })) return result;
  grid.MeasureCorners();
  if (!goesOn(60)) return Interrupted;
  grid.March();
  if (!goesOn(70)) return Interrupted;
  grid.Settle();
  if (!goesOn(90)) return Interrupted;
  grid.Deliver(ioSkin);
  return Done;
}
