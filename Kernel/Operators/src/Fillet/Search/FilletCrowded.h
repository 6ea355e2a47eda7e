#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <functional>
#include <optional>

#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// A small outline, such as the rim of a hole, stays sharp as a whole where others have taken the faces beside it. It
/// is laid before them where more edges get round by that, or more of them have all their radius.
///
/// The road lays what is not held; it starts from the skin as it was before any fillet. Only what lies beside such
/// outlines is tried. None: nothing is won.
std::optional<Work> LayCrowdedFirst(const Work& iBefore, const Work& iMade, const std::function<void(Work&)>& iRoad);

}  // namespace fillets
