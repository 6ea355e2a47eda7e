#pragma once
#include <functional>
#include <vector>

#include "Maths/PointVector.h"

namespace printing {

/// How a body comes to rest on a plate when it is put down and let go: the direction in it that then points down. Its
/// points are those of its skin; their coordinates are the body's own.
class Rests {
 public:
  /// Points so near to the plate lie on it.
  Rests(std::vector<QORMathPoint> iPoints, const QORMathPoint& iCentreOfMass, double iTolerance);

  /// Where it comes to rest when it is let go with this direction down; it tips over edge after edge.
  QORMathDirection From(QORMathDirection iDown) const;

 private:
  std::vector<QORMathPoint> _points;
  QORMathPoint _centre;
  double _tolerance;
};

}  // namespace printing
