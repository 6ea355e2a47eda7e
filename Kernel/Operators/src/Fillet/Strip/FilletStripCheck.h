#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Corner/FilletCorner.h"

namespace fillets {

/// Looks at new strips among their surroundings. Throws a Refusal, which names the strips at each place that does not
/// work out as far as they are known.
void Verify(const Skin& iSkin, const Change& iChange, bool iThoroughly,
            const std::vector<std::vector<TopoDS_Face>>& iStrips, const std::vector<Change::Strip>& iPatches);

}  // namespace fillets
