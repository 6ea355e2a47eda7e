#pragma once
// Bodies put onto shells, and what shells and wires are made of. Results are negative when nothing could be made; then
// outputs are null.
#include "Base/TopData.h"
#include "Geometry/Factory.h"
#include "Maths/LinePlaneFrame.h"
#include "Topology/Body.h"

class QORExport QORUnFoldedAeroTopoTools {
 public:
  // ------------------------------------------------------------- onto a support
  /// The closest image and what hangs together with it. A distance above 0 is a limit.
  static long GetClosestProjection(QORGeoFactory* iFactory, QORBody* iBody, QORBody* iSupport, QORBody*& oProjection,
                                   const QORTopData& iData, double iMaxDistance);
  /// The same; when asked to, with as few edges as before.
  static long ClosestProjectionWithOutAddingCells(QORGeoFactory* iFactory, QORBody* iBody, QORBody* iSupport,
                                                  QORBody*& oProjection, const QORTopData& iData, double iMaxDistance,
                                                  unsigned char iClean);
  /// Only what lies on the support within the resolution.
  static long LayDownOAU(QORGeoFactory* iFactory, QORBody* iBody, QORBody* iSupport, QORBody*& oResult,
                         const QORTopData& iData);
  static long MiddlePointOnWire(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire, QORBody*& oPoint);

  // ------------------------------------------------------------- what lies where
  /// The face at a point, which moves onto it.
  static long FindGeometricSupportFromPoint(QORGeoFactory* iFactory, const QORTopData& iData, QORMathPoint& ioPoint,
                                            QORBody* iShell, QORFace*& oFace, QORSurParam& oParam);
  static void FindGeometricSurfaceFromTopology(QORCell* iFace, QORSurface*& oSurface, QORFace*& oFace);
  /// The edges of a body on which a cell lies, or that end where it lies.
  static long FindLyingOnSupportFromBody(QORCell* iCell, QORBody* iBody, QORListPtrQORCell& ioEdges);
  static long FindBorderCellsFromBody(QORBody* iBody, QORListPtrQORCell& ioEdges);

  // ------------------------------------------------------------- larger shells
  /// A flat shell becomes its whole plane; any other grows where the wire reaches its border.
  static long ShellExtrapolation(QORGeoFactory* iFactory, QORBody* iShell, QORBody* iWire, QORBody*& oResult,
                                 const QORTopData& iData);
  static long ShellExtrapolationImpl(QORGeoFactory* iFactory, QORBody* iShell, QORBody* iWire, QORBody*& oResult,
                                     const QORTopData& iData);  // grows in any case
  /// By a tenth of its size, at most by 10. When that fails the result is the shell itself.
  static long ExtrapolSkin(QORGeoFactory* iFactory, QORBody* iShell, const QORListPtrQOREdge& iEdges, QORBody*& oResult,
                           const QORTopData& iData);
  /// Leaves the edges that do not run along a direction at either end.
  static void KeepOnlyNoTangentEdge(const QORMathVector& iDirection, QORListPtrQORCell& ioCells);
  static long BuildSurfaceOffsetApproxim(QORGeoFactory* iFactory, double iOffset, QORBody* iShell, QORBody*& oResult,
                                         const QORTopData& iData);

  // ------------------------------------------------------------- normals, planes, lines
  /// Of the first face, as it stands in the shell: of a curved one at a share of its length.
  static long GetShellMathNormal(QORBody* iShell, QORMathPoint& oPoint, QORMathDirection& oNormal, double iShare = 0.5);
  static long GetShellMathNormalAtVertex(QORBody* iShell, const QORMathPoint& iPoint, QORMathDirection& oNormal,
                                         QORMathPoint& oOnShell);
  static bool IsPlane(QORBody* iShell, QORMathPlane& oPlane);  // all faces lie in one plane
  static bool GetPlaneSurface(QORBody* iShell, QORSurface*& oSurface, double& oScale);
  static bool GetLineCurve(QORBody* iWire, QORCurve*& oCurve);  // all edges are straight
};
