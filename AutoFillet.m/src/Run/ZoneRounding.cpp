#include "Run/ZoneRounding.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "AutoBase/Context.h"
#include "Geometry/Factory.h"
#include "Persistence/PersistentBody.h"
#include "Run/FilletTool.h"
#include "Topology/Objects.h"
#include "Zones/FilletZone.h"

namespace {

constexpr int kMostPasses = 12;    // a part needs two or three, more where radii have to be found that fit
constexpr double kSmaller = 0.93;  // of a radius that does not fit

/// An edge to round, by name, with the edge that the caller gave.
struct Named {
  QORPersistentEdge* name;
  SharpEdge edge;  // of the part as it was given; one that a fillet has made is told as its neighbour
  double radius;   // that it is to have now
};

class Run {
 public:
  Run(QORBody* iBody, const std::vector<SharpEdge>& iEdges, QORSoftwareConfiguration* iConfiguration,
      QORVUXProgressBar* iProgress)
      : _thread(iBody->GetFactory()),
        _names(iConfiguration),
        _oracle(iConfiguration, *iBody->GetFactory()->GetTolerance(), &_thread, &_names),
        _journal(&_names, iConfiguration, &_thread),
        _made(std::make_unique<Rounding>(iConfiguration)) {
    if (iProgress) _oracle.SetVUXProgressBar(iProgress);
    _part = _now = _names.CreatePersistentBodyHelper(&_thread, iBody, 1, true, true, true);
    for (const SharpEdge& edge : iEdges)
      _wanted.push_back({QORPersistentEdge::GetUniquePersistentEdgeFromQOREdge(&_names, edge.edge), edge, edge.radius});
  }

  std::unique_ptr<Rounding> Round() {
    for (int pass = 0; pass < kMostPasses && (RunPass() || Shrink()); pass++) {
    }
    std::unordered_set<QOREdge*> told;
    for (const Named& one : _wanted)
      for (const SharpEdge& left : SharpImages(one))
        if (told.insert(one.edge.edge).second) _made->sharp.push_back({one.edge.edge, _reasons[left.edge]});
    for (const Named& one : _wanted)
      if (one.radius < one.edge.radius && told.insert(one.edge.edge).second)
        _made->reduced.push_back({one.edge.edge, one.radius});
    if (_now != _part) {
      _made->body = _now->GetBody(&_thread);
      _journal.FillVUXJournal(&_made->journal, _part, _now, false, false, false);
    }
    return std::move(_made);
  }

 private:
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

  /// A smaller radius for edges that can't have theirs, down to their smallest. False when there are none.
  bool Shrink() {
    bool any = false;
    for (Named& one : _wanted) {
      if (one.radius * kSmaller < one.edge.smallest) continue;
      const std::vector<SharpEdge> images = SharpImages(one);
      if (std::ranges::none_of(images, [&](const SharpEdge& image) { return _tooLarge.count(image.edge) > 0; }))
        continue;
      one.radius *= kSmaller;
      any = true;
    }
    if (any) _failed.clear(), _tooLarge.clear();
    return any;
  }

  /// False: nothing more can be done with these radii.
  bool RunPass() {
    std::vector<SharpEdge> edges;
    for (const Named& one : _wanted)
      for (const SharpEdge& image : SharpImages(one)) edges.push_back(image);
    if (edges.empty()) return false;
    FilletPlan plan = PlanFillets(_now->GetBody(&_thread), edges);
    std::erase_if(plan.groups, [&](const FilletGroup& group) { return _failed.count(KeyOf(group)) > 0; });
    for (const Rounding::Failure& one : plan.hindered) _reasons.emplace(one.edge, one.reason);
    _tooLarge.insert(plan.tooLarge.begin(), plan.tooLarge.end());
    if (plan.groups.empty()) return false;

    QORAutoConstantFilletTool tool(&_oracle, plan);
    QORAutoFilletBody operation(&_oracle, &tool);
    QORPersistentBody* const next = operation.Round(_now, &_journal);
    for (QORAutoBaseZone* one : operation.GetZones()) {
      const auto* const zone = static_cast<QORAutoFilletGroupZone*>(one);
      if (zone->IsSewn()) continue;
      _failed.insert(KeyOf(zone->GetGroup()));
      for (const FilletChain& chain : zone->GetGroup().chains)
        for (const FilletChain::Piece& piece : chain.pieces) {
          _tooLarge.insert(piece.edge.edge);
          _reasons[piece.edge.edge] =
              zone->GetReason().empty() ? "the fillet does not fit into its surroundings" : zone->GetReason();
        }
    }
    if (!next) return true;  // others may have been hindered by those that failed
    FindNewEdges(operation, next);
    _now = next;
    return true;
  }

  /// A group is tried once, as long as its edges stay what they are.
  static unsigned KeyOf(const FilletGroup& iGroup) {
    unsigned key = 0;
    for (const FilletChain& chain : iGroup.chains)
      for (const FilletChain::Piece& piece : chain.pieces) key = std::max(key, piece.edge.edge->GetPersistentTag());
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
  QORPersistentBody *_part, *_now;
  std::vector<Named> _wanted;
  std::unordered_map<QOREdge*, std::string> _reasons;
  std::unordered_set<unsigned> _failed;
  std::unordered_set<QOREdge*> _tooLarge;  // edges as they are now
};

}  // namespace

std::unique_ptr<Rounding> RoundByZones(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                       QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress) {
  return Run(iBody, iEdges, iConfiguration, iProgress).Round();
}
