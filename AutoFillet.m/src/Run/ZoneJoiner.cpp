#include "Run/ZoneJoiner.h"

#include <algorithm>
#include <numeric>
#include <unordered_set>

#include "AutoBase/Zone.h"
#include "Base/ParallelFor.h"
#include "Geometry/Factory.h"
#include "Persistence/PersistentBody.h"
#include "Run/RoundingReview.h"
#include "Topology/JournalTools.h"
#include "Topology/Objects.h"
#include "Zones/DressmakerStrategist.h"

static constexpr double kStub = 0.1;  // in radii: what may stay sharp at the ends of an edge

// ------------------------------------------------------------------ several calls

RoundedPart::RoundedPart(const RoundedPart& iOther) : RoundedPart(iOther._given, iOther._configuration) {
  _made->reduced = iOther._made->reduced, _reasons = iOther._reasons;
  iOther._made->journal.Duplicate(&_made->journal);
  _made->body = _borrowed = iOther._made->body;
}

std::vector<SharpEdge> RoundedPart::GetSharpImages(const SharpEdge& iEdge) const {
  QORListPtrQORGeometry lasts;
  if (_made->body) _made->journal.FindLasts(iEdge.edge, lasts);
  if (iEdge.edge->IsIn(GetBody())) lasts.AppendUnique(iEdge.edge);
  std::vector<SharpEdge> images;
  for (QORGeometry* last : lasts) {
    SharpEdge image = iEdge;
    image.edge = dynamic_cast<QOREdge*>(last);
    if (image.edge && image.edge->IsIn(GetBody()) && IsSharp(GetBody(), image) &&
        image.edge->GetLength() > kStub * std::min(iEdge.radius, iEdge.edge->GetLength()))
      images.push_back(image);
  }
  return images;
}

void RoundedPart::Note(const Rounding& iNext, const Origins& iOrigins) {
  for (const Rounding::Failure& one : iNext.sharp)
    if (const auto origin = iOrigins.find(one.edge); origin != iOrigins.end())
      _reasons.emplace(origin->second, one.reason);
}

void RoundedPart::Add(const Rounding& iNext, const Origins& iOrigins) {
  Note(iNext, iOrigins);
  auto all = std::make_unique<Rounding>(_configuration);
  all->reduced = _made->reduced;
  for (const Rounding::Reduced& one : iNext.reduced)
    if (const auto origin = iOrigins.find(one.edge); origin != iOrigins.end())
      all->reduced.push_back({origin->second, one.radius});
  _made->journal.Duplicate(&all->journal);
  iNext.journal.Duplicate(&all->journal);
  Drop();
  all->body = iNext.body;
  all->journal.Tass();
  _made = std::move(all);
}

void RoundedPart::Drop() {
  if (_made->body && _made->body != _borrowed) _given->GetFactory()->Remove(_made->body, 1);
  _made->body = nullptr;
}

bool RoundedPart::Lay(const std::vector<SharpEdge>& iEdges, const std::vector<Stop>& iStops,
                      QORVUXProgressBar* iProgress) {
  std::vector<SharpEdge> now;
  Origins origins;
  for (const SharpEdge& one : iEdges)
    for (const SharpEdge& image : GetSharpImages(one))
      if (origins.emplace(image.edge, one.edge).second) now.push_back(image);
  if (now.empty()) return false;
  const std::unique_ptr<Rounding> next = RoundByKernel(GetBody(), now, _configuration, iProgress, iStops);
  next->body ? Add(*next, origins) : Note(*next, origins);
  return next->body != nullptr;
}

std::unique_ptr<Rounding> RoundedPart::Take(const std::vector<SharpEdge>& iEdges) {
  for (const SharpEdge& one : iEdges)
    if (!GetSharpImages(one).empty()) {
      const std::string& reason = _reasons.emplace(one.edge, "no ball has come as far as here").first->second;
      _made->sharp.push_back({one.edge, reason});
      std::erase_if(_made->reduced, [&](const Rounding::Reduced& reduced) { return reduced.edge == one.edge; });
    }
  return std::move(_made);
}

// ------------------------------------------------------------------ what zones ask for

QORAutoFilletZoneJoiner::QORAutoFilletZoneJoiner(QORTopOracle* iOracle, const std::vector<SharpEdge>& iEdges,
                                                 RoundedPart& ioPart)
    : _oracle(iOracle), _part(ioPart) {
  for (const SharpEdge& one : iEdges)
    _edges.emplace(QORPersistentEdge::GetUniquePersistentEdgeFromQOREdge(iOracle->GetPersistentCellFactory(), one.edge),
                   one);
}

QORAutoFilletZoneJoiner::Group QORAutoFilletZoneJoiner::ReadGroup(const QORListPtrQORAutoBaseZone& iZones,
                                                                  QORPersistentBody* iBody) const {
  QORAutoBaseThreadContext* const context = _oracle->GetThreadContext();
  Group group;
  std::unordered_set<QORAutoBaseZone*> first;
  for (QORAutoBaseZone* zone : iZones)
    if (const QORAutoFilletRequester* const one = QORAutoFilletRequester::Of(zone)) {
      first.insert(one->GetRequest().first.begin(), one->GetRequest().first.end());
      for (const FilletRequest::Stop& stop : one->GetRequest().stops) group.stops.push_back({stop.place, stop.inwards});
    }
  std::unordered_map<QOREdge*, size_t> known;
  for (QORAutoBaseZone* zone : iZones) {
    const QORAutoFilletRequester* const one = QORAutoFilletRequester::Of(zone);
    if (!one) continue;
    for (const FilletRequest::Edge& asked : one->GetRequest().edges) {
      const auto given = _edges.find(asked.name);
      if (given == _edges.end()) continue;
      QORListPtrQOREdge shown;
      asked.name->GetEdgeRepresentationInContainer(context, iBody, shown);
      for (QOREdge* edge : shown) {
        SharpEdge image = given->second;
        image.edge = edge, image.radius = std::min(image.radius, asked.radius);
        if (!IsSharp(iBody->GetBody(context), image)) continue;
        if (const auto [place, isNew] = known.emplace(edge, group.edges.size()); !isNew) {
          // Over the top of a wall the ball is smaller.
          double& radius = group.edges[place->second].radius;
          radius = std::min(radius, image.radius);
          continue;
        }
        group.edges.push_back(image);
        group.names.push_back(asked.name);
        group.origins.emplace(edge, given->second.edge);
        group.goFirst.push_back(first.count(zone) > 0);
      }
    }
  }
  return group;
}

// ------------------------------------------------------------------ how they are laid

QORPersistentBody* QORAutoFilletZoneJoiner::Join(const QORAutoBaseSewingTrial& iTrial, QORPersistentBody* iBody,
                                                 QORPersistentCellsJournal*,
                                                 QORListPtrQORPersistentCell& oFailureCells) {
  QORAutoBaseThreadContext* const context = _oracle->GetThreadContext();
  QORBody* const body = iBody->GetBody(context);
  const Group group = ReadGroup(iTrial.GetZones(), iBody);
  if (group.edges.empty()) return nullptr;
  std::unique_ptr<Rounding> made = static_cast<const QORAutoFilletTrial&>(iTrial).MayCompromise()
                                       ? LayMost(group, body)
                                       : LayAll(group, body, oFailureCells);
  if (!made || !made->body) return nullptr;
  QORPersistentBody* const next =
      _oracle->GetPersistentCellFactory()->CreatePersistentBody(context, FreezeQORBody(made->body));
  QORTopJournalSpy spy(_oracle->GetSoftwareConfiguration());
  iBody->CreateCellsRepresentationFromJournal(context, next, &made->journal, &spy);
  next->Freeze();
  _part.Add(*made, group.origins);
  return next;
}

/// All of them with their radii, or none.
std::unique_ptr<Rounding> QORAutoFilletZoneJoiner::LayAll(const Group& iGroup, QORBody* iBody,
                                                          QORListPtrQORPersistentCell& oFailures) const {
  std::vector<SharpEdge> edges = iGroup.edges;
  for (SharpEdge& one : edges) one.smallest = one.radius;
  std::unique_ptr<Rounding> made =
      RoundByKernel(iBody, edges, _oracle->GetSoftwareConfiguration(), _oracle->GetVUXProgressBar(), {});
  for (const Rounding::Failure& failure : made->sharp)
    if (const auto at = std::ranges::find(edges, failure.edge, &SharpEdge::edge); at != edges.end())
      oFailures.AppendUnique(iGroup.names[size_t(at - edges.begin())]);
  if (made->sharp.empty() && made->body && !HasLostPiece(iBody, made->body, edges)) return made;
  if (made->body) iBody->GetFactory()->Remove(made->body, 1);
  return nullptr;
}

static double GetSharpLength(QORBody* iBody) {
  const QORListPtrQOREdge all = iBody->GetEdges();
  const std::vector<QOREdge*> edges(all.begin(), all.end());
  std::vector<double> lengths(edges.size());
  QORParallelFor(0, edges.size(), [&](size_t i) {
    SharpEdge one{edges[i], 0, 0, true, {}};
    if (IsSharp(iBody, one)) lengths[i] = edges[i]->GetLength();
  });
  return std::accumulate(lengths.begin(), lengths.end(), 0.);
}

/// Edges that share a vertex with some of them, and these.
static std::unordered_set<QOREdge*> WithNeighbours(const std::vector<SharpEdge>& iEdges,
                                                   const std::vector<SharpEdge>& iSome) {
  std::unordered_set<QORVertex*> ends;
  for (const SharpEdge& one : iSome) ends.insert({one.edge->GetStartVertex(), one.edge->GetEndVertex()});
  std::unordered_set<QOREdge*> found;
  for (const SharpEdge& one : iEdges)
    if (ends.count(one.edge->GetStartVertex()) || ends.count(one.edge->GetEndVertex())) found.insert(one.edge);
  return found;
}

/// Short of both ends of all that is still sharp.
static std::vector<Stop> StopsOf(const RoundedPart& iPart, const std::vector<SharpEdge>& iEdges) {
  std::vector<Stop> stops;
  for (const SharpEdge& one : iEdges)
    for (const SharpEdge& image : iPart.GetSharpImages(one))
      for (const bool atEnd : {false, true}) stops.push_back(StopNear(image, atEnd, kStub / 2 * image.radius));
  return stops;
}

/// Where some fail, they are laid last, with those that they meet, in the order that leaves the least sharp. Radii
/// shrink in the end only.
std::unique_ptr<Rounding> QORAutoFilletZoneJoiner::LayMost(const Group& iGroup, QORBody* iBody) const {
  QORSoftwareConfiguration* const configuration = _oracle->GetSoftwareConfiguration();
  using Edges = std::vector<SharpEdge>;
  const Edges& edges = iGroup.edges;
  Edges exact = edges;
  for (SharpEdge& one : exact) one.smallest = one.radius;

  const double before = GetSharpLength(iBody);
  struct Attempt {
    std::unique_ptr<Rounding> made;
    double sharp = QORMathInfinite, less = 0;  // lengths, of sharp edges anywhere and of smaller fillets
    bool IsBetterThan(const Attempt& iOther) const {
      constexpr double kLittle = 1e-3;  // mm
      return sharp < iOther.sharp - kLittle || (sharp < iOther.sharp + kLittle && less < iOther.less - kLittle);
    }
  } best;
  double length = 0;
  for (const SharpEdge& one : edges) length += one.edge->GetLength();
  const auto finish = [&](RoundedPart& ioPart) {
    Attempt one{ioPart.Take(edges)};
    if (one.made->body && !HasLostPiece(iBody, one.made->body, edges)) {
      ReviewRounding(edges, *one.made);
      one.sharp = GetSharpLength(one.made->body);
      for (const Rounding::Reduced& edge : one.made->reduced) one.less += edge.edge->GetLength();
      for (QOREdge* edge : one.made->swallowed) one.less += edge->GetLength();
    }
    if (!best.made || one.IsBetterThan(best)) std::swap(best, one);
    if (one.made && one.made->body) iBody->GetFactory()->Remove(one.made->body, 1);
    return best.less == 0 && best.sharp < before - length + 1e-3 * length;
  };

  RoundedPart all(iBody, configuration);
  all.Lay(exact, {}, GetProgress());
  Edges failed;
  for (const SharpEdge& one : exact)
    if (!all.GetSharpImages(one).empty()) failed.push_back(one);
  if (failed.empty() && finish(all)) return std::move(best.made);
  // What is left may stop before its ends, then get less.
  const auto settle = [&](const RoundedPart& iPart) {
    bool done = false;
    for (const bool stops : {true, false}) {
      if (done) continue;
      RoundedPart part(iPart);
      if (stops) part.Lay(exact, StopsOf(part, exact), GetProgress());
      part.Lay(edges, {}, GetProgress());
      done = finish(part);
    }
    return done;
  };
  settle(all);
  all.Drop();

  // The others once, those that failed and what they meet in several orders.
  const std::unordered_set<QOREdge*> near = WithNeighbours(exact, failed);
  Edges far;
  std::ranges::copy_if(exact, std::back_inserter(far), [&](const SharpEdge& one) { return !near.count(one.edge); });
  RoundedPart others(iBody, configuration);
  others.Lay(far, {}, GetProgress());
  const auto inOrder = [&](const auto& goesFirst) {
    Edges steps[2];
    for (size_t i = 0; i < exact.size(); i++)
      if (near.count(exact[i].edge)) steps[!goesFirst(i)].push_back(exact[i]);
    if (steps[0].empty() || steps[1].empty()) return false;
    RoundedPart part(others);
    for (const Edges& step : steps) part.Lay(step, {}, GetProgress());
    const bool done = settle(part);
    part.Drop();
    return done;
  };
  inOrder([&](size_t i) { return iGroup.goFirst[i]; }) || inOrder([&](size_t i) { return !exact[i].isConvex; }) ||
      inOrder([&](size_t i) { return exact[i].isConvex; });
  others.Drop();
  return best.sharp < QORMathInfinite ? std::move(best.made) : nullptr;
}
