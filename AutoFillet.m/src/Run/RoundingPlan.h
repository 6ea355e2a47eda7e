#pragma once
// What the automatic fillet asks for. It builds no surface itself, and it does not search how strips can be laid: the
// kernel's fillet does all of that, by the one list at the top of its FilletShape.cpp. Here stands with which radii it
// is called: fine outlines get less, others a trifle less where a fillet just reaches the next edge, and all that are
// left what was asked for. It is called again without the edges at fault, where pieces of the part have been lost. What
// no edge has room for becomes the fair radii (Ground/FairRadii.h) before.
//
// Zones that a caller forces, and parts without their kept features, go through the same.
#include "Operators/Fillet.h"
#include "SharpEdgeRounding.h"

class FineOutlines;

/// The radii with which that begins, for a preview, too.
std::vector<SharpEdge> ChooseRadii(const FineOutlines& iOutlines, double iResolution);

/// Rounds every edge with its own radius; what stays sharp then gets the largest smaller one that fits. With cells that
/// are to stay, or an empty list of them, the seams between other flat faces of a small part may go. Who knows how a
/// corner should be closed can tell it.
std::unique_ptr<Rounding> RoundEdges(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                     QORSoftwareConfiguration* iConfiguration, const QORListPtrQORCell* iKeep = nullptr,
                                     const std::vector<QORDynFilletCorner>& iCorners = {});
