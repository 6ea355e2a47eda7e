#include "Outline/TurnedProfile.h"

#include <algorithm>
#include <cmath>
#include <gp_Pnt.hxx>
#include <gp_Vec.hxx>
#include <limits>
#include <numeric>

#include "Maths/Exactness.h"
#include "Meshes/ShapeMesh.h"

namespace outlines {

namespace {

constexpr int kSlices = 1000;  // at least so many: bodies that cross between two heights are seen as the larger one
constexpr int kMostSlices = 2e4;
constexpr double kCorner = 0.2;  // turns beyond it are corners; arcs of triangles turn less from side to side

/// How far bodies reach out between two heights.
struct Slice {
  double atLow = -1, atHigh = -1;  // -1: there is nothing
  int face = 0;
  bool IsFree() const { return atLow < 0; }
};

class Slices {
 public:
  Slices(const QORShapeMesh& iMesh, const gp_Ax1& iAxis, double iTolerance) : _axis(iAxis) {
    const gp_XYZ origin = iAxis.Location().XYZ(), along = iAxis.Direction().XYZ();
    std::vector<double> heights;
    for (const QORShapeMesh::Vertex& vertex : iMesh.vertices) heights.push_back((vertex.point - origin).Dot(along));
    Cut(heights, iTolerance);
    for (const QORShapeMesh::Triangle& triangle : iMesh.triangles)
      for (int side : {0, 1, 2}) {
        const int a = triangle.corners[side], b = triangle.corners[(side + 1) % 3];
        Enter(iMesh.vertices[a].point, iMesh.vertices[b].point, heights[a], heights[b], triangle.face);
      }
  }
  const std::vector<double>& GetHeights() const { return _heights; }
  const std::vector<Slice>& Get() const { return _slices; }

 private:
  // At the heights of all corners, so that steps stay where they are, and evenly between them.
  void Cut(std::vector<double> iHeights, double iTolerance) {
    if (iHeights.empty()) return;
    std::sort(iHeights.begin(), iHeights.end());
    const double low = iHeights.front(), range = iHeights.back() - low;
    const double least = std::max({iTolerance / 10, range / kMostSlices, 1e-7}), most = range / kSlices;
    _heights.push_back(low);
    for (const double height : iHeights) {
      const double last = _heights.back();
      if (height - last < least) continue;
      const int parts = std::max(1, int(std::ceil((height - last) / std::max(most, least))));
      for (int i = 1; i <= parts; i++) _heights.push_back(last + (height - last) * i / parts);
    }
    _slices.resize(_heights.size() - 1);
  }

  size_t NearestTo(double iHeight) const {
    const size_t above = std::lower_bound(_heights.begin(), _heights.end(), iHeight) - _heights.begin();
    if (above == 0) return 0;
    if (above == _heights.size()) return above - 1;
    return iHeight - _heights[above - 1] < _heights[above] - iHeight ? above - 1 : above;
  }

  // Along a straight side the distance from the axis is largest at its ends, so a chord is never too near.
  void Enter(gp_XYZ iFrom, gp_XYZ iTo, double iLow, double iHigh, int iFace) {
    if (iLow > iHigh) std::swap(iFrom, iTo), std::swap(iLow, iHigh);
    const size_t first = NearestTo(iLow), last = NearestTo(iHigh);
    const auto reachAt = [&](size_t at) {
      const double share = std::clamp((_heights[at] - iLow) / std::max(iHigh - iLow, 1e-300), 0., 1.);
      const gp_XYZ place = iFrom * (1 - share) + iTo * share - _axis.Location().XYZ();
      return place.Crossed(_axis.Direction().XYZ()).Modulus();
    };
    for (size_t i = first; i < last; i++) {
      Slice& slice = _slices[i];
      const double atLow = reachAt(i), atHigh = reachAt(i + 1);
      if (atLow + atHigh > slice.atLow + slice.atHigh) slice.face = iFace;
      slice.atLow = std::max(slice.atLow, atLow), slice.atHigh = std::max(slice.atHigh, atHigh);
    }
  }

  gp_Ax1 _axis;
  std::vector<double> _heights;
  std::vector<Slice> _slices;
};

/// A line through many points as few lines and arcs.
class Fitter {
 public:
  Fitter(std::vector<gp_XY> iPoints, std::vector<int> iFaces, double iTolerance)
      : _points(std::move(iPoints)), _faces(std::move(iFaces)), _tolerance(iTolerance) {}

  std::vector<ProfilePiece> Fit(const TopTools_IndexedMapOfShape& iFaces) const {
    std::vector<ProfilePiece> pieces;
    for (size_t from = 0; from + 1 < _points.size();) {
      const size_t end = NextCorner(from);
      const size_t byLine = Reach(from, end, [&](size_t to) { return IsLine(from, to); });
      const size_t byArc = Reach(from, end, [&](size_t to) { return to < from + 4 || IsArc(from, to); });
      const bool isArc = byArc > byLine + 2 && byArc >= from + 4;
      const size_t to = isArc ? byArc : byLine;
      ProfilePiece piece{_points[from], _points[to], _points[(from + to) / 2], isArc, {}};
      std::vector<int> faces(_faces.begin() + from, _faces.begin() + to);
      std::sort(faces.begin(), faces.end());
      faces.erase(std::unique(faces.begin(), faces.end()), faces.end());
      for (const int face : faces) piece.origins.push_back(iFaces(face));
      pieces.push_back(piece);
      from = to;
    }
    return pieces;
  }

 private:
  size_t NextCorner(size_t iFrom) const {
    size_t at = iFrom + 1;
    while (at + 1 < _points.size() && !IsCorner(at)) at++;
    return at;
  }

  // Where a body turns about another axis than its own, the way goes up and down in steps from triangle to triangle. A
  // corner is one from farther off, too.
  bool IsCorner(size_t iAt) const {
    size_t from = iAt - 1, to = iAt + 1;
    const auto turns = [&] {
      const gp_XY before = _points[iAt] - _points[from], after = _points[to] - _points[iAt];
      return std::abs(std::atan2(before.Crossed(after), before.Dot(after))) > kCorner;
    };
    if (!turns()) return false;
    const auto isNear = [&](size_t at) { return (_points[at] - _points[iAt]).Modulus() < 2 * _tolerance; };
    while (from > 0 && isNear(from)) from--;
    while (to + 1 < _points.size() && isNear(to)) to++;
    return turns();
  }

  // The farthest point up to which something holds: in doubling steps, then nearer.
  template <class Holds>
  static size_t Reach(size_t iFrom, size_t iEnd, const Holds& iHolds) {
    size_t good = iFrom + 1, step = 1;
    while (good + step <= iEnd && iHolds(good + step)) good += step, step *= 2;
    for (; step > 0; step /= 2)
      if (good + step <= iEnd && iHolds(good + step)) good += step;
    return good;
  }

  bool IsLine(size_t iFrom, size_t iTo) const {
    const gp_XY way = _points[iTo] - _points[iFrom];
    const double length = std::max(way.Modulus(), QORNoDirection);
    for (size_t i = iFrom + 1; i < iTo; i++)
      if (std::abs(way.Crossed(_points[i] - _points[iFrom])) > _tolerance * length) return false;
    return true;
  }

  bool IsArc(size_t iFrom, size_t iTo) const {
    const gp_XY a = _points[iFrom], b = _points[(iFrom + iTo) / 2] - a, c = _points[iTo] - a;
    const double twice = 2 * b.Crossed(c);
    if (std::abs(twice) < 1e-12) return false;
    const gp_XY centre((c.Y() * b.SquareModulus() - b.Y() * c.SquareModulus()) / twice,
                       (b.X() * c.SquareModulus() - c.X() * b.SquareModulus()) / twice);
    const double radius = centre.Modulus();
    const auto isOff = [&](const gp_XY& place) {
      return std::abs((place - a - centre).Modulus() - radius) > _tolerance;
    };
    for (size_t i = iFrom + 1; i <= iTo; i++)
      if (isOff(_points[i]) || isOff((_points[i] + _points[i - 1]) / 2)) return false;
    return true;
  }

  std::vector<gp_XY> _points;
  std::vector<int> _faces;  // one fewer: of the way to the next point
  double _tolerance;
};

}  // namespace

std::vector<std::vector<ProfilePiece>> TurnedProfiles(const TopoDS_Shape& iBodies, const gp_Ax1& iAxis,
                                                      double iTolerance) {
  const QORShapeMesh mesh =
      QORMeshShape(iBodies, {iTolerance / 4, std::numeric_limits<double>::infinity(), kCorner / 2});
  const Slices slices(mesh, iAxis, iTolerance);
  std::vector<std::vector<ProfilePiece>> profiles;
  std::vector<gp_XY> points;
  std::vector<int> faces;
  const auto add = [&](double height, double reach, int face) {
    const gp_XY point(height, reach);
    if (!points.empty() && (points.back() - point).Modulus() < QORSamePlace) return;
    if (!points.empty()) faces.push_back(face);
    points.push_back(point);
  };
  for (size_t i = 0; i <= slices.Get().size(); i++) {
    const bool isFree = i == slices.Get().size() || slices.Get()[i].IsFree();
    if (!isFree) {
      const Slice& slice = slices.Get()[i];
      if (points.empty()) add(slices.GetHeights()[i], 0, slice.face);
      add(slices.GetHeights()[i], slice.atLow, slice.face);
      add(slices.GetHeights()[i + 1], slice.atHigh, slice.face);
    } else if (!points.empty()) {
      add(slices.GetHeights()[i], 0, slices.Get()[i - 1].face);
      profiles.push_back(Fitter(points, faces, iTolerance / 2).Fit(mesh.faces));
      points.clear(), faces.clear();
    }
  }
  return profiles;
}

}  // namespace outlines
