#include "QORFlattenerODFStrategyNew.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

using Line = HullSections::Piece;

double Between(const HullSections::Point& iA, const HullSections::Point& iB) {
  return std::hypot(iB.y - iA.y, iB.z - iA.z);
}
double FromAxis(const HullSections::Point& iPoint) { return std::hypot(iPoint.y, iPoint.z); }
double LengthOf(const Line& iLine) { return iLine.back().distance - iLine.front().distance; }

void Reverse(Line& ioLine) {
  const double whole = ioLine.back().distance;
  std::reverse(ioLine.begin(), ioLine.end());
  for (HullSections::Point& point : ioLine) point.distance = whole - point.distance;
}

void StartAt(Line& ioLine, double iDistance) {
  const double move = iDistance - ioLine.front().distance;
  for (HullSections::Point& point : ioLine) point.distance += move;
}

/// What is missing between two lines, at a hole, counts by its width.
void Append(Line& ioLine, Line iNext) {
  StartAt(iNext, ioLine.back().distance + Between(ioLine.back(), iNext.front()));
  ioLine.insert(ioLine.end(), iNext.begin(), iNext.end());
}

}  // namespace

/// Vertices at one station share their girth.
std::vector<QORFlattenerODFStrategyNew::Girth> QORFlattenerODFStrategyNew::MeshAlignment() const {
  const std::vector<double>& x = _sections.x;
  std::vector<int> order(x.size());
  std::iota(order.begin(), order.end(), 0);
  std::stable_sort(order.begin(), order.end(), [&](int a, int b) { return x[size_t(a)] < x[size_t(b)]; });
  std::vector<Girth> sections;
  for (auto from = order.begin(); from != order.end();) {
    const auto to = std::find_if(from, order.end(),
                                 [&](int vertex) { return x[size_t(vertex)] - x[size_t(*from)] > GetOneStation(); });
    sections.push_back({(x[size_t(*from)] + x[size_t(*(to - 1))]) / 2, {from, to}, {}});
    from = to;
  }
  return sections;
}

/// At the end of a tongue the plane of a section passes just beside the plating: then the girths before and behind it
/// are there, too.
std::vector<QORFlattenerODFStrategyNew::Girth> QORFlattenerODFStrategyNew::MeshIntersection(
    std::vector<Girth> iSections) const {
  const double first = _sections.GetFirst(), last = _sections.GetLast(), inside = 1e-6 * (last - first);
  const double near = GetOneStation();
  auto cut = [&](double station) {
    Girth girth{std::clamp(station, first + inside, last - inside), {}, {}};
    for (Line& line : _sections.Cut(girth.station))
      if (line.size() > 1) girth.pieces.push_back({std::move(line)});
    PutInOrder(girth.pieces);
    return girth;
  };
  std::vector<Girth> girths;
  for (Girth& section : iSections) {
    Girth girth = cut(section.station);
    girth.vertices = std::move(section.vertices);
    const bool isBeside = std::any_of(girth.vertices.begin(), girth.vertices.end(), [&](int vertex) {
      return GetFoot(girth, _sections.y[size_t(vertex)], _sections.z[size_t(vertex)]).off > near;
    });
    if (isBeside) girths.push_back(cut(section.station - near));
    girths.push_back(std::move(girth));
    if (isBeside) girths.push_back(cut(section.station + near));
  }
  return girths;
}

/// From the keel upwards, and outwards where they run level. Small loops and what lies beside a larger piece drop out.
void QORFlattenerODFStrategyNew::PutInOrder(std::vector<Piece>& ioPieces) const {
  const double level = _sections.GetResolution(), touching = 1000 * level;
  struct Range {
    double low[2], high[2];
    explicit Range(const Line& line)
        : low{std::min(line.front().y, line.back().y), std::min(line.front().z, line.back().z)},
          high{std::max(line.front().y, line.back().y), std::max(line.front().z, line.back().z)} {}
    bool Holds(const Range& other, double more) const {
      for (int k = 0; k < 2; k++)
        if (other.low[k] < low[k] - more || other.high[k] > high[k] + more) return false;
      return true;
    }
  };
  for (auto& [line, isLowest] : ioPieces) {
    const double rise = line.back().z - line.front().z;
    if (rise < -level || (rise <= level && line.back().y < line.front().y)) Reverse(line);
  }
  std::stable_sort(ioPieces.begin(), ioPieces.end(),
                   [](const Piece& a, const Piece& b) { return LengthOf(a.points) > LengthOf(b.points); });
  std::vector<Piece> kept;
  for (Piece& piece : ioPieces) {
    const bool isLoop = Between(piece.points.front(), piece.points.back()) <= GetOneStation();
    const bool isCovered = std::any_of(kept.begin(), kept.end(), [&](const Piece& larger) {
      return Range(larger.points).Holds(Range(piece.points), level);
    });
    if (ioPieces.size() == 1 || (!isLoop && !isCovered)) kept.push_back(std::move(piece));
  }
  std::stable_sort(kept.begin(), kept.end(), [&](const Piece& a, const Piece& b) {
    const Range one(a.points), other(b.points);
    const bool areSideBySide = one.high[1] > other.low[1] + level && other.high[1] > one.low[1] + level;
    return areSideBySide ? one.low[0] < other.low[0] - level : one.low[1] < other.low[1] - level;
  });
  ioPieces.clear();
  for (Piece& piece : kept)
    if (!ioPieces.empty() && Between(ioPieces.back().points.back(), piece.points.front()) <= touching)
      Append(ioPieces.back().points, piece.points);
    else
      ioPieces.push_back(std::move(piece));
}

/// A girth with more pieces than most of those around it, on both sides, only meets an opening: it runs on across.
void QORFlattenerODFStrategyNew::MergeExcessGirthPieces(std::vector<Girth>& ioGirths) {
  constexpr size_t kMost = 10, kLeast = 2;
  for (size_t i = ioGirths.size(); i-- > kLeast;) {
    const size_t count = ioGirths[i].pieces.size();
    auto isMoreThan = [&](size_t first, size_t behind) {
      double sum = 0;
      for (size_t k = first; k < behind; k++) sum += double(ioGirths[k].pieces.size());
      return double(count) > std::floor(sum / double(behind - first) + 0.5);
    };
    const size_t window = std::min(i, kMost), end = std::min(i + 1 + window, ioGirths.size());
    if (count < 2 || !isMoreThan(i - window, i) || (end - i - 1 >= kLeast && !isMoreThan(i + 1, end))) continue;
    for (size_t k = 1; k < count; k++) Append(ioGirths[i].pieces[0].points, ioGirths[i].pieces[k].points);
    ioGirths[i].pieces.resize(1);
  }
}

QORFlattenerODFStrategyNew::Foot QORFlattenerODFStrategyNew::GetFoot(const Girth& iGirth, double iY, double iZ) {
  Foot foot;
  for (const Piece& piece : iGirth.pieces)
    for (size_t i = 1; i < piece.points.size(); i++) {
      const Point &a = piece.points[i - 1], &b = piece.points[i];
      const double dy = b.y - a.y, dz = b.z - a.z, square = dy * dy + dz * dz;
      const double share = square > 0 ? std::clamp(((iY - a.y) * dy + (iZ - a.z) * dz) / square, 0.0, 1.0) : 0;
      const Point place{a.y + share * dy, a.z + share * dz, a.distance + share * (b.distance - a.distance)};
      if (const double off = std::hypot(iY - place.y, iZ - place.z); off < foot.off) foot = {&piece, place, off};
    }
  return foot;
}

double QORFlattenerODFStrategyNew::GetStart(const Piece& iPiece, const Girth& iBefore, const Girth& iOwn,
                                            const Girth* iNext) const {
  constexpr double kEven = 0.01;  // ratio of the ways to the starts of both neighbours
  const Point &start = iPiece.points.front(), &end = iPiece.points.back();
  if (iPiece.isLowest && _mode == Apart) return FromAxis(start);
  const Foot low = GetFoot(iBefore, start.y, start.z);
  const double resolution = _sections.GetResolution();
  if (_mode >= Predicted) {
    // By the end that has the nearer counterpart.
    const Foot high = GetFoot(iBefore, end.y, end.z);
    if (high.off + resolution >= low.off) return low.point.distance + start.z - low.point.z;
    return high.point.distance + end.z - high.point.z - LengthOf(iPiece.points);
  }
  if (iPiece.isLowest && iNext && !iNext->pieces.empty()) {
    auto wayTo = [&](const Girth& other) {
      return std::hypot(other.station - iOwn.station, Between(other.pieces[0].points.front(), start));
    };
    const auto [less, more] = std::minmax({wayTo(iBefore), wayTo(*iNext)});
    if (less >= kEven * more) return FromAxis(start);
  }
  const Foot own = GetFoot({0, {}, {iPiece}}, low.point.y, low.point.z);
  const double aside = own.point.y - low.point.y + own.point.z - low.point.z;
  return low.point.distance + aside - (own.point.distance - start.distance);
}

/// From the middle of the ship to both ends: from the nearest girth there with the fewest pieces.
void QORFlattenerODFStrategyNew::ComputeGirthDistances(std::vector<Girth>& ioGirths) const {
  const size_t count = ioGirths.size();
  size_t middle = count;
  auto isBetter = [&](size_t i) {
    if (ioGirths[i].pieces.empty()) return false;
    return middle == count || ioGirths[i].pieces.size() < ioGirths[middle].pieces.size();
  };
  for (size_t k = 0; k < count; k++)
    if (const size_t i = k % 2 ? count / 2 - (k + 1) / 2 : count / 2 + k / 2; i < count && isBetter(i)) middle = i;
  if (middle == count) return;

  std::vector<Piece>& pieces = ioGirths[middle].pieces;
  StartAt(pieces[0].points, FromAxis(pieces[0].points.front()));
  for (size_t k = 1; k < pieces.size(); k++) {
    const Point& end = pieces[k - 1].points.back();
    StartAt(pieces[k].points, end.distance + Between(end, pieces[k].points.front()));
    pieces[k].isLowest = false;
  }
  for (const int way : {1, -1}) {
    const Girth* before = &ioGirths[middle];
    for (size_t i = middle + size_t(way); i < count; i += size_t(way)) {
      Girth& girth = ioGirths[i];
      const size_t next = i + size_t(way);
      for (size_t k = 0; k < girth.pieces.size(); k++) {
        Piece& piece = girth.pieces[k];
        const Point& start = piece.points.front();
        piece.isLowest = k == 0 && GetFoot(*before, start.y, start.z).piece->isLowest;
        StartAt(piece.points, GetStart(piece, *before, girth, next < count ? &ioGirths[next] : nullptr));
      }
      if (!girth.pieces.empty()) before = &girth;
    }
  }
  if (_mode >= Corrected) CorrectEnds(ioGirths, middle);
}

/// What the first and last girth are off is spread over the girths up to the middle, or to the other end when that is
/// right.
void QORFlattenerODFStrategyNew::CorrectEnds(std::vector<Girth>& ioGirths, size_t iMiddle) const {
  const double resolution = _sections.GetResolution();
  auto lengthOf = [](const Girth& girth) {
    double length = 0;
    for (const Piece& piece : girth.pieces) length += LengthOf(piece.points);
    return length;
  };
  auto offsetOf = [&](const Girth& girth) {
    if (lengthOf(girth) <= lengthOf(ioGirths[iMiddle]) / 2) return 0.0;
    const Point& start = girth.pieces[0].points.front();
    const double offset = FromAxis(start) - start.distance;
    return std::abs(offset) > resolution ? offset : 0;
  };
  const size_t last = ioGirths.size() - 1;
  const double first = offsetOf(ioGirths[0]), end = offsetOf(ioGirths[last]);
  const size_t pivot = !end ? last : !first ? 0 : last / 2;
  for (size_t i = 0; i <= last && (first || end); i++) {
    const double move = i < pivot   ? first * double(pivot - i) / double(pivot)
                        : i > pivot ? end * double(i - pivot) / double(last - pivot)
                                    : 0;
    for (Piece& piece : ioGirths[i].pieces) StartAt(piece.points, piece.points.front().distance + move);
  }
}

/// Girths with a triangle in their own plane that has a shape at all.
std::vector<char> QORFlattenerODFStrategyNew::FindTransoms(const std::vector<Girth>& iGirths) const {
  constexpr double kLeastQuality = 0.1;  // 1 = all sides alike
  std::vector<char> areTransoms(iGirths.size(), false);
  if (!_opensTransoms) return areTransoms;
  std::vector<size_t> girthOf(_sections.x.size(), 0);
  for (size_t i = 0; i < iGirths.size(); i++)
    for (const int vertex : iGirths[i].vertices) girthOf[size_t(vertex)] = i;
  const double least = _sections.GetResolution();
  for (const auto& corners : _sections.GetMesh().triangles) {
    const size_t a = size_t(corners[0]), b = size_t(corners[1]), c = size_t(corners[2]);
    const auto [low, high] = std::minmax({_sections.x[a], _sections.x[b], _sections.x[c]});
    if (girthOf[a] != girthOf[b] || girthOf[a] != girthOf[c] || high - low >= least) continue;
    auto way = [&](size_t from, size_t to) {
      return std::pair(_sections.y[to] - _sections.y[from], _sections.z[to] - _sections.z[from]);
    };
    const auto [y1, z1] = way(a, b);
    const auto [y2, z2] = way(a, c);
    const auto [y3, z3] = way(b, c);
    const double squares = y1 * y1 + z1 * z1 + y2 * y2 + z2 * z2 + y3 * y3 + z3 * z3;
    if (2 * std::sqrt(3) * std::abs(y1 * z2 - z1 * y2) >= kLeastQuality * squares && squares > least * least)
      areTransoms[girthOf[a]] = true;
  }
  return areTransoms;
}

/// From the plane of symmetry outwards, each on the side away from the middle of the ship; all beyond moves on.
void QORFlattenerODFStrategyNew::SpreadFlatSections(const std::vector<Girth>& iGirths,
                                                    const std::vector<char>& iAreTransoms) {
  const double unit = 1000 * _sections.GetResolution();
  const size_t middle = (iGirths.size() - 1) / 2;
  for (const int way : {1, -1}) {
    double moved = 0;
    for (size_t i = way > 0 ? middle : middle - 1; i < iGirths.size(); i += size_t(way)) {
      double inner = HUGE_VAL, outer = -HUGE_VAL;
      for (const int vertex : iGirths[i].vertices) {
        const double y = _sections.y[size_t(vertex)];
        inner = std::min(inner, y), outer = std::max(outer, y);
      }
      const double share = iAreTransoms[i] && outer > inner ? unit / (outer - inner) : 0;
      for (const int vertex : iGirths[i].vertices)
        _u[size_t(vertex)] += way * (moved + share * (outer - _sections.y[size_t(vertex)]));
      if (iAreTransoms[i]) moved += unit;
    }
  }
}

/// Where each vertex comes to lie; false when no girth is near one.
bool QORFlattenerODFStrategyNew::LengthComputation(const std::vector<Girth>& iGirths,
                                                   const std::vector<char>& iAreTransoms) {
  _v.assign(_sections.x.size(), 0);
  for (size_t i = 0; i < iGirths.size(); i++)
    for (const int vertex : iGirths[i].vertices) {
      const double y = _sections.y[size_t(vertex)], z = _sections.z[size_t(vertex)];
      Foot foot = GetFoot(iGirths[i], y, z);
      for (size_t reach = 1; foot.off > GetOneStation() && reach < iGirths.size() && (reach == 1 || !foot.piece);
           reach++)
        for (const size_t other : {i - reach, i + reach})
          if (other < iGirths.size())
            if (const Foot beside = GetFoot(iGirths[other], y, z); beside.off < foot.off) foot = beside;
      if (!foot.piece) return false;
      const double aside = y - foot.point.y, above = z - foot.point.z;
      _v[size_t(vertex)] = foot.point.distance;
      if (foot.off > GetOneStation())
        _v[size_t(vertex)] += (iAreTransoms[i] ? 0 : above > 0 ? std::abs(aside) : aside) + above;
    }
  _u = _sections.x;
  for (double& u : _u) u += _start ? *_start - _sections.GetFirst() : 0;
  return true;
}

int QORFlattenerODFStrategyNew::Run(double*) {
  std::vector<Girth> girths = MeshIntersection(MeshAlignment());
  if (girths.size() < 2) return 1;
  MergeExcessGirthPieces(girths);
  ComputeGirthDistances(girths);
  const std::vector<char> areTransoms = FindTransoms(girths);
  if (!LengthComputation(girths, areTransoms)) return 1;
  SpreadFlatSections(girths, areTransoms);
  return 0;
}

void QORFlattenerODFStrategyNew::GetUVLimits(double oLimits[4]) {
  const auto [first, last] = std::minmax_element(_u.begin(), _u.end());
  const auto [low, high] = std::minmax_element(_v.begin(), _v.end());
  oLimits[0] = *first, oLimits[1] = *low, oLimits[2] = *last, oLimits[3] = *high;
}

int QORFlattenerODFStrategyNew::GetUVforVertex(int iVertex, double& oU, double& oV) {
  oU = _u[size_t(iVertex)], oV = _v[size_t(iVertex)];
  return 1;
}
