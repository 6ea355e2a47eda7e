#pragma once
#include "PliesState.h"
#include "QORFOPRibbon.h"

/// Ribbons and vertices of one body; they go with it.
struct QORFOPNet {
  QORListPtrQORFOPRibbon ribbons;
  QORListPtrQORFOPVertex vertices;
  QORListPtrQOREdge left;  // edges that are in no ribbon
  QORFOPNet() = default;
  QORFOPNet(const QORFOPNet&) = delete;
  ~QORFOPNet();
};

/// The body of the caller, with the faces to keep and the slope edges that go on from those he named.
PliesState StartPlies(const PliesPlace& iPlace, const PliesSettings& iSettings);
/// Of the state's body. Edges between the kept faces are none. A wire beside the shells is a mistake in a body that a
/// caller gave.
PliesSharpEdges AnalyseSharpEdges(const PliesPlace& iPlace, const PliesState& iState, bool iIsGiven);
/// Chains of the sharp edges.
void BuildRibbons(const PliesPlace& iPlace, const PliesState& iState, QORFOPNet& oNet);
/// Where more ribbons meet than fillets alone can close.
QORListPtrQORVertex FindSpecialVertices(const PliesPlace& iPlace, const QORFOPNet& iNet, double iRadius);
