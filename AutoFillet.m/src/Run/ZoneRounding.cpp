#include "Run/ZoneRounding.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "AutoBase/Context.h"
#include "BallRoom.h"
#include "Geometry/Factory.h"
#include "Ground/NarrowFaces.h"
#include "Persistence/PersistentBody.h"
#include "Run/FilletTool.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"
#include "Zones/FilletZone.h"

namespace {

constexpr int kMostPasses = 60;  // a part needs two or three, more where radii have to be found that fit
constexpr int kMostShrinks = 12;
constexpr double kSmaller = 0.93;  // of a radius that does not fit
constexpr double kThin = 0.2;      // of the edges of a part, without room for their balls
constexpr double kStub = 0.2;      // in radii: what may stay sharp of an edge at its ends

/// An edge to round, by name, with the edge that the caller gave.
struct Named {
  QORPersistentEdge* name;
  SharpEdge edge;                // of the part as it was given; one that a fillet has made is told as its neighbour
  double radius;                 // that it is to have now
  double stub = 0;               // the length that stays sharp where its fillet stops before a corner
  double got = QORMathInfinite;  // where a ball lies across a narrow face
};

class Run {
 public:
  Run(QORBody* iBody, const std::vector<SharpEdge>& iEdges, QORSoftwareConfiguration* iConfiguration,
      QORVUXProgressBar* iProgress, size_t iMostSharp)
      : _thread(iBody->GetFactory()),
        _names(iConfiguration),
        _oracle(iConfiguration, *iBody->GetFactory()->GetTolerance(), &_thread, &_names),
        _journal(&_names, iConfiguration, &_thread),
        _made(std::make_unique<Rounding>(iConfiguration)),
        _progress(iProgress),
        _mostSharp(iMostSharp) {
    if (iProgress) _oracle.SetVUXProgressBar(iProgress);
    _part = _now = _names.CreatePersistentBodyHelper(&_thread, iBody, 1, true, true, true);
    for (const SharpEdge& edge : iEdges)
      _wanted.push_back({QORPersistentEdge::GetUniquePersistentEdgeFromQOREdge(&_names, edge.edge), edge, edge.radius});
  }

  std::unique_ptr<Rounding> Round() {
    // Whatever was laid makes room for others in the plainest way. In a part of thin walls the radii come first, so
    // that its fillets still meet in their corners; elsewhere a smaller radius hardly ever helps what has failed so
    // far.
    const bool isThin = IsThin();
    int shrinks = 0;
    const auto shrink = [&](bool withoutRoom) { return shrinks++ < kMostShrinks && Shrink(withoutRoom); };
    for (int pass = 0; pass < kMostPasses && _givenUp.size() <= _mostSharp; pass++)
      if (!RunPass(FilletDetours::None) && !(isThin && shrink(true)) && !RunPass(FilletDetours::Corners) &&
          !(isThin && shrink(false)))
        break;
    Tell();
    if (_now != _part) {
      _made->body = _now->GetBody(&_thread);
      _journal.FillVUXJournal(&_made->journal, _part, _now, false, false, false);
    }
    for (QORPersistentBody* body : _tried)
      if (body != _now) _names.RemoveBody(body);
    return std::move(_made);
  }

 private:
  bool IsThin() const {
    const auto mayShrink = [](const Named& one) { return one.edge.smallest <= kSmaller * one.edge.radius; };
    if (_wanted.empty() || std::ranges::none_of(_wanted, mayShrink)) return false;
    const auto radiusOf = [](const Named& one) { return one.edge.radius; };
    const BallRoom room(_part->GetBody(), radiusOf(*std::ranges::min_element(_wanted, {}, radiusOf)));
    const auto lacksRoom = [&](const Named& one) { return !room.HasRoom(one.edge); };
    return double(std::ranges::count_if(_wanted, lacksRoom)) > kThin * double(_wanted.size());
  }

  void Tell() {
    std::unordered_map<QOREdge*, double> left;
    for (const Named& one : _wanted)
      for (const SharpEdge& image : SharpImages(one)) {
        left[one.edge.edge] += image.edge->GetLength();
        if (const auto reason = _reasons.find(image.edge); reason != _reasons.end())
          _reasons.emplace(one.edge.edge, reason->second);
      }
    std::unordered_set<QOREdge*> told;
    for (const Named& one : _wanted) {
      const auto sharp = left.find(one.edge.edge);
      if (sharp == left.end() || sharp->second <= kStub * std::min(one.radius, one.edge.edge->GetLength())) continue;
      if (!told.insert(one.edge.edge).second) continue;
      _made->sharp.push_back(
          {one.edge.edge, one.stub > 0 ? "its fillet stops before a corner" : _reasons[one.edge.edge]});
    }
    for (const Named& one : _wanted)
      if (const double radius = std::min(one.radius, one.got);
          radius < one.edge.radius && told.insert(one.edge.edge).second)
        _made->reduced.push_back({one.edge.edge, radius});
  }

  /// What an edge is now, as far as it is still sharp.
  std::vector<SharpEdge> SharpImages(const Named& iOne) {
    QORListPtrQOREdge shown;
    iOne.name->GetEdgeRepresentationInContainer(&_thread, _now, shown);
    std::vector<SharpEdge> images;
    for (QOREdge* edge : shown) {
      SharpEdge image = iOne.edge;
      image.edge = edge;
      image.radius = iOne.radius;
      if (IsSharp(_now->GetBody(&_thread), image)) images.push_back(image);
    }
    return images;
  }

  /// A smaller radius for fillets that do not fit, down to their smallest; those that were laid together get the same.
  /// False when there are none.
  bool Shrink(bool iWithoutRoom) {
    std::unordered_map<QOREdge*, Named*> owners;
    for (Named& one : _wanted)
      for (const SharpEdge& image : SharpImages(one)) owners[image.edge] = &one;
    std::unique_ptr<BallRoom> room;
    std::unordered_set<Named*> smaller;
    for (const std::vector<SharpEdge>& group : _crowded) {
      const auto canShrink = [&](const SharpEdge& edge) {
        const auto owner = owners.find(edge.edge);
        return owner != owners.end() && owner->second->radius * kSmaller >= owner->second->edge.smallest;
      };
      const auto lacksRoom = [&](const SharpEdge& edge) {
        const auto owner = owners.find(edge.edge);
        if (owner != owners.end() && owner->second->radius < owner->second->edge.radius) return true;
        if (!room) room = std::make_unique<BallRoom>(_now->GetBody(&_thread), edge.radius);
        return !room->HasRoom(edge);
      };
      if (!std::ranges::any_of(group, canShrink) || (iWithoutRoom && std::ranges::none_of(group, lacksRoom))) continue;
      for (const SharpEdge& edge : group)
        if (canShrink(edge)) smaller.insert(owners.at(edge.edge));
    }
    for (Named* one : smaller) one->radius *= kSmaller;
    if (!smaller.empty()) _failed.clear(), _crowded.clear(), _givenUp.clear(), _open.clear();
    return !smaller.empty();
  }

  /// False: nothing more can be done in this way.
  bool RunPass(FilletDetours::Kind iDetours) {
    std::vector<SharpEdge> edges;
    std::unordered_map<QOREdge*, size_t> numbers;
    for (size_t i = 0; i < _wanted.size(); i++)
      for (const SharpEdge& image : SharpImages(_wanted[i])) {
        if (image.edge->GetLength() < 1.05 * _wanted[i].stub) continue;
        if (iDetours == FilletDetours::Corners && _givenUp.count(image.edge)) continue;
        edges.push_back(image);
        numbers[image.edge] = i;
      }
    // What a caller sees moves on with the edges that are done.
    if (_progress && iDetours == FilletDetours::None)
      _progress->SetProgress(100 * std::max(0., 1 - double(edges.size()) / double(_wanted.size())));
    if (edges.empty()) return false;
    FilletDetours detours{iDetours, {}, _spared};
    if (iDetours != FilletDetours::None) detours.open = _open;
    FilletPlan plan;
    while (true) {
      plan = PlanFillets(_now->GetBody(&_thread), edges, detours, _balls);
      std::erase_if(plan.groups, [&](const FilletGroup& group) { return _failed.count(KeyOf(group, iDetours)) > 0; });
      for (const Rounding::Failure& one : plan.hindered) _reasons.emplace(one.edge, one.reason);
      for (QOREdge* edge : plan.tooLarge) _crowded.push_back({*std::ranges::find(edges, edge, &SharpEdge::edge)});
      if (iDetours != FilletDetours::Corners) break;
      // Nothing shall wait for edges that cannot be laid, nor others for each other.
      const std::vector<QOREdge*>& left = plan.stuck.empty() && plan.groups.empty() ? plan.awaited : plan.stuck;
      if (left.empty()) break;
      _givenUp.insert(left.begin(), left.end());
      std::erase_if(edges, [&](const SharpEdge& edge) { return _givenUp.count(edge.edge) > 0; });
    }
    if (plan.groups.empty()) return false;

    PlannedFilletTool tool(&_oracle, plan);
    QORAutoFilletBody operation(&_oracle, &tool);
    QORPersistentBody* const next = RoundPlanned(operation, _now, &_journal);
    if (next && next != _now) _tried.push_back(next);
    const bool isSound = next && (next->GetBody(&_thread)->IsSound() || !_now->GetBody(&_thread)->IsSound());
    if (isSound && GiveUpHarmful(operation, next, iDetours)) return true;
    for (QORAutoBaseZone* one : operation.GetZones()) {
      const auto& zone = static_cast<QORAutoFilletGroupZone&>(*one);
      zone.IsSewn() && isSound ? NoteStubs(zone.GetGroup(), numbers) : NoteFailure(zone, iDetours);
    }
    if (!isSound) return true;  // others may have been hindered by those that failed
    FindNewEdges(operation, next);
    _now = next;
    return true;
  }

  /// Where fillets cross others, a hole beside them can be lost. A face may go only if no part of it lies beyond their
  /// reach. False when all is well.
  bool GiveUpHarmful(const QORAutoFilletBody& iOperation, QORPersistentBody* iNext, FilletDetours::Kind iDetours) {
    struct Laid {
      QOREdge* edge;
      double reach;  // and a radius more, for corners
      const SharpEdge* origin;
      const FilletGroup* group;
    };
    std::vector<Laid> laid;
    for (QORAutoBaseZone* zone : iOperation.GetZones()) {
      if (!zone->IsSewn()) continue;
      const FilletGroup& group = static_cast<QORAutoFilletGroupZone*>(zone)->GetGroup();
      for (const FilletChain& chain : group.chains)
        for (const FilletChain::Piece& piece : chain.pieces) {
          const double reach = ReachOf(piece.edge) + piece.edge.radius;
          laid.push_back({piece.edge.edge, reach, &piece.edge, &group});
          for (QOREdge* edge : piece.span.across) laid.push_back({edge, reach, &piece.edge, &group});
        }
    }
    bool isHarmful = false;
    for (QORFace* face : _now->GetBody(&_thread)->GetFaces()) {
      QORListPtrQORFace images;
      QORPersistentFace::GetUniquePersistentFaceFromQORFace(&_names, face)
          ->GetFaceRepresentationInContainer(&_thread, iNext, images);
      if (images.Size()) continue;
      QORListPtrQORCell border;
      face->GetCells(1, border);
      bool isBeyond = false;
      std::pair<double, const Laid*> nearest(QORMathInfinite, nullptr);
      for (QORCell* edge : border) {
        QORMathPoint middle;
        QORTopTools::EvalMiddle(edge->CastToEdge(), middle);
        std::pair<double, const Laid*> here(QORMathInfinite, nullptr);
        for (const Laid& one : laid)
          here = std::min(here, {NearestOn(one.edge, middle).DistanceTo(middle) - one.reach, &one});
        isBeyond = isBeyond || here.first > 0;
        nearest = std::min(nearest, here);
      }
      if (!isBeyond || !nearest.second) continue;
      isHarmful = true;
      QOREdge* const guilty = nearest.second->origin->edge;
      _failed.insert(KeyOf(*nearest.second->group, iDetours));
      _givenUp.insert(guilty);
      _reasons[guilty] = "its fillet would take other faces away";
    }
    return isHarmful;
  }

  void NoteStubs(const FilletGroup& iGroup, const std::unordered_map<QOREdge*, size_t>& iNumbers) {
    for (const FilletChain& chain : iGroup.chains)
      for (const FilletChain::Piece& piece : chain.pieces)
        if (piece.span.touches &&
            piece.span.radius < piece.edge.radius - _part->GetBody()->GetFactory()->GetResolution()) {
          _wanted[iNumbers.at(piece.edge.edge)].got = piece.span.radius;
          for (QOREdge* edge : piece.span.across) _wanted[iNumbers.at(edge)].got = piece.span.radius;
        }
    for (const FilletChain& chain : iGroup.chains)
      for (const bool atEnd : {false, true}) {
        const FilletChain::End& end = chain.ends[atEnd];
        double left = end.corner < 0 ? end.setback : 0;
        for (size_t k = 0; k < chain.pieces.size() && (left > 0 || (end.fades && k == 0)); k++) {
          const SharpEdge& edge = chain.pieces[atEnd ? chain.pieces.size() - 1 - k : k].edge;
          Named& one = _wanted[iNumbers.at(edge.edge)];
          one.stub = std::max(one.stub, end.fades ? edge.edge->GetLength() / 2 : left);
          left -= edge.edge->GetLength();
        }
      }
  }

  void NoteFailure(const QORAutoFilletGroupZone& iZone, FilletDetours::Kind iDetours) {
    const FilletGroup& group = iZone.GetGroup();
    _failed.insert(KeyOf(group, iDetours));
    bool spans = false;
    for (const FilletChain& chain : group.chains)
      for (const FilletChain::Piece& piece : chain.pieces)
        if (piece.span.face) spans = _spared.insert(piece.span.face).second || spans;
    if (spans) return;  // both edges are tried by themselves
    std::vector<QOREdge*> guilty = iZone.GetGuiltyEdges();
    std::vector<QORVertex*> open = iZone.GetOpenCorners();
    if (guilty.empty() && open.empty())  // the fillets are tried each by itself
      for (const FilletChain& chain : group.chains)
        for (const FilletChain::End& end : chain.ends)
          if (end.ball >= 0 || end.corner >= 0) open.push_back(end.vertex);
    const auto isKnown = [&](QORVertex* corner) { return _open.count(corner) > 0; };
    if (guilty.empty() && std::ranges::all_of(open, isKnown))
      for (const FilletChain& chain : group.chains)
        for (const FilletChain::Piece& piece : chain.pieces) guilty.push_back(piece.edge.edge);
    _open.insert(open.begin(), open.end());
    _givenUp.insert(guilty.begin(), guilty.end());
    _crowded.emplace_back();
    for (const FilletChain& chain : group.chains)
      for (const FilletChain::Piece& piece : chain.pieces) _crowded.back().push_back(piece.edge);
    for (const FilletChain& chain : group.chains)
      for (const FilletChain::Piece& piece : chain.pieces)
        _reasons[piece.edge.edge] =
            iZone.GetReason().empty() ? "the fillet does not fit into its surroundings" : iZone.GetReason();
  }

  /// A group is tried once in each way, as long as its edges and the faces beside them stay what they are.
  static size_t KeyOf(const FilletGroup& iGroup, FilletDetours::Kind iDetours) {
    size_t key = iDetours;
    const auto add = [&](size_t part) { key = key * 1000003 ^ part; };
    for (const FilletChain& chain : iGroup.chains) {
      for (const FilletChain::Piece& piece : chain.pieces) {
        add(piece.edge.edge->GetPersistentTag() * 2 + (piece.span.face != nullptr));
        for (QORFace* side : piece.edge.sides) add(side->GetPersistentTag());
      }
      for (const FilletChain::End& end : chain.ends) add(end.setback > 0 ? 2 + (end.corner >= 0) : end.ball >= 0);
    }
    return key;
  }

  /// Fillets that ran out on a face have left sharp edges there. These continue edges that are to be round.
  void FindNewEdges(const QORAutoFilletBody& iOperation, QORPersistentBody* iNext) {
    QORBody* const body = iNext->GetBody(&_thread);
    std::unordered_map<QORVertex*, std::vector<SharpEdge>> ends;
    std::unordered_set<QOREdge*> known;
    std::vector<std::pair<SharpEdge, SharpEdge>> now;  // an edge as it is, and as it was given
    QORPersistentBody* const before = std::exchange(_now, iNext);
    for (const Named& one : _wanted)
      for (const SharpEdge& image : SharpImages(one)) now.emplace_back(image, one.edge);
    _now = before;
    std::unordered_map<QOREdge*, SharpEdge> given;
    for (const auto& [image, origin] : now) {
      known.insert(image.edge);
      given.emplace(image.edge, origin);
      for (QORVertex* vertex : {image.edge->GetStartVertex(), image.edge->GetEndVertex()})
        ends[vertex].push_back(image);
    }
    for (QORAutoBaseZone* zone : iOperation.GetZones()) {
      QORPersistentShell* const shell = zone->IsSewn() ? zone->GetBuiltShell() : nullptr;
      if (!shell) continue;
      QORListPtrQORPersistentFace faces;
      QORListPtrQORFace shown;
      shell->GetPersistentFaces(faces);
      QORPersistentFace::GetListPOfPersistentFacesRepresentation(&_thread, faces, iNext, shown);
      for (QORFace* face : shown) {
        QORListPtrQORCell border;
        face->GetCells(1, border);
        for (QORCell* cell : border) {
          SharpEdge fresh{cell->CastToEdge(), 0, 0, true, {}};
          if (known.count(fresh.edge) || !IsSharp(body, fresh)) continue;
          for (QORVertex* vertex : {fresh.edge->GetStartVertex(), fresh.edge->GetEndVertex()})
            for (const SharpEdge& beside : ends[vertex]) {
              short code = 0;
              vertex->GetContinuity(fresh.edge, beside.edge, code, 0.05);
              if (beside.isConvex != fresh.isConvex || code != 2 || !known.insert(fresh.edge).second) continue;
              SharpEdge origin = given.at(beside.edge);
              _wanted.push_back({iNext->AddQOREdge(&_thread, fresh.edge), origin, beside.radius});
            }
        }
      }
    }
  }

  QORAutoBaseThreadContext _thread;
  QORPersistentCellFactory _names;
  QORAutoBaseOracle _oracle;
  QORPersistentCellsJournal _journal;
  std::unique_ptr<Rounding> _made;
  QORVUXProgressBar* _progress;
  size_t _mostSharp;
  QORPersistentBody *_part, *_now;
  std::vector<QORPersistentBody*> _tried;  // all that were made; they stay to the end, since edges of theirs are known
  std::vector<Named> _wanted;
  std::unordered_map<QOREdge*, std::string> _reasons;
  std::unordered_set<size_t> _failed;
  KnownBalls _balls;
  // Of the part as it is now.
  std::vector<std::vector<SharpEdge>> _crowded;  // edges whose fillets did not fit, by group
  std::unordered_set<QOREdge*> _givenUp;         // edges for which no other shall wait
  std::unordered_set<QORVertex*> _open;          // corners that could not be closed
  std::unordered_set<QORFace*> _spared;          // narrow faces that no fillet can close over
};

}  // namespace

std::unique_ptr<Rounding> RoundByZones(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                       QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress,
                                       size_t iMostSharp) {
  return Run(iBody, iEdges, iConfiguration, iProgress, iMostSharp).Round();
}
