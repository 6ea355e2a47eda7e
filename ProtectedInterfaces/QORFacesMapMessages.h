#pragma once
// What the map of faces in similar bodies tells its callers.
#include "Base/MessageTable.h"

inline const QORMessageKey QORFacesMapUnknownTurn(
    "TopOpInFacesMapInSimilarBodies_ERR_9160",
    "It is not known how the bodies are turned to each other, so equal faces may be mistaken for one another.");
inline const QORMessageKey QORFacesMapFacets("TopOpInFacesMapInSimilarBodiesFacets",
                                             "These faces have facets in place of a surface.");
