/*
 * Lays a shell flat by cutting it into sections across its length: u is the station of a vertex
 * and v its girth, the way along the section from the axis. Run visits the vertices by station,
 * cuts once for each station, and lets Measure find every vertex on the lines of that cut. Where a
 * section meets the plating twice, the far line can only be measured from its outer end at first,
 * so JoinEnds turns those values into girths once all stations are known. Run therefore has to
 * come before GetWhole and GetUVforVertex, which read what it left in _v and _places.
 */
#include "QORFlattenerODFStrategy.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

using Point = HullSections::Point;

double FromAxis(const Point& iPoint) { return std::hypot(iPoint.y, iPoint.z); }
double Between(const Point& iA, const Point& iB) { return std::hypot(iB.y - iA.y, iB.z - iA.z); }

/// Nearer to the axis; of two as near, the lower one.
bool IsBefore(const Point& iA, const Point& iB, double iAsNear) {
  // Without the tolerance, rounding would decide between two ends equally far from the axis, such
  // as those on either side of it.
  const double off = FromAxis(iB) - FromAxis(iA);
  return std::abs(off) > iAsNear ? off > 0 : iA.z < iB.z;
}

}  // namespace

QORFlattenerODFStrategy::QORFlattenerODFStrategy(const UnfoldMesh& iMesh, const HullSections::Frame& iFrame,
                                                 const std::vector<std::vector<int>>& iLoops)
    : _sections(iMesh, iFrame), _frame(iFrame) {
  // Starts at 1, so the first loop never counts as a hole. Each hole is kept only as its box along
  // the three axes of the frame.
  for (size_t i = 1; i < iLoops.size(); i++) {
    Hole& hole = _holes.emplace_back(Hole{{HUGE_VAL, HUGE_VAL, HUGE_VAL}, {-HUGE_VAL, -HUGE_VAL, -HUGE_VAL}});
    for (const int vertex : iLoops[i])
      for (int k = 0; k < 3; k++) {
        const double at = (k == 0 ? _sections.x : k == 1 ? _sections.y : _sections.z)[size_t(vertex)];
        hole.low[k] = std::min(hole.low[k], at), hole.high[k] = std::max(hole.high[k], at);
      }
  }
}

// Tells whether two pieces of a section belong to one line: their ends touch, or both lie in the
// box of exactly one hole, widened by the resolution.
bool QORFlattenerODFStrategy::RunsAcrossHole(double iStation, const Point& iEnd, const Point& iStart) const {
  const double touching = _sections.GetResolution();
  if (Between(iEnd, iStart) < touching) return true;
  return std::count_if(_holes.begin(), _holes.end(), [&](const Hole& hole) {
           const double ends[2][3] = {{iStation, iEnd.y, iEnd.z}, {iStation, iStart.y, iStart.z}};
           for (const auto& end : ends)
             for (int k = 0; k < 3; k++)
               if (end[k] < hole.low[k] - touching || end[k] > hole.high[k] + touching) return false;
           return true;
         }) == 1;
}

/// From the axis outwards.
std::vector<QORFlattenerODFStrategy::Line> QORFlattenerODFStrategy::FindLines(double iStation) const {
  std::vector<Line> pieces = _sections.Cut(iStation), lines;
  const double asNear = 10 * _sections.GetResolution();
  for (Line& piece : pieces)
    if (IsBefore(piece.back(), piece.front(), asNear)) {
      std::reverse(piece.begin(), piece.end());
      // After the reversal the front holds the full length, so subtracting makes the distances
      // rise from 0 again: 0, 2, 5 read backwards as 5, 2, 0 become 0, 3, 5.
      const double whole = piece.front().distance;
      for (Point& point : piece) point.distance = whole - point.distance;
    }
  std::stable_sort(pieces.begin(), pieces.end(),
                   [&](const Line& a, const Line& b) { return IsBefore(a.front(), b.front(), asNear); });
  for (Line& piece : pieces) {
    if (lines.empty() || !RunsAcrossHole(iStation, lines.back().back(), piece.front())) {
      lines.push_back(std::move(piece));
      continue;
    }
    // The width of the gap counts as girth. A line ending at 3 and a gap of 0.5 shift the next
    // piece's 0 and 2 to 3.5 and 5.5.
    const double before = lines.back().back().distance + Between(lines.back().back(), piece.front());
    for (const Point& point : piece) lines.back().push_back({point.y, point.z, before + point.distance});
  }
  return lines;
}

// Projects the vertex onto the nearest segment of all lines. On the near line the girth is the way
// from the axis; on another it is, for now, the rest up to the outer end, which JoinEnds subtracts
// from a whole girth.
void QORFlattenerODFStrategy::Measure(int iVertex, const std::vector<Line>& iLines) {
  const Point own{_sections.y[size_t(iVertex)], _sections.z[size_t(iVertex)]};
  Place& place = _places[size_t(iVertex)];
  double& girth = _v[size_t(iVertex)] = FromAxis(own);
  double nearest = HUGE_VAL;
  for (const Line& line : iLines)
    for (size_t i = 1; i < line.size(); i++) {
      const Point &a = line[i - 1], &b = line[i];
      const double dy = b.y - a.y, dz = b.z - a.z, square = dy * dy + dz * dz;
      // Joining pieces that touch can leave a segment of no length, which must not be divided by.
      const double share = square > 0 ? std::clamp(((own.y - a.y) * dy + (own.z - a.z) * dz) / square, 0.0, 1.0) : 0;
      const double off = Between(own, {a.y + share * dy, a.z + share * dz});
      if (off >= nearest) continue;
      nearest = off;
      const double way = a.distance + share * (b.distance - a.distance);
      place.rest = line.back().distance - way;
      place.height = (_frame.origin + _frame.length * _sections.x[size_t(iVertex)] + _frame.symmetry * line.back().y +
                      _frame.second * line.back().z)[2];
      place.isOnNearLine = &line == &iLines.front();
      girth = place.isOnNearLine ? FromAxis(line.front()) + way : place.rest;
    }
  // isDouble marks only vertices on the far line; those on the near line of the same section
  // already have their final girth.
  place.isSingle = iLines.size() == 1, place.isDouble = iLines.size() == 2 && !place.isOnNearLine;
  if (iLines.size() < 2) return;
  const Point &end = iLines[0].back(), &start = iLines[1].front();
  place.gapFromAxis = FromAxis({(end.y + start.y) / 2, (end.z + start.z) / 2});
}

// Keeps the vertex farthest along u for iWay 1 and the one least along for -1; at equal u the
// larger girth wins.
void QORFlattenerODFStrategy::End::Take(int iVertex, double iU, double iGirth, int iWay) {
  if (vertex >= 0 && (iWay * (iU - u) < 0 || (iU == u && iGirth <= girth))) return;
  u = iU, girth = iGirth, vertex = iVertex;
}

/// Far lines, and what lies beyond the sections that meet the plating twice, count from the end of the nearest section
/// that meets it once.
void QORFlattenerODFStrategy::JoinEnds() {
  const std::vector<double>& u = _sections.x;
  double low = HUGE_VAL, high = -HUGE_VAL, lowGap = 0, highGap = 0;
  for (size_t i = 0; i < u.size(); i++) {
    if (!_places[i].isDouble) continue;
    if (u[i] < low) low = u[i], lowGap = _places[i].gapFromAxis;
    if (u[i] > high) high = u[i], highGap = _places[i].gapFromAxis;
  }
  // No vertex lies on a far line, so the girths stand as measured.
  if (low > high) return;
  auto awayAt = [&](size_t i) { return std::hypot(_sections.y[i], _sections.z[i]); };
  // Girth plus rest is the full girth of the section at that end. With a whole of 10, a far vertex
  // whose rest is 4 gets 6.
  auto wholeOf = [&](const End& end) { return end.vertex < 0 ? 0 : _places[size_t(end.vertex)].rest + end.girth; };
  End lower, upper;
  for (size_t i = 0; i < u.size(); i++)
    if (_places[i].isSingle && u[i] > low && u[i] < high)
      lower.Take(int(i), u[i], _v[i], -1), upper.Take(int(i), u[i], _v[i], 1);
  if (lower.vertex >= 0) {  // both ends of the ship are met twice
    for (size_t i = 0; i < u.size(); i++)
      if (_places[i].isDouble)
        _v[i] = wholeOf(u[i] < lower.u ? lower : upper) - _v[i];
      else if (_places[i].isSingle && u[i] > upper.u && awayAt(i) > highGap)
        _v[i] = wholeOf(upper) - _places[i].rest;
      else if (_places[i].isSingle && u[i] < lower.u && awayAt(i) > lowGap)
        _v[i] = wholeOf(lower) - _places[i].rest;
    return;
  }
  // The tongue beyond them is on the side where most places lie farther out than the gap, and which is shorter.
  double before = 1, farBefore = 1, behind = 1, farBehind = 1;
  for (size_t i = 0; i < u.size(); i++) {
    if (!_places[i].isSingle) continue;
    if (u[i] < low) before++, farBefore += awayAt(i) > lowGap, upper.Take(int(i), u[i], _v[i], 1);
    if (u[i] > high) behind++, farBehind += awayAt(i) > highGap, lower.Take(int(i), u[i], _v[i], -1);
  }
  const bool isShorter = upper.u - _sections.GetFirst() > _sections.GetLast() - lower.u;
  const bool isBehind =
      upper.vertex >= 0 && (lower.vertex < 0 || (farBehind / behind > farBefore / before && isShorter));
  // An end that was not found gives 0, so the maximum falls to the one that was.
  const double whole = std::max(wholeOf(lower), wholeOf(upper));
  for (size_t i = 0; i < u.size(); i++)
    if (_places[i].isDouble)
      _v[i] = whole - _v[i];
    else if (_places[i].isSingle && isBehind && u[i] > upper.u && awayAt(i) > lowGap)
      _v[i] = wholeOf(upper) - _places[i].rest;
    else if (_places[i].isSingle && !isBehind && u[i] < lower.u && awayAt(i) > highGap)
      _v[i] = wholeOf(lower) - _places[i].rest;
}

int QORFlattenerODFStrategy::Run(double*) {
  constexpr double kSame = 1e-6;
  const std::vector<double>& x = _sections.x;
  _v.assign(x.size(), 0), _places.assign(x.size(), {});
  std::vector<int> order(x.size());
  std::iota(order.begin(), order.end(), 0);
  std::stable_sort(order.begin(), order.end(), [&](int a, int b) { return x[size_t(a)] < x[size_t(b)]; });
  // Cuts stay slightly inside both ends of the shell, where a section could otherwise miss it or
  // only graze it.
  const double first = _sections.GetFirst(), last = _sections.GetLast(), inside = 1e-6 * (last - first);
  double station = -HUGE_VAL;
  std::vector<Line> lines;
  for (const int vertex : order) {
    // Vertices within kSame of the first one at a station share its cut. The infinite start forces
    // a cut for the first vertex.
    if (x[size_t(vertex)] - station > kSame) {
      station = x[size_t(vertex)];
      lines = FindLines(std::clamp(station, first + inside, last - inside));
      // Only one or two lines can be joined, so a third one ends the run with code 3 before
      // JoinEnds.
      if (lines.size() > 2) return 3;
    }
    Measure(vertex, lines);
  }
  JoinEnds();
  // Counts down from the whole of what lies above instead: whole 12 at height 8, with an outer end
  // at height 7 and a rest of 3, gives 12 - (1 + 3) = 8.
  for (size_t i = 0; i < _v.size() && _above; i++)
    if (_places[i].isSingle) _v[i] = _above->whole - (_above->height - _places[i].height + _places[i].rest);
  return 0;
}

// The largest girth up to iHeight, taking the step from each outer end to that height as straight
// up. It is 0 when no section is met exactly once.
double QORFlattenerODFStrategy::GetWhole(double iHeight) const {
  double whole = 0;
  for (size_t i = 0; i < _v.size(); i++)
    if (_places[i].isSingle) whole = std::max(whole, _v[i] + _places[i].rest + iHeight - _places[i].height);
  return whole;
}

int QORFlattenerODFStrategy::GetUVforVertex(int iVertex, double& oU, double& oV) {
  oU = _sections.x[size_t(iVertex)], oV = _v[size_t(iVertex)];
  return 1;
}
