#include "SkinBorders.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <queue>
#include <set>

#include "Topology/Body.h"
#include "Topology/Queries.h"

SkinBorders::SkinBorders(const UnfoldMesh& iMesh, QORBody* iBody) : _mesh(iMesh), _body(iBody) {
  MeasureAngles();
  FindLoops();
  Judge();
}

/// Follows the triangles round each vertex from one border side to the next: where borders touch they stay apart.
void SkinBorders::FindLoops() {
  std::map<std::pair<int, int>, int> cornerAt;  // that begins a side, by the ends of the side
  for (int t = 0; t < _mesh.GetNbTriangles(); t++)
    for (int k = 0; k < 3; k++)
      cornerAt[{_mesh.triangles[size_t(t)][k], _mesh.triangles[size_t(t)][(k + 1) % 3]}] = 3 * t + k;
  auto vertexAt = [&](int corner) { return _mesh.triangles[size_t(corner / 3)][corner % 3]; };
  auto next = [](int corner) { return corner % 3 == 2 ? corner - 2 : corner + 1; };

  struct Loop {
    std::vector<int> vertices;
    double turn = 0, length = 0;
  };
  std::vector<Loop> loops;
  std::set<int> taken;
  for (const auto& [ends, first] : cornerAt) {
    if (taken.count(first) || cornerAt.count({ends.second, ends.first})) continue;
    Loop& loop = loops.emplace_back();
    for (int corner = first; taken.insert(corner).second;) {
      loop.vertices.push_back(vertexAt(corner));
      loop.length += _mesh.sides[size_t(corner)];
      corner = next(corner);  // the end of this side
      double angle = _angles[size_t(corner)];
      for (auto across = cornerAt.find({vertexAt(next(corner)), vertexAt(corner)}); across != cornerAt.end();
           across = cornerAt.find({vertexAt(next(corner)), vertexAt(corner)})) {
        corner = next(across->second);
        angle += _angles[size_t(corner)];
      }
      loop.turn += M_PI - angle;
    }
  }
  std::stable_sort(loops.begin(), loops.end(),
                   [](const Loop& a, const Loop& b) { return a.length > b.length * (1 + 1e-9); });
  for (const Loop& loop : loops) _loops.push_back(loop.vertices), _turns.push_back(loop.turn / (2 * M_PI));
}

void SkinBorders::MeasureAngles() {
  for (size_t t = 0; t < _mesh.triangles.size(); t++)
    for (size_t k = 0; k < 3; k++) {
      const double a = _mesh.sides[3 * t + k], b = _mesh.sides[3 * t + (k + 2) % 3];
      const double opposite = _mesh.sides[3 * t + (k + 1) % 3];
      const double cosine = (a * a + b * b - opposite * opposite) / (2 * a * b);
      _angles.push_back(a * b > 0 ? std::acos(std::clamp(cosine, -1.0, 1.0)) : 0);
    }
}

void SkinBorders::Judge() {
  constexpr double Turn = 2 * M_PI, Noise = 0.01;  // the mesh tells curvature no better
  std::vector<double> angles(size_t(_mesh.GetNbVertices()), 0);
  for (size_t corner = 0; corner < _angles.size(); corner++)
    angles[size_t(_mesh.triangles[corner / 3][corner % 3])] += _angles[corner];
  std::vector<char> onBorder(angles.size(), false);
  for (const std::vector<int>& loop : _loops)
    for (const int vertex : loop) onBorder[size_t(vertex)] = true;
  double bend = 0, sum = 0;
  for (size_t v = 0; v < angles.size(); v++)
    if (!onBorder[v]) bend += std::abs(Turn - angles[v]) / Turn, sum += (Turn - angles[v]) / Turn;
  // Bends and turns of a shell with b borders and h handles sum up to 2 - 2 h - b.
  for (const double turn : _turns) sum += turn;
  _hasHandle = std::lround(2 - double(_loops.size()) - sum) > 0;

  double hidden = 0;
  int outer = -1;
  for (size_t i = 0; i < _turns.size(); i++)
    if (_turns[i] > 0.5 && (outer < 0 || _turns[i] > _turns[size_t(outer)])) outer = int(i);
  for (size_t i = 0; i < _turns.size(); i++) {
    const bool isHole = _turns[i] < -0.5;
    _isWrong.push_back(int(i) != outer && !isHole);
    if (isHole) hidden += std::abs(_turns[i] + 1);
  }
  const bool hasWrong = std::count(_isWrong.begin(), _isWrong.end(), true) > 0;
  const bool hidesTooMuch = outer >= 0 && hidden > bend + Noise;
  if (hidesTooMuch)
    for (size_t i = 0; i < _turns.size(); i++) _isWrong[i] = _isWrong[i] || std::abs(_turns[i] + 1) > Noise;
  // A single border may turn as it likes: the shell is a bag, strained when it lies flat but whole.
  _mustBeTorn = _loops.empty() || _hasHandle || (_loops.size() > 1 && (hasWrong || outer < 0 || hidesTooMuch));
  if (outer < 0) return;
  std::rotate(_loops.begin(), _loops.begin() + outer, _loops.begin() + outer + 1);
  std::rotate(_isWrong.begin(), _isWrong.begin() + outer, _isWrong.begin() + outer + 1);
}

void SkinBorders::GetEdgesToTear(QORListPtrQOREdge& ioEdges) const {
  // Vertices of the shell on each border. A way leads from one wrong border to another; holes on it need no tear.
  std::map<QORVertex*, size_t, QORCellLess> borderOf;
  std::vector<std::vector<QORVertex*>> verticesOf(_loops.size());
  for (size_t i = 0; i < _loops.size(); i++)
    for (const int vertex : _loops[i])
      for (QORCldAttribute* record = _mesh.GetRecords(vertex); record; record = record->GetNext())
        if (QORCell* const cell = record->GetCell(); cell && cell->GetDimension() == 0)
          if (borderOf.emplace(cell->CastToVertex(), i).second) verticesOf[i].push_back(cell->CastToVertex());
  const bool areSeveralWrong = std::count(_isWrong.begin(), _isWrong.end(), true) > 1;
  QORListPtrQOREdge inner;
  GetInternalEdgesOfShellBody(_body, inner);
  std::map<QORVertex*, std::vector<QOREdge*>, QORCellLess> at;
  for (QOREdge* edge : inner) at[edge->GetStartVertex()].push_back(edge), at[edge->GetEndVertex()].push_back(edge);

  std::vector<QOREdge*> shortest;
  double best = HUGE_VAL;
  for (size_t border = 0; border < _loops.size(); border++) {
    if (areSeveralWrong && !_isWrong[border]) continue;
    struct Reached {
      double way = 0;
      QORVertex* from = nullptr;
      QOREdge* by = nullptr;  // none round a hole
    };
    std::map<QORVertex*, Reached, QORCellLess> reached;
    using Next = std::pair<double, QORVertex*>;
    auto later = [](const Next& a, const Next& b) {
      return a.first != b.first ? a.first > b.first : QORCellLess()(b.second, a.second);
    };
    std::priority_queue<Next, std::vector<Next>, decltype(later)> open(later);
    auto reach = [&](QORVertex* vertex, const Reached& how) {
      const auto known = reached.find(vertex);
      if (known != reached.end() && known->second.way <= how.way) return;
      reached[vertex] = how;
      open.emplace(how.way, vertex);
    };
    for (QORVertex* vertex : verticesOf[border]) reach(vertex, Reached());
    while (!open.empty() && open.top().first < best) {
      const auto [way, vertex] = open.top();
      open.pop();
      if (way > reached[vertex].way) continue;
      const auto there = borderOf.find(vertex);
      if (there != borderOf.end() && there->second != border) {
        if (!areSeveralWrong || _isWrong[there->second]) {
          best = way, shortest.clear();
          for (QORVertex* back = vertex; back; back = reached[back].from)
            if (reached[back].by) shortest.push_back(reached[back].by);
          break;
        }
        for (QORVertex* other : verticesOf[there->second]) reach(other, {way, vertex, nullptr});
      }
      for (QOREdge* edge : at[vertex]) reach(GetOtherVertex(edge, vertex), {way + edge->GetLength(), vertex, edge});
    }
  }
  for (QOREdge* edge : shortest) ioEdges.Append(edge);
  if (!shortest.empty()) return;
  std::set<QOREdge*, QORCellLess> borders;
  for (const std::vector<int>& loop : _loops)
    for (const int vertex : loop)
      _mesh.ForEachEdge(vertex, [&](QOREdge* edge, double) {
        if (edge->GetNbUses(_body) == 1) borders.insert(edge);
      });
  for (QOREdge* edge : borders) ioEdges.Append(edge);
}
