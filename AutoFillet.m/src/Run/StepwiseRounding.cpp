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
  static const std::array<Step, 9> kSteps;

  static constexpr double kRunOn = 2;       // in reaches: how far fillets run on in corners
  static constexpr double kShort = 0.1;     // in radii: an edge on which no ball finds its place
  static constexpr double kSmooth = 0.05;   // rad
  static constexpr double kSliver = 0.5;    // in radii: the width of a face that fillets may swallow
  static constexpr double kStub = 0.05;     // in radii: what stays sharp where a fillet stops before its end …
  static constexpr double kMostStub = 0.2;  // … but no more of its edge
  static constexpr double kLittle = 0.1;    // of the radius: what gets less need not go around corners
  static constexpr double kMostRest = 0.2;  // in radii: what may stay of an edge that counts as round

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

  /// Where faces have gone with the fillets, those beside them are to blame: without these few the others are as good
  /// as they were. An attempt that was made for some edges is not worth another run of a large part.
  Answer RoundTogether() {
    for (std::vector<SharpEdge> edges = _left; !edges.empty();) {
      RoundAtOnce(edges);
      std::unordered_set<QORFace*> lost;
      if (!_made->body || !::IsDamaged(_body, _made->body, _exact, &lost)) break;
      StartAgain();
      if (_mostLeft < SIZE_MAX && _edges.size() > kFew) return Done;
      const auto isBeside = [&](const SharpEdge& one) {
        return lost.count(one.sides[0]) + lost.count(one.sides[1]) > 0;
      };
      if (std::erase_if(edges, isBeside) == 0) break;
    }
    _looksAtEachStep = true;
    return GoOn;
  }

  /// The steps that follow take as long as this one. An attempt made for some edges is not worth them where it has
  /// not helped these, or costs others their radius.
  Answer GiveUp() {
    _late = FindLeft();
    if (_late.size() < _mostLeft && !TakesFromOthers()) return GoOn;
    StartAgain();
    return Done;
  }

  /// Of the edges that are sharp by now, later steps give one in eight its whole radius: hardly ever all of several.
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

  std::vector<SharpEdge> ImagesOf(const std::vector<QOREdge*>& iOriginals) const {
    const std::unordered_set<QOREdge*> meant(iOriginals.begin(), iOriginals.end());
    std::vector<SharpEdge> images;
    for (const SharpEdge& one : _left)
      if (meant.count(_originals.at(one.edge))) images.push_back(one);
    return images;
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
  bool RoundAtOnce(const std::vector<SharpEdge>& iEdges) {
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
      return RoundAtOnce(others);
    }
    if (!next->body) return true;
    const bool isWhole = !IsDamaged(*next, iEdges);
    isWhole ? Adopt(*next) : void(_body->GetFactory()->Remove(next->body, 1));
    return isWhole;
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
    if (former->body && former->body != _room.body) former->body->GetFactory()->Remove(former->body, 1);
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
  } _room;  // see KeepRoom
  std::unordered_set<QOREdge*> _late;
  bool _looksAtEachStep = false;
  size_t _failures = 0;  // edges that the kernel has left sharp, in all its runs
};

const std::array<Rounder::Step, 9> Rounder::kSteps{{
    {"ahead of others", &Rounder::RoundFirst},
    {"together", &Rounder::RoundTogether},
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
