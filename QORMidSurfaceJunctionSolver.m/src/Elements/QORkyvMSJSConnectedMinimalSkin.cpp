/*
 * Prepares one skin body for junction with its neighbours: it sorts the connections, cuts border
 * edges that several junctions share, groups connections that meet at a vertex, and works out how
 * far borders must grow. ComputeEdgesToSubdivide has to run before SubdivideConnectionEdges, which
 * reads the list it fills. GetExtrapolEdges looks at the bodies left by Extrapolate and Fill, so
 * it comes after them. Its corner rule also asks other skins for their nodes, so
 * BuildConnectionNodes must have run on those by then.
 */
#include "QORkyvMSJSConnectedMinimalSkin.h"

#include <cmath>

#include "Base/Trace.h"
#include "Geometry/Curves.h"
#include "Operators/SkinExtrapolation.h"
#include "Persistence/PersistentCellInfra.h"
#include "QORMSJSOpeUtil.h"
#include "QORMSJSTopoUtil.h"
#include "QORkyvMSJSJunction.h"
#include "Topology/Objects.h"
#include "Topology/ShapeUtilities.h"

using Skin = QORkyvMSJSConnectedMinimalSkin;
QORVUXImplementMetaClass(QORkyvMSJSConnectedMinimalSkin, QORkyvMSJSConnectedElement);

Skin::QORkyvMSJSConnectedMinimalSkin(QORkyvMSJSContext* iContext, QORPersistentBody* iSkin)
    : QORkyvMSJSConnectedElement(iContext, QORkyvMSJSContext::ConnectedMinimalSkin), _InitialBody(iSkin) {}

Skin::~QORkyvMSJSConnectedMinimalSkin() {
  // Takes away the bodies this skin made itself; _InitialBody was handed in and is not in the
  // list. Some may be null, as a step with nothing to do makes no body.
  QORMSJSTopoUtil::RemoveIntermediateBodies(_Context, {_SubdividedBody, _ExtrapolatedBody, _FilledBody});
}

namespace {

// Compares persistent edges, not geometry, so borders that merely lie on each other do not count.
bool ShareEdges(const QORkyvMSJSConnection& iOne, const QORkyvMSJSConnection& iOther) {
  return std::ranges::any_of(iOne.GetConnectionEdges(),
                             [&](QORPersistentEdge* edge) { return iOther.GetConnectionEdges().Locate(edge) != 0; });
}

}  // namespace

// Sorts connections that are not extrapolated themselves but share an edge with one that is, or
// with a hole. A connection lands in at most one set: extrapolation is tested first, so a blend
// border, no hole itself, that meets both kinds goes to ioBlends and not to ioFilledBlends. The
// sets are added to, not emptied.
void Skin::FindOverlappingConnections(QORMSJSSet<QORkyvMSJSConnection>& ioBlends,
                                      QORMSJSSet<QORkyvMSJSConnection>& ioFills,
                                      QORMSJSSet<QORkyvMSJSConnection>& ioFilledBlends) const {
  for (QORkyvMSJSConnection* one : _Connections) {
    if (one->IsExtrapolConnection()) continue;
    auto isWantedBy = [&](bool (QORkyvMSJSConnection::*kind)() const) {
      return std::ranges::any_of(_Connections, [&](const QORkyvMSJSConnection* other) {
        return other != one && (other->*kind)() && ShareEdges(*one, *other);
      });
    };
    if (isWantedBy(&QORkyvMSJSConnection::IsExtrapolConnection))
      (one->IsHoleToFill() ? ioFills : ioBlends).Insert(one);
    else if (one->IsBlendConnection() && isWantedBy(&QORkyvMSJSConnection::IsHoleToFill))
      ioFilledBlends.Insert(one);
  }
}

bool Skin::IsConnectedTo(const Skin* iSkin, bool iReally) const {
  return std::ranges::any_of(_Connections, [&](const QORkyvMSJSConnection* connection) {
    return connection->GetAssociatedSkin() == iSkin && (!iReally || connection->GetJunction()->IsReal());
  });
}

// Both skins have to be reached from the same node, though it may be through different
// connections.
bool Skin::HasNodeBetween(const Skin* iOne, const Skin* iOther) const {
  return std::ranges::any_of(_Nodes, [&](const QORkyvMSJSConnectionNode* node) {
    auto leadsTo = [node](const Skin* skin) {
      return std::ranges::any_of(node->GetConnections(), [skin](const QORkyvMSJSConnection* connection) {
        return connection->GetAssociatedSkin() == skin;
      });
    };
    return leadsTo(iOne) && leadsTo(iOther);
  });
}

// ------------------------------------------------------------------ edges that several junctions ask for

void Skin::ComputeEdgesToSubdivide() {
  // Connections without a facing border, or with a face opposite, are left out, since GetClaims
  // measures from the ends of that border.
  for (QORkyvMSJSConnection* connection : _Connections) {
    const QORkyvMSJSConnection* const facing = connection->GetAssociatedConnection();
    if (!connection->IsBlendConnection() || !facing || facing->IsFaceConnection()) continue;
    for (QOREdge* edge : connection->GetConnectionWire()) {
      auto known = std::ranges::find(_EdgesToSubdivide, edge, [](auto& entry) { return entry.first; });
      if (known == _EdgesToSubdivide.end()) known = _EdgesToSubdivide.insert(known, {edge, {}});
      known->second.Insert(connection);
    }
  }
  // An edge wanted by one junction alone needs no cut, however many of its connections use it.
  // Connections of junctions J1, J1 and J2 keep the entry, J1 and J1 drop it. An entry is made
  // together with its first connection, so front() is valid.
  std::erase_if(_EdgesToSubdivide, [](auto& entry) {
    return std::ranges::all_of(entry.second, [&](const QORkyvMSJSConnection* connection) {
      return connection->GetJunction() == entry.second.front()->GetJunction();
    });
  });
}

/// The part of an edge before which the other borders of a junction lie, as places on its curve.
struct Skin::Claim {
  const QORkyvMSJSJunction* junction;
  double from, to;
  double GetMiddle() const { return (from + to) / 2; }
  bool Holds(double iPlace) const { return iPlace >= from && iPlace <= to; }
};

// In their order along the edge. Nothing when two of them want the same part, for then both get the whole edge.
std::vector<Skin::Claim> Skin::GetClaims(QOREdge* iEdge, const QORMSJSSet<QORkyvMSJSConnection>& iConnections) const {
  // Measures where the ends of the facing borders fall on iEdge and widens one claim per junction
  // to take them in: ends at places 2 and 7 give the part from 2 to 7. The connections must have
  // an associated connection, which ComputeEdgesToSubdivide has checked.
  std::vector<Claim> claims;
  for (const QORkyvMSJSConnection* connection : iConnections) {
    QORListPtrQORVertex ends;
    QORGMLumoShapeUtilities::GetExtremities(connection->GetAssociatedConnection()->GetConnectionWire(), ends);
    if (!ends.Size()) return {};  // the other border runs round a hole
    auto claim = std::ranges::find(claims, connection->GetJunction(), &Claim::junction);
    if (claim == claims.end()) claim = claims.insert(claim, {connection->GetJunction(), HUGE_VAL, -HUGE_VAL});
    for (QORVertex* end : ends) {
      QORMathPoint point;
      end->GetMathPoint(point);
      const double place = QORMSJSTopoUtil::FindNearestPlace(_Context, iEdge, point);
      claim->from = std::min(claim->from, place), claim->to = std::max(claim->to, place);
    }
  }
  std::erase_if(claims, [this](const Claim& claim) { return claim.to - claim.from <= _Context->GetLengthTolerance(); });
  std::ranges::sort(claims, {}, &Claim::GetMiddle);
  // Some overlap is allowed; what counts is whether a claim covers its neighbour's middle. 0 to 6
  // and 4 to 10 have middles 3 and 7, so both stay. 0 to 8 and 3 to 10 have middles 4 and 6.5, and
  // the first covers 6.5, so nothing is returned. Sorting by middle makes neighbours enough: a
  // claim that reaches a farther middle covers the nearer one too.
  for (size_t i = 1; i < claims.size(); i++)
    if (claims[i].Holds(claims[i - 1].GetMiddle()) || claims[i - 1].Holds(claims[i].GetMiddle())) return {};
  return claims;
}

long Skin::SubdivideConnectionEdges() {
  QORPersistentCellInfra& infra = _Context->GetPersistentCellInfra();
  // Edges without claims get an empty entry, so that index i also fits _EdgesToSubdivide further
  // down.
  std::vector<std::vector<Claim>> claims;  // of each edge
  QORListPtrQORPersistentBody bodies;
  bodies.Append(_InitialBody);
  for (auto& [edge, connections] : _EdgesToSubdivide) {
    claims.push_back(GetClaims(edge, connections));
    for (size_t i = 1; i < claims.back().size(); i++) {  // half way between neighbours
      Claim &one = claims.back()[i - 1], &next = claims.back()[i];
      // Closes a gap or splits an overlap: 0 to 4 and 6 to 10 meet at 5 afterwards, and so do 0 to
      // 6 and 4 to 10. The vertex made there is joined into the skin to cut the edge.
      one.to = next.from = (one.to + next.from) / 2;
      bodies.Append(QORMSJSTopoUtil::CreateVertexOnCurve(_Context, edge->GetCurve(), one.to));
    }
  }
  if (std::ranges::all_of(claims, &std::vector<Claim>::empty)) return S_FALSE;
  const long code = bodies.Size() > 1 ? QORMSJSOpeUtil::RunJoin(_Context, bodies, _SubdividedBody) : S_OK;
  // The first entry is _InitialBody and has to survive. The vertices after it go whether or not
  // the join succeeded.
  QORMSJSTopoUtil::RemoveIntermediateBodies(_Context, {bodies.begin() + 1, bodies.end()});
  if (code != S_OK) return code;
  for (size_t i = 0; i < claims.size(); i++) {
    const auto& [edge, connections] = _EdgesToSubdivide[i];
    if (claims[i].empty()) continue;
    QORPersistentEdge* const name = infra.GetExistingOrCreatePersistentEdge(_InitialBody, edge);
    QORListPtrQOREdge pieces;
    infra.GetPersistentEdgeRepresentation(name, GetUnextendedBody(), pieces);
    for (QORkyvMSJSConnection* connection : connections) {
      const auto claim = std::ranges::find(claims[i], connection->GetJunction(), &Claim::junction);
      // SetSubdividedConnectionEdges replaces the whole list, so the connection's other edges must
      // be carried along; the uncut edge makes way for its pieces.
      QORListPtrQORPersistentEdge own = connection->GetConnectionEdges();
      own.RemoveValue(name);
      // The middle decides, as an end on a cut would fit both neighbours. With an edge from 0 to
      // 10 cut at 5, the middles 2.5 and 7.5 each fall into one part.
      for (QOREdge* piece : pieces)
        if (claim != claims[i].end() &&
            claim->Holds(QORMSJSTopoUtil::FindNearestPlace(_Context, edge, QORMSJSTopoUtil::GetMiddle(piece))))
          own.Append(infra.GetExistingOrCreatePersistentEdge(GetUnextendedBody(), piece));
      // An empty list would leave the connection without a border, so it keeps the edges it had.
      if (own.Size()) connection->SetSubdividedConnectionEdges(own);
    }
  }
  return S_OK;
}

// ------------------------------------------------------------------ nodes

void Skin::BuildConnectionNodes() {
  std::vector<std::pair<QORVertex*, QORMSJSSet<QORkyvMSJSConnection>>> ends;  // in the order of the connections
  for (QORkyvMSJSConnection* connection : _Connections) {
    QORListPtrQORVertex vertices;
    QORGMLumoShapeUtilities::GetExtremities(connection->GetConnectionWire(), vertices);
    for (QORVertex* vertex : vertices) {
      auto there = std::ranges::find(ends, vertex, [](auto& end) { return end.first; });
      if (there == ends.end()) there = ends.insert(there, {vertex, {}});
      there->second.Insert(connection);
    }
  }
  for (auto& [vertex, connections] : ends) {
    if (connections.size() < 2) continue;
    _Nodes.push_back(new QORkyvMSJSConnectionNode(_Context, vertex));
    _Nodes.back()->AddConnections(connections);
  }
  // Reads GetNodes(), so the nodes above must exist before the connections are grouped.
  auto shareNode = [](QORkyvMSJSConnection* one, QORkyvMSJSConnection* other) {
    return std::ranges::any_of(one->GetNodes(), [other](auto* node) { return other->GetNodes().Contains(node); });
  };
  for (const auto& group : QORMSJSOpeUtil::MergeSetsSharingItems<QORkyvMSJSConnection>(_Connections, shareNode)) {
    _AllConnectionsSets.push_back(new QORkyvMSJSAllConnectionsSet(_Context, this));
    _AllConnectionsSets.back()->AddConnections(group);
    AddChild(_AllConnectionsSets.back());
  }
}

// ------------------------------------------------------------------ borders that go on alone, holes

namespace {

bool IsOrphan(const QORkyvMSJSConnection& iConnection) {
  return !iConnection.GetJunction()->IsReal() && !iConnection.GetAssociatedSkin();
}

}  // namespace

long Skin::Extrapolate() {
  std::vector<QORMSJSOpeUtil::Border> borders;
  std::vector<QORkyvMSJSConnection*> orphans;  // of the borders
  for (QORkyvMSJSConnection* connection : _Connections)
    if (IsOrphan(*connection) && connection->IsExtrapolConnection() && connection->GetExtrapolationLength() > 0) {
      borders.push_back({connection->GetConnectionWire(), connection->GetExtrapolationLength()});
      orphans.push_back(connection);
    }
  if (orphans.empty()) return S_FALSE;
  QORListPtrQOREdge left;
  const long code = QORMSJSOpeUtil::RunFuzzyExtrapol(_Context, GetUnextendedBody(), borders, _ExtrapolatedBody, left);
  // borders and orphans were filled in step, so index i means the same connection in both. A
  // border the operator left behind fails alone, while a failed run fails them all.
  for (size_t i = 0; i < orphans.size(); i++)
    orphans[i]->SetStatus(code == S_OK && !QORMSJSTopoUtil::HoldAny(left, borders[i].edges) ? QORMSJSOK
                                                                                            : QORMSJSFailed);
  return code;
}

long Skin::Fill() {
  QORListPtrQOREdge edges;
  QORMSJSSet<QORkyvMSJSConnection> holes;
  for (QORkyvMSJSConnection* connection : _Connections)
    if (connection->IsHoleToFill() && connection->IsConnectionWireClosed()) {
      // Holes may share edges, and each edge is to be handed to the filler once.
      edges.AppendUnique(connection->GetConnectionWire());
      holes.Insert(connection);
    }
  if (holes.empty()) return S_FALSE;
  QORListPtrQOREdge open;
  const long code = QORMSJSOpeUtil::RunAutoSkinFiller(_Context, GetExtendedBody(), edges, _FilledBody, open);
  for (QORkyvMSJSConnection* hole : holes)
    hole->SetStatus(code == S_OK && !QORMSJSTopoUtil::HoldAny(open, hole->GetConnectionWire()) ? QORMSJSOK
                                                                                               : QORMSJSFailed);
  return code;
}

// ------------------------------------------------------------------ how far it has to go on

// Nobody said how far: to the borders on the other side, or to its faces, and a quarter more, since what is too long
// goes again.
double Skin::LengthOver(QORkyvMSJSConnection& iConnection, QOREdge* iEdge) const {
  constexpr double kMore = 1.25;
  const QORkyvMSJSConnection* const other = iConnection.GetAssociatedConnection();
  // GetAssociatedDistance holds the gap divided by the square root of 2, so M_SQRT2 brings the gap
  // back. A gap of 10 is held as 7.07 and gives a length of 12.5.
  if (other && !other->IsFaceConnection()) return kMore * M_SQRT2 * iConnection.GetAssociatedDistance();
  const Skin* const skin = iConnection.GetAssociatedSkin();
  // Zero, here or when the other skin is not hit, means that no length could be found.
  if (!skin || skin == this) return 0;
  bool isHit = false;
  double distance = 0;
  QORListPtrQORFace faces;
  QOREvalSkinExtrapolDistance way(nullptr, _Context->GetFactory());
  way.EvalSkinExtrapolDistance(GetBaseBody()->GetBody(), iEdge, skin->GetBaseBody()->GetBody(), isHit, distance, faces);
  return isHit ? kMore * distance : 0;
}

std::vector<Skin::Growth> Skin::GetExtrapolEdges(const QORMSJSSet<QORkyvMSJSConnection>& iBridged) const {
  std::vector<Growth> growths;
  for (QORkyvMSJSConnection* connection : _Connections) {
    if (iBridged.Contains(connection) || connection->IsFaceConnection()) continue;
    // Once there is an extrapolated body, orphans are left out, or the same border could be
    // extended twice.
    if (_ExtrapolatedBody && IsOrphan(*connection)) continue;
    // A closed hole does not grow here, filled or not; an open one does as long as there is no
    // filled body.
    if (connection->IsHoleToFill() && (_FilledBody || connection->IsConnectionWireClosed())) continue;
    for (QOREdge* edge : connection->GetConnectionWire()) {
      double length = connection->GetExtrapolationLength();
      if (length <= 0) length = LengthOver(*connection, edge);
      // An edge used by several connections is listed once: lengths 3 and 5 give 5, but the entry
      // keeps the connection that brought it first. Edges of length 0 are listed, too.
      const auto known = std::ranges::find(growths, edge, &Growth::edge);
      if (known == growths.end())
        growths.push_back({edge, length, connection});
      else
        known->length = std::max(known->length, length);
    }
  }
  PropagateExtrapolEdgesAtMultiJunctions(growths);
  return growths;
}

// Two borders that grow to walls which meet each other: what a chamfer or a rounding leaves free between them has to
// grow, too, or a gap stays in the corner of the walls. That corner may be cut out of the walls as well, or be an
// opening wider than both borders together can go: then it stays.
void Skin::PropagateExtrapolEdgesAtMultiJunctions(std::vector<Growth>& ioGrowths) const {
  QORListPtrQOREdge between;
  QORGMLumoShapeUtilities::GetBorderEdgeList(GetBaseBody()->GetBody(), between);
  for (const QORkyvMSJSConnection* connection : _Connections) between.Remove(connection->GetConnectionWire());
  QORListPtrListPOfQOREdge chains;
  QORGMLumoShapeUtilities::GetGroupsOfConnexEdges(GetBaseBody()->GetBody(), between, chains);
  for (QORListPtrQOREdge* chain : chains) {
    QORListPtrQORVertex ends;
    QORGMLumoShapeUtilities::GetExtremities(*chain, ends);
    // Holds copies, since ioGrowths is appended to below and references into it could dangle. A
    // growth touching both ends is entered twice and then fails the test for two different walls.
    std::vector<Growth> beside;
    for (QORVertex* end : ends)
      for (const Growth& growth : ioGrowths)
        if (growth.edge->GetStartVertex() == end || growth.edge->GetEndVertex() == end) beside.push_back(growth);
    if (ends.Size() == 2 && beside.size() == 2) {
      const Skin* const walls[] = {beside[0].connection->GetAssociatedSkin(),
                                   beside[1].connection->GetAssociatedSkin()};
      // Lengths 3 and 4 give a reach of 7: a chain whose ends are 6 apart then grows by 7, one
      // whose ends are 8 apart stays. It is enough that one of the walls has the node where this
      // skin and the other wall meet. The list of ends counts from 1.
      const double reach = beside[0].length + beside[1].length;
      if (walls[0] && walls[1] && walls[0] != walls[1] &&
          (walls[0]->HasNodeBetween(this, walls[1]) || walls[1]->HasNodeBetween(this, walls[0])) &&
          QORMSJSTopoUtil::ComputeVerticesDistance(ends[1], ends[2]) <= reach)
        for (QOREdge* edge : *chain) ioGrowths.push_back({edge, reach, beside[0].connection});
    }
    // The caller owns the chains, so each is deleted whether or not it grew.
    delete chain;
  }
}

void Skin::PutDebugNames() const {
  QORMSJSTopoUtil::PutDebugName(_Context, _FilledBody, "AfterASF", GetNumber());
  QORMSJSTopoUtil::PutDebugName(_Context, _ExtrapolatedBody, "Extrapol", GetNumber());
  QORMSJSTopoUtil::PutDebugName(_Context, _SubdividedBody, "AfterSubdiv", GetNumber());
  QORMSJSTopoUtil::PutDebugName(_Context, _InitialBody, "Input", GetNumber());
}

void Skin::DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const {
  QORkyvMSJSAlgoElt::DumpObj(ioOut, iFirst, iSecond);
  ioOut << "  Initial Body : " << QORVUXName(_InitialBody->GetBody()) << "\n";
  if (_SubdividedBody) ioOut << "  Body after subdivisions : " << QORVUXName(_SubdividedBody->GetBody()) << "\n";
  if (_ExtrapolatedBody) ioOut << "  Extrapolated Body : " << QORVUXName(_ExtrapolatedBody->GetBody()) << "\n";
  if (_FilledBody) ioOut << "  Filled Body : " << QORVUXName(_FilledBody->GetBody()) << "\n";
  QORMSJSDumpList(ioOut, "  Connections :", _Connections);
  QORMSJSDumpList(ioOut, "  All Connections Sets :", _AllConnectionsSets);
  if (_EdgesToSubdivide.empty()) return;
  ioOut << "  Edges to Subdivide :";
  for (const auto& [edge, connections] : _EdgesToSubdivide) {
    // Several connections of one junction may use the edge; the set lets its name appear once.
    QORMSJSSet<QORkyvMSJSJunction> junctions;
    for (const QORkyvMSJSConnection* connection : connections) junctions.Insert(connection->GetJunction());
    ioOut << " " << QORVUXName(edge) << " (";
    for (const QORkyvMSJSJunction* junction : junctions) ioOut << " " << QORkyvObjName(junction);
    ioOut << " )";
  }
  ioOut << "\n";
}
