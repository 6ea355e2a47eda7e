// What users read when bodies cannot be cut or joined.
#include "Base/MessageTable.h"

static const QORMessageTable messages(
    "QORTopologicalOperators",
    {
        {"TopOpInSplitNotThrough_ERR_6605",
         "The cutting shape ends inside the other one here: it has to reach from border to border."},
        {"TopObInBoolIncompleteCut_ERR_4503", "The skin ends inside the solid here: prolong it."},
        {"TopObInBoolImpossibleSplit_ERR_4501", "The skin touches the solid here without dividing it."},
        {"TopObInBoolDiscoFaces_ERR_4530", "The parts beside this cut do not close."},
        {"TheWiresHaveDifferentCorners_7023", "The corners of one wire have no partners on the other."},
        {"TheBandWouldFold_7027", "The band would fold along this guide."},
    });
