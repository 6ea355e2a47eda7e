#include "Meshing/FlatTriangles.h"

#include <Bnd_Box2d.hxx>
#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

constexpr double kRounding = 1e-26;  // the square on what it may change of a share

/// A number of twice as many digits, as the sum of two. Where a point lies nearly on a line or a circle, so many tell
/// the side: it is never left to rounding. On rings of points that is so at most questions, and the compiler's own wide
/// numbers took ten times as long.
struct Wide {
  double high, low = 0;

  static Wide Sum(double iA, double iB) {
    const double sum = iA + iB, part = sum - iA;
    return {sum, (iA - (sum - part)) + (iB - part)};
  }
  friend Wide operator+(const Wide& iA, const Wide& iB) {
    const Wide high = Sum(iA.high, iB.high), low = Sum(iA.low, iB.low), both = Sum(high.high, high.low + low.high);
    return Sum(both.high, both.low + low.low);
  }
  friend Wide operator-(const Wide& iA, const Wide& iB) { return iA + Wide{-iB.high, -iB.low}; }
  friend Wide operator*(const Wide& iA, const Wide& iB) {
    const double product = iA.high * iB.high;
    return Sum(product, std::fma(iA.high, iB.high, -product) + (iA.high * iB.low + iA.low * iB.high));
  }
  friend double operator/(const Wide& iA, const Wide& iB) { return iA.high / iB.high; }
  friend bool operator<(const Wide& iA, const Wide& iB) {
    return iA.high < iB.high || (iA.high == iB.high && iA.low < iB.low);
  }
};

template <class Number>
struct Offset {
  Number x, y;
  Offset(const gp_XY& iFrom, const gp_XY& iTo)
      : x(Number{iTo.X()} - Number{iFrom.X()}), y(Number{iTo.Y()} - Number{iFrom.Y()}) {}
  Number Cross(const Offset& iOther) const { return x * iOther.y - y * iOther.x; }
  Number Square() const { return x * x + y * y; }
};

/// On a grid far finer than any edge. At the corners of a rectangle both diagonals are as good, and the last digits
/// would choose: another one for the same face, as soon as it is turned or has another size.
std::vector<gp_XY> OnGrid(const std::vector<gp_XY>& iPoints) {
  constexpr double kLines = 1e10;  // across them all
  Bnd_Box2d box;
  for (const gp_XY& point : iPoints) box.Add(gp_Pnt2d(point));
  if (box.IsVoid()) return {};
  double left, below, right, above;
  box.Get(left, below, right, above);
  const double cell = std::max(right - left, above - below) / kLines;
  if (!(cell > 0)) return iPoints;
  std::vector<gp_XY> points;
  for (const gp_XY& point : iPoints)
    points.emplace_back(std::round((point.X() - left) / cell), std::round((point.Y() - below) / cell));
  return points;
}

}  // namespace

QORFlatTriangles::QORFlatTriangles(const std::vector<gp_XY>& iPoints) : _points(OnGrid(iPoints)) {
  Sweep();
  Link();
  Improve();
}

/// 1 = to the left of the way from one point to another, -1 = to the right, 0 = in line with both.
int QORFlatTriangles::SideOf(int iFrom, int iTo, int iPoint) const {
  const Offset<double> way(At(iFrom), At(iTo)), own(At(iFrom), At(iPoint));
  const double area = way.Cross(own);
  if (area * area > kRounding * way.Square() * own.Square()) return area > 0 ? 1 : -1;
  const double exact = Offset<Wide>(At(iFrom), At(iTo)).Cross({At(iFrom), At(iPoint)}).high;
  return exact > 0 ? 1 : exact < 0 ? -1 : 0;
}

/// Takes the points from left to right, each with a triangle to every side of the hull that it sees. All these sides
/// follow on each other from the point before.
void QORFlatTriangles::Sweep() {
  std::vector<int> order(_points.size()), above, below;
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, {}, [&](int i) { return std::make_pair(At(i).X(), At(i).Y()); });
  for (const int point : order) {
    const auto sees = [&](const std::vector<int>& hull, int side) {
      return hull.size() > 1 && SideOf(hull[hull.size() - 2], hull.back(), point) == side;
    };
    for (; sees(above, 1); above.pop_back()) _triangles.push_back({above[above.size() - 2], above.back(), point});
    for (; sees(below, -1); below.pop_back()) _triangles.push_back({below.back(), below[below.size() - 2], point});
    above.push_back(point), below.push_back(point);
  }
}

/// Finds the neighbours. In the order of the sweep few sides at a point wait for theirs at any time.
void QORFlatTriangles::Link() {
  const int count = 3 * int(_triangles.size());
  _beside.assign(size_t(count), -1);
  std::vector<int> waiting(_points.size(), -1), behind(size_t(count), -1);
  for (int side = 0; side < count; side++) {
    const int from = From(side), to = To(side);
    int* at = &waiting[size_t(std::min(from, to))];
    int* const first = at;
    while (*at >= 0 && (From(*at) != to || To(*at) != from)) at = &behind[size_t(*at)];
    if (const int other = *at; other >= 0)
      *at = behind[size_t(other)], Join(side, other);
    else
      behind[size_t(side)] = *first, *first = side;
  }
}

void QORFlatTriangles::Join(int iSide, int iOther) {
  _beside[size_t(iSide)] = iOther;
  if (iOther >= 0) _beside[size_t(iOther)] = iSide;
}

/// By how much a point lies within a circle, as a share of what it could be.
template <class Number>
double QORFlatTriangles::DepthIn(const Triangle& iCircle, int iPoint) const {
  const Offset<Number> a(At(iPoint), At(iCircle[0])), b(At(iPoint), At(iCircle[1])), c(At(iPoint), At(iCircle[2]));
  const Number aa = a.Square(), bb = b.Square(), cc = c.Square(), most = std::max({aa, bb, cc});
  return (aa * b.Cross(c) + bb * c.Cross(a) + cc * a.Cross(b)) / (most * most);
}

bool QORFlatTriangles::IsInCircle(const Triangle& iCircle, int iPoint) const {
  const double depth = DepthIn<double>(iCircle, iPoint);
  if (depth * depth > kRounding) return depth > 0;
  constexpr double kPlay = 1e-25;  // beyond rounding, so that no diagonal is turned back again
  return DepthIn<Wide>(iCircle, iPoint) > kPlay;
}

/// Of the two triangles beside a side, lets the far corners be joined instead of its ends.
void QORFlatTriangles::Turn(int iSide) {
  const int other = Beside(iSide), left = 3 * (iSide / 3), right = 3 * (other / 3);
  const int from = From(iSide), to = To(iSide), near = Apex(iSide), far = Apex(other);
  const int around[] = {Before(iSide), Next(other), Before(other), Next(iSide)};
  int across[4];
  char isFixed[4] = {};
  for (int k = 0; k < 4; k++) {
    across[k] = Beside(around[k]);
    if (!_isFixed.empty()) isFixed[k] = _isFixed[size_t(around[k])];
  }
  _triangles[size_t(left / 3)] = {near, from, far}, _triangles[size_t(right / 3)] = {far, to, near};
  const int now[] = {left, left + 1, right, right + 1};
  for (int k = 0; k < 4; k++) {
    Join(now[k], across[k]);
    if (!_isFixed.empty()) _isFixed[size_t(now[k])] = isFixed[k];
  }
  Join(left + 2, right + 2);
  if (_ways.empty()) return;
  _isFixed[size_t(left) + 2] = _isFixed[size_t(right) + 2] = false;
  _ways[size_t(near)] = left, _ways[size_t(from)] = left + 1;
  _ways[size_t(far)] = right, _ways[size_t(to)] = right + 1;
}

/// Turns the diagonal of two triangles wherever the circle about one of them holds the far corner of the other.
void QORFlatTriangles::Improve() {
  struct Asked {
    int side, from, to;
  };
  std::vector<Asked> sides;
  const auto ask = [&](int side) { sides.push_back({side, From(side), To(side)}); };
  for (int side = 0; side < int(_beside.size()); side++) ask(side);
  while (!sides.empty()) {
    const auto [side, from, to] = sides.back();
    sides.pop_back();
    if (From(side) != from || To(side) != to || Beside(side) < 0) continue;  // what has changed since is asked anew
    const int other = Beside(side);
    if (!IsInCircle(_triangles[size_t(side / 3)], Apex(other))) continue;
    Turn(side);
    const int left = 3 * (side / 3), right = 3 * (other / 3);
    for (const int around : {left, left + 1, right, right + 1}) ask(around);
  }
}

// ------------------------------------------------------------------ borders

void QORFlatTriangles::FindWays() {
  _ways.assign(_points.size(), -1), _isFixed.assign(_beside.size(), false);
  for (int side = 0; side < int(_beside.size()); side++) _ways[size_t(From(side))] = side;
}

/// The side of a triangle from one point to another.
int QORFlatTriangles::Find(int iFrom, int iTo) const {
  const int start = _ways[size_t(iFrom)];
  for (int way = start; way >= 0;) {
    if (To(way) == iTo) return way;
    way = Beside(Before(way));
    if (way == start) return -1;
  }
  for (int way = start; way >= 0;) {  // to the other end of the hull
    if (To(way) == iTo) return way;
    const int across = Beside(way);
    way = across < 0 ? -1 : Next(across);
  }
  return -1;
}

/// The first side that lies across the way from one point to another.
int QORFlatTriangles::FindCrossed(int iFrom, int iTo) const {
  const auto isCrossed = [&](int way) { return SideOf(iFrom, iTo, To(way)) < 0 && SideOf(iFrom, iTo, Apex(way)) > 0; };
  const int start = _ways[size_t(iFrom)];
  for (int way = start; way >= 0;) {
    if (isCrossed(way)) return Next(way);
    way = Beside(Before(way));
    if (way == start) return -1;
  }
  for (int way = start; way >= 0;) {
    if (isCrossed(way)) return Next(way);
    const int across = Beside(way);
    way = across < 0 ? -1 : Next(across);
  }
  return -1;
}

bool QORFlatTriangles::IsConvexAbout(int iSide) const {
  const int near = Apex(iSide), far = Apex(Beside(iSide));
  return SideOf(near, far, From(iSide)) < 0 && SideOf(near, far, To(iSide)) > 0;
}

/// The sides that lie across the way between two points, in their order; none where it cannot be made free.
std::deque<std::pair<int, int>> QORFlatTriangles::FindAllCrossed(int iFrom, int iTo) const {
  std::deque<std::pair<int, int>> crossed;
  for (int side = FindCrossed(iFrom, iTo); side >= 0 && !_isFixed[size_t(side)] && Beside(side) >= 0;) {
    crossed.emplace_back(From(side), To(side));
    const int across = Beside(side), far = Apex(across);
    if (far == iTo) return crossed;
    const int where = SideOf(iFrom, iTo, far);
    if (!where) break;
    side = where > 0 ? Next(across) : Before(across);
  }
  return {};
}

/// Turns diagonals until two points are joined. Those that cannot be turned yet, or still lie across, wait for others.
bool QORFlatTriangles::Force(int iFrom, int iTo) {
  if (Find(iFrom, iTo) >= 0 || Find(iTo, iFrom) >= 0) return true;
  std::deque<std::pair<int, int>> crossed = FindAllCrossed(iFrom, iTo);
  if (crossed.empty()) return false;
  for (size_t tries = 10 * crossed.size() * crossed.size(); !crossed.empty(); tries--) {
    if (!tries) return false;
    const int side = Find(crossed.front().first, crossed.front().second);
    const auto [from, to] = crossed.front();
    crossed.pop_front();
    if (side < 0) return false;
    if (!IsConvexAbout(side)) {
      crossed.emplace_back(from, to);
      continue;
    }
    const int near = Apex(side), far = Apex(Beside(side));
    Turn(side);
    const bool isAtEnd = near == iFrom || near == iTo || far == iFrom || far == iTo;
    if (!isAtEnd && SideOf(iFrom, iTo, near) * SideOf(iFrom, iTo, far) < 0) crossed.emplace_back(near, far);
  }
  return true;
}

bool QORFlatTriangles::Fill(const std::vector<std::pair<int, int>>& iBorder) {
  enum State : char { Unknown, Within, Outside };
  std::vector<char> states(_triangles.size(), Unknown), isBorder(_beside.size(), false);
  std::vector<int> within;
  for (const auto& [from, to] : iBorder) {
    const int side = Find(from, to);
    if (side < 0 || isBorder[size_t(side)]) return false;
    isBorder[size_t(side)] = true;
    if (std::exchange(states[size_t(side / 3)], Within) == Unknown) within.push_back(side / 3);
  }
  for (int side = 0; side < int(_beside.size()); side++)
    if (const int across = Beside(side); isBorder[size_t(side)] && across >= 0 && !isBorder[size_t(across)])
      if (std::exchange(states[size_t(across / 3)], Outside) == Within) return false;
  while (!within.empty()) {
    const int triangle = within.back();
    within.pop_back();
    for (int side = 3 * triangle; side < 3 * triangle + 3; side++) {
      if (_isFixed[size_t(side)]) continue;
      const int across = Beside(side);
      if (across < 0 || states[size_t(across / 3)] == Outside) return false;
      if (std::exchange(states[size_t(across / 3)], Within) == Unknown) within.push_back(across / 3);
    }
  }
  size_t kept = 0;  // neighbours stay near each other in their order
  for (size_t i = 0; i < _triangles.size(); i++)
    if (states[i] == Within) _triangles[kept++] = _triangles[i];
  _triangles.resize(kept);
  return true;
}

bool QORFlatTriangles::KeepWithin(const std::vector<std::pair<int, int>>& iBorder) {
  FindWays();
  for (const auto& [from, to] : iBorder) {
    if (!Force(from, to)) return false;
    for (const int side : {Find(from, to), Find(to, from)})
      if (side >= 0) _isFixed[size_t(side)] = true;
  }
  return Fill(iBorder);
}
