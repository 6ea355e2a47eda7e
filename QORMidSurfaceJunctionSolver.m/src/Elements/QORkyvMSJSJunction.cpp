/*
 * Sorts the connections that meet at one place by kind, derives from these kinds what type of
 * junction it is, and finds where the joined skins meet. The type is worked out on demand and kept
 * until a change of kinds resets it; the questions of which connections surround a midst, are led
 * or are bridged all build on it. Once the skins are joined, ComputeJunctionWire maps the borders
 * onto the joined body and creates the extremities, to which connection nodes then attach by
 * nearness. Multi junctions gather such extremities and look for a closed ring of edges between
 * them.
 */
#include "QORkyvMSJSJunction.h"

#include "Base/Trace.h"
#include "Persistence/PersistentCellInfra.h"
#include "QORMSJSTopoUtil.h"
#include "QORkyvMSJSConnectedMinimalSkin.h"
#include "QORkyvMSJSConnectionsSet.h"
#include "Topology/Objects.h"
#include "Topology/ShapeUtilities.h"

using Junction = QORkyvMSJSJunction;
QORVUXImplementMetaClass(QORkyvMSJSJunction, QORkyvMSJSAlgoElt);
QORVUXImplementMetaClass(QORkyvMSJSJunctionExtremity, QORkyvMSJSAlgoElt);
QORVUXImplementMetaClass(QORkyvMSJSMultiJunction, QORkyvMSJSAlgoElt);

Junction::QORkyvMSJSJunction(QORkyvMSJSContext* iContext) : QORkyvMSJSAlgoElt(iContext, QORkyvMSJSContext::Junction) {}

// ------------------------------------------------------------------ connections

void Junction::Add(QORkyvMSJSConnection* iConnection, Connections* ioKind) {
  if (!iConnection) return;
  // Kinds overlap: a connection can be a main one and a blend at once, and the type depends on how
  // these sets cover each other. Without a kind it is only listed among all connections.
  if (ioKind) ioKind->Insert(iConnection);
  _AllConnections.Insert(iConnection);
  if (iConnection->IsFaceConnection()) _SkinConnections.Insert(iConnection);
  // The kept type was derived from the old sets, so it is dropped here and ComputeType works it
  // out again on the next request.
  _JunctionType = QORMSJSTypeUndefined;
  AddChild(iConnection);
}

void Junction::AddBlendConnection(QORkyvMSJSConnection* iConnection, bool iIsG1, bool iIsTarget) {
  Add(iConnection, &_BlendConnections);
  if (iIsG1) _G1Connections.Insert(iConnection);
  if (iIsTarget) _TargetConnections.Insert(iConnection);
}

// Empties the set that is passed in, which is one of the junction's own kinds. _AllConnections and
// _MainConnections stay untouched, since the connections still belong here and only their kind
// changes.
void Junction::MakeExtrapol(Connections& ioConnections) {
  _ExtrapolConnections.Insert(ioConnections);
  ioConnections.clear();
  _JunctionType = QORMSJSTypeUndefined;
}

void Junction::ConvertBlendToExtrapol() {
  MakeExtrapol(_BlendConnections);
  // G1 and target connections are blends with an additional property, so these sets may not
  // outlive the blends.
  _G1Connections.clear();
  _TargetConnections.clear();
}

void Junction::ConvertFillToExtrapol() {
  // The flag has to be lowered before MakeExtrapol, which leaves _FillConnections empty.
  for (QORkyvMSJSConnection* connection : _FillConnections) connection->SetHoleToFill(false);
  MakeExtrapol(_FillConnections);
}

// Does nothing when the blends come from different skins: a hole is filled within a single skin.
// Otherwise each connection gets its hole flag before the blend set is emptied, and the G1 and
// target marks go with the blends.
void Junction::ConvertBlendToFill() {
  if (std::ranges::any_of(_BlendConnections, [this](const QORkyvMSJSConnection* connection) {
        return connection->GetParentSkin() != _BlendConnections.front()->GetParentSkin();
      }))
    return;
  for (QORkyvMSJSConnection* connection : _BlendConnections) connection->SetHoleToFill(true);
  _FillConnections.Insert(_BlendConnections);
  _BlendConnections.clear(), _G1Connections.clear(), _TargetConnections.clear();
  _JunctionType = QORMSJSTypeUndefined;
}

// The connections come back as plain blends; G1 and target marks that ConvertBlendToExtrapol
// cleared are not restored.
void Junction::ConvertExtrapolToBlend() {
  _BlendConnections.Insert(_ExtrapolConnections);
  _ExtrapolConnections.clear();
  _JunctionType = QORMSJSTypeUndefined;
}

// Starts from 0, so a junction without connections, or with negative lengths only, gives 0.
double Junction::GetMaxExtrapolationLength() const {
  double most = 0;
  for (const QORkyvMSJSConnection* connection : _AllConnections)
    most = std::max(most, connection->GetExtrapolationLength());
  return most;
}

// ------------------------------------------------------------------ types

namespace {

// A border between two others has a connection for each of them.
size_t CountBorders(const Junction::Connections& iConnections) {
  size_t count = 0;
  QORListPtrQORPersistentEdge known;
  for (const QORkyvMSJSConnection* connection : iConnections) {
    const QORListPtrQORPersistentEdge& edges = connection->GetConnectionEdges();
    // Connections with edges {a}, {b} and {b} count as two borders. A connection without edges,
    // such as one by faces alone, counts as a border of its own, and only the first edge decides
    // whether a border is known already.
    count += !edges.Size() || !known.Locate(edges[1]);
    known.AppendUnique(edges);
  }
  return count;
}

}  // namespace

// The order of the tests matters, as an earlier case takes a junction away from the later ones. A
// combination that fits no case becomes unclassified, which is kept like any other result, whereas
// undefined means that nothing has been worked out yet.
QORMSJSJunctionType Junction::ComputeType() {
  if (_JunctionType != QORMSJSTypeUndefined) return _JunctionType;
  const Connections &mains = _MainConnections, &blends = _BlendConnections, &fills = _FillConnections,
                    &extrapols = _ExtrapolConnections, &targets = _TargetConnections, &skins = _SkinConnections;
  const size_t all = _AllConnections.size(), borders = CountBorders(mains);
  auto type = [&] {
    // Three main blends on three borders make a barycentric junction. If two of them share a
    // border, only two borders remain and the last tests decide between base blend, ramp and T.
    if (borders > 2 && blends.Contains(mains))
      return extrapols.empty() && fills.empty() ? QORMSJSTypeBarycentric : QORMSJSTypeUnclassified;
    if (!mains.empty() && fills.Contains(mains))
      return blends.empty() && mains.size() == fills.size() ? QORMSJSTypeRib : QORMSJSTypeUnclassified;
    if (!mains.empty() && targets.Contains(mains)) {
      // Targets need something that arrives at them: a further blend or an extrapolated
      // connection. When the targets are exactly the face connections the junction lands on an
      // input skin; with no face connections at all it lands on a skin's border.
      const bool hasOthers = blends.size() > targets.size() || !extrapols.empty();
      if (!hasOthers || !fills.empty() || mains.size() != targets.size()) return QORMSJSTypeUnclassified;
      if (skins.Contains(targets) && skins.size() == targets.size()) return QORMSJSTypeInputBaseSkin;
      return skins.empty() ? QORMSJSTypeSkinBorder : QORMSJSTypeUnclassified;
    }
    if (extrapols.Contains(mains)) {
      // Two extrapolated connections and nothing else make an L. With three, all extrapolated, two
      // main ones give an extrapol pair and three main ones a plain extrapol.
      if (extrapols.size() == 2 && all == 2) return QORMSJSTypeL;
      if (blends.empty())
        return extrapols.size() == all && mains.size() == 2 ? QORMSJSTypeExtrapolPair : QORMSJSTypeExtrapol;
      // The extrapolated connections must be exactly the main ones and the rest must be blends:
      // two extrapolated mains and one other blend, three in all, make a convex blend.
      const bool isConvex = mains.size() >= 2 && extrapols.size() == mains.size();
      return isConvex && all == extrapols.size() + blends.size() ? QORMSJSTypeConvexBlend : QORMSJSTypeUnclassified;
    }
    // From here on there are two main borders, both blended. A blend on a third border makes it a
    // base blend; failing that, an extrapolated connection turns a ramp into a T.
    if (borders != 2 || !blends.Contains(mains) || !fills.empty()) return QORMSJSTypeUnclassified;
    if (CountBorders(blends) > 2) return QORMSJSTypeBaseBlend;
    return extrapols.empty() ? QORMSJSTypeRamp : QORMSJSTypeT;
  };
  return _JunctionType = type();
}

QORString Junction::GetTypeText() {
  switch (ComputeType()) {
    case QORMSJSTypeExtrapol:
      return "Extrapol";
    case QORMSJSTypeBarycentric:
      return "Barycentric";
    case QORMSJSTypeBaseBlend:
      return "Base Blend";
    case QORMSJSTypeRamp:
      return "Ramp";
    case QORMSJSTypeT:
      return "T";
    case QORMSJSTypeRib:
      return "Rib";
    case QORMSJSTypeL:
      return "L";
    case QORMSJSTypeConvexBlend:
      return "Convex Blend";
    case QORMSJSTypeSkinBorder:
      return "Skin Border";
    case QORMSJSTypeInputBaseSkin:
      return "Input Base Skin";
    default:
      return "Unknown";
  }
}

// Empty for types without a midst, and also as soon as a face connection takes part. Callers use
// the emptiness itself as the sign that no midst is built.
Junction::Connections Junction::GetConnectionsRoundMidst() {
  const QORMSJSJunctionType type = ComputeType();
  if (!_SkinConnections.empty()) return {};
  return type == QORMSJSTypeBarycentric   ? _MainConnections
         : type == QORMSJSTypeBaseBlend   ? _BlendConnections
         : type == QORMSJSTypeConvexBlend ? _AllConnections
                                          : Connections();
}

// What remains are the blends beside the main ones of a base blend or a convex blend. In a
// barycentric junction all connections round the midst are main ones, so none is led.
bool Junction::IsLed(const QORkyvMSJSConnection* iConnection) {
  return ComputeType() != QORMSJSTypeBarycentric && !_MainConnections.Contains(iConnection) &&
         GetConnectionsRoundMidst().Contains(iConnection);
}

bool Junction::AwaitsLed(const QORkyvMSJSConnection* iConnection) {
  return ComputeType() == QORMSJSTypeConvexBlend && _MainConnections.Contains(iConnection);
}

void Junction::AssociateMainConnections() {
  if (GetConnectionsRoundMidst().empty() || ComputeType() == QORMSJSTypeBarycentric) return;
  for (QORkyvMSJSConnection* main : _MainConnections) {
    if (_MainConnections.Contains(main->GetAssociatedConnection())) continue;
    // Takes the first main connection whose wire shares nothing with this one, so that two
    // connections on the same border aren't associated with each other. A main one that already
    // has a main partner keeps it, and one without a match is left as it is.
    const auto other = std::ranges::find_if(_MainConnections, [main](const QORkyvMSJSConnection* one) {
      return !QORMSJSTopoUtil::HoldAny(one->GetConnectionWire(), main->GetConnectionWire());
    });
    if (other != _MainConnections.end()) main->SetAssociatedSkin((*other)->GetParentSkin(), *other);
  }
}

// Gives the pairs between which a surface is to span directly. Junctions with connections round a
// midst give none, because there the surfaces lead to the midst instead.
std::vector<std::pair<QORkyvMSJSConnection*, QORkyvMSJSConnection*>> Junction::GetBridgedConnections() {
  std::vector<std::pair<QORkyvMSJSConnection*, QORkyvMSJSConnection*>> pairs;
  auto isBorder = [](const QORkyvMSJSConnection* connection) {
    return !connection->IsFaceConnection() && !connection->IsConnectionWireClosed();
  };
  if (!GetConnectionsRoundMidst().empty()) return pairs;
  // Between the two sides of a step; or over the gap that a rib's foot has left in a wall.
  if (IsBaseBlendType() ||
      (Is(QORMSJSTypeRib) && _MainConnections.size() == 2 && std::ranges::all_of(_MainConnections, isBorder))) {
    // These sets count from 0, unlike the edge and vertex lists, which count from 1.
    pairs.push_back({_MainConnections[0], _MainConnections[1]});
  } else if (_AllConnections.size() == 2 && !_BlendConnections.empty() && _FillConnections.empty() &&
             _SkinConnections.empty()) {
    pairs.push_back({_AllConnections[0], _AllConnections[1]});  // one side asks for it, or is the main one
  } else if (Is(QORMSJSTypeSkinBorder)) {
    // Each blend that isn't a target itself is paired with its associated connection, provided
    // that this one is a target; several blends may thus lead to the same target.
    for (QORkyvMSJSConnection* connection : _BlendConnections)
      if (QORkyvMSJSConnection* target = connection->GetAssociatedConnection();
          !_TargetConnections.Contains(connection) && _TargetConnections.Contains(target))
        pairs.push_back({connection, target});
  }
  return pairs;
}

// ------------------------------------------------------------------ where the skins meet

void Junction::ComputeJunctionWire(QORPersistentBody* iJoined, const QORListPtrQOREdge& iSeams,
                                   const QORListPtrQOREdge& iLateral) {
  QORPersistentCellInfra& infra = _Context->GetPersistentCellInfra();
  QORListPtrQORPersistentEdge borders;
  QORListPtrQOREdge edges, wire;
  // A border can be split or replaced while the skins are joined, so its edges are looked up again
  // in the joined body. Of these, only the ones among the seams form the junction wire.
  for (QORkyvMSJSConnection* connection : _AllConnections) borders.AppendUnique(connection->GetConnectionEdges());
  infra.GetListOfPersistentEdgesRepresentationByModificationAndCreation(borders, iJoined, edges);
  for (QOREdge* edge : edges)
    if (iSeams.Locate(edge)) wire.AppendUnique(edge);
  for (QOREdge* edge : wire) _JunctionWire.AppendUnique(infra.CreatePersistentEdge(iJoined, edge));
  // A further call replaces these edges, but adds to the persistent wire and to the extremities
  // that are already there.
  _JunctionEdges = wire;
  QORListPtrQORVertex ends;
  // A closed wire has no ends and therefore gets no extremities from here, which is how DumpObj
  // recognises it.
  QORGMLumoShapeUtilities::GetExtremities(wire, ends);
  for (QORVertex* end : ends) _WireExtremities.Insert(new QORkyvMSJSJunctionExtremity(_Context, this, end));

  QORListPtrQORVertex corners;  // from which surfaces lead
  for (QORkyvMSJSConnection* connection : _BlendConnections) {
    QORListPtrQOREdge border;
    infra.GetListOfPersistentEdgesRepresentation(connection->GetConnectionEdges(), iJoined, border);
    QORGMLumoShapeUtilities::GetExtremities(border, corners);
  }
  // A lateral edge that runs from one border corner to another is the side of a blend surface. It
  // becomes an extremity that carries its edge, and GetGap later builds its ring from such edges.
  for (QOREdge* side : iLateral)
    if (corners.Locate(side->GetStartVertex()) && corners.Locate(side->GetEndVertex()))
      _WireExtremities.Insert(new QORkyvMSJSJunctionExtremity(_Context, this, side->GetStartVertex(), side));
}

// The nearest extremity wins however far away it is; there is no tolerance. The check for
// emptiness is needed because the result of min_element is dereferenced.
QORkyvMSJSJunctionExtremity* Junction::FindWireExtremity(QORVertex* iVertex) const {
  if (!iVertex || _WireExtremities.empty()) return nullptr;
  return *std::ranges::min_element(_WireExtremities, {}, [&](const QORkyvMSJSJunctionExtremity* end) {
    return QORMSJSTopoUtil::ComputeVerticesDistance(end->GetVertex(), iVertex);
  });
}

// Of one skin the corner may be cut off: then its edge there closes the ring.
QORListPtrQOREdge QORkyvMSJSMultiJunction::GetGap(QORBody* iJoined) const {
  QORListPtrQOREdge sides;
  for (const QORkyvMSJSJunctionExtremity* extremity : _Extremities)
    if (extremity->GetEdge()) sides.AppendUnique(extremity->GetEdge());
  QORListPtrQORVertex ends;
  QORGMLumoShapeUtilities::GetExtremities(sides, ends);
  // Sides A–B and B–C leave the ends A and C, and a border edge A–C then completes the ring. A
  // lone side is excluded because, lying on the border, it would itself be found as the edge
  // between its ends.
  if (sides.Size() > 1 && ends.Size() == 2) {
    QORListPtrQOREdge border;
    QORGMLumoShapeUtilities::GetBorderEdgeList(iJoined, border);
    for (QOREdge* edge : border)
      if (ends.Locate(edge->GetStartVertex()) && ends.Locate(edge->GetEndVertex())) sides.AppendUnique(edge);
  }
  // An open chain yields an empty list, so callers get either a full ring or nothing.
  return QORMSJSTopoUtil::IsClosedWire(sides) ? sides : QORListPtrQOREdge();
}

// ------------------------------------------------------------------ dumps

void Junction::DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const {
  QORkyvMSJSAlgoElt::DumpObj(ioOut, iFirst, iSecond);
  const bool isClosed = _JunctionWire.Size() && _WireExtremities.empty();
  ioOut << "  Type : " << const_cast<Junction*>(this)->GetTypeText() << (isClosed ? " (closed)" : "")
        << (_Real ? "\n" : " (virtual junction)\n");
  QORMSJSDumpCells(ioOut, "  Junction Wire :", _JunctionEdges);
  // What is left after removing the four kinds is shown as other. Face connections aren't removed,
  // since being one is independent of the kind; one without a kind is listed under both titles.
  Connections others = _AllConnections;
  for (const Connections* kind : {&_MainConnections, &_BlendConnections, &_ExtrapolConnections, &_FillConnections})
    for (const QORkyvMSJSConnection* connection : *kind) others.Remove(connection);
  const std::pair<const char*, const Connections*> kinds[] = {
      {"  Main Connections :", &_MainConnections},         {"  Blend Connections :", &_BlendConnections},
      {"  Extrapol Connections :", &_ExtrapolConnections}, {"  Fill Connections :", &_FillConnections},
      {"  Skin Connections :", &_SkinConnections},         {"  Other Connections :", &others}};
  for (auto& [title, connections] : kinds) {
    if (connections->empty()) continue;
    ioOut << title;
    for (const QORkyvMSJSConnection* connection : *connections) {
      ioOut << " " << QORkyvObjName(connection);
      if (connections == &_BlendConnections)
        ioOut << (_G1Connections.Contains(connection) ? " (G1)" : "")
              << (_TargetConnections.Contains(connection) ? " (Target)" : "");
    }
    ioOut << "\n";
  }
  if (!_WireExtremities.empty()) QORMSJSDumpList(ioOut, "  Wire Extremities :", _WireExtremities);
}

void QORkyvMSJSJunctionExtremity::SetMultiJunction(QORkyvMSJSMultiJunction* iPlace) {
  // The nodes linked so far learn the place as well, so that a node and its extremity name the
  // same multi junction.
  _MultiJunction = iPlace;
  for (QORkyvMSJSConnectionNode* node : _Nodes) node->SetMultiJunction(iPlace);
}

void QORkyvMSJSJunctionExtremity::DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const {
  QORkyvMSJSAlgoElt::DumpObj(ioOut, iFirst, iSecond);
  ioOut << "  Parent Junction : " << QORkyvObjName(_Junction) << "\n  Extremity Vertex : " << QORVUXName(_Vertex)
        << "\n";
  if (_Edge) ioOut << "  Extremity Edge : " << QORVUXName(_Edge) << "\n";
  QORMSJSDumpList(ioOut, "  Connection Nodes :", _Nodes);
  if (_MultiJunction) ioOut << "  Multi junction : " << QORkyvObjName(_MultiJunction) << "\n";
}

void QORkyvMSJSMultiJunction::DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const {
  QORkyvMSJSAlgoElt::DumpObj(ioOut, iFirst, iSecond);
  ioOut << "  Multi Junction Vertex : " << QORVUXName(GetMultiJunctionVertexCell()) << "\n";
  QORMSJSDumpList(ioOut, "  Junction extremities :", _Extremities);
}
