#include "Run/ZoneJoiner.h"

#include <algorithm>
#include <array>
#include <optional>
#include <unordered_set>

#include "AutoBase/Zone.h"
#include "Geometry/Factory.h"
#include "Ground/NarrowFaces.h"
#include "Persistence/PersistentBody.h"
#include "Run/RoundingReview.h"
#include "Topology/JournalTools.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"
#include "Zones/DressmakerStrategist.h"
#include "Zones/FilletRequest.h"

using Edges = std::vector<SharpEdge>;
using Joiner = QORAutoFilletZoneJoiner;

// ------------------------------------------------------------------ what zones ask for

Joiner::QORAutoFilletZoneJoiner(QORTopOracle* iOracle, const Edges& iEdges, RoundedPart& ioPart)
    : _oracle(iOracle), _part(ioPart) {
  for (const SharpEdge& one : iEdges) {
    _names.push_back(
        QORPersistentEdge::GetUniquePersistentEdgeFromQOREdge(iOracle->GetPersistentCellFactory(), one.edge));
    _edges.emplace(_names.back(), one);
  }
}

void Joiner::SetZones(const QORListPtrQORAutoBaseZone& iZones) {
  std::unordered_set<QORPersistentEdge*> asked;
  for (QORAutoBaseZone* zone : iZones)
    if (const QORAutoFilletRequester* const one = QORAutoFilletRequester::Of(zone))
      for (const FilletRequest::Edge& edge : one->GetRequest().edges) asked.insert(edge.name);
  for (QORPersistentEdge* name : _names)
    if (!asked.count(name)) _strays.push_back(name);
}

void Joiner::Append(QORPersistentEdge* iName, QORPersistentBody* iBody, Group& ioGroup) const {
  const auto given = _edges.find(iName);
  if (given == _edges.end()) return;
  QORListPtrQOREdge shown;
  iName->GetEdgeRepresentationInContainer(_oracle->GetThreadContext(), iBody, shown);
  for (QOREdge* edge : shown) {
    SharpEdge image = given->second;
    image.edge = edge;
    if (ioGroup.origins.count(edge) || !IsSharp(iBody->GetBody(), image)) continue;
    ioGroup.edges.push_back(image);
    ioGroup.names.push_back(iName);
    ioGroup.origins.emplace(edge, given->second.edge);
  }
}

static std::unordered_set<QORPersistentEdge*> EdgesOf(const std::vector<QORAutoBaseZone*>& iRibbons) {
  std::unordered_set<QORPersistentEdge*> edges;
  for (QORAutoBaseZone* ribbon : iRibbons)
    if (const QORAutoFilletRequester* const one = QORAutoFilletRequester::Of(ribbon))
      for (const FilletRequest::Edge& edge : one->GetRequest().edges) edges.insert(edge.name);
  return edges;
}

Joiner::Group Joiner::ReadGroup(const QORListPtrQORAutoBaseZone& iZones, QORPersistentBody* iBody) const {
  Group group;
  for (QORAutoBaseZone* zone : iZones) {
    const QORAutoFilletRequester* const one = QORAutoFilletRequester::Of(zone);
    if (!one) continue;
    group.hasWalls = group.hasWalls || one->GetRequest().isOverWall;
    for (const FilletRequest::Edge& asked : one->GetRequest().edges) Append(asked.name, iBody, group);
    if (!one->GetRequest().ends.empty())
      group.corners.push_back(
          {EdgesOf(one->GetRequest().ends), EdgesOf(one->GetRequest().first), one->GetRequest().reason});
  }
  std::unordered_set<QORVertex*> corners;
  std::vector<QORPersistentEdge*> strays = _strays;
  for (size_t known = 0; known < group.edges.size();) {
    for (; known < group.edges.size(); known++)
      corners.insert({group.edges[known].edge->GetStartVertex(), group.edges[known].edge->GetEndVertex()});
    std::erase_if(strays, [&](QORPersistentEdge* name) {
      QOREdge* const edge = name->GetEdgeRepresentation(_oracle->GetThreadContext(), iBody);
      if (!edge || (!corners.count(edge->GetStartVertex()) && !corners.count(edge->GetEndVertex()))) return false;
      Append(name, iBody, group);
      return true;
    });
  }
  // In the order of the part, as in any other run.
  Group ordered{.hasWalls = group.hasWalls, .corners = std::move(group.corners)};
  const std::unordered_set<QORPersistentEdge*> meant(group.names.begin(), group.names.end());
  for (QORPersistentEdge* name : _names)
    if (meant.count(name)) Append(name, iBody, ordered);
  return ordered;
}

QORPersistentBody* Joiner::Join(const QORAutoBaseSewingTrial& iTrial, QORPersistentBody* iBody,
                                QORPersistentCellsJournal*, QORListPtrQORPersistentCell&) {
  QORAutoBaseThreadContext* const context = _oracle->GetThreadContext();
  QORBody* const body = iBody->GetBody(context);
  const Group group = ReadGroup(iTrial.GetZones(), iBody);
  if (group.edges.empty()) return nullptr;
  const std::unique_ptr<Rounding> made = RoundMost(group, body);
  if (!made) return nullptr;
  QORPersistentBody* const next =
      _oracle->GetPersistentCellFactory()->CreatePersistentBody(context, FreezeQORBody(made->body));
  QORTopJournalSpy spy(_oracle->GetSoftwareConfiguration());
  iBody->CreateCellsRepresentationFromJournal(context, next, &made->journal, &spy);
  next->Freeze();
  _part.Add(*made, group.origins);
  for (const Corner& corner : group.corners)
    for (QORPersistentEdge* name : corner.edges)
      if (const auto given = _edges.find(name); given != _edges.end() && !corner.reason.empty())
        _part.Explain(given->second.edge, corner.reason);
  return next;
}

// ------------------------------------------------------------------ how they are laid

static Edges Exact(Edges iEdges) {
  for (SharpEdge& one : iEdges) one.smallest = one.radius;
  return iEdges;
}

namespace {

constexpr double kStub = 0.1;  // in radii: what may stay sharp at an end of an edge

/// What a part has come to.
struct Attempt {
  RoundedPart part;
  double sharp = QORMathInfinite, less = 0;  // lengths, of sharp edges anywhere and of smaller fillets
  /// Lengths up to the last one make no difference.
  bool IsBetterThan(const Attempt& iOther, double iLittle) const {
    return sharp < iOther.sharp - iLittle || (sharp < iOther.sharp + iLittle && less < iOther.less - iLittle);
  }
};

Attempt Judge(const RoundedPart& iPart, QORBody* iBefore, const Edges& iEdges) {
  Attempt one{iPart};
  if (!iPart.IsRounded() || HasLostPiece(iBefore, iPart.GetBody(), iEdges)) return one;
  const std::unique_ptr<Rounding> told = iPart.Tell(iEdges);
  ReviewRounding(iEdges, *told);
  one.sharp = GetSharpLength(iPart.GetBody());
  for (const Rounding::Reduced& edge : told->reduced) one.less += edge.edge->GetLength();
  for (QOREdge* edge : told->swallowed) one.less += edge->GetLength();
  return one;
}

}  // namespace

/// Ribbons whose corner has failed come after all others, and after those that go first there.
std::array<Edges, 2> Joiner::GetOrder(const Group& iGroup, const RoundedPart& iTogether) const {
  const Edges exact = Exact(iGroup.edges);
  std::unordered_set<QORPersistentEdge*> failed, late;
  for (size_t i = 0; i < exact.size(); i++)
    if (!iTogether.GetSharpImages(exact[i]).empty()) failed.insert(iGroup.names[i]);
  for (const Corner& corner : iGroup.corners)
    if (std::ranges::any_of(corner.edges, [&](QORPersistentEdge* edge) { return failed.count(edge) > 0; }))
      for (QORPersistentEdge* edge : corner.edges)
        if (!corner.first.count(edge)) late.insert(edge);
  std::array<Edges, 2> steps;
  for (size_t i = 0; i < exact.size(); i++) steps[late.count(iGroup.names[i])].push_back(exact[i]);
  return steps;
}

/// The most that one of several ways comes to. Over a wall there is one strip; elsewhere the kernel finds its way round
/// corners better, and what is left then may ask for an order there. Large groups take the steps of a whole run at
/// once: of so many edges that hang together some always fail in any other way.
std::unique_ptr<Rounding> Joiner::RoundMost(const Group& iGroup, QORBody* iBody) const {
  constexpr size_t kFew = 60;  // edges
  const Edges &edges = iGroup.edges, exact = Exact(edges);
  double length = 0;
  for (const SharpEdge& one : edges) length += one.edge->GetLength();
  const double least = GetSharpLength(iBody) - length + 1e-3 * length;
  const double little = kStub * std::ranges::min_element(edges, {}, &SharpEdge::radius)->radius;

  std::optional<Attempt> best;
  const auto isEnough = [&](const RoundedPart& part) {
    Attempt one = Judge(part, iBody, edges);
    if (!best || one.IsBetterThan(*best, little)) best.emplace(std::move(one));
    return best->sharp <= least;
  };
  const auto anew = [&](void (RoundedPart::*iRound)(const Edges&)) {
    RoundedPart part = Begin(iBody);
    (part.*iRound)(edges);
    return isEnough(part);
  };
  const auto byStrips = [&] { return anew(&RoundedPart::RoundByStrips); };
  RoundedPart together = Begin(iBody);
  const auto byKernel = [&] {
    together.Round(exact);
    return isEnough(together);
  };
  const auto inOrder = [&] {
    const std::array<Edges, 2> steps = GetOrder(iGroup, together);
    if (steps[0].empty() || steps[1].empty()) return false;
    RoundedPart part = Begin(iBody);
    for (const Edges& step : steps) part.Round(step);
    return isEnough(part);
  };
  const bool isDone =
      edges.size() <= kFew && (iGroup.hasWalls ? byStrips() || byKernel() : byKernel() || byStrips() || inOrder());
  if (!isDone) anew(&RoundedPart::RoundBySearch);
  return best->sharp < QORMathInfinite ? best->part.Release(edges) : nullptr;
}
