#include "HullSections.h"

#include <algorithm>
#include <cmath>
#include <map>

HullSections::HullSections(const UnfoldMesh& iMesh, const Frame& iFrame) : _mesh(iMesh) {
  constexpr size_t kSlices = 500;
  for (int v = 0; v < iMesh.GetNbVertices(); v++) {
    const QORMathVector way = iMesh.GetPoint(v) - iFrame.origin;
    x.push_back(way * iFrame.length), y.push_back(way * iFrame.symmetry), z.push_back(way * iFrame.second);
  }
  _first = *std::min_element(x.begin(), x.end()), _last = *std::max_element(x.begin(), x.end());
  _slices.resize(kSlices);
  for (int t = 0; t < iMesh.GetNbTriangles(); t++) {
    const auto& corners = iMesh.triangles[size_t(t)];
    const auto [low, high] = std::minmax({x[size_t(corners[0])], x[size_t(corners[1])], x[size_t(corners[2])]});
    for (size_t slice = SliceAt(low); slice <= SliceAt(high); slice++) _slices[slice].push_back(t);
  }
}

size_t HullSections::SliceAt(double iStation) const {
  const double share = _last > _first ? (iStation - _first) / (_last - _first) : 0;
  return size_t(std::clamp(share * double(_slices.size()), 0.0, double(_slices.size() - 1)));
}

/// Of a way inside a triangle, given by the changes of its shares of the corners: by the sides as they are on the
/// surface.
double HullSections::GetLengthIn(int iTriangle, const double iWay[3]) const {
  double square = 0;
  for (int k = 0; k < 3; k++) {
    const double side = _mesh.sides[size_t(3 * iTriangle + k)];
    square -= iWay[k] * iWay[(k + 1) % 3] * side * side;
  }
  return std::sqrt(std::max(square, 0.0));
}

std::vector<HullSections::Piece> HullSections::Cut(double iStation) const {
  using Side = std::pair<int, int>;
  struct Link {
    Side to;
    double length;
  };
  std::map<Side, std::vector<Link>> links;  // sides that are cut, joined through their triangles
  auto shareOf = [&](const Side& side) {
    return (iStation - x[size_t(side.first)]) / (x[size_t(side.second)] - x[size_t(side.first)]);
  };
  for (const int t : _slices[SliceAt(iStation)]) {
    std::vector<Side> cut;
    double way[3] = {0, 0, 0};
    const auto& corners = _mesh.triangles[size_t(t)];
    for (int k = 0; k < 3; k++) {
      const int a = corners[k], b = corners[(k + 1) % 3];
      if ((x[size_t(a)] < iStation) == (x[size_t(b)] < iStation)) continue;
      const Side& side = cut.emplace_back(std::min(a, b), std::max(a, b));
      const double share = shareOf(side), sign = cut.size() == 1 ? -1 : 1;
      way[a < b ? k : (k + 1) % 3] += sign * (1 - share), way[a < b ? (k + 1) % 3 : k] += sign * share;
    }
    if (cut.size() != 2) continue;
    const double length = GetLengthIn(t, way);
    links[cut[0]].push_back({cut[1], length}), links[cut[1]].push_back({cut[0], length});
  }
  auto pointOn = [&](const Side& side, double distance) {
    const size_t a = size_t(side.first), b = size_t(side.second);
    const double share = shareOf(side);
    return Point{y[a] + share * (y[b] - y[a]), z[a] + share * (z[b] - z[a]), distance};
  };
  std::vector<Piece> pieces;
  std::map<Side, bool> taken;
  for (const bool openOnes : {true, false})
    for (const auto& [start, next] : links) {
      if (taken[start] || (openOnes && next.size() != 1)) continue;
      Piece& piece = pieces.emplace_back();
      double distance = 0;
      for (const Side* at = &start; at;) {
        taken[*at] = true;
        piece.push_back(pointOn(*at, distance));
        const Link* on = nullptr;
        for (const Link& link : links[*at])
          if (!taken[link.to]) on = &link;
        if (on) distance += on->length;
        at = on ? &on->to : nullptr;
      }
    }
  return pieces;
}
