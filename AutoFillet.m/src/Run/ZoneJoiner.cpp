/*
 * Turns the fillet requests of a trial's zones into one call of RoundEdges and hands back a new
 * persistent body. The constructor ties each edge to a persistent name, since the edges themselves
 * change from one body to the next. SetZones must run before Join, as it finds the edges that no
 * zone asks for. Join then looks the names up on the current body, gathers edges and corners into
 * a Group, rounds them and notes the outcome in the shared RoundedPart.
 */
#include "Run/ZoneJoiner.h"

#include <algorithm>
#include <unordered_set>

#include "AutoBase/Zone.h"
#include "Geometry/Factory.h"
#include "Persistence/PersistentBody.h"
#include "Run/RoundingPlan.h"
#include "Topology/JournalTools.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"
#include "Zones/DressmakerStrategist.h"
#include "Zones/FilletRequest.h"

using Edges = std::vector<SharpEdge>;
using Joiner = QORAutoFilletZoneJoiner;

Joiner::QORAutoFilletZoneJoiner(QORTopOracle* iOracle, const Edges& iEdges, RoundedPart& ioPart)
    : _oracle(iOracle), _part(ioPart) {
  for (const SharpEdge& one : iEdges) {
    // _names keeps the order of iEdges, which the map loses and ReadGroup needs again.
    _names.push_back(
        QORPersistentEdge::GetUniquePersistentEdgeFromQOREdge(iOracle->GetPersistentCellFactory(), one.edge));
    _edges.emplace(_names.back(), one);
  }
}

// Without this call _strays stays empty, and edges that no zone asks for would never be laid.
void Joiner::SetZones(const QORListPtrQORAutoBaseZone& iZones) {
  std::unordered_set<QORPersistentEdge*> asked;
  for (QORAutoBaseZone* zone : iZones)
    if (const QORAutoFilletRequester* const one = QORAutoFilletRequester::Of(zone))
      for (const FilletRequest::Edge& edge : one->GetRequest().edges) asked.insert(edge.name);
  for (QORPersistentEdge* name : _names)
    if (asked.count(name))
      _edges.at(name).linker = nullptr;  // where its fillet ends in a mitre, its corner tells
    else
      _strays.push_back(name);
}

// One name may stand for several edges of iBody, and each gets a copy of the settings given for
// the name. Names that the constructor was not given are passed over.
void Joiner::Append(QORPersistentEdge* iName, QORPersistentBody* iBody, Group& ioGroup) const {
  const auto given = _edges.find(iName);
  if (given == _edges.end()) return;
  QORListPtrQOREdge shown;
  iName->GetEdgeRepresentationInContainer(_oracle->GetThreadContext(), iBody, shown);
  for (QOREdge* edge : shown) {
    SharpEdge image = given->second;
    image.edge = edge;
    // Zones may share an edge, and ReadGroup may ask for a name twice, so origins also serves to
    // keep each edge single.
    if (ioGroup.origins.count(edge) || !IsSharp(iBody->GetBody(), image)) continue;
    ioGroup.edges.push_back(image);
    ioGroup.names.push_back(iName);
    // Leads from the edge on this body back to the one first given, under which Join reports to
    // the part.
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
    for (const FilletRequest::Edge& asked : one->GetRequest().edges) Append(asked.name, iBody, group);
    const FilletRequest& request = one->GetRequest();
    if (!request.ends.empty())
      group.corners.push_back(
          {EdgesOf(request.ends), EdgesOf(request.first), request.reason, request.vertices, request.closure});
  }
  std::unordered_set<QORVertex*> corners;
  std::vector<QORPersistentEdge*> strays = _strays;
  // Strays are taken in rounds until none touches the group. With a from vertex 1 to 2 asked for
  // and strays b from 2 to 3 and c from 3 to 4, the first round takes b, the second c, and the
  // third finds nothing more.
  for (size_t known = 0; known < group.edges.size();) {
    for (; known < group.edges.size(); known++)
      corners.insert({group.edges[known].edge->GetStartVertex(), group.edges[known].edge->GetEndVertex()});
    // A stray leaves the list even where Append finds nothing sharp, so it is not tried again.
    std::erase_if(strays, [&](QORPersistentEdge* name) {
      QOREdge* const edge = name->GetEdgeRepresentation(_oracle->GetThreadContext(), iBody);
      if (!edge || (!corners.count(edge->GetStartVertex()) && !corners.count(edge->GetEndVertex()))) return false;
      Append(name, iBody, group);
      return true;
    });
  }
  // In the order of the part, as in any other run.
  Group ordered{.corners = std::move(group.corners)};
  const std::unordered_set<QORPersistentEdge*> meant(group.names.begin(), group.names.end());
  for (QORPersistentEdge* name : _names)
    if (meant.count(name)) Append(name, iBody, ordered);
  return ordered;
}

QORListPtrQOREdge Joiner::Group::FindFirst(const Corner& iCorner) const {
  // An edge is late if it ends at a corner that has first edges but is not one of them. If corner
  // one has a and b with a first, and corner two has a and c with c first, a is late at two:
  // corner one gets no first edge, corner two gets c.
  const auto isLate = [&](QORPersistentEdge* name) {
    return std::ranges::any_of(corners, [&](const Corner& one) {
      return !one.first.empty() && one.edges.count(name) && !one.first.count(name);
    });
  };
  QORListPtrQOREdge first;
  for (size_t i = 0; i < edges.size(); i++)
    if (iCorner.first.count(names[i]) && !isLate(names[i])) first.Append(edges[i].edge);
  return first;
}

/// Where earlier fillets have taken a corner away, there is nothing to tell.
std::vector<QORDynFilletCorner> Joiner::ReadCorners(const Group& iGroup, QORPersistentBody* iBody) const {
  std::vector<QORDynFilletCorner> corners;
  for (const Corner& one : iGroup.corners) {
    // Only corners with a closure are passed on, one entry for each vertex still found.
    if (!one.closure) continue;
    for (QORPersistentVertex* name : one.vertices)
      if (QORVertex* const vertex = name->GetVertexRepresentation(_oracle->GetThreadContext(), iBody))
        corners.push_back({vertex, *one.closure, iGroup.FindFirst(one)});
  }
  return corners;
}

QORPersistentBody* Joiner::Join(const QORAutoBaseSewingTrial& iTrial, QORPersistentBody* iBody,
                                QORPersistentCellsJournal*, QORListPtrQORPersistentCell&) {
  QORAutoBaseThreadContext* const context = _oracle->GetThreadContext();
  QORBody* const body = iBody->GetBody(context);
  const Group group = ReadGroup(iTrial.GetZones(), iBody);
  if (group.edges.empty()) return nullptr;
  const std::vector<QORDynFilletCorner> corners = ReadCorners(group, iBody);
  // Fewer edges than were given, say three of five, or a corner closed by a patch sets the part
  // apart. This is done before the rounding, so it holds even if that yields no body.
  if (group.edges.size() < _edges.size() ||
      std::ranges::count(corners, QORDynFilletCorner::Patch, &QORDynFilletCorner::closure) > 0)
    _part.SetApart();
  const std::unique_ptr<Rounding> made =
      RoundEdges(body, group.edges, _oracle->GetSoftwareConfiguration(), nullptr, corners);
  if (!made->body) return nullptr;
  QORPersistentBody* const next =
      _oracle->GetPersistentCellFactory()->CreatePersistentBody(context, FreezeQORBody(made->body));
  QORTopJournalSpy spy(_oracle->GetSoftwareConfiguration());
  iBody->CreateCellsRepresentationFromJournal(context, next, &made->journal, &spy);
  next->Freeze();
  _part.Add(*made, group.origins);
  // Reasons are noted only once a body has been made, and under the edge first given.
  for (const Corner& corner : group.corners)
    for (QORPersistentEdge* name : corner.edges)
      if (const auto given = _edges.find(name); given != _edges.end() && !corner.reason.empty())
        _part.Explain(given->second.edge, corner.reason);
  return next;
}
