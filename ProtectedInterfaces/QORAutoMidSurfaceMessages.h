#pragma once
// What the automatic mid-surface tells its callers.
#include "Base/MessageTable.h"

inline const QORMessageKey QORMidSurfaceNoWall(
    "TopOpInAutoMidSurfaceOperator_ERR_8600",
    "The part has no walls: it is no closed solid, or where two of its faces face each other the matter between them "
    "is hardly wider than thick.");
inline const QORMessageKey QORMidSurfaceWallsTooThick("TopOpInAutoMidSurfaceOperator_ERR_8613",
                                                      "All walls of the part are thicker than the maximum given.");
inline const QORMessageKey QORMidSurfaceWallLeftOut("TopOpInAutoMidSurfaceOperator_ERR_8601",
                                                    "The matter at these faces has no mid-surface.");
inline const QORMessageKey QORMidSurfaceZoneFailed("TopOpInAutoMidSurfaceOperator_ERR_8602",
                                                   "The mid-surface of these faces could not be built.");
inline const QORMessageKey QORMidSurfaceJunctionFailed("TopOpInAutoMidSurfaceOperator_ERR_8603",
                                                       "The mid-surfaces of the walls that meet here are not joined.");
inline const QORMessageKey QORMidSurfaceJunctionsFailed(
    "TopOpInAutoMidSurfaceOperator_ERR_8604", "The mid-surfaces of several walls that meet here are not joined.");
inline const QORMessageKey QORMidSurfaceSeveralPieces("TopOpInAutoMidSurfaceOperator_ERR_8605",
                                                      "The mid-surface consists of several pieces.");
inline const QORMessageKey QORMidSurfaceNotMerged("TopOpInAutoMidSurfaceOperator_ERR_8606",
                                                  "These pieces of the mid-surface could not be merged.");
inline const QORMessageKey QORMidSurfaceNotTrimmed("TopOpInAutoMidSurfaceOperator_ERR_8607",
                                                   "The mid-surface of these faces does not end at the rim.");
inline const QORMessageKey QORMidSurfaceFacesUngrouped("TopOpInAutoMidSurfaceOperator_ERR_8608",
                                                       "It is not clear to which walls these faces belong.");
inline const QORMessageKey QORMidSurfaceOpenEdges("TopOpInAutoMidSurfaceOperator_ERR_8609",
                                                  "The mid-surface is open here, inside the part.");
inline const QORMessageKey QORMidSurfaceNotManifold("TopOpInAutoMidSurfaceOperator_ERR_8612",
                                                    "The pieces of the mid-surface could not be joined into one.");
inline const QORMessageKey QORMidSurfacePartial("TopOpInAutoMidSurfacePartial_ERR_8610",
                                                "A part of the mid-surface is missing.");
inline const QORMessageKey QORMidSurfaceRestriction("TopOpInAutoMidSurfaceCurrentRestriction_ERR_8611",
                                                    "No mid-surface could be built of this part.");
