#pragma once
// Round faces that a part has before it is rounded, and what comes of them.
#include "SharpEdgeRounding.h"

/// Fillets of just one of two radii: a new one beside them may look like a mistake.
QORListPtrQORCell FindFilletsOfRadius(QORBody* iBody, double iConvex, double iConcave);

/// A face of each skin that is gone after a rounding, though it lay all on top of the part or all in its depth: a
/// sliver or a crack, swallowed by fillets that are larger than it. Those that were to go are not told.
QORExport QORListPtrQORFace FindSwallowedSkins(QORTopAutoFilletImpl& iOperator, QORVUXJournalList* iJournal);

/// Edges that a ball has not rounded, as seen from the faces beside them.
struct RoundNeighbours {
  RoundNeighbours(QORBody* iBody, const std::vector<SharpEdge>& iEdges, const Rounding& iRounding);
  QORListPtrQOREdge withinSkin;    // these go on smoothly into each other elsewhere
  QORListPtrQOREdge nearlyRadius;  // at an end of the edge one is round with nearly its radius, but not quite
};
