// Which walls turn about one line.
#include <algorithm>
#include <functional>
#include <numeric>

#include "Draft/Read/DraftRead.h"
#include "Maths/Tolerance.h"

namespace drafts {

namespace {

// Sine of the angle up to which walls share their neutral line: the corner between others would run along them.
constexpr double kFlatCorner = 0.2;

/// Of a border, along which the share runs from 0 to 1. Between a few places a curved one may rise farther: where
/// matter is taken away, a flat wall that turned about the highest of these would stand out beyond its neutral line.
double HighestOf(const std::function<double(double)>& iHeightAt, bool iIsExact) {
  constexpr int kPlaces = 8, kRounds = 25;
  std::array<double, kPlaces + 1> heights;
  for (int i = 0; i <= kPlaces; i++) heights[i] = iHeightAt(double(i) / kPlaces);
  const int best = int(std::ranges::max_element(heights) - heights.begin()), near = std::clamp(best, 1, kPlaces - 1);
  if (!iIsExact || 2 * heights[near] - heights[near - 1] - heights[near + 1] < 1e-6) return heights[best];
  double from = std::max(0., double(best - 1) / kPlaces), to = std::min(1., double(best + 1) / kPlaces);
  for (int round = 0; round < kRounds; round++) {
    const double first = std::lerp(from, to, 1 / 3.), second = std::lerp(from, to, 2 / 3.);
    if (iHeightAt(first) < iHeightAt(second))
      from = first;
    else
      to = second;
  }
  return std::max(heights[best], iHeightAt((from + to) / 2));
}

}  // namespace

/// Between which heights a face lies.
std::array<double, 2> Reader::HeightsOf(int iFace) const {
  // Under rounds that stay flat walls turn about the ends of their border, which bulges between these.
  const bool isExact = _terms.isCut && _old[iFace]->type == GeomAbs_Plane;
  double low = 1e100, high = -1e100;
  for (const offsets::Loop& loop : solid.faces[iFace].loops)
    for (const offsets::Use& use : loop) {
      const offsets::Edge& edge = solid.edges[use.edge];
      if (edge.pole) continue;
      for (const int side : {-1, 1}) {
        const auto heightAt = [&](double share) {
          return side * HeightOf(edge.guide->Value(std::lerp(edge.first, edge.last, share)));
        };
        double& end = side < 0 ? low : high;
        end = side * std::max(side * end, HighestOf(heightAt, isExact));
      }
    }
  return {low, high};
}

/// Pairs of walls of which the second stands out from the first by little, as letters do: one face joins both. Each
/// comes with the length by which it stands out.
std::vector<Reader::Relief> Reader::FindReliefs(const std::vector<std::array<double, 2>>& iHeights) const {
  std::vector<Relief> reliefs;
  const auto look = [&](int ground, int raised, const gp_Pnt& place) {
    if (ground == raised || _old[ground]->type != _old[raised]->type || SenseOf(ground) != SenseOf(raised)) return;
    const auto [low, high] = iHeights[ground];
    const auto [least, most] = iHeights[raised];
    if (std::min(high, most) - std::max(low, least) < kLevel) return;  // one above the other
    gp_Vec normal;
    const double out = Probe(*_old[ground])(place, normal);
    const bool isLow = out > kLevel && out < (std::max(high, most) - std::min(low, least)) * _tan;
    if (isLow && normal * Outward(raised, place) > 1 - 1e-6) reliefs.push_back({ground, raised, out});
  };
  std::vector<std::map<int, gp_Pnt>> walls(solid.faces.size());  // beside each face, with a place on each
  for (size_t e = 0; e < solid.edges.size(); e++) {
    const auto [first, second] = solid.edges[e].faces;
    if (solid.edges[e].pole || second < 0) continue;
    if (_roles[first].chain >= 0) walls[second].emplace(first, MiddleOf(e));
    if (_roles[second].chain >= 0) walls[first].emplace(second, MiddleOf(e));
  }
  for (size_t f = 0; f < solid.faces.size(); f++) {
    if (IsLevelPlane(int(f))) continue;
    for (const auto& [ground, near] : walls[f])
      for (const auto& [raised, place] : walls[f]) look(ground, raised, place);
  }
  return reliefs;
}

/// Whether two walls are parts of one, and hang from different lines.
bool Reader::ArePartsOfOne(int iWall, int iOther) const {
  return std::ranges::any_of(_parts, [&](int edge) {
    const auto& [one, other] = solid.edges[edge].faces;
    return (one == iWall && other == iOther) || (one == iOther && other == iWall);
  });
}

void Reader::FindChains() {
  std::vector<int> leaders(solid.faces.size());
  std::iota(leaders.begin(), leaders.end(), 0);
  auto leaderOf = [&](int i) {
    while (leaders[i] != i) i = leaders[i] = leaders[leaders[i]];
    return i;
  };
  std::vector<std::array<double, 2>> heights(solid.faces.size());
  for (size_t f = 0; f < solid.faces.size(); f++)
    if (_roles[f].chain >= 0) heights[f] = HeightsOf(f);
  // A round that leans ends in a ball aslant, a little above or below where the walls beside it end.
  for (const Role& role : _roles)
    if (role.isBall) {
      auto& [low, high] = heights[role.wall];
      (role.level > (low + high) / 2 ? high : low) = role.level;
    }
  std::vector<std::array<double, 2>> all = heights;  // of the walls of each leader
  const auto join = [&](int one, int other) {
    const int from = leaderOf(one), to = leaderOf(other);
    all[to] = {std::min(all[from][0], all[to][0]), std::max(all[from][1], all[to][1])};
    leaders[from] = to;
  };
  for (size_t e = 0; e < solid.edges.size(); e++) {
    const auto [first, second] = solid.edges[e].faces;
    if (solid.edges[e].pole || second < 0 || _roles[first].chain < 0 || _roles[second].chain < 0) continue;
    if (SenseOf(first) != SenseOf(second) || _parts.count(int(e))) continue;
    const gp_Pnt middle = MiddleOf(e);
    const gp_Vec one = Level(Outward(first, middle)).Normalized(), other = Level(Outward(second, middle)).Normalized();
    const double sine = one.Crossed(other).Magnitude();
    if (one * other < 0 || sine > kFlatCorner) continue;
    join(first, second);
    if (sine < QORSmoothAngle) solid.edges[e].smooth = true;  // equally inclined, one goes on in the other
  }
  // Walls that touch in a corner, as a cylinder does that is as wide as the plate below it, would leave each other
  // there.
  for (size_t v = 0; v < solid.vertices.size() && _terms.joinsTouching; v++)
    for (const int first : _stars[v].faces)
      for (const int second : _stars[v].faces) {
        if (first >= second || _roles[first].chain < 0 || _roles[second].chain < 0) continue;
        if (SenseOf(first) != SenseOf(second) || leaderOf(first) == leaderOf(second)) continue;
        const gp_Pnt& corner = solid.vertices[v].from;
        if (ArePartsOfOne(first, second)) continue;
        if (Level(Outward(first, corner)).Normalized() * Level(Outward(second, corner)).Normalized() > 1 - 1e-6)
          join(first, second);
      }
  // Where the ground moves farther than what stands out from it, that would vanish: it turns about the same line.
  const std::vector<Relief> reliefs = FindReliefs(heights);
  for (bool isDone = false; !isDone;) {
    isDone = true;
    for (const Relief& relief : reliefs) {
      const int ground = leaderOf(relief.ground), raised = leaderOf(relief.raised);
      const int end = StandsOnNeutral(relief.ground) ? 0 : 1;
      const double more = (all[ground][end] - all[raised][end]) * _tan * SenseOf(relief.ground);
      if (ground == raised || more < relief.out + kLevel) continue;
      join(raised, ground);
      isDone = false;
    }
  }
  std::map<int, int> ranks;
  for (size_t f = 0; f < solid.faces.size(); f++) {
    if (_roles[f].chain < 0) continue;
    const auto [rank, isNew] = ranks.try_emplace(leaderOf(f), int(chains.size()));
    if (isNew) chains.emplace_back();
    Chain& chain = chains[_roles[f].chain = rank->second];
    chain.walls.push_back(f);
    chain.isFromBelow = _roles[f].isFromBelow;
    chain.low = std::min(chain.low, heights[f][0]), chain.high = std::max(chain.high, heights[f][1]);
    _roles[f].anchor = heights[f][StandsOnNeutral(f) ? 0 : 1];
  }
  for (Chain& chain : chains) chain.level = StandsOnNeutral(chain.walls[0]) ? chain.low : chain.high;
  FindSlight();
}

/// A border below the line about which its chain turns moves, and leaves a ledge. A few low walls that go on beside a
/// high one may be smaller than all these: they stay, and so do their borders.
void Reader::FindSlight() {
  constexpr double kMost = .02;  // of all walls, together: more are worth any border
  if (_terms.isCut) return;
  double left = kMost * GetWallArea();
  std::vector<std::pair<double, size_t>> slight;
  for (size_t c = 0; c < chains.size(); c++) {
    const double area = AreaOf(chains[c]);
    if (area > left) continue;
    double ledges = 0;
    for (const int wall : chains[c].walls)
      for (const offsets::Loop& loop : solid.faces[wall].loops)
        for (const offsets::Use& use : loop) {
          if (!IsHung(use.edge, wall)) continue;
          const offsets::Edge& edge = solid.edges[use.edge];
          const double length = edge.guide->DN((edge.first + edge.last) / 2, 1).Magnitude() * (edge.last - edge.first);
          ledges += length * std::abs(chains[c].level - HeightOf(MiddleOf(use.edge))) * _tan;
        }
    if (ledges > area) slight.push_back({area, c});
  }
  std::ranges::sort(slight);  // so that as many as possible keep their borders
  for (const auto& [area, chain] : slight) {
    left -= area;
    chains[chain].isSlight = left >= 0;
  }
}

/// How the rounds and chamfers beside each chain may go with it.
void Reader::FindManners() {
  for (const Role& role : _roles)
    if (role.wall >= 0 && role.radius == 0) chains[_roles[role.wall].chain].hasChamfers = true;
  for (const std::optional<Role>& role : _rolling)
    if (role) {
      Chain& chain = chains[role->chain >= 0 ? role->chain : _roles[role->wall].chain];
      (role->isBevel ? chain.hasBevels : chain.mayRoll) = true;
    }
  FindCreases();
}

/// Where rounds touch a chain beyond its neutral line, and where it could turn about the border of these. Of several
/// such borders that counts which no wall would leave.
void Reader::FindCreases() {
  for (Chain& chain : chains) chain.crease = chain.level;
  for (const Role& role : _roles) {
    if (role.wall < 0 || role.radius == 0 || role.onto < 0) continue;
    Chain& chain = chains[_roles[role.wall].chain];
    const double side = StandsOnNeutral(role.wall) ? -1 : 1;  // of the neutral line
    const gp_Pnt ground = _old[role.onto]->surface->Value(0, 0);
    const bool isBeyond =
        (HeightOf(ground) - role.level) * side > 0 && (chain.level - role.level) * side <= role.radius;
    if (!isBeyond) continue;
    chain.mayCrease = true;
    if ((chain.crease - role.level) * side > 0) chain.crease = role.level;
  }
}

}  // namespace drafts
