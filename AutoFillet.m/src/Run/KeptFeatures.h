#pragma once
#include "Run/OtherForm.h"

/// Holes and bosses that are to stay as they are can lie so near to an edge that its fillet finds no place beside them.
/// Then the part is rounded without them, and they are put back, prolonged to where its faces are now: the fillet
/// passes them, and their own edges stay sharp. What does better stays.
std::unique_ptr<Rounding> RoundPastKeptFeatures(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                                const QORListPtrQORFace& iKeep,
                                                QORSoftwareConfiguration* iConfiguration, const RoundingRun& iRound);
