/*
 * Turns the places where a function is zero into triangles. Run splits a cube into ever smaller
 * cells, keeps those that the nearness test lets through, measures the function at their corners
 * and marches through them. That fills the points and triangles, while the working tables are
 * emptied. Afterwards a caller may move the points and give each one a value. Deliver then appends
 * the part where these values are not negative to a mesh.
 */
#include "Fields/NarrowGrid.h"

#include <algorithm>
#include <cmath>

#include "Base/ParallelFor.h"
#include "Maths/Boxes.h"
#include "Meshes/PolyMesh.h"

QORNarrowGrid::QORNarrowGrid(const QORMathBox& iBox, double iCell) : _cell(iCell), _corner(iBox.GetLow()) {
  double x, y, z;
  iBox.GetSides(x, y, z);
  // Rounded up to a power of two: a longest side of 10 with cells of 3 gives depth 2, so 4 cells
  // or 12.
  _depth = std::max(0, int(std::ceil(std::log2(std::max({x, y, z}) / iCell))));
}

QORNarrowGrid::Result QORNarrowGrid::Run(const Nearness& iIsNear, const Function& iFunction, const Progress& iGoesOn) {
  constexpr int Deepest = 20;  // three numbers of a place fit into one key
  if (!(_cell > 0) || _depth > Deepest) return TooFine;
  if (const Result result = FindCells(iIsNear, [&](double share) { return iGoesOn(0.6 * share); })) return result;
  MeasureCorners(iFunction);
  if (!iGoesOn(0.8)) return Interrupted;
  March();
  return iGoesOn(1) ? Done : Interrupted;
}

/// Cells through which the surface may run, level by level.
QORNarrowGrid::Result QORNarrowGrid::FindCells(const Nearness& iIsNear, const Progress& iGoesOn) {
  constexpr size_t Most = 30000000;
  _cells = {{0, 0, 0}};
  for (int level = _depth; level >= 0; level--) {
    // Half the diagonal of a cube at this level, with a trifle for rounding: cells of 1 at level 2
    // give 3.46. A cube that fails the test is dropped with all that it holds, so the test must
    // say yes whenever the surface may come within reach of the middle.
    const double scale = std::ldexp(1, level), reach = std::sqrt(3.0) / 2 * scale * _cell * (1 + 1e-9);
    std::vector<char> met(_cells.size());
    QORParallelFor(0, _cells.size(), [&](size_t i) { met[i] = iIsNear(At(_cells[i], 0.5, scale), reach); });
    std::vector<Place> next;
    for (size_t i = 0; i < _cells.size(); i++) {
      const auto& [x, y, z] = _cells[i];
      if (met[i] && !level) next.push_back(_cells[i]);
      // Numbers double with each finer level: 3 becomes 6 or 7 along each axis.
      for (int k = 0; met[i] && level && k < 8; k++)
        next.push_back({2 * x + (k & 1), 2 * y + (k >> 1 & 1), 2 * z + (k >> 2 & 1)});
    }
    if (next.size() > Most) return TooFine;
    _cells = std::move(next);
    if (!iGoesOn(double(_depth - level) / (_depth + 1))) return Interrupted;
  }
  return Done;
}

void QORNarrowGrid::MeasureCorners(const Function& iFunction) {
  const double least = 0.01 * _cell;  // the surface avoids corners: triangles there would have no area
  std::unordered_map<long long, int> ranks;
  ranks.reserve(2 * _cells.size());
  _cornersOf.resize(_cells.size());
  for (size_t i = 0; i < _cells.size(); i++)
    for (int k = 0; k < 8; k++) {
      const Place place{_cells[i][0] + (k & 1), _cells[i][1] + (k >> 1 & 1), _cells[i][2] + (k >> 2 & 1)};
      // Each number takes 21 bits. Corners run up to 2 ^ 20, one more than cells, and still fit.
      const long long key =
          (static_cast<long long>(place[0]) << 42) + (static_cast<long long>(place[1]) << 21) + place[2];
      const auto [known, isNew] = ranks.try_emplace(key, int(_corners.size()));
      if (isNew) _corners.push_back(place);
      _cornersOf[i][k] = known->second;
    }
  _heights.resize(_corners.size());
  QORParallelFor(0, _corners.size(), [&](size_t i) {
    const double height = iFunction(At(_corners[i]));
    // As no height is zero, the heights at both ends of a crossed edge differ by at least twice
    // this least value, and Crossing can divide by the difference.
    _heights[i] = std::abs(height) < least ? std::copysign(least, height) : height;
  });
}

int QORNarrowGrid::Crossing(int iOne, int iOther) {
  // Cells that share an edge must get the same point, or the surface would fall apart into loose
  // triangles. Heights of -1 and 3 put it at -1 / (-1 - 3), a quarter of the way from the first
  // corner.
  const auto [a, b] = std::minmax(iOne, iOther);
  const auto [known, isNew] = _crossings.try_emplace((static_cast<long long>(a) << 32) + b, int(points.size()));
  if (isNew) {
    const QORMathPoint from = At(_corners[a]), to = At(_corners[b]);
    points.push_back(from + (to - from) * (_heights[a] / (_heights[a] - _heights[b])));
  }
  return known->second;
}

/// One or two triangles in each tetrahedron that has corners on both sides.
void QORNarrowGrid::March() {
  // Corners of a cell by their bits x, y, z; all six turn the same way.
  constexpr int Tetrahedra[6][4] = {{0, 1, 3, 7}, {0, 5, 1, 7}, {0, 3, 2, 7}, {0, 2, 6, 7}, {0, 4, 5, 7}, {0, 6, 4, 7}};
  // Even orders of four, by which of them are inside: those come first, or the one that is alone.
  constexpr int Orders[16][4] = {
      {},           {0, 1, 2, 3}, {1, 0, 3, 2}, {0, 1, 2, 3}, {2, 0, 1, 3}, {0, 2, 3, 1}, {1, 2, 0, 3}, {3, 0, 2, 1},
      {3, 0, 2, 1}, {0, 3, 1, 2}, {1, 3, 2, 0}, {2, 0, 1, 3}, {2, 3, 0, 1}, {1, 0, 3, 2}, {0, 1, 2, 3}, {}};
  // Opposite faces of a cell are split along the same diagonal, such as 0-6 and 1-7, so the
  // triangles of neighbours meet edge to edge.
  for (const std::array<int, 8>& corners : _cornersOf)
    for (const auto& four : Tetrahedra) {
      int inside = 0, count = 0;
      for (int k = 0; k < 4; k++)
        if (_heights[corners[four[k]]] < 0) inside |= 1 << k, count++;
      if (count == 0 || count == 4) continue;
      int ends[4];
      // If corners 0 and 3 are inside, the bits give 9 and the order 0, 3, 1, 2. The four
      // crossings then follow each other round the section, 0-1, 0-2, 3-2, 3-1, and it can be
      // split from the first one.
      for (int k = 0; k < 4; k++) ends[k] = corners[four[Orders[inside][k]]];
      if (count == 2) {
        const int a = Crossing(ends[0], ends[2]), b = Crossing(ends[0], ends[3]), c = Crossing(ends[1], ends[3]),
                  d = Crossing(ends[1], ends[2]);
        triangles.push_back({a, b, c}), triangles.push_back({a, c, d});
      } else {
        const int a = Crossing(ends[0], ends[1]), b = Crossing(ends[0], ends[2]), c = Crossing(ends[0], ends[3]);
        // With three inside, the lone corner is outside and the turn is reversed. So all triangles
        // face from negative heights to positive ones.
        triangles.push_back(count == 1 ? std::array{a, b, c} : std::array{a, c, b});
      }
    }
  _crossings.clear(), _cornersOf.clear(), _heights.clear(), _corners.clear(), _cells.clear();
}

bool QORNarrowGrid::IsClosed() const {
  std::unordered_map<long long, int> open;  // sides by their ends, with the balance of both senses
  for (const std::array<int, 3>& triangle : triangles)
    for (int k = 0; k < 3; k++) {
      const auto [a, b] = std::minmax(triangle[k], triangle[(k + 1) % 3]);
      const auto side = open.try_emplace((static_cast<long long>(a) << 32) + b).first;
      // A side run through as often one way as the other drops out; what remains is a rim. A grid
      // without triangles counts as closed.
      if (!(side->second += a == triangle[k] ? 1 : -1)) open.erase(side);
    }
  return open.empty();
}

void QORNarrowGrid::Deliver(const std::vector<double>& iValues, bool iTurned, QORIPolyMesh& ioMesh) const {
  std::vector<int> numbers(points.size());
  std::unordered_map<long long, int> cuts;
  int number;
  for (std::array<int, 3> triangle : triangles) {
    if (iTurned) std::swap(triangle[1], triangle[2]);
    int kept[4], count = 0;
    for (int k = 0; k < 3; k++) {
      const int from = triangle[k], to = triangle[(k + 1) % 3];
      if (iValues[from] >= 0) {
        // Number 0 stands for a point not yet added, so triangles share their vertices in the mesh
        // too.
        if (!numbers[from]) ioMesh.AddVertex(points[from], numbers[from]);
        kept[count++] = numbers[from];
      }
      // A corner with value 0 is kept itself and needs no cut beside it.
      if (iValues[from] * iValues[to] >= 0) continue;
      const auto [a, b] = std::minmax(from, to);
      int& cut = cuts[(static_cast<long long>(a) << 32) + b];
      if (!cut) ioMesh.AddVertex(points[a] + (points[b] - points[a]) * (iValues[a] / (iValues[a] - iValues[b])), cut);
      kept[count++] = cut;
    }
    // Values 1, 1, -1 keep two corners and add two cuts, which makes two triangles. Fewer than
    // three places make none.
    for (int k = 2; k < count; k++) ioMesh.AddTriangle(kept[0], kept[k - 1], kept[k], number);
  }
  for (const int vertex : numbers)  // where only a corner was on this side
    if (vertex && !ioMesh.IsVertexUsed(vertex)) ioMesh.RemoveVertex(vertex);
}
