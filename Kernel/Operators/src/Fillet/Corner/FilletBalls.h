#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Corner/FilletCorner.h"

namespace fillets {

/// Closes a corner where only ridges meet, or only notches, and all with one radius: the strips go on until each ball
/// lies against a third face. What these balls leave there, and the strips from one to the next, is as round as the
/// fillets. The ends are in cyclic order, counterclockwise as seen from outside. Throws a Refusal, with nothing done,
/// where no such balls lie.
std::vector<Change::Strip> CloseByBalls(const Skin& iSkin, const Surroundings& iAround, Surgery& ioSurgery,
                                        const VertexCluster& iCluster, const std::vector<const LooseEnd*>& iEnds);

}  // namespace fillets
