// What users read when walls cannot be measured.
#include "Base/MessageTable.h"

static const QORMessageTable messages(
    "QORTopologicalOperators",
    {
        {"TopOpInWTAVolumeContainsFreeEdge_ERR_8252", "The solid is not closed: faces are missing along these edges."},
        {"TopOpInWTANonManifold_ERR_8251", "More than two faces of the solid meet along these edges."},
        {"TopOpInWTAVolumeNotAnalysed_WNG_8253", "The thickness of the wall could not be measured on these faces."},
    });
