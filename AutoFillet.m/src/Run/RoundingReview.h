#pragma once
#include <map>

#include "SharpEdgeRounding.h"

/// Fillets change what lies along their edges. A result that lacks more has lost a piece of the part, or is not sound.
/// Not every step looks at what those before it left. Volumes are remembered by the tags of the bodies.
bool IsDamaged(QORBody* iBefore, QORBody* iRounded, const std::vector<SharpEdge>& iEdges,
               std::map<unsigned, double>& ioVolumes);

/// Looks at what has become of the edges, whatever the steps that rounded them have said: what is still sharp, or got
/// less, and is not named yet, is named here.
void ReviewRounding(const std::vector<SharpEdge>& iEdges, Rounding& ioRounding);
