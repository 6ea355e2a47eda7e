/*
 * Makes intermediate results visible for debugging by putting names and colours on bodies. Border
 * wires and link edges are first gathered as lists of edges and wrapped in a domains body, while
 * final wires already have a body and are marked directly. The methods read the context's chains
 * and share nothing else, so each can be called alone once its chain is filled.
 */
#include "QORhvoVisualDebug.h"

#include "QORhvoDebugValueAttr.h"
#include "QORhvoLinkEdgeSubSet.h"
#include "QORhvoUtil.h"
#include "Topology/Debug.h"
#include "Topology/Objects.h"

using Context = QORhvoConstraintsComputerContext;

void QORhvoVisualDebug::ShowBorderWires() const {
  for (const auto* wire : _context.GetChainMaster(Context::BrWire)->GetElements<QORhvoBorderWire>()) {
    QORListPtrQORCell edges;
    for (const QORhvoBorderEdge* edge : wire->GetEdges()) edges.Append(edge->GetInitEdge());
    // A wire without edges gets no body, so its number is simply missing from the display.
    if (!edges.Size()) continue;
    const bool isVariable = wire->GetInitBody()->GetConstraintType() == VariableConstraint;
    const std::string name = "BorderWire#" + std::to_string(wire->GetNumber());
    // The last two arguments swap with the constraint type: 5, 15, 5 for a variable wire and 5, 5,
    // 15 for any other.
    QORkyvUtilDebug::PutNameAndColorOnBody(QORhvoUtil::CreateDomainsBody(_context, edges), name.c_str(), 5,
                                           isVariable ? 15 : 5, isVariable ? 5 : 15);
  }
}

void QORhvoVisualDebug::ShowLinkBodies() const {
  // The chain is walked once for each type, because each type gets one body of its own, or none if
  // it has no edges.
  for (const auto type : {QORhvoLinkCell::AssembleLinkCell, QORhvoLinkCell::LayDownLinkCell}) {
    QORListPtrQORCell edges;
    for (const auto* link : _context.GetChainMaster(Context::LkEdge)->GetElements<QORhvoLinkEdge>())
      if (link->type == type) edges.Append(link->GetResultEdge());
    if (edges.Size())
      QORkyvUtilDebug::PutNameAndColorOnBody(
          QORhvoUtil::CreateDomainsBody(_context, edges),
          type == QORhvoLinkCell::AssembleLinkCell ? "LinkAssembleBody" : "LinkLayDownBody");
  }
}

void QORhvoVisualDebug::ShowFinalWires() const {
  for (const auto* set : _context.GetChainMaster(Context::LkSubSet)->GetElements<QORhvoLinkEdgeSubSet>())
    for (int i = 1; i <= set->GetFinalWires().Size(); i++) {
      const QORhvoFinalWire* const wire = set->GetFinalWires()[i];
      // The list counts from 1: the second wire of set 3 becomes WireFSet#3.2.
      const std::string name = "WireFSet#" + std::to_string(set->GetNumber()) + "." + std::to_string(i);
      QORkyvUtilDebug::PutNameAndColorOnBody(wire->GetBody(), name.c_str(), 0, 15, 15);
      QORVertex* ends[2];
      QORhvoUtil::GetEnds(wire->GetBody(), ends);
      for (int end : {0, 1}) {
        auto* const value = new QORhvoDebugValueAttr(end ? wire->GetEndValue() : wire->GetStartValue(), 2);
        value->PutColor(232, 151, 182);
        ends[end]->PutAttribute(value);
      }
    }
}
