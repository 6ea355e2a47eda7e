#include "Run/RoundingPlans.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "Base/Trace.h"
#include "Base/TraceSwitch.h"
#include "Geometry/Factory.h"
#include "Ground/NarrowFaces.h"
#include "Run/FineOutlines.h"
#include "Run/KernelRounding.h"
#include "Run/NarrowerStrips.h"
#include "Run/OtherForm.h"
#include "Run/RoundedPart.h"
#include "Run/RoundingAttempt.h"
#include "Run/RoundingReview.h"
#include "Run/SeamlessRounding.h"

namespace {

using Edges = std::vector<SharpEdge>;

/// Has a part rounded with several plans, as long as something is left to be desired. The best result stays.
class Plans {
 public:
  Plans(QORBody* iBody, const std::vector<SharpEdge>& iEdges, QORSoftwareConfiguration* iConfiguration,
        QORVUXProgressBar* iProgress, const QORListPtrQORCell* iKeep, const std::vector<QOREdge*>& iFirst)
      : _body(iBody),
        _edges(iEdges),
        _configuration(iConfiguration),
        _progress(iProgress),
        _keep(iKeep),
        _first(iFirst),
        _outlines(iBody, iEdges),
        _gaps(FindMissingGaps(_outlines.GetEdges())) {}

  void TryAll();
  std::unique_ptr<Rounding> Finish();

 private:
  /// One more plan: the edges with the radii that they are to have, and which of them go first or may get less. None:
  /// it is not worth it.
  struct Kind {
    const char* name;  // in the ledger
    Edges (Plans::*plan)();
    bool isWithoutSeams = false;  // on the part as it is without the seams within its faces
  };
  static const Kind kPlans[];
  static constexpr size_t kFew = 100;  // edges: with more, to begin anew takes too long
  static constexpr double kGap = 1.1;  // resolutions: the kernel takes what is nearer for touching

  Edges PlanAll() { return PlanWithGaps(false); }
  Edges PlanTouching();
  Edges PlanWithGaps(bool iAll);
  Edges PlanThinRibs();
  Edges PlanInOrder();
  Edges PlanThinWalls();
  Edges PlanWithoutSeams();
  std::unique_ptr<Rounding> Round(Edges iEdges);
  std::unique_ptr<Rounding> RoundWithoutSeams(const Edges& iEdges);
  bool HasSteps();
  bool HasAll();
  /// A gap between fillets makes no other radius.
  bool IsLess(double iRadius, double iOther) const { return iRadius < iOther - 1.01 * GetGap(); }
  double GetGap() const { return kGap * _body->GetFactory()->GetResolution(); }

  QORBody* _body;
  const std::vector<SharpEdge>& _edges;
  QORSoftwareConfiguration* _configuration;
  QORVUXProgressBar* _progress;
  const QORListPtrQORCell* _keep;
  const std::vector<QOREdge*>& _first;
  FineOutlines _outlines;
  const std::vector<MissingGap> _gaps;
  std::vector<SharpEdge> _planned;  // with the radii that fine outlines and thin ribs leave
  std::optional<double> _unmeant;   // the length of sharp edges that are to stay
  std::optional<RoundingAttempt> _best;
};

const Plans::Kind Plans::kPlans[] = {
    {"all", &Plans::PlanAll},
    {"just touching", &Plans::PlanTouching},
    {"thin ribs", &Plans::PlanThinRibs},
    {"in order", &Plans::PlanInOrder},
    {"thin walls", &Plans::PlanThinWalls},
    {"without seams", &Plans::PlanWithoutSeams, true},
};

void Plans::TryAll() {
  for (const Kind& kind : kPlans) {
    const Edges edges = (this->*kind.plan)();
    if (edges.empty()) continue;
    QORVUXOutput& ledger = QORTraceOutput("AutoFilletLedger");
    ledger << "plan: " << kind.name << "\n";
    RoundingAttempt next(_body, edges, kind.isWithoutSeams ? RoundWithoutSeams(edges) : Round(edges));
    if (_best && !next.IsBetterThan(*_best, _edges)) continue;
    ledger << "best so far: " << kind.name << "\n";
    if (!kind.isWithoutSeams) _planned = edges;
    _best = std::move(next);
  }
}

/// Where faces have gone with the fillets, those beside them are to blame: without these few the others are as good as
/// they were. With them in place, most of the few find their way, too.
std::unique_ptr<Rounding> Plans::Round(Edges iEdges) {
  const Edges all = iEdges;
  Edges guilty;
  while (true) {
    std::unique_ptr<Rounding> made = RoundByKernel(_body, iEdges, _configuration, _progress);
    std::unordered_set<QORFace*> lost;
    if (!made->body || !IsDamaged(_body, made->body, all, &lost)) {
      if (guilty.empty()) return made;
      RoundedPart part(_body, _configuration, _progress);
      RoundedPart::Origins origins;
      for (const SharpEdge& one : iEdges) origins[one.edge] = one.edge;
      part.Add(*made, origins);
      part.CallFilletOnUnfilletedParts(guilty);
      return part.Release(all);
    }
    _body->GetFactory()->Remove(std::exchange(made->body, nullptr), 1);
    const auto isBeside = [&](const SharpEdge& one) { return lost.count(one.sides[0]) + lost.count(one.sides[1]) > 0; };
    std::ranges::copy_if(iEdges, std::back_inserter(guilty), isBeside);
    if (std::erase_if(iEdges, isBeside) > 0 && !iEdges.empty()) continue;
    for (const SharpEdge& one : all)
      if (std::ranges::count(made->sharp, one.edge, &Rounding::Failure::edge) == 0)
        made->sharp.push_back({one.edge, RoundedPart::kTakesFaces});
    return made;
  }
}

/// Whoever draws in whole millimetres gets holes, walls and steps just one or two radii apart. Where two strips touch,
/// no face and no edge is left between them, and the kernel finds no border for the second one. With a trifle less they
/// do not. All edges that hang together get that: those that go on in each other must have the same radius. On a part
/// of a few millimetres it may be no trifle: with a tenth less, no edge would have the radius that was asked for.
Edges Plans::PlanWithGaps(bool iAll) {
  constexpr double kTrifle = 0.02;  // of the radius: the ball still lies within a hundredth of where it was meant
  Edges edges = _outlines.GetEdges();
  const std::unordered_set<QOREdge*> yielding = _outlines.FindYielding();
  for (SharpEdge& one : edges) one.yields = yielding.count(one.edge) > 0;
  std::vector<double> lacks(edges.size());
  for (const MissingGap& gap : _gaps) {
    const double share = gap.isBeforeEdge ? GetGap() : iAll ? GetGap() / 2 : 0;
    for (const size_t i : {gap.edge, gap.across}) lacks[i] = std::max(lacks[i], share);
  }
  for (const std::vector<size_t>& group : FindConnected(edges)) {
    double less = 0;
    for (const size_t i : group) less = std::max(less, lacks[i]);
    if (std::ranges::any_of(group, [&](size_t i) { return less > kTrifle * edges[i].radius; })) continue;
    for (const size_t i : group) {
      edges[i].radius -= less;
      edges[i].smallest = std::min(edges[i].smallest, edges[i].radius);
    }
  }
  return edges;
}

/// Where two fillets just reach each other, one ball may close over both: a gap is the second choice there. Where one
/// alone just reaches the next edge, hardly anything goes without.
Edges Plans::PlanTouching() {
  if (_edges.size() > kFew || std::ranges::all_of(_gaps, &MissingGap::isBeforeEdge)) return {};
  return HasAll() && !HasSteps() ? Edges() : PlanWithGaps(true);
}

/// A fillet of the ball's radius at one edge of a rib narrower than that would leave the one across next to nothing.
Edges Plans::PlanThinRibs() {
  std::unordered_set<QOREdge*> lacking;
  for (const Rounding::Failure& one : _best->GetMade().sharp) lacking.insert(one.edge);
  for (const Rounding::Reduced& one : _best->GetMade().reduced) lacking.insert(one.edge);
  return _outlines.FindThin(lacking) ? PlanAll() : Edges();
}

/// Where a boss stands near a border, the fillet at its foot cuts into that of the border, which gets narrower there or
/// runs out on both sides. With the border round before, the ball at the foot rolls over it. So it does at corners that
/// the kernel has closed by a patch, where the caller knows the order.
Edges Plans::PlanInOrder() {
  if (_planned.size() > kFew) return {};
  const Rounding& made = _best->GetMade();
  std::vector<Rounding::Reduced> narrow = FindNarrower(_planned, made);
  if (made.body) narrow.insert(narrow.end(), made.reduced.begin(), made.reduced.end());
  std::array<Edges, 2> kinds;
  for (const SharpEdge& one : _planned) kinds[one.isConvex].push_back(one);
  const bool isKnown = !_first.empty() && HasSteps();
  Edges edges = _planned;
  // Beside one of its own kind, as the rim of a hole, it would take the radius of that one.
  for (SharpEdge& one : edges)
    one.isFirst = (isKnown && std::ranges::count(_first, one.edge) > 0) ||
                  (std::ranges::count(narrow, one.edge, &Rounding::Reduced::edge) > 0 &&
                   IsCrowded(one, kinds[!one.isConvex]) && !IsCrowded(one, kinds[one.isConvex]));
  return std::ranges::any_of(edges, &SharpEdge::isFirst) ? edges : Edges();
}

/// Whether all edges have the radius that was asked for.
bool Plans::HasAll() {
  return std::ranges::all_of(_edges, [&](const SharpEdge& one) {
    const auto got = _best->GetRadii().find(one.edge);
    return got != _best->GetRadii().end() && !IsLess(got->second, one.radius);
  });
}

/// Whether more is sharp than the edges that were not meant.
bool Plans::HasSteps() {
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
Edges Plans::PlanThinWalls() {
  if (!HasSteps()) return {};
  constexpr double kFlat = 0.02, kLittle = 0.25;
  Edges edges = _planned;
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
    SharpEdge& one = edges[i];
    one.yields = true;
    if (shares[i] >= 1) continue;
    // An edge that has got its radius does not give it up for next to nothing, as in a wall that runs out to a tip.
    if (hasRadius(one) && shares[i] < kLittle) continue;
    one.radius = QORFaceRoom::FitRadius(one.radius, shares[i], kFlat, _body->GetFactory()->GetResolution());
    one.smallest = std::min(one.smallest, one.radius);
  }
  const auto isSame = [](const SharpEdge& one, const SharpEdge& other) { return one.radius == other.radius; };
  return std::ranges::equal(edges, _best->GetEdges(), isSame) ? Edges() : edges;
}

/// On seams within faces, as unions and cuts leave them, corners can fail that are plain without them.
Edges Plans::PlanWithoutSeams() {
  if (!_keep || _edges.size() > kFew) return {};
  if (_best->GetMade().body && HasAll() && !HasSteps()) return {};
  return _edges;
}

std::unique_ptr<Rounding> Plans::RoundWithoutSeams(const Edges& iEdges) {
  std::unique_ptr<Rounding> whole = RemoveSeams(_body, iEdges, *_keep, _configuration);
  if (!whole->body) return whole;
  const auto round = [&](QORBody* body, const std::vector<SharpEdge>& edges) {
    return RoundEdges(body, edges, _configuration, _progress);
  };
  RoundOtherForm(iEdges, round, *whole);
  whole->journal.Tass();
  return whole;
}

/// What edges have got less for is told, too.
std::unique_ptr<Rounding> Plans::Finish() {
  const std::vector<SharpEdge>& edges = _best->GetEdges();
  std::vector<SharpEdge> fine;
  for (size_t i = 0; i < edges.size(); i++)
    if (IsLess(edges[i].radius, _edges[i].radius)) fine.push_back(edges[i]);
  RoundingAttempt::Radii radii;
  if (!fine.empty()) radii = _best->GetRadii();
  std::unique_ptr<Rounding> made = _best->Take();
  std::erase_if(made->reduced, [&](const Rounding::Reduced& one) {
    const auto asked = std::ranges::find(_edges, one.edge, &SharpEdge::edge);
    return asked != _edges.end() && !IsLess(one.radius, asked->radius);
  });
  if (fine.empty() || !made->body) return made;
  const std::unordered_set<QOREdge*> ofOutlines = _outlines.FindFine();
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
  Plans plans(iBody, iEdges, iConfiguration, iProgress, iKeep, iFirst);
  plans.TryAll();
  return plans.Finish();
}
