#include <algorithm>
#include <array>
#include <cmath>

#include "Base/Error.h"
#include "Maths/Boxes.h"
#include "QORAutoFilletBoxSizeTool.h"
#include "Topology/Objects.h"

double QORAutoFilletBoxSizeTool::GetBoxSize(const QORMathBox& iBox) const {
  constexpr double kShare = 2e6;
  const QORMathVector extents = iBox.GetHigh() - iBox.GetLow();
  std::array<double, 3> sides{extents.GetX(), extents.GetY(), extents.GetZ()};
  std::ranges::sort(sides);
  return std::max(std::cbrt(sides[0] * sides[1] * sides[2] / kShare), std::sqrt(sides[1] * sides[2] / kShare));
}

double QORAutoFilletBoxSizeTool::GetBodySize(QORBody* iBody) const {
  QORMathBox box;
  QORVUXCheck(iBody)->GetBox(box);
  return GetBoxSize(box);
}
