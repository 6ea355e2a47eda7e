// What users read when bodies do not correspond.
#include "Base/MessageTable.h"

static const QORMessageTable messages(
    "QORTopologicalOperators",
    {
        {"TopOpInFacesMapInSimilarBodies_ERR_9160",
         "It is not known how the bodies are turned to each other, so equal faces may be mistaken for one another."},
    });
