#pragma once
#include <unordered_set>
#include <vector>

#include "SharpEdgeRounding.h"

/// Fillets change what lies along their edges. A result that lacks more has lost a piece of the part: this tells so,
/// and on demand which faces have gone with it, as far as that is known. Nor may it be unsound while the part was
/// sound: then those count as gone that have come out so. To find out takes longer than many a fillet, and a single
/// step of the kernel has been checked by then: it is for several of them.
bool IsDamaged(QORBody* iBefore, Rounding& iMade, const std::vector<SharpEdge>& iEdges,
               std::unordered_set<QORFace*>* oLost = nullptr);
