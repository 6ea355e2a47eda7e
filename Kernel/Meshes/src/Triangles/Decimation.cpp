// Bars collapse one after another, always the one that moves the surface least. What a collapse would cost is measured
// by quadrics: each vertex holds the planes of the triangles that have gone into it.
#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <map>
#include <queue>

#include "Base/Progress.h"
#include "Meshes/Edits.h"

namespace {

using Point = Eigen::Vector3d;

/// Squared distances to planes, weighted by area: x A x + 2 b x + c.
struct Quadric {
  Eigen::Matrix3d a = Eigen::Matrix3d::Zero();
  Point b = Point::Zero();
  double c = 0, weight = 0;

  void AddPlane(const Point& iNormal, const Point& iPoint, double iWeight) {
    const double height = -iNormal.dot(iPoint);
    a += iWeight * iNormal * iNormal.transpose(), b += iWeight * height * iNormal, c += iWeight * height * height;
    weight += iWeight;
  }
  void AddPoint(const Point& iPoint, double iWeight) {
    a += iWeight * Eigen::Matrix3d::Identity(), b -= iWeight * iPoint, c += iWeight * iPoint.squaredNorm();
  }
  Quadric operator+(const Quadric& iOther) const {
    return {a + iOther.a, b + iOther.b, c + iOther.c, weight + iOther.weight};
  }
  double operator()(const Point& iPoint) const { return iPoint.dot(a * iPoint) + 2 * b.dot(iPoint) + c; }
  Point GetLowest() const { return a.ldlt().solve(-b); }
};

constexpr double kPullToVertices = 1e-5;  // on flat ground all places are equal: this keeps the triangles round
constexpr double kLeastCosine = 0.2;      // a triangle that turns further has folded over

double DistanceToSegment(const Point& iPoint, const Point& iFrom, const Point& iTo) {
  const Point way = iTo - iFrom;
  const double share = std::clamp((iPoint - iFrom).dot(way) / std::max(way.squaredNorm(), 1e-300), 0.0, 1.0);
  return (iPoint - iFrom - share * way).norm();
}

double SmallestAngle(const Point& iA, const Point& iB, const Point& iC) {
  auto at = [](const Point& corner, const Point& one, const Point& other) {
    return std::atan2((one - corner).cross(other - corner).norm(), (one - corner).dot(other - corner));
  };
  return std::min({at(iA, iB, iC), at(iB, iC, iA), at(iC, iA, iB)});
}

}  // namespace

class QORPolyDecimatePlusOper::Work {
 public:
  Work(const QORIPolyMesh& iMesh, const QORPolyDecimatePlusOper& iWishes);
  bool Run(int iCount, QORVUXProgressBar* iProgress);  // false when interrupted
  void WriteTo(QORIPolyMesh& ioMesh) const;

 private:
  struct Vertex {
    Point point;
    Quadric quadric;
    std::vector<int> triangles;
    int before = 0, after = 0;  // neighbours along the border
    std::vector<Point> passed;  // vertices of the first border between here and the next one of today
    bool fixed = false, gone = false;
    unsigned changes = 0;
    bool IsOnBorder() const { return after; }
  };
  struct Collapse {
    double cost;
    int kept, removed;
    unsigned changes;  // of both vertices when the cost was computed
    Point place;
    bool operator<(const Collapse& iOther) const {  // the cheapest comes out first
      return std::tie(iOther.cost, iOther.kept, iOther.removed) < std::tie(cost, kept, removed);
    }
  };
  const QORPolyDecimatePlusOper& _wishes;
  std::vector<Vertex> _vertices;  // by number
  std::vector<std::array<int, 3>> _triangles;
  int _count = 0;
  std::priority_queue<Collapse> _queue;

  void FindBorder();
  void MeasureTriangles();
  bool Has(int iTriangle, int iVertex) const {
    return std::count(_triangles[iTriangle].begin(), _triangles[iTriangle].end(), iVertex);
  }
  std::vector<int> GetAround(int iVertex) const;
  void Offer(int iA, int iB);
  void OfferInto(int iKept, int iRemoved, const Point& iPlace);
  bool IsAllowed(const Collapse& iCollapse) const;
  bool KeepsTopology(int iA, int iB) const;
  bool KeepsBorder(int iRemoved) const;
  bool KeepsShape(int iMoved, int iOther, const Point& iPlace) const;
  void Do(const Collapse& iCollapse);
};

QORPolyDecimatePlusOper::Work::Work(const QORIPolyMesh& iMesh, const QORPolyDecimatePlusOper& iWishes)
    : _wishes(iWishes), _vertices(iMesh.GetMaxVertex() + 1), _triangles(iMesh.GetMaxTriangle() + 1) {
  QORMathPoint point;
  for (int v = 1; v <= iMesh.GetMaxVertex(); v++)
    if (iMesh.GetPosition(v, point) == S_OK) _vertices[v].point = Point(point[0], point[1], point[2]);
  for (int t = 1, corners[3]; t <= iMesh.GetMaxTriangle(); t++) {
    if (iMesh.GetTriangle(t, corners) != S_OK) continue;
    std::copy_n(corners, 3, _triangles[t].begin());
    for (int corner : corners) _vertices[corner].triangles.push_back(t);
    _count++;
  }
  FindBorder();
  MeasureTriangles();
}

/// Vertices where the mesh is no surface, or touches itself, stay.
void QORPolyDecimatePlusOper::Work::FindBorder() {
  std::map<std::pair<int, int>, int> bars;  // directed
  for (const auto& corners : _triangles)
    for (int k = 0; k < 3 && corners[0]; k++) bars[{corners[k], corners[(k + 1) % 3]}]++;
  for (const auto& [bar, uses] : bars) {
    const auto [a, b] = bar;
    if (uses > 1) _vertices[a].fixed = _vertices[b].fixed = true;
    if (bars.count({b, a})) continue;
    if (_vertices[a].after || _vertices[b].before) _vertices[a].fixed = _vertices[b].fixed = true;
    _vertices[a].after = b, _vertices[b].before = a;
  }
  for (Vertex& vertex : _vertices) vertex.fixed |= _wishes._freezesBorder && vertex.IsOnBorder();
}

void QORPolyDecimatePlusOper::Work::MeasureTriangles() {
  for (const auto& corners : _triangles) {
    if (!corners[0]) continue;
    const Point &a = _vertices[corners[0]].point, &b = _vertices[corners[1]].point, &c = _vertices[corners[2]].point;
    const Point across = (b - a).cross(c - a);
    const double area = across.norm() / 2;
    if (area == 0) continue;
    const Point normal = across / (2 * area);
    for (int k = 0; k < 3; k++) {
      Vertex &from = _vertices[corners[k]], &to = _vertices[corners[(k + 1) % 3]];
      from.quadric.AddPlane(normal, a, area / 3);
      from.quadric.AddPoint(from.point, kPullToVertices * area / 3);
      if (from.after != corners[(k + 1) % 3]) continue;
      const Point along = to.point - from.point;  // a wall on the border
      for (Vertex* end : {&from, &to})
        end->quadric.AddPlane(along.cross(normal).normalized(), from.point, along.squaredNorm() / 2);
    }
  }
}

std::vector<int> QORPolyDecimatePlusOper::Work::GetAround(int iVertex) const {
  std::vector<int> around;
  for (int t : _vertices[iVertex].triangles)
    for (int corner : _triangles[t])
      if (corner != iVertex) around.push_back(corner);
  std::sort(around.begin(), around.end());
  around.erase(std::unique(around.begin(), around.end()), around.end());
  return around;
}

void QORPolyDecimatePlusOper::Work::OfferInto(int iKept, int iRemoved, const Point& iPlace) {
  const Vertex &kept = _vertices[iKept], &removed = _vertices[iRemoved];
  if (removed.fixed) return;
  const Quadric both = kept.quadric + removed.quadric;
  const double cost = both(iPlace);
  if (cost > both.weight * _wishes._most * _wishes._most) return;
  _queue.push({cost, iKept, iRemoved, kept.changes + removed.changes, iPlace});
}

/// Inner vertices go to the border, never the other way round, and the border collapses only along itself.
void QORPolyDecimatePlusOper::Work::Offer(int iA, int iB) {
  const Vertex &a = _vertices[iA], &b = _vertices[iB];
  const bool aStays = a.fixed || a.IsOnBorder(), bStays = b.fixed || b.IsOnBorder();
  if (a.IsOnBorder() && b.IsOnBorder()) {
    if (a.after != iB && b.after != iA) return;
    OfferInto(iA, iB, a.point), OfferInto(iB, iA, b.point);
  } else if (aStays || bStays) {
    if (!b.IsOnBorder()) OfferInto(iA, iB, a.point);
    if (!a.IsOnBorder()) OfferInto(iB, iA, b.point);
  } else {
    const Point middle = (a.point + b.point) / 2, lowest = (a.quadric + b.quadric).GetLowest();
    const bool near = (lowest - middle).norm() <= (a.point - b.point).norm();
    OfferInto(std::min(iA, iB), std::max(iA, iB), near ? lowest : middle);
  }
}

/// What both ends see of each other's surroundings must be the corners across their bar, and nothing else.
bool QORPolyDecimatePlusOper::Work::KeepsTopology(int iA, int iB) const {
  const std::vector<int> one = GetAround(iA), other = GetAround(iB);
  std::vector<int> common, across;
  std::set_intersection(one.begin(), one.end(), other.begin(), other.end(), std::back_inserter(common));
  for (int t : _vertices[iA].triangles)
    if (Has(t, iB))
      for (int corner : _triangles[t])
        if (corner != iA && corner != iB) across.push_back(corner);
  std::sort(across.begin(), across.end());
  if (common != across) return false;
  // Two triangles back to back would be left of a tetrahedron.
  auto spansAcross = [&](int t) { return across.size() == 2 && Has(t, across[0]) && Has(t, across[1]); };
  return std::none_of(_vertices[iA].triangles.begin(), _vertices[iA].triangles.end(), spansAcross);
}

bool QORPolyDecimatePlusOper::Work::KeepsBorder(int iRemoved) const {
  const Vertex &removed = _vertices[iRemoved], &before = _vertices[removed.before];
  if (before.after != iRemoved || _vertices[removed.after].before != iRemoved) return false;  // where loops touch
  const Point &from = before.point, &to = _vertices[removed.after].point;
  auto isNear = [&](const Point& point) {
    return DistanceToSegment(point, from, to) <= _wishes._deviation + 1e-9 * (to - from).norm();
  };
  return isNear(removed.point) && std::all_of(before.passed.begin(), before.passed.end(), isNear) &&
         std::all_of(removed.passed.begin(), removed.passed.end(), isNear);
}

/// No triangle at the vertex, but for those that vanish, folds over or becomes a needle.
bool QORPolyDecimatePlusOper::Work::KeepsShape(int iMoved, int iOther, const Point& iPlace) const {
  const Point& before = _vertices[iMoved].point;
  return std::all_of(_vertices[iMoved].triangles.begin(), _vertices[iMoved].triangles.end(), [&](int t) {
    if (Has(t, iOther)) return true;
    const auto& corners = _triangles[t];
    const int k = int(std::find(corners.begin(), corners.end(), iMoved) - corners.begin());
    const Point &b = _vertices[corners[(k + 1) % 3]].point, &c = _vertices[corners[(k + 2) % 3]].point;
    const Point was = (b - before).cross(c - before), is = (b - iPlace).cross(c - iPlace);
    if (was.dot(is) < kLeastCosine * was.norm() * is.norm()) return false;
    if (SmallestAngle(iPlace, b, c) <= std::min(std::max(_wishes._angle, 1e-3), SmallestAngle(before, b, c)))
      return false;
    const auto point = [](const Point& place) { return QORMathPoint(place[0], place[1], place[2]); };
    return !_wishes._test || _wishes._test(point(iPlace), point(b), point(c));
  });
}

bool QORPolyDecimatePlusOper::Work::IsAllowed(const Collapse& iCollapse) const {
  return (!_vertices[iCollapse.removed].IsOnBorder() || KeepsBorder(iCollapse.removed)) &&
         KeepsTopology(iCollapse.kept, iCollapse.removed) &&
         KeepsShape(iCollapse.removed, iCollapse.kept, iCollapse.place) &&
         KeepsShape(iCollapse.kept, iCollapse.removed, iCollapse.place);
}

void QORPolyDecimatePlusOper::Work::Do(const Collapse& iCollapse) {
  Vertex &kept = _vertices[iCollapse.kept], &removed = _vertices[iCollapse.removed];
  if (removed.IsOnBorder()) {
    Vertex& before = _vertices[removed.before];
    before.passed.push_back(removed.point);
    before.passed.insert(before.passed.end(), removed.passed.begin(), removed.passed.end());
    before.after = removed.after, _vertices[removed.after].before = removed.before;
  }
  for (int t : removed.triangles) {
    if (!Has(t, iCollapse.kept)) {
      std::replace(_triangles[t].begin(), _triangles[t].end(), iCollapse.removed, iCollapse.kept);
      kept.triangles.push_back(t);
      continue;
    }
    for (int corner : _triangles[t])
      if (corner != iCollapse.removed) std::erase(_vertices[corner].triangles, t);
    _triangles[t] = {0, 0, 0}, _count--;
  }
  removed.gone = true, removed.triangles.clear(), removed.changes++;
  kept.point = iCollapse.place, kept.quadric = kept.quadric + removed.quadric, kept.changes++;
  for (int other : GetAround(iCollapse.kept)) Offer(iCollapse.kept, other);
}

/// A bar that is refused may become free when others have gone: rounds go on while they gain anything.
bool QORPolyDecimatePlusOper::Work::Run(int iCount, QORVUXProgressBar* iProgress) {
  const int first = _count;
  for (int before = 2 * _count; _count > iCount && _count < before - before / 50;) {
    before = _count;
    for (int v = 1; v < int(_vertices.size()); v++)
      for (int other : GetAround(v))
        if (v < other) Offer(v, other);
    for (int step = 0; _count > iCount && !_queue.empty(); step++) {
      if (iProgress && step % 1024 == 0 && !iProgress->SetProgress(first - _count, first - iCount)) return false;
      const Collapse next = _queue.top();
      _queue.pop();
      const Vertex &kept = _vertices[next.kept], &removed = _vertices[next.removed];
      if (!kept.gone && !removed.gone && kept.changes + removed.changes == next.changes && IsAllowed(next)) Do(next);
    }
    _queue = {};
  }
  return true;
}

void QORPolyDecimatePlusOper::Work::WriteTo(QORIPolyMesh& ioMesh) const {
  for (int t = 1; t < int(_triangles.size()); t++)
    if (!_triangles[t][0]) ioMesh.RemoveTriangle(t);
  for (int t = 1, corners[3]; t < int(_triangles.size()); t++) {
    const auto& now = _triangles[t];
    if (now[0] && ioMesh.GetTriangle(t, corners) == S_OK && !std::equal(now.begin(), now.end(), corners))
      ioMesh.SetTriangle(t, now[0], now[1], now[2]);
  }
  for (int v = 1; v < int(_vertices.size()); v++) {
    const Point& point = _vertices[v].point;
    if (_vertices[v].gone)
      ioMesh.RemoveVertex(v);
    else if (_vertices[v].changes)
      ioMesh.SetPosition(v, {point[0], point[1], point[2]});
  }
}

long QORPolyDecimatePlusOper::Run() {
  if (!_mesh) return E_FAIL;
  Work work(*_mesh, *this);
  if (!work.Run(std::max(_count, 0), _progress)) return E_ABORT;
  work.WriteTo(*_mesh);
  return S_OK;
}
