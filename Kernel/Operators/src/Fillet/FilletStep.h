#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Edge.hxx>
#include <array>

#include "Fillet/FilletBetween.h"

namespace fillets {

/// A step too low for the fillets of its ridge and its notch. Oriented normals point into the matter.
struct StepWish {
  TopoDS_Face above, step, below;
  TopoDS_Edge ridge;            // between the step and the face above
  std::array<double, 2> radii;  // of ridge and notch
  std::vector<Limit> limits;    // planes square to the ridge; without any, as far as the ridge goes
  std::array<bool, 2> fades{};  // at the start, at the end of the edge: the step has no height left there
};

/// Two arcs that meet on the step, tangent to each other and to the faces above and below. The normal points out of the
/// matter.
BetweenOutcome LayStep(const StepWish& iWish);

}  // namespace fillets
