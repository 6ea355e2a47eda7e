#pragma once
#include <vector>

#include "Maths/PointVector.h"

class QORBody;
class QORFace;

/// Questions on places that several steps of the draft ask.
class QORAutoDraftUtilities {
 public:
  /// A place inside the borders of a face; false where there is none.
  static bool FindInnerPoint(QORFace* iFace, QORMathPoint& oPoint);
  /// How high a point lies over the places of a body along a direction; negative under them.
  static std::vector<double> HeightsOver(QORBody* iBody, const QORMathPoint& iPoint,
                                         const QORMathDirection& iDirection);
};
