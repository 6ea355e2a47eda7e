#pragma once
// Points and planes on wires and sections of shells. Results are negative when nothing could be made; then outputs are
// null. Bodies that are made belong to the caller.
#include "QORUnFoldedAeroReportLaw.h"
#include "QORUnFoldedAeroTools.h"
#include "UnFoldedAero/TopoEval.h"

class QORExport QORUnFoldedAeroGeomTools : public QORPGMUnFoldedAeroGeomTools {
 public:
  ~QORUnFoldedAeroGeomTools() override;
  long SetBuildParams(QORGeoFactory* iFactory, const QORTopData& iData) override;
  QORBody* Create3DPoint(const QORMathPoint& iPoint) override;
  QORBody* Create3DPoint(const double* iCoordinates) override;
  long CreateAngleLawOnWire(const QORRawColldouble& iParameters, const QORRawColldouble& iAngles, QORBody* iWire,
                            const QORMathDirection& iDirection) override;
  long CreatePtAtLengthFromWire(QORBody* iShell, QORBody* iWire, QORBody* iPoint, QORMathVector* ioDirection,
                                SensReport iSense, double iLength, QORBody*& oPoint) override;
  long EvalInterpolation(const QORMathPoint& iA, const QORMathPoint& iB, const QORMathPoint& iC, const QORMathPoint* iD,
                         QORMathPoint& oCenter, double& oA, double& oB, double& oC, double& oD) const override;
  long EvalDirectionFromPoints(const QORMathPoint& iA, const QORMathPoint& iB, const QORMathPoint& iC,
                               QORMathDirection& oAtA) const override;
  long InterpolationFunction(const QORMathPoint iFrom[3], const QORMathPoint& iPoint, const QORMathPoint iTo[3],
                             QORMathPoint& oPoint) const override;
  long FindEquivalentPointByInterpolation(const QORMathSetOfPointsND& iFrom, const QORMathSetOfPointsND& iTo,
                                          int& ioLow, int& ioHigh, const QORMathPoint& iPoint,
                                          QORMathPoint& oPoint) const override;
  bool IsLookLikeLinear(const QORMathSetOfPointsNDTwoTangents& iPoints) const override;
  long Interpolation(const QORMathSetOfPointsND& iPoints, const QORMathSetOfPointsND& iFirst,
                     const QORMathSetOfPointsND& iSecond, const QORMathSetOfPointsND& iConstraints,
                     QORCurve*& oCurve) override;
  long Interpolation(const QORMathSetOfPointsND& iPoints, const QORMathSetOfPointsND& iFirst,
                     const QORMathSetOfPointsND& iSecond, const QORMathSetOfPointsND& iConstraints,
                     QOREdge*& oEdge) override;
  long InterpolateSetOfPoints(QORMathSetOfPointsNDTwoTangents& ioPoints, QORCurve*& oCurve, unsigned char& oReversed,
                              QORRawCollint& oTwists, double& oMaxGap,
                              const QORPGMUnFoldedAeroDataTransfo* iData = nullptr) override;
  long NewInterpolateSetOfPoints(const QORMathSetOfPointsNDTwoTangents& iPoints, QORMathSetOfPointsND& ioBreaks,
                                 QORCurve*& oCurve) override;
  long RecognizeLineAndFixFirstAndSecondDerivatives(const QORMathSetOfPointsND& iPoints, QORMathSetOfPointsND& ioBreaks,
                                                    QORMathSetOfPointsND& oFirst, QORMathSetOfPointsND& oSecond,
                                                    QORMathSetOfPointsND& oConstraints, double iLength) override;
  long LissageNew(const QORMathSetOfPointsNDTwoTangents& iPoints, QORBody*& oWire, QORRawCollint& oTwists,
                  double iMergeTolerance = 0) override;

  // ------------------------------------------------------------- on wires and shells
  static long Bracket(const QORMathSetOfPointsND& iSet, int iCoordinate, double iValue, int& oIndex, double iTolerance);
  static long CreatePlaneNrmlToCrvPnt(QORGeoFactory* iFactory, QORBody* iWire, QORBody* iPoint, QORBody*& oPlane,
                                      const QORTopData& iData);
  static QORBody* CreatePointBodyFromVertex(QORGeoFactory* iFactory, QORVertex* iVertex);  // holds that very vertex
  static long CreatePointOnWire(QORGeoFactory* iFactory, QORBody* iWire, QORBody* iOrigin, QORBody*& oPoint,
                                double iLength, const QORTopData& iData);
  /// Along the section of a shell at a point of a wire, square to it: from there, or from where the cutter crosses the
  /// section when that is another body. The direction, when given, chooses the side and becomes the way that was taken;
  /// else the section must begin or end there.
  static long CreatePointOnWireWithVector(QORGeoFactory* iFactory, QORBody* iShell, QORBody* iCutter, QORBody* iWire,
                                          QORBody* iPoint, QORMathVector* ioDirection, double iLength, QORBody*& oPoint,
                                          const QORTopData& iData);
  static long CreatePointOnWireWithVector(QORGeoFactory* iFactory, QORBody* iShell, QORBody* iWire, QORBody* iPoint,
                                          QORMathVector* ioDirection, double iLength, QORBody*& oPoint,
                                          const QORTopData& iData) {
    return CreatePointOnWireWithVector(iFactory, iShell, iWire, iWire, iPoint, ioDirection, iLength, oPoint, iData);
  }
  static long EvalPointLyingOnWire(QORBody* iPoint, QORBody* iWire, QOREdge*& oEdge, QORCurve*& oCurve,
                                   QORCrvParam& oParam);
  static long EvalPointLyingOnWire(const QORUnFoldedVertex* iVertex, QORBody* iWire, QOREdge*& oEdge, QORCurve*& oCurve,
                                   QORCrvParam& oParam);
  /// The face of the shell on which the wire lies there, the first one where it runs along an edge of the shell.
  static long EvalPointLyingOnWireLyingOnShell(QORBody* iPoint, QORBody* iWire, QORBody* iShell, QORFace*& oFace,
                                               QORSurface*& oSurface, QORSurParam& oParam);
  /// A direction across a wire on a shell, given halfway along it, as it is at another point. The flag: it lies in the
  /// shell.
  static long EvalVectorialProductOnNewPoint(QORBody* iWire, QORBody* iShell, QORBody* iPoint, QORMathVector& ioVector,
                                             unsigned char& oInShell, const QORTopData& iData);
  /// Both directions of a transfer at a point or the start of a wire, and whether they lie in their shells. When one
  /// does not, the first is found as without a law.
  static long ReEvaluateMAPVector(QORBody* iWireA, QORBody* iWireB, QORUnFoldedAeroReportLaw* iLaw, QORBody* iShellB,
                                  QORBody* iShellA, QORBody* iPoint, QORMathVector& ioVectorB, QORMathVector& ioVectorA,
                                  unsigned char& oStable, const QORTopData& iData);
  /// The first direction only, at the place nearest to the one on the other wire. One normal serves for its whole
  /// shell. It stays as it is where the point is none.
  static long ReEvaluateMAPVector(QORBody* iWireA, QORBody* iWireB, QORBody* iShellB, QORBody* iPoint,
                                  QORMathVector& ioVectorB);
  /// Closer where the edge bends more.
  static long ExtractPointFromEdge(QOREdge* iEdge, QORMathSetOfPointsND& oPoints, QORMathSetOfPointsND& oParams,
                                   const QORTopData& iData, unsigned char iFollowEdge);
  static long GetMathPoint(QORBody* iPoint, QORMathPoint& oPoint);
  static long GetVertex(const QORBody* iPoint, QORVertex*& oVertex);
  static long GetWire(const QORBody* iBody, QORWire*& oWire);
  /// One wire of the section: the one nearest to the reference, or without it to the origin of the plane. Unless
  /// nearest is asked for, it must reach it, and may be none. Of a section without wires the nearest is its first
  /// point.
  static long IntersectPlaneShell(QORGeoFactory* iFactory, QORBody* iPlane, QORBody* iShell, QORBody*& oSection,
                                  const QORTopData& iData, QORBody* iReference, unsigned char iNearest);
  /// The crossing nearest to the origin of the plane.
  static long IntersectPlaneWire(QORGeoFactory* iFactory, QORBody* iPlane, QORBody* iWire, QORBody*& oPoint,
                                 const QORTopData& iData);
  /// The nearest point of a wire, unless that is one of its ends. Else, and of a point, none.
  static long NoProjectionButDistanceMin(QORGeoFactory* iFactory, QORBody* iPoint, QORBody* iWire, QORBody*& oPoint,
                                         const QORTopData& iData);
  static long LengthPtPtAlongWire(QORBody* iFrom, QORBody* iTo, QORBody* iWire, double& oLength);  // signed
  /// From the point to where another body crosses the wire, once; the vector leads from there to the point.
  static long LengthWirePtAlongWire(QORGeoFactory* iFactory, QORBody* iWire, QORBody* iPoint, QORBody* iCrossing,
                                    QORMathVector& oVector, double& oLength, const QORTopData& iData);
  /// Positions of points that a set passes on a small way back; a larger one raises an error.
  static void IsSetOfPointTwisted(QORGeoFactory* iFactory, const QORMathSetOfPointsND& iPoints,
                                  QORRawCollint& ioTwists);

 private:
  bool SwitchCurveToCanonic(QORCurve*& ioCurve, const QORPGMUnFoldedAeroDataTransfo& iData) const;

  QORGeoFactory* _factory = nullptr;
  QORTopData _data;
  QORLaw* _angles = nullptr;
  QORBody* _lawWire = nullptr;
  QORMathDirection _axis;
};
