#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <functional>

#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// Where a strip ends on the face beside it, with its normals into the matter.
struct StripLine {
  std::vector<gp_Pnt> points;
  std::vector<gp_Vec> normals;
  double ball = 0;  // its radius; below 0 where it lies outside of the matter
};

/// Where the strips over low walls end. Which of these are rounded and how is up to RoundLowWalls; but parts have many
/// leads and pads alike, and of each form one is enough: the lines are moved to the others. What has a line is held
/// back in the work, which stays as it is otherwise.
std::vector<StripLine> DrawLowWalls(Work& ioWork, const std::function<void()>& iPoll);

}  // namespace fillets
