#pragma once
#include "Topology/Operator.h"

/// Skins whose borders lie on a solid replace what they cut off, any number at once. Nothing is looked for but the
/// places of these borders: what a fillet needs, in a small part of the time that a trim takes. Normals of the skins
/// point into the matter of the result.
QORExport QORTopOperator* QORCreateSkinInsert(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid,
                                              QORBody* iSkins);
