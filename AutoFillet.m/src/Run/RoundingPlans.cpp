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
#include "Run/RoundedPart.h"
#include "Run/RoundingAttempt.h"
#include "Run/RoundingReview.h"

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
  };
  static const Kind kPlans[];
  static constexpr size_t kFew = 100;  // edges: with more, to begin anew takes too long
  static constexpr double kGap = 1.1;  // resolutions: the kernel takes what is nearer for touching

  Edges PlanAll();
  Edges PlanInOrder();
  std::unique_ptr<Rounding> Round(Edges iEdges);
  bool HasSteps();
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
  const std::vector<std::pair<size_t, size_t>> _gaps;  // that are missing
  std::vector<SharpEdge> _planned;                     // with the radii that fine outlines leave
  std::optional<double> _unmeant;                      // the length of sharp edges that are to stay
  std::optional<RoundingAttempt> _best;
};

const Plans::Kind Plans::kPlans[] = {
    {"all", &Plans::PlanAll},  // then, as long as something is left to be desired:
    {"in order", &Plans::PlanInOrder},
};

void Plans::TryAll() {
  for (const Kind& kind : kPlans) {
    const Edges edges = (this->*kind.plan)();
    if (edges.empty()) continue;
    QORVUXOutput& ledger = QORTraceOutput("AutoFilletLedger");
    ledger << "plan: " << kind.name << "\n";
    RoundingAttempt next(_body, edges, Round(edges));
    if (_best && !next.IsBetterThan(*_best, _edges)) continue;
    ledger << "best so far: " << kind.name << "\n";
    _planned = edges;
    _best = std::move(next);
  }
}

/// Where faces have gone with the fillets, those beside them are to blame: without these few the others are as good as
/// they were. With them in place, most of the few find their way, too.
std::unique_ptr<Rounding> Plans::Round(Edges iEdges) {
  const Edges all = iEdges;
  Edges guilty;
  while (true) {
    std::unique_ptr<Rounding> made = RoundByKernel(_body, iEdges, _configuration, _progress, _keep);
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

/// Whoever draws in whole millimetres gets holes, walls and steps just one radius apart. Where a fillet just reaches
/// the next edge, no face is left between them, and the kernel finds no border for the other one. With a trifle less it
/// does. All edges that hang together get that: those that go on in each other must have the same radius. On a part of
/// a few millimetres it may be no trifle: with a tenth less, no edge would have the radius that was asked for.
Edges Plans::PlanAll() {
  constexpr double kTrifle = 0.02;  // of the radius: the ball still lies within a hundredth of where it was meant
  Edges edges = _outlines.GetEdges();
  const std::unordered_set<QOREdge*> yielding = _outlines.FindYielding();
  for (SharpEdge& one : edges) one.yields = yielding.count(one.edge) > 0;
  std::vector<double> lacks(edges.size());
  for (const auto& [edge, across] : _gaps) lacks[edge] = lacks[across] = GetGap();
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
