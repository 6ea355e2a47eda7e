#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>
#include <vector>

#include "Maths/PointVector.h"

/// Points that stand for pieces of the length or area of a shape, and points that span it.
struct QORShapeSamples {
  explicit QORShapeSamples(const TopoDS_Shape& iShape);
  std::vector<QORMathPoint> points;
  std::vector<double> weights;
  std::vector<QORMathPoint> hull;
};
