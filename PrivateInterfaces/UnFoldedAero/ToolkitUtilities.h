#pragma once
#include "Base/TopData.h"
#include "Geometry/Factory.h"
#include "QORUnFoldedAeroReportLaw.h"
#include "Topology/Body.h"

class QORMathBox;

/// Measures of wires, and points that answer to each other on two of them.
class QORExport QORUnFoldedAeroToolkitUtilities {
 public:
  static long CalcWireLength(QORBody* iWire, double& oLength);
  static void MaxWireCurvature(QORBody* iWire, double& oCurvature, const QORTopData& iData);
  static long DistanceTo(const QORMathBox& iBox1, const QORMathBox& iBox2, double& oDistance);  // of their middles
  /// At the same share of the same edge, with the plane square to the first wire there. Both are the caller's.
  static long FindEquivalentPointOnWire(QORGeoFactory* iFactory, QORBody* iWire1, QORBody* iWire2,
                                        QORUnFoldedVertex* iVertex1, QORBody*& oPlane, QORUnFoldedVertex*& oVertex2,
                                        const QORTopData& iData);
  /// A point whose origin lies on an edge of the first shell goes to the border of the second one when that is as near
  /// as twice the resolution.
  static long FollowTopologicalInformationsForVertex(QORGeoFactory* iFactory, QORBody* iPoint, QORBody*& ioImage,
                                                     QORBody* iStartShell, QORBody* iTargetShell,
                                                     const QORTopData& iData);
};
