/*
 * Ties connections together, at vertices as nodes and as whole sets, and turns the sides of a
 * blend into the borders that a skin join takes. A node first gathers connections and their
 * junctions; extremities, status and weight are worked out from these, so connections have to come
 * in before anything is computed. A set takes in connections along with the nodes that they
 * already know. Links run both ways: a connection learns its nodes and its set, a node its parent
 * set, and a junction extremity its nodes.
 */
#include "QORkyvMSJSConnectionsSet.h"

#include <cmath>

#include "Base/Trace.h"
#include "QORkyvMSJSConnectedMinimalSkin.h"
#include "QORkyvMSJSJunction.h"
#include "Topology/Objects.h"

using Node = QORkyvMSJSConnectionNode;
using Set = QORkyvMSJSConnectionsSet;
QORVUXImplementMetaClass(QORkyvMSJSConnectionNode, QORkyvMSJSAlgoElt);
QORVUXImplementMetaClass(QORkyvMSJSConnectionsSet, QORkyvMSJSAlgoElt);
QORVUXImplementMetaClass(QORkyvMSJSAllConnectionsSet, QORkyvMSJSConnectionsSet);
QORVUXImplementMetaClass(QORkyvMSJSBlendConnectionsSet, QORkyvMSJSConnectionsSet);

// ------------------------------------------------------------------ nodes

Node::QORkyvMSJSConnectionNode(QORkyvMSJSContext* iContext, QORVertex* iVertex)
    : QORkyvMSJSAlgoElt(iContext, QORkyvMSJSContext::ConnectionNode), _NodeVertex(iVertex) {}

// The junctions are read off the connections at this moment, so a connection must already belong
// to its junction when it comes in here.
void Node::AddConnections(const QORMSJSSet<QORkyvMSJSConnection>& iConnections) {
  _Connections.Insert(iConnections);
  for (QORkyvMSJSConnection* connection : iConnections) {
    connection->AddNode(this);
    _Junctions.Insert(connection->GetJunction());
  }
}

// The junction wires must have been computed before: without wire extremities, FindWireExtremity
// gives null and the junction is passed over. The back link is made only when the extremity is new
// to this node, so a repeated call doesn't register the node twice.
void Node::ComputeJunctionExtremities() {
  for (const QORkyvMSJSJunction* junction : _Junctions)
    if (QORkyvMSJSJunctionExtremity* const end = junction->FindWireExtremity(_NodeVertex))
      if (_JunctionExtremities.Insert(end)) end->AddConnectionNode(this);
}

// Works only while no status is set and at least two junctions meet here; otherwise the status
// stays as it is. ComputeSuccessRate does nothing without a status, so it has to run after this.
void Node::ComputeStatus() {
  if (_Status != QORMSJSNotRun || _Junctions.size() < 2) return;
  QORMSJSStatus status;
  ComputeGlobalStatus(Elements(_Connections.begin(), _Connections.end()), status);
  if (status != QORMSJSNotRun) SetStatus(status);
}

// The geometric mean of the gaps that its connections have to cross; those of one junction count once together.
void Node::ComputeSuccessRate() {
  if (GetStatus() == QORMSJSNotRun || _LinearWeight > 0) return;
  double product = 1, exponents = 0;
  for (QORkyvMSJSConnection* connection : _Connections) {
    // Two connections of one junction with gaps of 4 and a lone one with 9 give 2 · 2 · 9 = 36 and
    // exponents that add up to 2, hence a weight of 6. The lower bound of 1 keeps a count of zero
    // from dividing.
    const double exponent = 1. / std::max(1, connection->GetNbConnectionsOnSameJunction());
    product *= std::pow(connection->GetAssociatedDistance(), exponent);
    exponents += exponent;
  }
  SetLinearWeight(std::pow(product, 1 / exponents));
}

void Node::DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const {
  QORkyvMSJSAlgoElt::DumpObj(ioOut, iFirst, iSecond);
  ioOut << "  Parent Set : " << QORkyvObjName(_ParentSet) << "\n  Node Vertex : " << QORVUXName(_NodeVertex) << "\n";
  QORMSJSDumpList(ioOut, "  Connections :", _Connections);
  QORMSJSDumpList(ioOut, "  Junctions :", _Junctions);
  QORMSJSDumpList(ioOut, "  Junctions Extremities :", _JunctionExtremities);
  if (_MultiJunction) ioOut << "  Multi junction : " << QORkyvObjName(_MultiJunction) << "\n";
}

// ------------------------------------------------------------------ sets

Set::QORkyvMSJSConnectionsSet(QORkyvMSJSContext* iContext, QORkyvMSJSConnectedMinimalSkin* iSkin)
    : QORkyvMSJSAlgoElt(iContext, QORkyvMSJSContext::ConnectionsSet), _ParentSkin(iSkin) {}

void Set::AddConnections(const QORMSJSSet<QORkyvMSJSConnection>& iConnections) {
  _Connections.Insert(iConnections);
  for (QORkyvMSJSConnection* connection : iConnections) {
    // A connection stays with the first set that took it in, even if later sets hold it too; a
    // node, by contrast, gets the latest set as its parent in AddNode.
    if (!connection->GetConnectionsSet()) connection->SetConnectionsSet(this);
    AddChild(connection);
    for (Node* node : connection->GetNodes()) AddNode(node);
  }
}

void Set::AddNode(Node* iNode) {
  if (!_Nodes.Insert(iNode)) return;
  iNode->SetParentSet(this);
  AddChild(iNode);
}

void Set::DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const {
  QORkyvMSJSAlgoElt::DumpObj(ioOut, iFirst, iSecond);
  ioOut << "  Parent Skin : " << QORkyvObjName(_ParentSkin) << "\n";
  QORMSJSDumpList(ioOut, "  Connections :", _Connections);
  QORMSJSDumpList(ioOut, "  Nodes between connections :", _Nodes);
}

// ------------------------------------------------------------------ blends

QORkyvMSJSBlendConnectionsSet::QORkyvMSJSBlendConnectionsSet(QORkyvMSJSContext* iContext,
                                                             const QORMSJSSet<QORkyvMSJSConnection>& iConnections,
                                                             const QORMSJSSet<QORkyvMSJSConnection>& iFacing)
    : QORkyvMSJSConnectionsSet(iContext, iConnections.front()->GetParentSkin()), _Facing(iFacing) {
  // The skin was taken from the first connection just before, so the set passed in must hold at
  // least one.
  AddConnections(iConnections);
}

// What leads from a border leaves it smoothly when all its connections ask for that.
QORSkinJoin::Border QORkyvMSJSBlendConnectionsSet::BorderOf(const QORMSJSSet<QORkyvMSJSConnection>& iConnections) {
  QORSkinJoin::Border border{{}, 1};
  for (QORkyvMSJSConnection* connection : iConnections) {
    border.edges.AppendUnique(connection->GetConnectionWire());
    if (!connection->IsG1BlendConnection()) border.continuity = 0;
  }
  return border;
}

// In the midst of several, a border between two others has a connection for each of them.
std::vector<QORSkinJoin::Border> QORkyvMSJSBlendConnectionsSet::GetBorders() const {
  if (!_Barycentric) return {BorderOf(GetConnections()), BorderOf(_Facing)};
  std::vector<QORSkinJoin::Border> borders;
  for (const auto* connections : {&GetConnections(), &_Facing})
    for (QORkyvMSJSConnection* connection : *connections) {
      QORSkinJoin::Border own = BorderOf({connection});
      own.isLed = connection->GetJunction()->IsLed(connection);
      // Lists count from 1, and the size is checked first because edges[1] needs an edge. Only
      // that first edge is compared: once a border with edges a and b is kept, a connection that
      // begins with b is dropped, and the continuity and isLed of the earlier one stand.
      if (own.edges.Size() &&
          std::ranges::none_of(borders, [&](auto& border) { return border.edges.Locate(own.edges[1]) != 0; }))
        borders.push_back(own);
    }
  return borders;
}
