#include "Draft/DraftLevels.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "Draft/DraftCosts.h"
#include "Draft/DraftPlots.h"
#include "Ground/ShapeGroups.h"
#include "Maths/Tolerance.h"
#include "Offset/Near/NearPairs.h"

namespace drafts {

namespace {

constexpr size_t kMostLevels = 3;
// What a level must save at least, for it leaves ledges round what rises higher.
constexpr double kWorth = 0.005;      // share of the part
constexpr double kWorthLedges = 0.2;  // share of what is too much

/// The borders of walls that are drafted, as polygons, and which of them a wall hangs from.
class Heights {
 public:
  Heights(const Model& iModel, const Terms& iTerms) : _slope(std::tan(iTerms.angle)), _up(iTerms.up) {
    double longest = 0;
    gp_Vec along;
    for (size_t chain = 0; chain < iModel.chains.size(); chain++) {
      if (!iModel.chains[chain].drafted) continue;
      for (const Roles::Crest& crest : iModel.FindCrests(int(chain))) {
        _crests.push_back(crest);
        _chains.push_back(int(chain));
        _bottom = std::min(_bottom, crest.low), _top = std::max(_top, crest.high);
        const gp_Vec way(crest.points.front(), crest.points.back());
        if (const gp_Vec level = way - _up * (way * _up); level.Magnitude() > longest)
          longest = level.Magnitude(), along = level;
      }
    }
    _frame = longest > 0 ? gp_Ax3(gp_Pnt(), iTerms.up, gp_Dir(along)) : gp_Ax3(gp_Pnt(), iTerms.up);
  }

  /// Those from which most hangs.
  std::vector<double> GetHeights() const {
    constexpr size_t kMost = 12;
    std::vector<std::pair<double, double>> areas;  // of what hangs from a height, less than zero
    std::vector<const Roles::Crest*> tops;
    for (const Roles::Crest& crest : _crests)
      if (crest.isTop) tops.push_back(&crest);
    std::ranges::sort(tops, std::greater(), &Roles::Crest::high);
    for (const Roles::Crest* top : tops) {
      if (areas.empty() || (areas.back().second - top->high) * _slope > 10 * QORResolution)
        areas.push_back({0, top->high});
      areas.back().first -= top->length * (top->high - top->low);
    }
    std::ranges::stable_sort(areas);
    areas.resize(std::min(areas.size(), kMost));
    std::vector<double> heights;
    for (const auto& [area, height] : areas) heights.push_back(height);
    return heights;
  }

  /// Round what rises above a height, with some room.
  const std::vector<Plot>& PlotsAbove(double iHeight) const {
    const auto [found, isNew] = _plots.try_emplace(iHeight);
    if (!isNew) return found->second;
    const double room = 2 * (_top - _bottom) * _slope + 20 * QORResolution, above = iHeight + QORResolution;
    std::vector<Plot> plots;
    for (const Roles::Crest& crest : _crests) {
      if (!crest.isWall && crest.low < above) continue;  // a round on top of a wall
      bool goesOn = false;
      for (size_t i = 1; i < crest.points.size(); i++) {
        const bool isAbove = std::max(HeightOf(crest.points[i - 1]), HeightOf(crest.points[i])) > above;
        if (isAbove && !goesOn) plots.emplace_back();
        goesOn = isAbove;
        if (isAbove)
          for (const gp_Pnt& end : {crest.points[i - 1], crest.points[i]})
            plots.back().Add(X(end) - room, Y(end) - room), plots.back().Add(X(end) + room, Y(end) + room);
      }
    }
    return found->second = Joined(plots);
  }

  /// How much matter lies outside the lines from which walls ought to hang, when they hang from these heights.
  double Excess(const std::vector<double>& iLevels) const {
    double excess = 0;
    for (const Roles::Crest& crest : _crests) {
      if (!crest.isTop) continue;
      double hangs = crest.neutral;
      const gp_Pnt& middle = crest.points[crest.points.size() / 2];
      for (size_t i = 0; i < iLevels.size(); i++)
        if (std::ranges::none_of(PlotsAbove(iLevels[i]),
                                 [&](const Plot& plot) { return plot.Holds(X(middle), Y(middle)); }))
          hangs = std::min(hangs, std::max(crest.high, iLevels[i]));
      excess += crest.length * (crest.high - crest.low) * (hangs - crest.high) * _slope;
    }
    return excess;
  }

  const gp_Ax3& GetFrame() const { return _frame; }

  /// Chains that end within the plots.
  std::set<int> ChainsWithin(double iHeight) const {
    const std::vector<Plot>& plots = PlotsAbove(iHeight);
    std::set<int> within(_chains.begin(), _chains.end());
    for (size_t i = 0; i < _crests.size(); i++)
      for (const gp_Pnt& point : _crests[i].points)
        if (std::ranges::none_of(plots, [&](const Plot& plot) { return plot.Holds(X(point), Y(point)); }))
          within.erase(_chains[i]);
    return within;
  }

  /// Solids over the plots, from below the part to above it.
  QORShapes RisersAbove(double iHeight) const {
    const double room = (_top - _bottom) + 100 * QORResolution, low = _bottom - room, high = _top + room;
    QORShapes solids;
    for (const Plot& plot : PlotsAbove(iHeight)) {
      solids.push_back(SolidOn(_frame, plot.Grown((iHeight - low) * _slope), low, high, _slope));
      if (solids.back().IsNull()) return {};
    }
    return solids;
  }

 private:
  double HeightOf(const gp_Pnt& iPoint) const { return gp_Vec(iPoint.XYZ()) * _up; }
  double X(const gp_Pnt& iPoint) const { return gp_Vec(iPoint.XYZ()) * gp_Vec(_frame.XDirection()); }
  double Y(const gp_Pnt& iPoint) const { return gp_Vec(iPoint.XYZ()) * gp_Vec(_frame.YDirection()); }

  const double _slope;
  const gp_Vec _up;
  gp_Ax3 _frame;
  std::vector<Roles::Crest> _crests;
  std::vector<int> _chains;  // of each
  double _bottom = 1e100, _top = -1e100;
  mutable std::map<double, std::vector<Plot>> _plots;  // above the heights asked for
};

}  // namespace

std::vector<Level> FindLevels(const Model& iModel, const Terms& iTerms) {
  const Heights heights(iModel, iTerms);
  std::vector<double> levels;
  for (double excess = heights.Excess({}); excess > 0 && levels.size() < kMostLevels;) {
    double best = excess, height = 0;
    for (const double candidate : heights.GetHeights()) {
      std::vector<double> with = levels;
      with.push_back(candidate);
      if (const double left = heights.Excess(with); left < best) best = left, height = candidate;
    }
    // The volume takes longer than all else.
    if (excess - best < kWorthLedges * excess || excess - best < kWorth * VolumeOf(iModel.given)) break;
    levels.push_back(height);
    excess = best;
  }
  std::ranges::sort(levels, std::greater());
  std::vector<Level> found;
  for (const double level : levels)
    if (const QORShapes risers = heights.RisersAbove(level); !risers.empty())
      found.push_back({level, risers, heights.ChainsWithin(level), heights.GetFrame(), heights.PlotsAbove(level)});
  return found;
}

double BudgetForLevels(const Model& iModel, double iAreaLeft, double iBudget) {
  constexpr double kCrumbs = 1e-3;  // of the walls
  return iAreaLeft < kCrumbs * iModel.GetWallArea() ? iBudget : iBudget / 3;
}

double CostToJoin(const Level& iLevel, const TopoDS_Shape& iShape) {
  const double usual = kJoiningLevels.Of(iShape);
  if (std::ranges::none_of(cutting::CellsOf(iShape, TopAbs_FACE), IsFree)) return usual;
  const double bothCuts = 2e-3 * offsets::CostToCombine(iShape, cutting::Together(iLevel.risers), QORResolution);
  return std::max(usual, bothCuts);
}

QORShapeOutcome JoinAt(const Level& iLevel, const QORShapeOutcome& iAbove, const QORShapeOutcome& iBelow) {
  const double above = VolumeOf(iAbove.shape);
  const QORShapeOutcome joined = JoinedAt(iLevel.risers, iAbove, iBelow, above);
  const bool isLess = !joined.shape.IsNull() && VolumeOf(joined.shape) < above;
  return isLess ? joined : QORShapeOutcome();
}

}  // namespace drafts
