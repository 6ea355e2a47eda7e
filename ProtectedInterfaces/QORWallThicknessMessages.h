#pragma once
// What wall-thickness analyses tell their callers.
#include "Base/MessageTable.h"

inline const QORMessageKey QORWallsOpen("TopOpInWTAVolumeContainsFreeEdge_ERR_8252",
                                        "The solid is not closed: faces are missing along these edges.");
inline const QORMessageKey QORWallsNonManifold("TopOpInWTANonManifold_ERR_8251",
                                               "More than two faces of the solid meet along these edges.");
inline const QORMessageKey QORWallsNotMeasured("TopOpInWTAVolumeNotAnalysed_WNG_8253",
                                               "The thickness of the wall could not be measured on these faces.");
