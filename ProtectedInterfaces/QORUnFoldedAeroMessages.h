#pragma once
// Why a wire or a point could not be carried between a folded shell and its flat pattern.
#include "Base/MessageTable.h"

inline const QORMessageKey QORUnfoldedNoResult("TopOpInUnFoldedAero_ERR_6900",
                                               "Nothing of this body can be carried over to the other shell.");
inline const QORMessageKey QORUnfoldedOneAtATime("TopOpInUnFoldedAeroOneAtATime",
                                                 "Only one wire or one point can be carried over at a time.");
inline const QORMessageKey QORUnfoldedNotOneWire("TopOpInUnFoldedAero_ERR_6902",
                                                 "A bend line or spine must be one connected wire.");
inline const QORMessageKey QORUnfoldedEdgeCounts(
    "TopOpInUnFoldedAero_ERR_6903",
    "Both bend lines must be divided into the same number of edges, since each edge answers to one of the other line.");
inline const QORMessageKey QORUnfoldedNoSpine("TopOpInUnFoldedAero_ERR_6904",
                                              "The bend lines of both shells are needed.");
inline const QORMessageKey QORUnfoldedNoShell("TopOpInUnFoldedAeroNoShell",
                                              "The shells on which both bend lines lie are needed.");
inline const QORMessageKey QORUnfoldedSpinesDiffer(
    "TopOpInUnFoldedAero_ERR_6905", "The places marked along the bend lines do not answer to each other.");
inline const QORMessageKey QORUnfoldedKink("TopOpInUnFoldedAero_ERR_6907",
                                           "This bend line has a corner: it must be smooth all along.");
inline const QORMessageKey QORUnfoldedBesideSpine("TopOpInUnFoldedAero_ERR_6909",
                                                  "This point lies beyond the ends of the spine.");
inline const QORMessageKey QORUnfoldedBesideSupport("TopOpInUnFoldedAero_ERR_6910",
                                                    "This body does not lie on the shell that it is to leave.");
inline const QORMessageKey QORUnfoldedTurnsBack("TopOpInUnFoldedAero_ERR_6911",
                                                "The image of this wire turns back on itself.");
inline const QORMessageKey QORUnfoldedTwisted(
    "TopOpInUnFoldedAero_ERR_6912", "The image of this wire doubled back a little: there it was drawn straight on.");
inline const QORMessageKey QORUnfoldedSeveralCrossings(
    "TopOpInUnFoldedAero_ERR_NotYetImpl",
    "This wire is crossed in several places: which of them is meant is not known.");
inline const QORMessageKey QORUnfoldedPartOfWire(
    "TopOpInUnFoldedAeroPartOfWire",
    "Only one part of this wire was carried over: these edges have no image, or none all along.");
