#pragma once
#include <unordered_set>

#include "Run/OtherForm.h"

/// Holes and bosses that are to stay as they are can lie so near to an edge that its fillet finds no place beside them.
/// Then the part is rounded without them, and they are put back, prolonged to where its faces are now: the fillet
/// passes them, and their own edges stay sharp. What does better stays.
std::unique_ptr<Rounding> RoundPastKeptFeatures(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                                const QORListPtrQORFace& iKeep,
                                                QORSoftwareConfiguration* iConfiguration, const RoundingRun& iRound);

/// What has become of faces that were to go.
struct RemovedFaces {
  QORListPtrQORCell staying = {};           // no gap can be closed there
  QORListPtrQORCell others = {};            // that went with them: without one wall, a square hole is closed
  std::unordered_set<QOREdge*> edges = {};  // that went, before any fillet was laid
  std::vector<SharpEdge> told = {};         // smooth edges of theirs: what came in their place got less than it should
};

/// Faces that are to go: those round them close the gap before the part is rounded, and the edges that they meet in get
/// their fillets with the others. No body: none can go, or nothing could be rounded then.
std::unique_ptr<Rounding> RoundWithoutFaces(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                            const AutoFilletOptions& iOptions, QORSoftwareConfiguration* iConfiguration,
                                            const RoundingRun& iRound, RemovedFaces& oRemoved);
