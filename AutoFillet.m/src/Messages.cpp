// What users read when edges stay sharp.
#include "Base/MessageTable.h"

// Pairs message keys with the sentences that users read, all under one table name. As a static
// object it is built while the program or library loads, and nothing else in this file refers to
// it. A sentence can be reworded alone, but a key is also what the raising code goes by.
static const QORMessageTable messages(
    "QORTopologicalOperators",
    {
        {"TopOpInAutoFilletTooSmallInputRadius_6125",
         "A radius is too small, or the largest is not above the smallest."},
        {"TopOpInAutoFilletFewFilletsCouldNotBeCreated_6128", "These edges are still sharp."},
        {"TopOpInRibbon_InternalErrorForInfiniteLoop_ERR_6135",
         "Fillets left ever new sharp edges, so the work ended before these."},
        {"TopOpInNonConnexInputWire_ERR_8059", "These edges do not form one wire."},
        {"TopOpInAutoFilletNonManifold_ERR_8061", "More than two faces meet along these edges."},
        {"TopOpInNonManifold", "This edge does not have one face on either side."},
        {"TopOpIntEmptyResult", "The fillet would swallow a whole solid."},
        {"TopOpIntRibbonBadNumberOfEdges", "These edges belong to no chain that a fillet could follow."},
        {"TopOpIntRibbonNoGeometry", "No edge could be rounded."},
    });
