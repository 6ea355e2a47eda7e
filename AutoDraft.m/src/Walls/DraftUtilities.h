#pragma once
#include <functional>
#include <vector>

#include "Base/CellLists.h"
#include "Maths/PointVector.h"

class QORBody;
class QORCrvParam;
class QOREdge;
class QORFace;
class QORShell;

/// Questions on places that several steps of the draft ask.
class QORAutoDraftUtilities {
 public:
  /// A place inside the borders of a face; false where there is none.
  static bool FindInnerPoint(QORFace* iFace, QORMathPoint& oPoint);
  /// The normal of a face out of the part, at a place on one of its edges; null where it has none.
  static QORMathVector ComputeOrientedFaceNormal(QORFace* iFace, QOREdge* iEdge, const QORCrvParam& iPlace,
                                                 QORShell* iShell);
  /// How high a point lies over the places of a body along a direction; negative under them.
  static std::vector<double> HeightsOver(QORBody* iBody, const QORMathPoint& iPoint,
                                         const QORMathDirection& iDirection);
  /// Faces beside one of a solid that go on smoothly from it, as far as they count.
  static QORListPtrQORFace FindSmoothBeside(QORFace* iFace, QORBody* iSolid,
                                            const std::function<bool(QORFace*)>& iCounts);
};
