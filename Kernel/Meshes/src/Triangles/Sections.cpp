#include "Meshes/Sections.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>

#include "Maths/Boxes.h"

void QORPolyExactArithmetic::Normalize(QORMathPoint& ioPoint) const {
  ioPoint = {std::round(ioPoint[0] / _grid) * _grid, std::round(ioPoint[1] / _grid) * _grid,
             std::round(ioPoint[2] / _grid) * _grid};
}

long QORPolyMeshNormalizeUtils::NormalizeOperand(QORIPolyMesh* ioMesh, const QORMathBox& iBox,
                                                 QORPolyExactArithmetic*& oArithmetic) {
  constexpr int Bits = 34;  // of the largest coordinate: a micrometre in a ship of hundred metres
  oArithmetic = nullptr;
  if (!ioMesh || iBox.IsEmpty()) return E_FAIL;
  double largest = 1;
  for (const QORMathPoint& corner : {iBox.GetLow(), iBox.GetHigh()})
    for (int k = 0; k < 3; k++) largest = std::max(largest, std::abs(corner[k]));
  oArithmetic = new QORPolyExactArithmetic(std::ldexp(1, std::ilogb(largest) - Bits));
  QORMathPoint point;
  for (int v = 1; v <= ioMesh->GetMaxVertex(); v++) {
    if (ioMesh->GetPosition(v, point) != S_OK) continue;
    oArithmetic->Normalize(point);
    ioMesh->SetPosition(v, point);
  }
  return S_OK;
}

long QORPolyPolygonVertex3DPositionLayer::Get(int iVertex, QORMathPoint& oPoint) const {
  if (iVertex < 1 || iVertex > int(_points.size())) return E_FAIL;
  oPoint = _points[iVertex - 1];
  return S_OK;
}

/// The mesh as it was when its edits were counted.
struct QORPolyPlanarSectionOper::Operand {
  struct Bar {
    int from, to;  // vertices
    std::vector<int> triangles;
  };
  const QORIPolyMesh* mesh;
  unsigned edits;
  std::vector<QORMathPoint> points;  // by vertex
  std::vector<char> used;
  std::vector<std::array<int, 3>> corners, sides;  // by triangle: vertices, bars
  std::vector<Bar> bars;

  explicit Operand(const QORIPolyMesh& iMesh)
      : mesh(&iMesh), edits(iMesh.GetNbEdits()), points(iMesh.GetMaxVertex() + 1), used(points.size()) {
    std::map<std::pair<int, int>, int> known;
    for (size_t v = 1; v < points.size(); v++)
      iMesh.GetPosition(int(v), points[v]), used[v] = iMesh.IsVertexUsed(int(v));
    for (int t = 1; t <= iMesh.GetMaxTriangle(); t++) {
      std::array<int, 3> triangle, around;
      if (iMesh.GetTriangle(t, triangle.data()) != S_OK) continue;
      for (int k = 0; k < 3; k++) {
        const auto [from, to] = std::minmax(triangle[k], triangle[(k + 1) % 3]);
        const auto [bar, isNew] = known.try_emplace({from, to}, int(bars.size()));
        if (isNew) bars.push_back({from, to, {}});
        around[k] = bar->second;
        bars[around[k]].triangles.push_back(int(corners.size()));
      }
      corners.push_back(triangle), sides.push_back(around);
    }
  }
};

/// One section. Every bar with one end below the plane and one not below is a point of it, every triangle with two such
/// bars a piece between them: so the pieces join without gaps, whatever lies in the plane.
struct QORPolyPlanarSectionOper::Cut {
  struct Corner {
    QORMathPoint point;
    int vertex;  // where the plane goes through one, else 0
    bool IsSame(const Corner& iOther) const { return vertex && vertex == iOther.vertex; }
  };
  using Wire = std::vector<Corner>;
  const Operand& mesh;
  std::vector<double> heights;
  std::vector<char> done;  // by triangle
  std::vector<Wire> wires;
  int branches = 0;

  Cut(const Operand& iMesh, const QORMathPlane& iPlane, double iNear)
      : mesh(iMesh), heights(iMesh.points.size()), done(iMesh.corners.size()) {
    const QORMathVector normal = iPlane.GetNormal();
    for (size_t v = 1; v < heights.size(); v++) {
      heights[v] = (mesh.points[v] - iPlane.GetOrigin()) * normal;
      if (std::abs(heights[v]) <= iNear) heights[v] = 0;
    }
    std::vector<int> met;
    for (size_t t = 0; t < done.size(); t++) {
      const auto& [a, b, c] = mesh.corners[t];
      const int below = (heights[a] < 0) + (heights[b] < 0) + (heights[c] < 0);
      done[t] = below == 0 || below == 3;
      if (!done[t]) met.push_back(int(t));
    }
    for (const int t : met)  // open ones first: they start at ends
      for (const int bar : mesh.sides[t])
        if (!done[t] && IsMet(bar) && mesh.bars[bar].triangles.size() != 2) Follow(t, bar);
    for (const int t : met)
      if (!done[t])
        Follow(t, *std::find_if(mesh.sides[t].begin(), mesh.sides[t].end(), [&](int b) { return IsMet(b); }));
    for (const int t : met)
      for (const int bar : mesh.sides[t])
        branches += IsMet(bar) && mesh.bars[bar].triangles.size() > 2 && mesh.bars[bar].triangles.front() == t;
  }

 private:
  bool IsMet(int iBar) const { return (heights[mesh.bars[iBar].from] < 0) != (heights[mesh.bars[iBar].to] < 0); }

  Corner At(int iBar) const {
    const auto& [from, to, triangles] = mesh.bars[iBar];
    for (const int end : {from, to})
      if (heights[end] == 0) return {mesh.points[end], end};
    return {mesh.points[from] + (mesh.points[to] - mesh.points[from]) * (heights[from] / (heights[from] - heights[to])),
            0};
  }

  void Follow(int iTriangle, int iBar) {
    Wire wire{At(iBar)};
    const int start = iBar;
    do {
      done[iTriangle] = true;
      for (const int bar : mesh.sides[iTriangle])
        if (bar != iBar && IsMet(bar)) {
          iBar = bar;
          break;
        }
      const Corner corner = At(iBar);
      if (!corner.IsSame(wire.back())) wire.push_back(corner);
      const std::vector<int>& beside = mesh.bars[iBar].triangles;
      if (beside.size() != 2) break;
      iTriangle = beside[0] == iTriangle ? beside[1] : beside[0];
    } while (!done[iTriangle]);
    if (iBar == start && !wire.back().IsSame(wire.front())) wire.back() = wire.front();
    if (iBar == start) Flatten(wire);
    if (wire.size() > 1) wires.push_back(std::move(wire));
  }

  /// Round a crest that lies in the plane the section runs there and back: once is enough.
  static void Flatten(Wire& ioWire) {
    const size_t size = ioWire.size() - 1;  // the last corner is the first one
    if (size < 2 || size % 2) return;
    auto at = [&](size_t i) -> const Corner& { return ioWire[i % size]; };
    for (size_t turn = 0; turn < size; turn++) {
      if (!at(turn + 1).IsSame(at(turn + size - 1))) continue;
      size_t i = 1;
      while (i < size / 2 && at(turn + i).IsSame(at(turn + size - i))) i++;
      if (i < size / 2) continue;
      Wire crest;
      for (size_t k = 0; k <= size / 2; k++) crest.push_back(at(turn + k));
      ioWire = std::move(crest);
      return;
    }
  }
};

QORPolyPlanarSectionOper::QORPolyPlanarSectionOper(const QORPolyExactArithmetic* iArithmetic)
    : _near(iArithmetic ? iArithmetic->GetGrid() : 1e-9) {}
QORPolyPlanarSectionOper::~QORPolyPlanarSectionOper() = default;

long QORPolyPlanarSectionOper::Run() {
  _points.Size(0), _polygon = nullptr, _positions = nullptr;
  if (!_mesh) return E_FAIL;
  if (!_operand || _operand->mesh != _mesh || _operand->edits != _mesh->GetNbEdits())
    _operand = std::make_unique<Operand>(*_mesh);
  const Cut cut(*_operand, _plane, _near);
  _polygon = new QORPolyPolygon2D, _positions = new QORPolyPolygonVertex3DPositionLayer;
  _polygon->Release(), _positions->Release();  // the handles keep them
  _polygon->_branches = cut.branches;
  std::vector<char> met(_operand->points.size());
  for (const Cut::Wire& wire : cut.wires) {
    const int before = int(_positions->_points.size());
    for (const auto& [point, vertex] : wire) _positions->_points.push_back(point), met[vertex] = true;
    _polygon->_wires.push_back({before + 1, int(_positions->_points.size())});
  }
  for (const QORMathPoint& point : _positions->_points) _points.Append(point);
  for (size_t v = 1; v < met.size(); v++)
    if (_operand->used[v] && !met[v] && cut.heights[v] == 0) _points.Append(_operand->points[v]);
  return S_OK;
}

long QORPolyPlanarSectionOper::Run(QORIPolyMesh* iMesh, int, const QORMathPlane& iPlane, QORPolyPolygon2D*& oPolygon,
                                   QORPolyPolygonVertex3DPositionLayer*& oPositions) {
  oPolygon = nullptr, oPositions = nullptr;
  SetOperand(iMesh), SetPlane(iPlane);
  if (const long failed = Run()) return failed;
  oPolygon = _polygon, oPositions = _positions;
  oPolygon->AddRef(), oPositions->AddRef();
  return S_OK;
}
