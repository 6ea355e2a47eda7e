#include "QORkyvMSJSConnectedMinimalSkin.h"

#include <cmath>

#include "Base/Trace.h"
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
  for (QORPersistentBody* body : {_ExtrapolatedBody, _FilledBody})
    QORMSJSTopoUtil::RemoveIntermediateBody(_Context, body);
}

namespace {

bool ShareEdges(const QORkyvMSJSConnection& iOne, const QORkyvMSJSConnection& iOther) {
  return std::ranges::any_of(iOne.GetConnectionEdges(),
                             [&](QORPersistentEdge* edge) { return iOther.GetConnectionEdges().Locate(edge) != 0; });
}

bool HoldAny(const QORListPtrQOREdge& iEdges, const QORListPtrQOREdge& iSome) {
  return std::ranges::any_of(iSome, [&](QOREdge* edge) { return iEdges.Locate(edge) != 0; });
}

}  // namespace

void Skin::FindOverlappingConnections(QORMSJSSet<QORkyvMSJSConnection>& ioBlends,
                                      QORMSJSSet<QORkyvMSJSConnection>& ioFills) const {
  for (QORkyvMSJSConnection* one : _Connections) {
    if (one->IsExtrapolConnection()) continue;
    const bool isWanted = std::ranges::any_of(_Connections, [one](const QORkyvMSJSConnection* other) {
      return other->IsExtrapolConnection() && ShareEdges(*one, *other);
    });
    if (isWanted) (one->IsHoleToFill() ? ioFills : ioBlends).Insert(one);
  }
}

void Skin::BuildConnectionNodes() {
  std::vector<std::pair<QORVertex*, QORMSJSSet<QORkyvMSJSConnection>>> ends;  // in the order of the connections
  for (QORkyvMSJSConnection* connection : _Connections) {
    QORListPtrQORVertex vertices;
    QORGMLumoShapeUtilities::GetExtremities(connection->GetEdges(), vertices);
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
  auto shareNode = [](QORkyvMSJSConnection* one, QORkyvMSJSConnection* other) {
    return std::ranges::any_of(one->GetNodes(), [other](auto* node) { return other->GetNodes().Contains(node); });
  };
  for (const auto& group : QORMSJSOpeUtil::MergeSetsSharingItems<QORkyvMSJSConnection>(_Connections, shareNode)) {
    _AllConnectionsSets.push_back(new QORkyvMSJSAllConnectionsSet(_Context, this));
    _AllConnectionsSets.back()->AddConnections(group);
    AddChild(_AllConnectionsSets.back());
  }
}

long Skin::Extrapolate() {
  std::vector<QORMSJSOpeUtil::Border> borders;
  std::vector<QORkyvMSJSConnection*> orphans;  // of the borders
  for (QORkyvMSJSConnection* connection : _Connections)
    if (!connection->GetJunction()->IsReal() && connection->IsExtrapolConnection() &&
        connection->GetExtrapolationLength() > 0) {
      borders.push_back({connection->GetEdges(), connection->GetExtrapolationLength()});
      orphans.push_back(connection);
    }
  if (orphans.empty()) return S_FALSE;
  QORListPtrQOREdge left;
  const long code = QORMSJSOpeUtil::RunFuzzyExtrapol(_Context, _InitialBody, borders, _ExtrapolatedBody, left);
  for (size_t i = 0; i < orphans.size(); i++)
    orphans[i]->SetStatus(code == S_OK && !HoldAny(left, borders[i].edges) ? QORMSJSOK : QORMSJSFailed);
  return code;
}

long Skin::Fill() {
  QORListPtrQOREdge edges;
  QORMSJSSet<QORkyvMSJSConnection> holes;
  for (QORkyvMSJSConnection* connection : _Connections)
    if (connection->IsHoleToFill() && QORMSJSTopoUtil::AreClosed(connection->GetEdges())) {
      edges.AppendUnique(connection->GetEdges());
      holes.Insert(connection);
    }
  if (holes.empty()) return S_FALSE;
  QORListPtrQOREdge open;
  const long code = QORMSJSOpeUtil::RunAutoSkinFiller(_Context, GetWorkingBody(), edges, _FilledBody, open);
  for (QORkyvMSJSConnection* hole : holes)
    hole->SetStatus(code == S_OK && !HoldAny(open, hole->GetEdges()) ? QORMSJSOK : QORMSJSFailed);
  return code;
}

// Nobody said how far: to the borders on the other side, or to its faces, and a quarter more, since what is too long
// goes again.
double Skin::LengthOver(QORkyvMSJSConnection& iConnection, QOREdge* iEdge) const {
  constexpr double kMore = 1.25;
  const QORkyvMSJSConnection* const other = iConnection.GetAssociatedConnection();
  if (other && !other->IsFaceConnection()) return kMore * M_SQRT2 * iConnection.GetAssociatedDistance();
  const Skin* const skin = iConnection.GetAssociatedSkin();
  if (!skin || skin == this) return 0;
  bool isHit = false;
  double distance = 0;
  QORListPtrQORFace faces;
  QOREvalSkinExtrapolDistance way(nullptr, _Context->GetFactory());
  way.EvalSkinExtrapolDistance(GetWorkingBody()->GetBody(), iEdge, skin->GetWorkingBody()->GetBody(), isHit, distance,
                               faces);
  return isHit ? kMore * distance : 0;
}

std::vector<Skin::Growth> Skin::GetExtrapolEdges(const QORMSJSSet<QORkyvMSJSConnection>& iBridged) const {
  std::vector<Growth> growths;
  for (QORkyvMSJSConnection* connection : _Connections) {
    if (iBridged.Contains(connection) || connection->IsFaceConnection()) continue;
    if (_ExtrapolatedBody && !connection->GetJunction()->IsReal()) continue;
    const QORListPtrQOREdge edges = connection->GetEdges();
    if (connection->IsHoleToFill() && (_FilledBody || QORMSJSTopoUtil::AreClosed(edges))) continue;
    for (QOREdge* edge : edges) {
      double length = connection->GetExtrapolationLength();
      if (length <= 0) length = LengthOver(*connection, edge);
      const auto known = std::ranges::find(growths, edge, &Growth::edge);
      if (known == growths.end())
        growths.push_back({edge, length});
      else
        known->length = std::max(known->length, length);
    }
  }
  return growths;
}

void Skin::PutDebugNames() const {
  QORMSJSTopoUtil::PutDebugName(_Context, _FilledBody, "AfterASF", GetNumber());
  QORMSJSTopoUtil::PutDebugName(_Context, _ExtrapolatedBody, "Extrapol", GetNumber());
  QORMSJSTopoUtil::PutDebugName(_Context, _InitialBody, "Input", GetNumber());
}

void Skin::DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const {
  QORkyvMSJSAlgoElt::DumpObj(ioOut, iFirst, iSecond);
  ioOut << "  Initial Body : " << QORVUXName(_InitialBody->GetBody()) << "\n";
  if (_ExtrapolatedBody) ioOut << "  Extrapolated Body : " << QORVUXName(_ExtrapolatedBody->GetBody()) << "\n";
  if (_FilledBody) ioOut << "  Filled Body : " << QORVUXName(_FilledBody->GetBody()) << "\n";
  QORMSJSDumpList(ioOut, "  Connections :", _Connections);
  QORMSJSDumpList(ioOut, "  All Connections Sets :", _AllConnectionsSets);
}
