#include "Run/StepwiseRounding.h"

#include <algorithm>
#include <array>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "BallRoom.h"
#include "Base/Error.h"
#include "Geometry/Factory.h"
#include "Ground/NarrowFaces.h"
#include "Ground/NearestPlaces.h"
#include "Maths/Boxes.h"
#include "Operators/Measure.h"
#include "Run/KernelRounding.h"
#include "Run/RoundingLedger.h"
#include "Run/RoundingReview.h"
#include "Topology/JournalTools.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

namespace {

/// Takes the edges of a part step by step, each step on the result of the one before.
class Rounder {
 public:
  Rounder(QORBody* iBody, const RoundingPlan& iPlan, QORSoftwareConfiguration* iConfiguration,
          QORVUXProgressBar* iProgress)
      : _body(iBody),
        _edges(iPlan.edges),
        _first(iPlan.first),
        _mostLeft(iPlan.mostLeft),
        _had(iPlan.had),
        _configuration(iConfiguration),
        _progress(iProgress),
        _made(std::make_unique<Rounding>(iConfiguration)),
        _exact(iPlan.edges) {
    for (SharpEdge& one : _exact)
      if (!iPlan.yielding.count(one.edge)) one.smallest = one.radius;
    _left = _exact;
    for (const SharpEdge& one : _edges) _originals[one.edge] = one.edge;
  }

  std::unique_ptr<Rounding> Round() {
    for (const Step& step : kSteps) {
      _ledger.Begin(step.name);
      if ((this->*step.take)() == Done) return std::move(_made);
    }
    TellOfLeft();
    return std::move(_made);
  }

 private:
  enum Answer { GoOn, Done };
  struct Step {
    const char* name;  // in the ledger
    Answer (Rounder::*take)();
  };
  struct Group {
    enum Kind {
      ThinRim,  // a large one that gets round as a whole, unless others have taken from the faces beside it
      Small,    // all of these
      Large
    } kind;
    std::vector<QOREdge*> edges = {};
  };
  static const std::array<Step, 9> kSteps;

  static constexpr size_t kLargeGroup = 20;  // edges; smaller groups are taken together
  static constexpr size_t kMostCalls = 4;    // about so many are left where large ones are taken together, too
  static constexpr double kRunOn = 2;        // in reaches: how far fillets run on in corners
  static constexpr double kShort = 0.1;      // in radii: an edge on which no ball finds its place
  static constexpr double kSmooth = 0.05;    // rad
  static constexpr double kSliver = 0.5;     // in radii: the width of a face that fillets may swallow
  static constexpr double kStub = 0.05;      // in radii: what stays sharp where a fillet stops before its end …
  static constexpr double kMostStub = 0.2;   // … but no more of its edge
  static constexpr double kLittle = 0.1;     // of the radius: what gets less need not go around corners
  static constexpr double kMostRest = 0.2;   // in radii: what may stay of an edge that counts as round

  static constexpr double kCramped = 0.5;       // of the room
  static constexpr size_t kFew = 100;           // edges: with more, to begin anew takes too long
  static constexpr size_t kMostFailures = 150;  // of the kernel: after more, too

  // ---------------------------------------------------------------- steps

  Answer RoundFirst() {
    if (_first.empty()) return GoOn;
    RoundAtOnce(ImagesOf(_first));
    RoundAtOnce(WithArcs(_left));
    return GoOn;
  }

  Answer RoundGroups() {
    // What hinders one group would make the others wait.
    const std::vector<Group> groups = Groups();
    if (IsHopeless(groups)) return GoOn;
    const auto roundGroup = [&](const Group& group) {
      RoundAtOnce(ImagesOf(group.edges), group.kind == Group::Small && !_looksAtEachStep);
    };
    std::ranges::for_each(groups, roundGroup);
    if (TakesFromOthers()) return GoOn;
    if (const std::vector<Group> others = JoinIntruders(groups); !others.empty()) {
      const size_t left = FindLeft().size();
      std::unique_ptr<Rounding> other = std::exchange(_made, std::make_unique<Rounding>(_configuration));
      TakeAll();
      std::ranges::for_each(others, roundGroup);
      if (FindLeft().size() >= left) std::swap(_made, other), FollowSharpEdges();
      if (other->body) _body->GetFactory()->Remove(other->body, 1);
    }
    // Looking at the part takes as long as many a group: it is done once, and after each step only where it must be.
    std::unordered_set<QORFace*> lost;
    const auto isDamaged = [&] { return _made->body && ::IsDamaged(_body, _made->body, _exact, &lost); };
    bool mustStartAgain = isDamaged();
    if (mustStartAgain && !lost.empty()) {
      StartAgain();
      std::ranges::for_each(WithoutThoseBeside(lost, groups), roundGroup);
      mustStartAgain = isDamaged();
    }
    _looksAtEachStep = true;
    if (!mustStartAgain) return GoOn;
    StartAgain();
    // Where all at once damage the part too, the groups that don't are kept.
    if (!RoundAtOnce(_left)) std::ranges::for_each(groups, roundGroup);
    return GoOn;
  }

  /// Whether this attempt costs others their radius, by a first try of the kernel with its largest group. The kernel's
  /// search takes ten times as long, and wins at most eleven of twelve of these edges back: never all of many.
  bool IsHopeless(const std::vector<Group>& iGroups) const {
    constexpr size_t kMany = 20;
    if (_had.size() < kMany || iGroups.empty()) return false;
    const Group& largest = *std::ranges::max_element(iGroups, {}, [](const Group& one) { return one.edges.size(); });
    if (largest.edges.size() <= kFew) return false;
    const auto trial = TryByKernel(GetBody(), ImagesOf(largest.edges), _configuration, _progress, {});
    if (trial->body) _body->GetFactory()->Remove(trial->body, 1);
    const auto hadRadius = [&](const Rounding::Failure& failure) {
      return _had.count(_originals.at(failure.edge)) > 0;
    };
    return size_t(std::ranges::count_if(trial->sharp, hadRadius)) >= kMany;
  }

  /// Where faces have gone with the fillets, those beside them are to blame. Without these few the others are as good
  /// as they were.
  std::vector<Group> WithoutThoseBeside(const std::unordered_set<QORFace*>& iLost, std::vector<Group> iGroups) const {
    std::unordered_set<QOREdge*> guilty;
    for (const SharpEdge& one : _edges)
      if (iLost.count(one.sides[0]) + iLost.count(one.sides[1]) > 0) guilty.insert(one.edge);
    for (Group& group : iGroups) std::erase_if(group.edges, [&](QOREdge* edge) { return guilty.count(edge) > 0; });
    return iGroups;
  }

  /// The steps that follow take as long as the groups. An attempt made for some edges is not worth them where it has
  /// not helped these, or costs others their radius.
  Answer GiveUp() {
    _late = FindLeft();
    if (_late.size() < _mostLeft && !TakesFromOthers()) return GoOn;
    StartAgain();
    return Done;
  }

  /// Of the edges that groups leave sharp, later steps give one in eight its whole radius: hardly ever all of several.
  bool TakesFromOthers() const {
    constexpr size_t kSeveral = 4;
    size_t lost = 0;
    for (QOREdge* edge : FindLeft()) lost += _had.count(edge);
    return lost >= kSeveral;
  }

  /// What hinders most edges that are left lies at their ends. They have their radius up to there, rather than a small
  /// one all along.
  Answer RoundFading() {
    if (_left.empty()) return GoOn;
    const std::unique_ptr<Rounding> next = FadeByKernel(GetBody(), _left, _configuration, _progress);
    NoteInLedger(_left, *next);
    if (next->body) FindHarm(*next, _left) ? void(_body->GetFactory()->Remove(next->body, 1)) : Adopt(*next);
    return GoOn;
  }

  Answer RoundWithLess() {
    RoundCarefully(_left, true);
    _made->isCramped = IsCramped();
    _made->late = _late;
    if (_room.body && _room.body != _body && _room.body != _made->body) _body->GetFactory()->Remove(_room.body, 1);
    return GoOn;
  }

  void TellOfLeft() {
    std::unordered_set<QOREdge*> told;
    for (const SharpEdge& one : _left)
      if (QOREdge* const original = _originals[one.edge]; told.insert(original).second)
        _made->sharp.push_back({original, _ledger.NoteLeft(original)});
    // Each edge is named once: that a part of it has stayed sharp tells more.
    std::erase_if(_made->reduced, [&](const Rounding::Reduced& one) { return told.count(one.edge) > 0; });
  }

  QORBody* GetBody() const { return _made->body ? _made->body : _body; }

  /// Edges of the part that are sharp so far, at least a piece of them.
  std::unordered_set<QOREdge*> FindLeft() const {
    std::unordered_set<QOREdge*> left;
    for (const SharpEdge& one : _left) left.insert(_originals.at(one.edge));
    return left;
  }

  /// One run of the kernel's fillet on the part as it is now.
  std::unique_ptr<Rounding> Try(const std::vector<SharpEdge>& iEdges, const std::vector<Stop>& iStops) {
    auto next = RoundByKernel(GetBody(), iEdges, _configuration, _progress, iStops);
    _failures += next->sharp.size();
    NoteInLedger(iEdges, *next);
    return next;
  }

  void NoteInLedger(const std::vector<SharpEdge>& iEdges, const Rounding& iNext) {
    std::unordered_set<QOREdge*> sharp;
    for (const Rounding::Failure& failure : iNext.sharp) {
      _ledger.NoteSharp(_originals[failure.edge], failure.reason);
      sharp.insert(failure.edge);
    }
    for (const SharpEdge& one : iEdges)
      if (!sharp.count(one.edge)) _ledger.NoteRound(_originals[one.edge]);
  }

  /// Where hardly an edge can have its radius, that is too large for the part: then all of them share the room at once,
  /// instead of what the few have left of it. Nothing is done when that is not so or leaves edges sharp.
  Answer RoundWhatFits() {
    std::unordered_set<QOREdge*> left = FindLeft();
    if (4 * left.size() < 3 * _edges.size()) return GoOn;
    std::unique_ptr<Rounding> former = std::exchange(_made, std::make_unique<Rounding>(_configuration));
    std::unique_ptr<Rounding> all = RoundByKernel(_body, _edges, _configuration, _progress, {});
    const bool isBetter = all->body && all->sharp.empty() && !FindHarm(*all, _edges);
    _made = std::move(isBetter ? all : former);
    for (const Rounding* other : {all.get(), former.get()})
      if (other && other->body) _body->GetFactory()->Remove(other->body, 1);
    return isBetter ? Done : GoOn;
  }

  /// What follows gives edges less than their radius. Whether that is much less than there was room for is asked of the
  /// part as it is now.
  Answer KeepRoom() {
    if (!_left.empty() && _edges.size() <= kFew && _failures <= kMostFailures) _room = {GetBody(), _left, _originals};
    return GoOn;
  }

  /// Whether a ball of twice its radius and more finds room all along an edge that has got less.
  bool IsCramped() const {
    constexpr double kLeast = 0.25;  // of the radius: less is not worth another try
    if (!_room.body) return false;
    std::optional<BallRoom> balls;
    return std::ranges::any_of(_made->reduced, [&](const Rounding::Reduced& reduced) {
      double room = 0;
      for (SharpEdge one : _room.left) {
        if (_room.originals.at(one.edge) != reduced.edge) continue;
        if (reduced.radius >= kCramped * one.radius) return false;
        if (!balls)
          balls.emplace(_room.body, std::ranges::min_element(_room.left, {}, &SharpEdge::radius)->radius, _room.left);
        for (const double least = kLeast * one.radius; one.radius >= least; one.radius /= 2)
          if (balls->GetFreeShare(one) == 1) break;
        room = room > 0 ? std::min(room, one.radius) : one.radius;
      }
      return reduced.radius < kCramped * room;
    });
  }

  /// Leaves at most a share of the edge.
  static Stop StopBefore(const SharpEdge& iEdge, bool iAtEnd, double iMost) {
    return StopNear(iEdge, iAtEnd, std::min(kStub * iEdge.radius, iMost * iEdge.edge->GetLength()));
  }

  /// Where edges go on smoothly in others that stay sharp. Those that would keep too much at both ends to count as
  /// round are added to a set. Of those in it already little enough stays.
  std::vector<Stop> StopsBeforeOthers(const std::vector<SharpEdge>& iEdges,
                                      std::unordered_set<QOREdge*>* ioStubs = nullptr) const {
    constexpr double kShortStub = 0.45 * kMostRest;  // of the edge, at each end
    QORBody* const body = GetBody();
    std::unordered_set<QOREdge*> laid;
    for (const SharpEdge& one : iEdges) laid.insert(one.edge);
    const auto goesOn = [&](const SharpEdge& edge, QORVertex* end) {
      const std::unique_ptr<QORCellIterator> around(end->CreateNeighbourIterator(body));
      while (QORCell* const cell = around->Next()) {
        SharpEdge next{cell->CastToEdge(), 0, 0, true, {}};
        if (!next.edge || laid.count(next.edge) || !IsSharp(body, next)) continue;
        short code = 0;
        end->GetContinuity(edge.edge, next.edge, code, kSmooth);
        if (code == 2) return true;
      }
      return false;
    };
    std::vector<Stop> stops;
    for (const SharpEdge& one : iEdges) {
      const double most = ioStubs && ioStubs->count(one.edge) ? kShortStub : kMostStub;
      const size_t before = stops.size();
      for (const bool atEnd : {false, true})
        if (goesOn(one, atEnd ? one.edge->GetEndVertex() : one.edge->GetStartVertex()))
          stops.push_back(StopBefore(one, atEnd, most));
      if (ioStubs && stops.size() == before + 2 && 2 * kStub * one.radius > kMostRest * one.edge->GetLength())
        ioStubs->insert(one.edge);
    }
    return stops;
  }

  /// Where an edge stayed sharp though those that meet it are round, it goes on smoothly around the corner, in an arc
  /// that belongs to no edge of the part. Together with these arcs, fillets need not end in steps before them.
  std::vector<SharpEdge> WithArcs(std::vector<SharpEdge> iEdges) {
    QORBody* const body = GetBody();
    std::unordered_set<QORSurface*> known;
    for (QORFace* face : _body->GetFaces()) known.insert(face->GetSurface());
    const auto isArc = [&](const SharpEdge& next, const SharpEdge& before) {
      const auto isBeside = [&](size_t side) {
        return (next.sides[side] == before.sides[0] || next.sides[side] == before.sides[1]) &&
               !known.count(next.sides[1 - side]->GetSurface());
      };
      return next.isConvex == before.isConvex && (isBeside(0) || isBeside(1));
    };
    for (size_t i = 0; i < iEdges.size(); i++) {
      const SharpEdge one = iEdges[i];
      for (QORVertex* end : {one.edge->GetStartVertex(), one.edge->GetEndVertex()}) {
        const std::unique_ptr<QORCellIterator> around(end->CreateNeighbourIterator(body));
        while (QORCell* const cell = around->Next()) {
          SharpEdge next{cell->CastToEdge(), one.radius, one.smallest, true, {}};
          if (!next.edge || _originals.count(next.edge) || !IsSharp(body, next) || !isArc(next, one)) continue;
          short code = 0;
          end->GetContinuity(one.edge, next.edge, code, kSmooth);
          if (code != 2) continue;
          _originals[next.edge] = _originals.at(one.edge);
          iEdges.push_back(next);
        }
      }
    }
    return iEdges;
  }

  /// Edges of the part, round or not, whose fillets may meet those of others.
  std::vector<SharpEdge> FindBeside(const std::vector<SharpEdge>& iOthers) const {
    std::vector<std::pair<QORMathBox, double>> others;
    for (const SharpEdge& one : iOthers) {
      others.emplace_back(QORMathBox(), ReachOf(one));
      one.edge->GetBox(others.back().first);
    }
    std::vector<SharpEdge> beside = _edges;
    std::erase_if(beside, [&](const SharpEdge& one) {
      QORMathBox box;
      one.edge->GetBox(box);
      const double own = ReachOf(one);
      return std::ranges::none_of(others, [&](const auto& other) {
        const double reach = kRunOn * (own + other.second);
        return box.SquareDistanceTo(other.first) < reach * reach;
      });
    });
    return beside;
  }

  /// Gives these what fits, unless another edge would lose the surface of its ball by it: then all that hangs together
  /// there is left as it is.
  Answer RoundAroundCorners() {
    std::vector<SharpEdge> edges = _left;
    for (SharpEdge& one : edges)
      one.smallest =
          std::max(kLittle * one.radius, std::ranges::find(_edges, _originals[one.edge], &SharpEdge::edge)->smallest);
    edges = WithArcs(edges);
    std::vector<SharpEdge> joined;  // by arcs, which come last; the others can wait
    for (const std::vector<size_t>& group : FindConnected(edges))
      if (group.back() >= _left.size())
        for (const size_t i : group) joined.push_back(edges[i]);
    edges = joined;
    if (edges.empty()) return GoOn;
    const std::vector<SharpEdge> beside = FindBeside(edges);
    const auto findExact = [&](const Rounding& next, QORBody* body) { return FindExact(beside, *After(next, body)); };
    const std::unordered_set<QOREdge*> before = findExact(Rounding(_configuration), GetBody());
    const auto findLost = [&](const Rounding& next) {
      std::unordered_set<QOREdge*> lost = before;
      for (QOREdge* edge : findExact(next, next.body)) lost.erase(edge);
      return lost;
    };
    // To look for the best radii takes long: a first attempt tells most of those that others would lose by.
    if (const auto trial = TryByKernel(GetBody(), edges, _configuration, _progress, StopsBeforeOthers(edges));
        trial->body) {
      edges = AwayFrom(findLost(*trial), edges);
      _body->GetFactory()->Remove(trial->body, 1);
    }
    for (int tries = 0; tries < 2 && !edges.empty(); tries++) {
      const std::unique_ptr<Rounding> next = Try(edges, StopsBeforeOthers(edges));
      if (!next->body) return GoOn;
      const std::unordered_set<QOREdge*> lost = findLost(*next);
      if (lost.empty() && !FindHarm(*next, edges)) return Adopt(*next), GoOn;
      _body->GetFactory()->Remove(next->body, 1);
      const std::vector<SharpEdge> rest = AwayFrom(lost, edges);
      if (rest.size() == edges.size()) return GoOn;
      edges = rest;
      for (const Rounding::Failure& failure : next->sharp)  // they would do so again
        if (failure.reason == kCrossing)
          std::erase_if(edges, [&](const auto& one) { return one.edge == failure.edge; });
    }
    return GoOn;
  }

  /// Groups that hang together of which no edge lies near these.
  static std::vector<SharpEdge> AwayFrom(const std::unordered_set<QOREdge*>& iOthers,
                                         const std::vector<SharpEdge>& iEdges) {
    const auto isNear = [&](size_t i) {
      QORMathBox own, other;
      iEdges[i].edge->GetBox(own);
      return std::ranges::any_of(iOthers, [&](QOREdge* edge) {
        edge->GetBox(other);
        return own.SquareDistanceTo(other) < iEdges[i].radius * iEdges[i].radius;
      });
    };
    std::vector<SharpEdge> rest;
    for (const std::vector<size_t>& group : FindConnected(iEdges))
      if (std::ranges::none_of(group, isNear))
        for (const size_t i : group) rest.push_back(iEdges[i]);
    return rest;
  }

  /// An edge that no ball can follow would keep all from having their radius that go on into it. So they stop before
  /// it.
  Answer RoundBetweenStops() {
    // A trial tells which edges can be laid at all.
    std::vector<SharpEdge> edges = _left;
    std::erase_if(edges, [](const SharpEdge& one) { return one.edge->GetLength() < kShort * one.radius; });
    if (edges.empty()) return GoOn;
    QORBody* const body = GetBody();
    const std::unique_ptr<Rounding> trial = Try(edges, StopsOf(edges));
    if (!trial->body) return GoOn;
    std::unordered_set<QOREdge*> failed;
    for (const Rounding::Failure& failure : trial->sharp) failed.insert(failure.edge);
    std::erase_if(edges, [&](const SharpEdge& one) { return failed.count(one.edge) > 0; });

    std::vector<QOREdge*> originals;
    for (const SharpEdge& one : edges) originals.push_back(_originals[one.edge]);
    RoundCarefully(edges, false);
    if (GetBody() == body && !FindHarm(*trial, edges)) return Adopt(*trial), GoOn;
    _body->GetFactory()->Remove(trial->body, 1);
    RoundCarefully(ImagesOf(originals), false, true);
    return GoOn;
  }

  /// With stops before others, or at all ends. Where fillets take away more than their edges, the guilty ones are left
  /// out.
  void RoundCarefully(std::vector<SharpEdge> iEdges, bool iMayGetLess, bool iStopsAtAllEnds = false) {
    if (iEdges.empty()) return;
    if (iMayGetLess)
      for (SharpEdge& one : iEdges)
        one.smallest = std::ranges::find(_edges, _originals[one.edge], &SharpEdge::edge)->smallest;
    std::unordered_set<QOREdge*> stubs;
    std::unique_ptr<Rounding> next =
        Try(iEdges, iStopsAtAllEnds ? StopsOf(iEdges) : StopsBeforeOthers(iEdges, iMayGetLess ? &stubs : nullptr));
    if (!next->body) return;
    next = WithShortStubs(iEdges, stubs, std::move(next));
    const Harm harm = FindHarm(*next, iEdges);
    if (!harm) return Adopt(*next);
    _body->GetFactory()->Remove(next->body, 1);
    std::vector<QOREdge*> harmless;
    for (const SharpEdge& one : iEdges)
      if (std::ranges::none_of(one.sides, [&](QORFace* side) { return harm->count(side) > 0; }))
        harmless.push_back(_originals[one.edge]);
    for (const SharpEdge& one : iEdges)
      if (!std::ranges::count(harmless, _originals[one.edge]))
        _ledger.NoteSharp(_originals[one.edge], "its fillet would take other faces away");
    if (!harmless.empty() && harmless.size() < iEdges.size())
      RoundCarefully(ImagesOf(harmless), iMayGetLess, iStopsAtAllEnds);
  }

  /// The ball of a radius far beyond its edge finds its way more often when it stops far from the ends. But then so
  /// much is left there that the edge counts as sharp, with a notch in its middle: less stays where no edge is lost by
  /// that.
  std::unique_ptr<Rounding> WithShortStubs(const std::vector<SharpEdge>& iEdges, std::unordered_set<QOREdge*> iStubs,
                                           std::unique_ptr<Rounding> iMade) {
    for (const Rounding::Failure& failure : iMade->sharp) iStubs.erase(failure.edge);
    if (iStubs.empty() || !LeavesStubs(*iMade, iStubs)) return iMade;
    std::unique_ptr<Rounding> next = Try(iEdges, StopsBeforeOthers(iEdges, &iStubs));
    if (!next->body) return iMade;
    if (next->sharp.size() > iMade->sharp.size()) std::swap(next, iMade);
    _body->GetFactory()->Remove(iMade->body, 1);
    return next;
  }

  /// Whether an edge of these would count as sharp. Mostly they are the rest of a longer one that is round by then.
  bool LeavesStubs(const Rounding& iNext, const std::unordered_set<QOREdge*>& iStubs) {
    const StillSharp after = FindSharp(*After(iNext, iNext.body));
    std::unordered_set<QOREdge*> left;
    for (const SharpEdge& one : after.left) left.insert(after.originals.at(one.edge));
    return std::ranges::any_of(iStubs, [&](QOREdge* stub) { return left.count(_originals.at(stub)) > 0; });
  }

  bool IsDamaged(const Rounding& iNext, const std::vector<SharpEdge>& iEdges) {
    return _looksAtEachStep && HasLostPiece(GetBody(), iNext.body, iEdges);
  }

  /// Faces that are gone, though they are no slivers: these go with the edges beside them, while over a wider face two
  /// fillets would meet in a ridge. None when nothing is wrong; an empty set when no face tells what is.
  using Harm = std::optional<std::unordered_set<QORCell*>>;
  Harm FindHarm(Rounding& iNext, const std::vector<SharpEdge>& iEdges) {
    if (IsDamaged(iNext, iEdges)) return Harm(std::in_place);
    QORTopJournalSpy spy(_configuration);
    spy.SetFollowOnlyUsingModifyOrders(1);
    spy.SetDimension(2);
    double largest = 0;
    for (const SharpEdge& one : _exact) largest = std::max(largest, one.radius);
    const auto isNarrow = [&](QORCell* face) {
      QORListPtrQORCell edges;
      face->GetCells(1, edges);
      double around = 0;
      for (QORCell* edge : edges) around += edge->CastToEdge()->GetLength();
      return 2 * QORMassProperties3DAPP(face).GetArea() <= kSliver * largest * around;
    };
    QORListPtrQORCell faces;
    GetBody()->GetCells(2, faces);
    std::unordered_set<QORCell*> lost;
    for (QORCell* face : faces) {
      QORListPtrQORCell images;
      spy.SpyCell(face, &iNext.journal, images, iNext.body);
      if (images.Size() == 0 && !isNarrow(face)) lost.insert(face);
    }
    return lost.empty() ? Harm() : Harm(lost);
  }

  static std::vector<Stop> StopsOf(const std::vector<SharpEdge>& iEdges) {
    std::vector<Stop> stops;
    for (const SharpEdge& one : iEdges)
      for (const bool atEnd : {false, true}) stops.push_back(StopBefore(one, atEnd, kMostStub));
    return stops;
  }

  /// For each edge of a large group, those of others on a face beside it, so near all along that their fillets may meet
  /// there. Small groups are laid together anyway.
  std::vector<std::vector<int>> FindNear() const {
    std::vector<std::vector<int>> near(_edges.size());
    std::vector<size_t> groupOf(_edges.size());
    std::vector<bool> isLarge(_edges.size());
    for (const std::vector<size_t>& group : FindConnected(_edges))
      for (const size_t i : group) groupOf[i] = group[0], isLarge[i] = group.size() >= kLargeGroup;
    std::unordered_map<QORFace*, std::vector<size_t>> beside;
    std::vector<QORMathBox> boxes(_edges.size());
    std::vector<double> reaches;
    std::vector<std::array<QORMathPoint, 5>> points(_edges.size());
    for (size_t i = 0; i < _edges.size(); i++) {
      _edges[i].edge->GetBox(boxes[i]);
      for (size_t k = 0; k < 5; k++) points[i][k] = PointAt(_edges[i].edge, double(k) / 4);
      reaches.push_back(ReachOf(_edges[i]));
      for (QORFace* side : _edges[i].sides) beside[side].push_back(i);
    }
    const auto areNear = [&](size_t one, size_t other) {
      const double reach = reaches[one] + reaches[other];
      if (boxes[one].SquareDistanceTo(boxes[other]) > reach * reach) return false;
      const auto mayBeNear = [&](const QORMathPoint& point) {
        return boxes[other].SquareDistanceTo(point) <= reach * reach;
      };
      return std::ranges::all_of(points[one], mayBeNear) &&
             std::ranges::all_of(points[one], [&](const QORMathPoint& point) {
               const QORFaceRoom room{NearestOn(_edges[other].edge, point).DistanceTo(point)};
               return room.GetLack(reaches[one], reaches[other]) > 0;
             });
    };
    for (const auto& [face, edges] : beside)
      for (const size_t one : edges)
        for (const size_t other : edges)
          if (isLarge[one] && groupOf[one] != groupOf[other] && areNear(one, other))
            near[one].push_back(int(other)), near[other].push_back(int(one));
    return near;
  }

  bool IsThinRim(const std::vector<size_t>& iGroup) const {
    std::vector<SharpEdge> edges;
    for (const size_t i : iGroup) edges.push_back(_exact[i]);
    const auto isMost = [&](long count) { return 2 * size_t(count) > edges.size(); };
    if (!isMost(std::ranges::count_if(edges, [&](const SharpEdge& one) { return IsCrowded(one, edges); })) ||
        !isMost(std::ranges::count(FindNarrowFaces(_body, edges), QORFaceRoom::FullRound, &NarrowFace::fate)))
      return false;
    return CanRoundAll(_body, edges, _configuration, _progress);
  }

  QORMathBox ReachedBy(const std::vector<size_t>& iGroup) const {
    QORMathBox all, box;
    for (const size_t i : iGroup) {
      _edges[i].edge->GetBox(box);
      const QORMathVector reach = QORMathVector(1, 1, 1) * (kRunOn * ReachOf(_edges[i]));
      all.AddBox(QORMathBox(box.GetLow() - reach, box.GetHigh() + reach));
    }
    return all;
  }

  /// What has to give way to each other is laid together: the kernel knows the order. The skeleton of a run by zones
  /// parts none of these groups, misses edges on which no ball finds its place, and can take a third of the time.
  std::vector<Group> Groups() const {
    std::vector<Group> groups{{Group::Small}};
    std::vector<QORMathBox> taken;  // by the large ones in the last group
    for (const std::vector<size_t>& group : FindConnected(_edges, FindNear())) {
      if (group.size() >= kLargeGroup) {
        // Each call of the kernel goes through the whole part: their number must not grow with it. So those go together
        // that take no room from each other.
        const Group::Kind kind = IsThinRim(group) ? Group::ThinRim : Group::Large;
        const QORMathBox box = ReachedBy(group);
        const bool fits = kind == Group::Large && groups.back().kind == kind &&
                          kMostCalls * (groups.back().edges.size() + group.size()) <= _edges.size() &&
                          std::ranges::none_of(taken, [&](const auto& one) { return one.SquareDistanceTo(box) == 0; });
        if (!fits) groups.push_back({kind}), taken.clear();
        taken.push_back(box);
      }
      Group& into = group.size() >= kLargeGroup ? groups.back() : groups.front();
      for (const size_t k : group) into.edges.push_back(_edges[k].edge);
    }
    std::ranges::stable_sort(groups, {}, &Group::kind);
    return groups;
  }

  std::vector<SharpEdge> ImagesOf(const std::vector<QOREdge*>& iOriginals) const {
    const std::unordered_set<QOREdge*> meant(iOriginals.begin(), iOriginals.end());
    std::vector<SharpEdge> images;
    for (const SharpEdge& one : _left)
      if (meant.count(_originals.at(one.edge))) images.push_back(one);
    return images;
  }

  /// The rim of a hole may lie so near to an outline that its fillet takes a piece of that edge away, and no ball rolls
  /// along the rest. Where this has happened the groups come again, such rims in that of their outline: the kernel has
  /// the long chain lead. None where it has not, or where next to nothing would be won: all groups are laid anew.
  std::vector<Group> JoinIntruders(std::vector<Group> iGroups) const {
    const auto small = std::ranges::find(iGroups, Group::Small, &Group::kind);
    const std::unordered_set<QOREdge*> left = FindLeft();
    if (!_first.empty() || left.empty() || small == iGroups.end()) return {};
    struct Cut {
      const SharpEdge* edge;
      QORMathBox box;
      Group* group;
    };
    std::vector<Cut> outlines;
    std::unordered_map<QOREdge*, Group*> groupOf;
    for (Group& group : iGroups)
      for (QOREdge* edge : group.edges) groupOf[edge] = &group;
    std::vector<SharpEdge> others;
    for (const SharpEdge& one : _edges) {
      Group* const group = groupOf.at(one.edge);
      if (group == &*small && !left.count(one.edge)) others.push_back(one);
      if (group == &*small || !left.count(one.edge)) continue;
      outlines.push_back({&one, {}, group});
      one.edge->GetBox(outlines.back().box);
    }
    const auto cutsInto = [](const SharpEdge& one, const Cut& outline) {
      const auto isBeside = [&](QORFace* side) { return std::ranges::count(outline.edge->sides, side) > 0; };
      const double reach = ReachOf(one);
      return std::ranges::any_of(one.sides, isBeside) && std::ranges::any_of(std::array{0., .5, 1.}, [&](double share) {
               const QORMathPoint point = PointAt(one.edge, share);
               return outline.box.SquareDistanceTo(point) < reach * reach &&
                      NearestOn(outline.edge->edge, point).DistanceTo(point) < reach;
             });
    };
    constexpr double kWorth = 0.01;  // of the length of all edges
    std::unordered_set<QOREdge*> joined, cut;
    for (const std::vector<size_t>& rim : FindConnected(others))
      for (const Cut& outline : outlines) {
        if (std::ranges::none_of(rim, [&](size_t i) { return cutsInto(others[i], outline); })) continue;
        for (const size_t i : rim) outline.group->edges.push_back(others[i].edge), joined.insert(others[i].edge);
        cut.insert(outline.edge->edge);
        break;
      }
    double all = 0, won = 0;
    for (const SharpEdge& one : _edges) {
      const double length = one.edge->GetLength();
      all += length;
      if (cut.count(one.edge)) won += length;
    }
    if (won <= kWorth * all) return {};
    std::erase_if(small->edges, [&](QOREdge* edge) { return joined.count(edge) > 0; });
    return iGroups;
  }

  void StartAgain() {
    if (_made->body) _made->body->GetFactory()->Remove(_made->body, 1);
    _made = std::make_unique<Rounding>(_configuration);
    _ledger.Forget();
    TakeAll();
  }

  void TakeAll() {
    _left = _exact;
    _originals.clear();
    for (const SharpEdge& one : _exact) _originals[one.edge] = one.edge;
  }

  /// One run of the fillet on the part as it is now. False when it cut off a part of it and was taken back.
  bool RoundAtOnce(const std::vector<SharpEdge>& iEdges, bool iMayReorder = false) {
    if (iEdges.empty()) return true;
    const std::unique_ptr<Rounding> next = Try(iEdges, {});
    std::vector<SharpEdge> others;
    const auto isOfOther = [&](double radius) { return std::ranges::count(iEdges, radius, &SharpEdge::radius) > 0; };
    for (const SharpEdge& one : iEdges)
      if (one.smallest < one.radius || std::ranges::none_of(next->reduced, [&](const Rounding::Reduced& reduced) {
            return reduced.edge == one.edge && !reduced.isFullRound && isOfOther(reduced.radius);
          }))
        others.push_back(one);
    if (others.size() < iEdges.size()) {  // a group of several radii may get less than it was to have
      if (next->body) next->body->GetFactory()->Remove(next->body, 1);
      return RoundAtOnce(others, iMayReorder);
    }
    if (!next->body) return true;
    if (iMayReorder && RoundLostFirst(iEdges, *next)) return true;
    const bool isWhole = !IsDamaged(*next, iEdges);
    isWhole ? Adopt(*next) : void(_body->GetFactory()->Remove(next->body, 1));
    return isWhole;
  }

  /// Small groups of which all has stayed sharp, such as the rim of a hole, may have lost their room to fewer edges.
  /// They go first then, alone or with what lies over a low wall from them, unless that leaves more. False, and nothing
  /// done, where they fail by themselves, too.
  bool RoundLostFirst(const std::vector<SharpEdge>& iEdges, const Rounding& iTogether) {
    std::unordered_set<QOREdge*> sharp;
    for (const Rounding::Failure& failure : iTogether.sharp) sharp.insert(failure.edge);
    std::vector<std::vector<SharpEdge>> lost, others;
    for (const std::vector<size_t>& group : FindConnected(iEdges)) {
      const bool isLost = std::ranges::all_of(group, [&](size_t i) { return sharp.count(iEdges[i].edge) > 0; });
      std::vector<SharpEdge>& into = (isLost ? lost : others).emplace_back();
      for (const size_t i : group) into.push_back(iEdges[i]);
    }
    if (lost.empty()) return false;
    std::unique_ptr<Rounding> best = Together(iTogether);
    best->body = iTogether.body;
    size_t left = FindLeft().size() - iEdges.size() + sharp.size();
    QORBody* const outer = std::exchange(_kept, _made->body);
    bool isTried = false, isBetter = false;
    for (const bool inPairs : {false, true}) {
      if (inPairs && isBetter && _edges.size() > kFew) break;
      const std::vector<SharpEdge> ahead = inPairs ? FindPairs(lost, others) : Joined(lost);
      if (ahead.empty() || ahead.size() == iEdges.size()) continue;
      const std::unique_ptr<Rounding> first = Try(ahead, {});
      if (!first->body) continue;
      std::vector<QOREdge*> rest;
      for (const SharpEdge& one : iEdges)
        if (std::ranges::count(ahead, one.edge, &SharpEdge::edge) == 0) rest.push_back(_originals[one.edge]);
      std::unique_ptr<Rounding> before = Together(Rounding(_configuration));
      before->body = _kept;
      if (!inPairs || !RoundLostFirst(ahead, *first)) Adopt(*first);
      RoundAtOnce(ImagesOf(rest));
      isTried = true;
      const size_t now = FindLeft().size();
      if (now < left || (now == left && !inPairs)) std::swap(_made, best), left = now, isBetter = true;
      _body->GetFactory()->Remove(_made->body, 1);
      GoOnFrom(std::move(before));
    }
    QORBody* const before = std::exchange(_kept, outer);
    if (!isTried) return false;
    if (before && before != _room.body && before != outer) _body->GetFactory()->Remove(before, 1);
    GoOnFrom(std::move(best));
    return true;
  }

  void GoOnFrom(std::unique_ptr<Rounding> iMade) {
    _made = std::move(iMade);
    _made->journal.Tass();
    if (_made->body) return FollowSharpEdges();
    TakeAll();
  }

  static std::vector<SharpEdge> Joined(const std::vector<std::vector<SharpEdge>>& iGroups) {
    std::vector<SharpEdge> all;
    for (const std::vector<SharpEdge>& group : iGroups) all.insert(all.end(), group.begin(), group.end());
    return all;
  }

  /// Over a wall too low for the fillets of both its borders, one ball rolls on the strip of the other, and cannot get
  /// narrower on the way: a hole beside the rim of a shallow pocket would cost all of that rim its radius. Where one of
  /// the two was lost and a neighbour may have taken the room, both go first, with all that was lost elsewhere. Without
  /// such a wall or neighbour there are none.
  static std::vector<SharpEdge> FindPairs(const std::vector<std::vector<SharpEdge>>& iLost,
                                          const std::vector<std::vector<SharpEdge>>& iOthers) {
    const auto kindOf = [](const std::vector<SharpEdge>& group, bool isConvex) {
      std::vector<SharpEdge> kind;
      std::ranges::copy_if(group, std::back_inserter(kind), [&](const auto& one) { return one.isConvex == isConvex; });
      return kind;
    };
    // From either side: a hole lies between the places that are looked at on a long edge.
    const auto isBeside = [&](const std::vector<SharpEdge>& one, const std::vector<SharpEdge>& other, bool areAlike) {
      const std::array kinds{kindOf(other, false), kindOf(other, true)};
      return std::ranges::any_of(
          one, [&](const SharpEdge& edge) { return IsCrowded(edge, kinds[edge.isConvex == areAlike]); });
    };
    const auto meet = [&](const std::vector<SharpEdge>& one, const std::vector<SharpEdge>& other, bool areAlike) {
      return isBeside(one, other, areAlike) || isBeside(other, one, areAlike);
    };
    std::vector<std::vector<SharpEdge>> all = iLost;
    all.insert(all.end(), iOthers.begin(), iOthers.end());
    std::vector<bool> isFirst(all.size()), waits(all.size());
    for (size_t i = 0; i < iLost.size(); i++) {
      std::vector<size_t> pair{i};
      for (size_t k = 0; k < all.size(); k++)
        if (k != i && meet(all[i], all[k], false)) pair.push_back(k);
      if (pair.size() == 1) continue;
      std::vector<size_t> rivals;
      for (size_t k = 0; k < all.size(); k++)
        if (std::ranges::count(pair, k) == 0 &&
            std::ranges::any_of(pair, [&](size_t own) { return meet(all[own], all[k], true); }))
          rivals.push_back(k);
      for (const size_t k : rivals) waits[k] = true;
      if (!rivals.empty())
        for (const size_t k : pair) isFirst[k] = true;
    }
    if (std::ranges::count(isFirst, true) == 0) return {};
    std::vector<SharpEdge> first;
    for (size_t i = 0; i < all.size(); i++)
      if (isFirst[i] || (i < iLost.size() && !waits[i])) first.insert(first.end(), all[i].begin(), all[i].end());
    return first;
  }

  /// What was made so far with another step, but for the body.
  std::unique_ptr<Rounding> Together(const Rounding& iNext) {
    auto all = std::make_unique<Rounding>(_configuration);
    all->reduced = _made->reduced;
    for (const Rounding::Reduced& one : iNext.reduced) all->reduced.push_back({_originals[one.edge], one.radius});
    all->dented = _made->dented;
    for (QOREdge* one : iNext.dented) all->dented.push_back(_originals[one]);
    _made->journal.Duplicate(&all->journal);
    iNext.journal.Duplicate(&all->journal);
    return all;
  }

  /// The same with the body of that step.
  std::unique_ptr<Rounding> After(const Rounding& iNext, QORBody* iBody) {
    std::unique_ptr<Rounding> all = Together(iNext);
    all->body = iBody;
    all->journal.Tass();
    return all;
  }

  /// Goes on from this result.
  void Adopt(const Rounding& iNext) {
    if (!iNext.body) return;
    const std::unique_ptr<Rounding> former = std::exchange(_made, Together(iNext));
    if (former->body && former->body != _room.body && former->body != _kept)
      former->body->GetFactory()->Remove(former->body, 1);
    _made->body = iNext.body;
    _made->journal.Tass();
    FollowSharpEdges();
  }

  /// What the edges have become in a result, where they are still sharp.
  struct StillSharp {
    std::vector<SharpEdge> left;  // without what is so little that its edge counts as round
    std::unordered_map<QOREdge*, QOREdge*> originals;
  };
  StillSharp FindSharp(const Rounding& iMade) const {
    StillSharp sharp;
    for (const SharpEdge& one : _exact) {
      QORListPtrQORGeometry lasts;
      iMade.journal.FindLasts(one.edge, lasts);
      if (one.edge->IsIn(iMade.body)) lasts.AppendUnique(one.edge);
      std::vector<SharpEdge> images;
      double length = 0;
      for (QORGeometry* last : lasts) {
        SharpEdge image = one;
        image.edge = dynamic_cast<QOREdge*>(last);
        if (!image.edge || !image.edge->IsIn(iMade.body) || !IsSharp(iMade.body, image)) continue;
        if (!sharp.originals.emplace(image.edge, one.edge).second) continue;
        images.push_back(image);
        length += image.edge->GetLength();
      }
      if (images.empty()) continue;
      // A fillet that stops before an obstacle leaves an end of its edge. A smaller one there would spoil it.
      const double whole = std::min(one.radius, one.edge->GetLength());
      if (length <= kMostRest * whole) continue;
      for (const SharpEdge& image : images)
        if (image.edge->GetLength() > kShort * whole) sharp.left.push_back(image);
    }
    return sharp;
  }

  void FollowSharpEdges() {
    StillSharp sharp = FindSharp(*_made);
    _left = std::move(sharp.left), _originals = std::move(sharp.originals);
    if (_progress) _progress->SetProgress(double(_exact.size()) - double(_left.size()), double(_exact.size()));
  }

  QORBody* _body;
  const std::vector<SharpEdge>& _edges;
  const std::vector<QOREdge*>& _first;
  const size_t _mostLeft;
  const std::unordered_set<QOREdge*>& _had;
  QORSoftwareConfiguration* _configuration;
  QORVUXProgressBar* _progress;
  std::unique_ptr<Rounding> _made;
  std::vector<SharpEdge> _exact;  // the edges, without leave to get less
  std::vector<SharpEdge> _left;   // edges of the part as it is now
  std::unordered_map<QOREdge*, QOREdge*> _originals;
  RoundingLedger _ledger;
  struct Room {
    QORBody* body = nullptr;
    std::vector<SharpEdge> left;
    std::unordered_map<QOREdge*, QOREdge*> originals;
  } _room;                   // see KeepRoom
  QORBody* _kept = nullptr;  // RoundLostFirst may go back to it
  std::unordered_set<QOREdge*> _late;
  bool _looksAtEachStep = false;
  size_t _failures = 0;  // edges that the kernel has left sharp, in all its runs
};

const std::array<Rounder::Step, 9> Rounder::kSteps{{
    {"ahead of others", &Rounder::RoundFirst},
    {"groups", &Rounder::RoundGroups},
    {"given up", &Rounder::GiveUp},
    {"what all can have", &Rounder::RoundWhatFits},
    {"between stops", &Rounder::RoundBetweenStops},
    {"running out", &Rounder::RoundFading},
    {"room", &Rounder::KeepRoom},
    {"around corners", &Rounder::RoundAroundCorners},
    {"with smaller radii", &Rounder::RoundWithLess},
}};

}  // namespace

std::unique_ptr<Rounding> RoundStepByStep(QORBody* iBody, const RoundingPlan& iPlan,
                                          QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress) {
  return Rounder(iBody, iPlan, iConfiguration, iProgress).Round();
}
