#pragma once
#include "Support/Shapes.h"

namespace Shapes {

/// A cylinder whose side is in pieces of the same width, as some programs write it.
QORExport QORBody* PartedCylinder(QORGeoFactory* iFactory, double iRadius, double iHeight, int iPieces,
                                  const QORMathPoint& iBase = {});

}  // namespace Shapes
