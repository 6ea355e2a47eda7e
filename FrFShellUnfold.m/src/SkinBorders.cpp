#include "SkinBorders.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "InnerEdges.h"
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
  _anglesAt.assign(size_t(_mesh.GetNbVertices()), 0);
  for (size_t corner = 0; corner < _angles.size(); corner++)
    _anglesAt[size_t(_mesh.triangles[corner / 3][corner % 3])] += _angles[corner];
  std::vector<char> onBorder(_anglesAt.size(), false);
  for (const std::vector<int>& loop : _loops)
    for (const int vertex : loop) onBorder[size_t(vertex)] = true;
  double bend = 0, sum = 0;
  for (size_t v = 0; v < _anglesAt.size(); v++) {
    _bends.push_back(onBorder[v] ? 0 : Turn - _anglesAt[v]);
    bend += std::abs(_bends[v]) / Turn, sum += _bends[v] / Turn;
  }
  // Bends and turns of a shell with b borders and h handles sum up to 2 - 2 h - b.
  for (const double turn : _turns) sum += turn;
  _hasHandle = std::lround(2 - double(_loops.size()) - sum) > 0;

  double hidden = 0;
  int outer = -1;
  size_t holes = 0;
  for (size_t i = 0; i < _turns.size(); i++)
    if (_turns[i] > 0.5 && (outer < 0 || _turns[i] > _turns[size_t(outer)])) outer = int(i);
  for (size_t i = 0; i < _turns.size(); i++) {
    const bool isHole = _turns[i] < -0.5;
    _isWrong.push_back(int(i) != outer && !isHole);
    if (isHole) hidden += std::abs(_turns[i] + 1), holes++;
  }
  const bool hasWrong = std::count(_isWrong.begin(), _isWrong.end(), true) > 0;
  const bool hidesTooMuch = outer >= 0 && hidden > bend + Noise;
  if (hidesTooMuch)
    for (size_t i = 0; i < _turns.size(); i++) _isWrong[i] = _isWrong[i] || std::abs(_turns[i] + 1) > Noise;
  // A single border may turn as it likes: the shell is a bag, strained when it lies flat but whole.
  _mustBeTorn = _loops.empty() || _hasHandle || (_loops.size() > 1 && (hasWrong || outer < 0 || hidesTooMuch));
  _isBag = holes + 1 >= _loops.size() && !_loops.empty() && !_hasHandle;
  if (outer < 0 && _isBag) outer = int(std::max_element(_turns.begin(), _turns.end()) - _turns.begin());
  if (outer < 0) return;
  std::rotate(_loops.begin(), _loops.begin() + outer, _loops.begin() + outer + 1);
  std::rotate(_isWrong.begin(), _isWrong.begin() + outer, _isWrong.begin() + outer + 1);
}

std::vector<QORMathPoint> SkinBorders::LayOut(size_t iLoop) const {
  const std::vector<int>& loop = _loops[iLoop];
  const auto sideAt = [&](size_t i) {
    return _mesh.GetPoint(loop[i]).DistanceTo(_mesh.GetPoint(loop[(i + 1) % loop.size()]));
  };
  double turn = 0, length = 0;
  for (size_t i = 0; i < loop.size(); i++) turn += M_PI - _anglesAt[size_t(loop[i])], length += sideAt(i);
  const double missing = (iLoop ? -2 * M_PI : 2 * M_PI) - turn;  // for the curvature within
  std::vector<QORMathPoint> places(1);
  double heading = 0;
  for (size_t i = 0; i + 1 < loop.size(); i++) {
    const double side = sideAt(i);
    heading += M_PI - _anglesAt[size_t(loop[i])] + missing * side / length;
    places.push_back(places.back() + QORMathVector(std::cos(heading), std::sin(heading), 0) * side);
  }
  return places;
}

void SkinBorders::GetBentEdges(QORListPtrQOREdge& ioEdges) const {
  constexpr double Noise = 0.01 * 2 * M_PI, Sharp = 0.1, Rest = 0.1;
  std::map<QOREdge*, double, QORCellLess> onEdge;
  double others = 0, held = 0;
  for (int v = 0; v < _mesh.GetNbVertices(); v++) {
    QOREdge* at = nullptr;
    int edges = 0;
    _mesh.ForEachEdge(v, [&](QOREdge* edge, double) { edges += edge != at, at = edge; });
    if (edges == 1)
      onEdge[at] += _bends[size_t(v)];
    else
      others += std::abs(_bends[size_t(v)]);
  }
  std::vector<QOREdge*> bent;
  for (const auto& [edge, bend] : onEdge) {
    QORListPtrQORFace faces;
    TopologicalBasic::GetBnddFaces(edge, _body, faces);
    const bool isSharp = faces.Size() == 2 && std::abs(bend) > Noise &&
                         std::abs(QORTopTools::AverageAngleComputation(edge, faces[1], faces[2])) < M_PI - Sharp;
    (isSharp ? held : others) += std::abs(bend);
    if (isSharp) bent.push_back(edge);
  }
  if (others > Rest * held) return;

  // Each with a way to the border, or to what is torn already. One that would close a loop stays.
  const InnerEdges inner(_body);
  std::set<QORVertex*, QORCellLess> torn;
  for (const std::vector<QORVertex*>& border : GetVerticesOnBorders()) torn.insert(border.begin(), border.end());
  auto tear = [&](QOREdge* edge) {
    ioEdges.Append(edge);
    torn.insert(edge->GetStartVertex()), torn.insert(edge->GetEndVertex());
  };
  for (QOREdge* edge : bent) {
    const bool start = torn.count(edge->GetStartVertex()), end = torn.count(edge->GetEndVertex());
    if (ioEdges.Locate(edge) || (start && end)) continue;
    if (!start && !end) {
      double length = HUGE_VAL;
      const std::vector<QOREdge*> way = inner.FindWay({edge->GetStartVertex(), edge->GetEndVertex()}, length,
                                                      [&](QORVertex* vertex) { return torn.count(vertex) > 0; });
      for (QOREdge* other : way) tear(other);
      if (ioEdges.Locate(edge)) continue;
    }
    tear(edge);
  }
}

std::vector<std::vector<QORVertex*>> SkinBorders::GetVerticesOnBorders() const {
  std::vector<std::vector<QORVertex*>> vertices(_loops.size());
  for (size_t i = 0; i < _loops.size(); i++)
    for (const int vertex : _loops[i])
      for (QORCldAttribute* record = _mesh.GetRecords(vertex); record; record = record->GetNext())
        if (QORCell* const cell = record->GetCell(); cell && cell->GetDimension() == 0)
          vertices[i].push_back(cell->CastToVertex());
  return vertices;
}

void SkinBorders::GetEdgesToTear(QORListPtrQOREdge& ioEdges) const {
  // From one wrong border to another. Holes on the way need no tear.
  const std::vector<std::vector<QORVertex*>> verticesOn = GetVerticesOnBorders();
  std::map<QORVertex*, size_t, QORCellLess> borderOf;
  for (size_t i = 0; i < _loops.size(); i++)
    for (QORVertex* vertex : verticesOn[i]) borderOf.emplace(vertex, i);
  const bool areSeveralWrong = std::count(_isWrong.begin(), _isWrong.end(), true) > 1;
  const InnerEdges inner(_body);
  std::vector<QOREdge*> shortest;
  double length = HUGE_VAL;
  for (size_t border = 0; border < _loops.size(); border++) {
    if (areSeveralWrong && !_isWrong[border]) continue;
    auto otherAt = [&](QORVertex* vertex) {
      const auto there = borderOf.find(vertex);
      return there == borderOf.end() || there->second == border ? _loops.size() : there->second;
    };
    const std::vector<QOREdge*> way = inner.FindWay(
        verticesOn[border], length,
        [&](QORVertex* vertex) {
          const size_t other = otherAt(vertex);
          return other < _loops.size() && (!areSeveralWrong || _isWrong[other]);
        },
        [&](QORVertex* vertex) {
          const size_t other = otherAt(vertex);
          return other < _loops.size() ? verticesOn[other] : std::vector<QORVertex*>();
        });
    if (!way.empty()) shortest = way;
  }
  for (QOREdge* edge : shortest) ioEdges.Append(edge);
}

QORListPtrQORCell SkinBorders::GetFacesInTheWay() const {
  std::map<QORVertex*, QORVertex*, QORCellLess> leaders;  // of vertices that edges join
  auto leaderOf = [&](QORVertex* vertex) {
    for (auto at = leaders.emplace(vertex, vertex).first; at->second != vertex; at = leaders.find(vertex))
      vertex = at->second;
    return vertex;
  };
  QORListPtrQORCell edges, faces, rings;
  _body->GetCells(1, edges), _body->GetCells(2, faces);
  for (QORCell* edge : edges)
    leaders[leaderOf(edge->CastToEdge()->GetStartVertex())] = leaderOf(edge->CastToEdge()->GetEndVertex());
  for (QORCell* face : faces) {
    QORListPtrQORCell corners;
    face->GetCells(0, corners);
    if (std::any_of(corners.begin(), corners.end(), [&](QORCell* corner) {
          return leaderOf(corner->CastToVertex()) != leaderOf(corners[1]->CastToVertex());
        }))
      rings.Append(face);
  }
  return rings.Size() ? rings : faces;
}
