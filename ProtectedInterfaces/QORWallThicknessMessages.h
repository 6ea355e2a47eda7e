/*
 * Couples the keys of messages with their English texts, for solids that cannot be analysed, faces
 * without a measurement and meshes asked for too finely. The variables are inline, so that sources
 * which include them share one object for each message.
 */
#pragma once
// What wall-thickness analyses tell their callers.
#include "Base/MessageTable.h"

inline const QORMessageKey QORWallsOpen("TopOpInWTAVolumeContainsFreeEdge_ERR_8252",
                                        "The solid is not closed: faces are missing along these edges.");
inline const QORMessageKey QORWallsNonManifold("TopOpInWTANonManifold_ERR_8251",
                                               "More than two faces of the solid meet along these edges.");
inline const QORMessageKey QORWallsNotMeasured("TopOpInWTAVolumeNotAnalysed_WNG_8253",
                                               "The thickness of the wall could not be measured on these faces.");
inline const QORMessageKey QORWallsNoSolid("TopOpInWTANoSolid",
                                           "There is no solid here whose walls could be measured.");
// One text serves two causes. Its pieces are joined, so each but the last ends in a space.
inline const QORMessageKey QORWallsTooFine("TopOpInWTATooFine",
                                           "The mesh cannot be as fine as this: its sides must be longer than the "
                                           "resolution of the model, and its sag must be more than nothing.");
