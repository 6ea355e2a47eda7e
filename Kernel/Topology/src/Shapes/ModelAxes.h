#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>
#include <vector>

/// OCCT makes directions unit and square again whenever it reads them, which changes their last bits each time. So the
/// axes of all curves and surfaces of a shape go beside it, and are put back as they were.
class QORModelAxes {
 public:
  static std::vector<double> Get(const TopoDS_Shape& iShape);
  static bool Set(const TopoDS_Shape& ioShape, const std::vector<double>& iAxes);  // false when they do not fit
};
