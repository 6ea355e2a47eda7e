#pragma once
#include <vector>

#include "Maths/PointVector.h"

namespace layers {

struct MovedPlane {
  QORMathVector normal;
  double height;
  bool isGuide = false;  // counts only where the others leave a direction free
};
/// The shortest way to where planes through one point meet again when each has moved along its normal.
QORMathVector Mitre(std::vector<MovedPlane> iPlanes);

}  // namespace layers
