#include "QORkyvMSJSConnectedMinimalSkin.h"

#include <set>

#include "Base/Trace.h"
#include "Persistence/PersistentCellInfra.h"
#include "QORMSJSOpeUtil.h"
#include "QORMSJSTopoUtil.h"
#include "QORkyvMSJSJunction.h"
#include "Topology/Objects.h"
#include "Topology/ShapeUtilities.h"

using Skin = QORkyvMSJSConnectedMinimalSkin;

Skin::QORkyvMSJSConnectedMinimalSkin(QORkyvMSJSContext* iContext, QORPersistentBody* iSkin)
    : QORkyvMSJSConnectedElement(iContext, QORkyvMSJSContext::ConnectedMinimalSkin), _InitialBody(iSkin) {}

Skin::~QORkyvMSJSConnectedMinimalSkin() { QORMSJSTopoUtil::RemoveIntermediateBody(_Context, _FilledBody); }

namespace {

bool ShareEdges(const QORkyvMSJSConnection& iOne, const QORkyvMSJSConnection& iOther) {
  return std::ranges::any_of(iOne.GetConnectionEdges(),
                             [&](QORPersistentEdge* edge) { return iOther.GetConnectionEdges().Locate(edge) != 0; });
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

long Skin::Fill() {
  QORListPtrQOREdge edges;
  QORMSJSSet<QORkyvMSJSConnection> holes;
  for (QORkyvMSJSConnection* connection : _Connections)
    if (connection->IsHoleToFill() && QORMSJSTopoUtil::AreClosed(connection->GetEdges())) {
      edges.AppendUnique(connection->GetEdges());
      holes.Insert(connection);
    }
  if (holes.empty()) return S_FALSE;
  const long code = QORMSJSOpeUtil::RunAutoSkinFiller(_Context, _InitialBody, edges, _FilledBody);
  for (QORkyvMSJSConnection* hole : holes) hole->SetStatus(code == S_OK ? QORMSJSOK : QORMSJSFailed);
  return code;
}

std::vector<Skin::Growth> Skin::GetExtrapolEdges(const QORMSJSSet<QORkyvMSJSConnection>& iBridged) const {
  std::vector<Growth> growths;
  for (QORkyvMSJSConnection* connection : _Connections) {
    if (iBridged.Contains(connection) || connection->IsFaceConnection()) continue;
    const QORListPtrQOREdge edges = connection->GetEdges();
    if (connection->IsHoleToFill() && (_FilledBody || QORMSJSTopoUtil::AreClosed(edges))) continue;
    // Nobody said how far: to the borders on the other side, and a quarter more, since what is too long goes again.
    double length = connection->GetExtrapolationLength();
    if (length <= 0) length = 1.25 * connection->GetAssociatedDistance();
    for (QOREdge* edge : edges) {
      const auto known = std::ranges::find(growths, edge, &Growth::edge);
      if (known == growths.end())
        growths.push_back({edge, length});
      else
        known->length = std::max(known->length, length);
    }
  }
  return growths;
}

void Skin::DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const {
  QORkyvMSJSAlgoElt::DumpObj(ioOut, iFirst, iSecond);
  ioOut << "  Initial Body : " << QORVUXName(_InitialBody->GetBody()) << "\n";
  if (_FilledBody) ioOut << "  Filled Body : " << QORVUXName(_FilledBody->GetBody()) << "\n";
  QORMSJSDumpList(ioOut, "  Connections :", _Connections);
  QORMSJSDumpList(ioOut, "  All Connections Sets :", _AllConnectionsSets);
}
