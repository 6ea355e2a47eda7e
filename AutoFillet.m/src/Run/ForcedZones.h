#pragma once
// Runs by zones, and blends instead of balls (UseBlendForLinearZones). A blend takes the ball's place
//
//   in a zone    its ribbon is a blend from the start: CreatePolyLineExtractCouple in Zones/ZonesOfTool.cpp. One fill
//                closes each corner, of whatever kind; where the edges beyond stay sharp there is none, and the ribbon
//                goes on to the next face: AutoBase.m/src/Ribbons/FreeEnd.cpp. All are sewn into the part:
//                Zones/BlendZones.h
//   in a strip   what could not be sewn gets balls, and the kernel closes its corners. These stay; between them the
//                middle of each strip gives way to a blend: Zones/StripBlends.h
//   in an edge   where two strips of balls cross, in all runs by zones: Run/Crossings.h
//
// Where neither works out the strip of the ball stays, and a warning tells why. The blend along a single chain is an
// operator of its own, without corners: QORFilletWithBlendImpl.cpp.
#include <string>
#include <vector>

#include "BlendRefusal.h"
#include "SharpEdgeRounding.h"

/// Rounds edges zone by zone: the engine finds ribbons and corners, the kernel lays those that hang together, or they
/// are built as blends and sewn (Zones/BlendZones.h). Edges that no zone is for, and what zones leave, are laid in the
/// end, with smaller radii where they have to be; where blends are wanted, these strips make room for some, too
/// (Zones/StripBlends.h).
std::unique_ptr<Rounding> RoundByForcedZones(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                             const AutoFilletOptions& iOptions,
                                             QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress,
                                             std::vector<BlendRefusal>& ioRefusals);

/// By the first generation, or by an option that is about zones.
inline bool ForcesZones(const AutoFilletOptions& iOptions) {
  return iOptions.firstGeneration || iOptions.blendsLinearZones || iOptions.fitsTrimRibbon ||
         iOptions.enhancesHardZones;
}
