#pragma once
// What the automatic operators may tell: errors, and warnings at the cells concerned.
#include "Base/MessageTable.h"

inline const QORMessageKey QORAutoNonManifold("TopOpInAutoFilletNonManifold_ERR_8061",
                                              "These edges do not lie between exactly two faces.");
inline const QORMessageKey QORAutoUndecidedEdge("TopOpInAutoFilletLivingDeadEdge_6129",
                                                "These edges are still sharp: they are neither convex nor concave all "
                                                "along, so that no ball lies beside them.");
inline const QORMessageKey QORAutoFacingFaces(
    "TopOpInAutoFilletComputeAdjacent_ERR_8062",
    "These walls are nearer to each other than two radii: the fillets along them have "
    "no room side by side.");
inline const QORMessageKey QORAutoLowCurvature("TopOpInAutoFilletLowCurvatureGenerated_6124",
                                               "A face of the result curves more tightly than asked for.");
inline const QORMessageKey QORAutoSharpEdgeLeft("TopOpInAutoFilletSharpEdgeGenerated_8151",
                                                "An edge stays sharp: no smooth surface could be laid along it.");
