#pragma once
#include <memory>

#include "Operators/Assemble.h"

namespace Shapes {

/// What a Boolean makes of two bodies: 1 both as one, 2 what they have in common, 3 the first without the second.
inline QORBody* Combined(QORGeoFactory* iFactory, int iHow, QORBody* iFirst, QORBody* iSecond) {
  const std::unique_ptr<QORTopOperator> both(QORPGMCreateDynBoolean(iFactory, QORTopData(), iHow, iFirst, iSecond));
  both->Run();
  return both->GetResult();
}

}  // namespace Shapes
