#include "SkinBorders.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <queue>
#include <set>

#include "Topology/Body.h"
#include "Topology/Queries.h"

SkinBorders::SkinBorders(const UnfoldMesh& iMesh, QORBody* iBody) : _mesh(iMesh), _body(iBody) {
  FindLoops();
  Judge();
}

void SkinBorders::FindLoops() {
  std::vector<std::vector<int>> ways(size_t(_mesh.GetNbVertices()));
  for (const auto& corners : _mesh.triangles)
    for (int k = 0; k < 3; k++) ways[size_t(corners[k])].push_back(corners[(k + 1) % 3]);
  std::vector<std::vector<int>> next(ways.size());  // several where borders touch
  for (size_t from = 0; from < ways.size(); from++)
    for (const int to : ways[from])
      if (!std::count(ways[size_t(to)].begin(), ways[size_t(to)].end(), int(from))) next[from].push_back(to);
  auto lengthOf = [&](const std::vector<int>& loop) {
    double length = 0;
    for (size_t i = 0; i < loop.size(); i++)
      length += _mesh.GetPoint(loop[i]).DistanceTo(_mesh.GetPoint(loop[(i + 1) % loop.size()]));
    return length;
  };
  for (size_t start = 0; start < next.size(); start++)
    while (!next[start].empty()) {
      std::vector<int>& loop = _loops.emplace_back();
      for (int at = int(start); !next[size_t(at)].empty();) {
        loop.push_back(at);
        const int to = next[size_t(at)].back();
        next[size_t(at)].pop_back();
        at = to;
      }
    }
  std::stable_sort(_loops.begin(), _loops.end(),
                   [&](const auto& a, const auto& b) { return lengthOf(a) > lengthOf(b) * (1 + 1e-9); });
}

void SkinBorders::Judge() {
  constexpr double Turn = 2 * M_PI, Noise = 0.01;  // the mesh tells curvature no better
  std::vector<double> angles(size_t(_mesh.GetNbVertices()), 0);
  for (int t = 0; t < _mesh.GetNbTriangles(); t++)
    for (int k = 0; k < 3; k++) {
      const double a = _mesh.sides[size_t(3 * t + k)], b = _mesh.sides[size_t(3 * t + (k + 2) % 3)];
      const double opposite = _mesh.sides[size_t(3 * t + (k + 1) % 3)];
      const double cosine = (a * a + b * b - opposite * opposite) / (2 * a * b);
      angles[size_t(_mesh.triangles[size_t(t)][k])] += a * b > 0 ? std::acos(std::clamp(cosine, -1.0, 1.0)) : 0;
    }
  std::vector<char> onBorder(angles.size(), false);
  for (const std::vector<int>& loop : _loops) {
    double turn = 0;
    for (const int vertex : loop) turn += M_PI - angles[size_t(vertex)], onBorder[size_t(vertex)] = true;
    _turns.push_back(turn / Turn);
  }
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
  if (outer >= 0) std::rotate(_loops.begin(), _loops.begin() + outer, _loops.begin() + outer + 1);
}

void SkinBorders::GetEdgesToTear(QORListPtrQOREdge& ioEdges) const {
  // Vertices of the shell on each border; a way leads from a wrong one to another border.
  std::map<QORVertex*, size_t, QORCellLess> borderOf;
  for (size_t i = 0; i < _loops.size(); i++)
    for (const int vertex : _loops[i])
      for (QORCldAttribute* record = _mesh.GetRecords(vertex); record; record = record->GetNext())
        if (QORCell* const cell = record->GetCell(); cell && cell->GetDimension() == 0)
          borderOf.emplace(cell->CastToVertex(), i);
  QORListPtrQOREdge inner;
  GetInternalEdgesOfShellBody(_body, inner);
  std::map<QORVertex*, std::vector<QOREdge*>, QORCellLess> at;
  for (QOREdge* edge : inner) at[edge->GetStartVertex()].push_back(edge), at[edge->GetEndVertex()].push_back(edge);

  std::vector<QOREdge*> shortest;
  double best = HUGE_VAL;
  for (const auto& [start, border] : borderOf) {
    struct Reached {
      double way = 0;
      QOREdge* by = nullptr;
    };
    std::map<QORVertex*, Reached, QORCellLess> reached{{start, Reached()}};
    using Next = std::pair<double, QORVertex*>;
    auto later = [](const Next& a, const Next& b) {
      return a.first != b.first ? a.first > b.first : QORCellLess()(b.second, a.second);
    };
    std::priority_queue<Next, std::vector<Next>, decltype(later)> open(later);
    open.emplace(0, start);
    while (!open.empty() && open.top().first < best) {
      const auto [way, vertex] = open.top();
      open.pop();
      if (way > reached[vertex].way) continue;
      const auto there = borderOf.find(vertex);
      if (there != borderOf.end() && there->second != border) {
        best = way, shortest.clear();
        for (QORVertex* back = vertex; reached[back].by; back = GetOtherVertex(reached[back].by, back))
          shortest.push_back(reached[back].by);
        break;
      }
      for (QOREdge* edge : at[vertex]) {
        QORVertex* const to = GetOtherVertex(edge, vertex);
        const double further = way + edge->GetLength();
        const auto known = reached.find(to);
        if (known != reached.end() && known->second.way <= further) continue;
        reached[to] = {further, edge};
        open.emplace(further, to);
      }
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
