#pragma once
#include "Base/TopData.h"
#include "Geometry/Factory.h"
#include "Maths/PointSets.h"
#include "QORUnFoldedAeroReportLaw.h"
#include "Topology/Body.h"

class QORMathBox;

/// Measures of wires, and points that answer to each other on two of them.
class QORExport QORUnFoldedAeroToolkitUtilities {
 public:
  static long CalcWireLength(QORBody* iWire, double& ioLength);  // adds it to what is given
  static void MaxWireCurvature(QORBody* iWire, double& oCurvature, const QORTopData& iData);
  static long DistanceTo(const QORMathBox& iBox1, const QORMathBox& iBox2, double& oDistance);  // of their middles
  /// At the same share of the same edge, with the plane square to the first wire there. Both are the caller's.
  static long FindEquivalentPointOnWire(QORGeoFactory* iFactory, QORBody* iWire1, QORBody* iWire2,
                                        QORUnFoldedVertex* iVertex1, QORBody*& oPlane, QORUnFoldedVertex*& oVertex2,
                                        const QORTopData& iData);
  static long ExtractPointListFromMacroPoint(QORListPtrQORPoint& ioPoints, QORMacroPoint* iMacroPoint);

  // Images of what ends on an edge of one shell end on the border of the other one, laid on the support, when that is
  // as near as twice the resolution. Else they stay as they were.
  static long FollowTopologicalInformationsForVertex(QORGeoFactory* iFactory, QORBody* iPoint, QORBody*& ioImage,
                                                     QORBody* iStartShell, QORBody* iTargetShell, QORBody* iSupport,
                                                     const QORTopData& iData);
  /// Both ends of an open wire, whose image is given by points: a set for each edge, and whether it runs with the wire,
  /// 1, or against it, -1. The last set that counts is named, from 1.
  static long FollowTopologicalInformations(QORGeoFactory* iFactory, QORBody* iWire, QORBody* iStartShell,
                                            QORBody* iTargetShell, QORBody* iSupport,
                                            QORListPtrQORMathSetOfPointsND& ioSets, const QORRawCollint& iOrientations,
                                            int iLastIndex, const QORTopData& iData);
  /// One end of one set, as the wire runs. It stays, too, when the border passes nearer to another of its points.
  static long CreateVertexEdgeTopoConnection(QORGeoFactory* iFactory, QORBody* iBorder, QORBody* iSupport,
                                             QORListPtrQORMathSetOfPointsND& ioSets, const QORRawCollint& iOrientations,
                                             int iSetIndex, int iAtEnd, const QORTopData& iData);
  static long CreateVertexOnNearestEdge(QORGeoFactory* iFactory, QORBody* iBorder, QORBody* iSupport, QORBody*& ioPoint,
                                        const QORTopData& iData);
};
