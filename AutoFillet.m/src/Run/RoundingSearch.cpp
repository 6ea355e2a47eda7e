#include "Run/RoundingSearch.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "Base/Trace.h"
#include "Base/TraceSwitch.h"
#include "Geometry/Factory.h"
#include "Ground/NarrowFaces.h"
#include "Run/KernelRounding.h"
#include "Run/NarrowerStrips.h"
#include "Run/OtherForm.h"
#include "Run/RoundingAttempt.h"
#include "Run/RoundingReview.h"
#include "Run/SeamlessRounding.h"
#include "Run/StepwiseRounding.h"

namespace {

/// Rounds a part in several ways, as long as something is left to be desired. The best one stays.
class Search {
 public:
  Search(QORBody* iBody, const std::vector<SharpEdge>& iEdges, QORSoftwareConfiguration* iConfiguration,
         QORVUXProgressBar* iProgress, const QORListPtrQORCell* iKeep, const std::vector<QOREdge*>& iFirst)
      : _body(iBody),
        _edges(iEdges),
        _configuration(iConfiguration),
        _progress(iProgress),
        _keep(iKeep),
        _first(iFirst),
        _outlines(iBody, iEdges) {}

  void TryAll();
  std::unique_ptr<Rounding> Finish();

 private:
  /// One more way. What it means the edges to have; none: it is not worth it.
  struct Way {
    const char* name;  // in the ledger
    RoundingPlan (Search::*plan)();
    enum {
      Stepwise,
      AtOnce,       // by one run of the kernel, in which fillets of different radii pass into each other
      WithoutSeams  // by a search of its own, on the part without the seams within its faces
    } how;
  };
  static const Way kWays[];
  static constexpr size_t kFew = 100;     // edges: with more, to begin anew takes too long
  static constexpr double kWithin = 0.9;  // of the resolution: the kernel takes what is nearer for touching

  RoundingPlan PlanAll();
  RoundingPlan PlanJustApart() { return PlanBeside(FindJustTouching(_outlines.GetEdges()), -GetResolution() / 2); }
  RoundingPlan PlanJustShort() {
    return PlanBeside(FindJustReaching(_outlines.GetEdges()), -kWithin * GetResolution());
  }
  RoundingPlan PlanJustOver() { return PlanBeside(FindJustReaching(_outlines.GetEdges()), kWithin * GetResolution()); }
  RoundingPlan PlanBeside(const std::set<size_t>& iTouching, double iMore);
  RoundingPlan PlanThinRibs();
  RoundingPlan PlanInOrder();
  RoundingPlan PlanRunningOut();
  RoundingPlan PlanYielding();
  RoundingPlan PlanCramped();
  RoundingPlan PlanThinWalls();
  RoundingPlan PlanWithoutSeams();
  std::unique_ptr<Rounding> RoundWithoutSeams(const RoundingPlan& iPlan);
  bool HasSteps();
  double GetResolution() const { return _body->GetFactory()->GetResolution(); }
  /// Differences within the resolution make no other radius.
  bool IsLess(double iRadius, double iOther) const { return iRadius < iOther - (1 + kWithin) / 2 * GetResolution(); }

  QORBody* _body;
  const std::vector<SharpEdge>& _edges;
  QORSoftwareConfiguration* _configuration;
  QORVUXProgressBar* _progress;
  const QORListPtrQORCell* _keep;
  const std::vector<QOREdge*>& _first;
  FineOutlines _outlines;
  std::vector<SharpEdge> _planned;  // with the radii that fine outlines and thin ribs leave
  std::optional<double> _unmeant;   // the length of sharp edges that are to stay
  std::optional<RoundingAttempt> _best;
};

const Search::Way Search::kWays[] = {
    {"all", &Search::PlanAll, Way::Stepwise},
    {"just apart", &Search::PlanJustApart, Way::Stepwise},
    {"just short", &Search::PlanJustShort, Way::Stepwise},
    {"just over", &Search::PlanJustOver, Way::Stepwise},
    {"thin ribs", &Search::PlanThinRibs, Way::Stepwise},
    {"in order", &Search::PlanInOrder, Way::Stepwise},
    {"running out first", &Search::PlanRunningOut, Way::Stepwise},
    {"cramped", &Search::PlanCramped, Way::Stepwise},
    {"thin walls", &Search::PlanThinWalls, Way::AtOnce},
    {"yielding", &Search::PlanYielding, Way::Stepwise},
    {"without seams", &Search::PlanWithoutSeams, Way::WithoutSeams},
};

void Search::TryAll() {
  for (const Way& way : kWays) {
    const RoundingPlan plan = (this->*way.plan)();
    if (plan.edges.empty()) continue;
    QORVUXOutput& ledger = QORTraceOutput("AutoFilletLedger");
    ledger << "attempt: " << way.name << "\n";
    RoundingAttempt next(_body, plan.edges,
                         way.how == Way::WithoutSeams ? RoundWithoutSeams(plan)
                         : way.how == Way::AtOnce     ? RoundByKernel(_body, plan.edges, _configuration, _progress, {})
                                                      : RoundStepByStep(_body, plan, _configuration, _progress));
    if (_best && !next.IsBetterThan(*_best, _edges)) continue;
    ledger << "best so far: " << way.name << "\n";
    if (way.how == Way::Stepwise) _planned = plan.edges;
    _best = std::move(next);
  }
}

RoundingPlan Search::PlanAll() { return {_outlines.GetEdges(), _outlines.FindYielding()}; }

/// Whoever draws in whole millimetres gets holes, walls and steps just two radii apart. Where two strips touch, no face
/// and no edge is left between them, and the kernel finds no border for the second one. Within the resolution all edges
/// have their radius, and a gap is there. On steps just one radius wide a strip ends in the edge across: with a trifle
/// less it ends before that, with a trifle more its ball rolls over it. On a part of a few millimetres the resolution
/// may be no trifle: with a tenth less, no edge would have the radius that was asked for.
RoundingPlan Search::PlanBeside(const std::set<size_t>& iTouching, double iMore) {
  constexpr double kTrifle = 0.02;  // of the radius: the ball still lies within a hundredth of where it was meant
  const auto isOther = [&](const SharpEdge& one) { return std::abs(iMore) > kTrifle * one.radius; };
  if (iTouching.empty() || std::ranges::any_of(_edges, isOther)) return {};
  const Rounding& made = _best->GetMade();
  std::unordered_set<QOREdge*> narrower(made.dented.begin(), made.dented.end());
  for (const Rounding::Reduced& one : FindNarrower(_planned, made)) narrower.insert(one.edge);
  size_t lacking = 0, ofTouching = 0;
  for (size_t i = 0; i < _planned.size(); i++) {
    const auto got = _best->GetRadii().find(_planned[i].edge);
    if (got != _best->GetRadii().end() && got->second >= _planned[i].radius && !narrower.count(_planned[i].edge))
      continue;
    lacking++, ofTouching += iTouching.count(i);
  }
  constexpr size_t kWorth = 4;  // where more than so many lack their radius for each of these, it is for other reasons
  if (kWorth * ofTouching < lacking || (lacking == 0 && !HasSteps())) return {};
  RoundingPlan plan = PlanAll();
  for (SharpEdge& one : plan.edges) {
    one.radius += iMore;
    one.smallest = std::min(one.smallest, one.radius);
  }
  return plan;
}

/// A fillet of the ball's radius at one edge of a rib narrower than that would leave the one across next to nothing.
RoundingPlan Search::PlanThinRibs() {
  const std::unordered_set<QOREdge*>& late = _best->GetMade().late;
  if (!_outlines.FindThin(late)) return {};
  RoundingPlan plan = PlanAll();
  plan.mostLeft = late.size();
  // Of several radii none has to be kept: see RoundingAttempt.
  const auto isOther = [&](const SharpEdge& one) {
    return std::abs(one.radius - _edges[0].radius) > GetResolution() / 2;
  };
  if (std::ranges::any_of(_edges, isOther)) return plan;
  for (size_t i = 0; i < _planned.size(); i++) {
    const SharpEdge& one = _planned[i];
    const auto had = _best->GetRadii().find(one.edge);
    if (had != _best->GetRadii().end() && had->second >= one.radius && plan.edges[i].radius >= one.radius)
      plan.had.insert(one.edge);
  }
  return plan;
}

/// The kernel may close a corner by a patch where, in another order, one ball rolls round the fillet of another.
RoundingPlan Search::PlanInOrder() {
  if (_first.empty() || !HasSteps()) return {};
  return {.edges = _planned, .first = _first};
}

/// Where a boss stands near a border, the fillet at its foot cuts into that of the border, which runs out on both
/// sides. With the border round before, the ball at the foot rolls over it.
RoundingPlan Search::PlanRunningOut() {
  const Rounding& made = _best->GetMade();
  if (!made.body || !HasSteps()) return {};
  std::vector<Rounding::Reduced> narrow = FindNarrower(_planned, made);
  narrow.insert(narrow.end(), made.reduced.begin(), made.reduced.end());
  std::array<std::vector<SharpEdge>, 2> kinds;
  for (const SharpEdge& one : _planned) kinds[one.isConvex].push_back(one);
  // Beside one of its own kind, as the rim of a hole, it would take the radius of that one.
  const auto isFirst = [&](const Rounding::Reduced& reduced) {
    const SharpEdge& one = *std::ranges::find(_planned, reduced.edge, &SharpEdge::edge);
    return reduced.radius < _body->GetFactory()->GetResolution() && IsCrowded(one, kinds[!one.isConvex]) &&
           !IsCrowded(one, kinds[one.isConvex]);
  };
  RoundingPlan plan{_planned};
  for (const Rounding::Reduced& one : narrow)
    if (isFirst(one)) plan.first.push_back(one.edge);
  return plan.first.empty() ? RoundingPlan() : plan;
}

/// The rim of a pocket that comes near to a border of its part stays sharp there, or gets a smaller fillet that ends in
/// steps, for the border has taken the room. With leave to get less in that place it goes round as a whole.
RoundingPlan Search::PlanYielding() {
  const Rounding& made = _best->GetMade();
  if ((made.sharp.empty() && made.reduced.empty()) || !HasSteps()) return {};
  std::array<std::vector<SharpEdge>, 2> kinds;
  for (const SharpEdge& one : _planned) kinds[one.isConvex].push_back(one);
  RoundingPlan plan{_planned};
  plan.mostLeft = std::max<size_t>(1, made.sharp.size());
  const auto yield = [&](QOREdge* edge) {
    const SharpEdge& one = *std::ranges::find(_planned, edge, &SharpEdge::edge);
    if (IsCrowded(one, kinds[one.isConvex])) plan.yielding.insert(edge);
  };
  for (const Rounding::Failure& one : made.sharp) yield(one.edge);
  for (const Rounding::Reduced& one : made.reduced) yield(one.edge);
  constexpr size_t kMost = 4;  // of so many edges one may yield: where more lack room, it is not for one place
  return plan.yielding.empty() || kMost * plan.yielding.size() > _planned.size() ? RoundingPlan() : plan;
}

/// Between larger fillets, a smaller one may find no way to its corner. Laid together with them it does, and gets all
/// the room that they leave. So do those that get narrower in their middle and leave steps there.
RoundingPlan Search::PlanCramped() {
  const Rounding& made = _best->GetMade();
  if (!made.isCramped && (made.dented.empty() || !HasSteps())) return {};
  RoundingPlan plan{_planned};
  plan.yielding.insert(made.dented.begin(), made.dented.end());
  for (const Rounding::Reduced& one : made.reduced) plan.yielding.insert(one.edge);
  return plan;
}

/// Whether more is sharp than the edges that were not meant.
bool Search::HasSteps() {
  if (_planned.size() > kFew) return false;
  if (!_best->GetMade().body) return true;
  if (!_unmeant) {
    _unmeant = GetSharpLength(_body);
    for (const SharpEdge& one : _edges) *_unmeant -= one.edge->GetLength();
  }
  return _best->GetSharpLength() >= *_unmeant + _body->GetFactory()->GetResolution();
}

/// On thin walls that hang together, fillets which close over a wall leave steps, too: two smaller ones side by side go
/// round all corners.
RoundingPlan Search::PlanThinWalls() {
  if (!HasSteps()) return {};
  constexpr double kFlat = 0.02, kLittle = 0.25;
  RoundingPlan plan{_planned};
  // Side by side on one border: of two that do not hang together, either may have its radius before the other.
  // A chamfer that has given way is no wall.
  std::vector<double> shares(_planned.size(), QORMathInfinite);
  const auto hasRadius = [&](const SharpEdge& one) {
    const auto got = _best->GetRadii().find(one.edge);
    return got != _best->GetRadii().end() && got->second == one.radius;
  };
  for (const std::vector<size_t>& border : FindConnected(_planned))
    for (const SharedFace& one : FindSharedFaces(_planned, border))
      if (!one.givesWay || !hasRadius(_planned[one.edge]) || !hasRadius(_planned[one.across]))
        shares[one.edge] = std::min(shares[one.edge], one.share);
  for (size_t i = 0; i < shares.size(); i++) {
    SharpEdge& one = plan.edges[i];
    if (shares[i] >= 1) continue;
    // An edge that has got its radius does not give it up for next to nothing, as in a wall that runs out to a tip.
    if (hasRadius(one) && shares[i] < kLittle) continue;
    one.radius = QORFaceRoom::FitRadius(one.radius, shares[i], kFlat, _body->GetFactory()->GetResolution());
    one.smallest = std::min(one.smallest, one.radius);
  }
  const auto isSame = [](const SharpEdge& one, const SharpEdge& other) { return one.radius == other.radius; };
  if (std::ranges::equal(plan.edges, _best->GetEdges(), isSame)) return {};
  return plan;
}

/// On seams within faces, as unions and cuts leave them, corners can fail that are plain without them.
RoundingPlan Search::PlanWithoutSeams() {
  const auto hasAll = [&](const SharpEdge& one) {
    const auto got = _best->GetRadii().find(one.edge);
    return got != _best->GetRadii().end() && !IsLess(got->second, one.radius);
  };
  if (!_keep || _edges.size() > kFew) return {};
  if (_best->GetMade().body && std::ranges::all_of(_edges, hasAll) && !HasSteps()) return {};
  return {.edges = _edges};
}

std::unique_ptr<Rounding> Search::RoundWithoutSeams(const RoundingPlan& iPlan) {
  std::unique_ptr<Rounding> whole = RemoveSeams(_body, iPlan.edges, *_keep, _configuration);
  if (!whole->body) return whole;
  const auto round = [&](QORBody* body, const std::vector<SharpEdge>& edges) {
    return RoundEdges(body, edges, _configuration, _progress);
  };
  RoundOtherForm(iPlan.edges, round, *whole);
  whole->journal.Tass();
  return whole;
}

/// What edges have got less for is told, too.
std::unique_ptr<Rounding> Search::Finish() {
  const std::vector<SharpEdge>& edges = _best->GetEdges();
  std::vector<SharpEdge> fine;
  for (size_t i = 0; i < edges.size(); i++)
    if (IsLess(edges[i].radius, _edges[i].radius)) fine.push_back(edges[i]);
  if (fine.empty() || !_best->GetMade().body) return _best->Take();
  const RoundingAttempt::Radii radii = _best->GetRadii();
  const std::unordered_set<QOREdge*> ofOutlines = _outlines.FindFine();
  std::unique_ptr<Rounding> made = _best->Take();
  std::unordered_set<QOREdge*> told;
  for (Rounding::Reduced& one : made->reduced) {
    one.isFine |= ofOutlines.count(one.edge) > 0;  // even less
    told.insert(one.edge);
  }
  for (const SharpEdge& one : fine) {
    const bool isFine = ofOutlines.count(one.edge) > 0;
    if (radii.count(one.edge) && !told.count(one.edge)) made->reduced.push_back({one.edge, one.radius, isFine});
  }
  return made;
}

}  // namespace

std::unique_ptr<Rounding> RoundEdges(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                     QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress,
                                     const QORListPtrQORCell* iKeep, const std::vector<QOREdge*>& iFirst) {
  Search search(iBody, iEdges, iConfiguration, iProgress, iKeep, iFirst);
  search.TryAll();
  return search.Finish();
}
