#pragma once
// Tools for the lines of bent sheets that hold a factory for what they make. Results are negative when nothing could be
// made; then outputs are null. Bodies that are made belong to the caller.
#include "Base/Collection.h"
#include "Base/TopData.h"
#include "Geometry/Factory.h"
#include "Maths/PointSets.h"
#include "Topology/Body.h"

class QORPGMUnFoldedAeroDataTransfo;

/// Points on wires.
class QORExport QORPGMUnFoldedAeroTopoEval {
 public:
  /// Where a point lies on a wire.
  struct WireParm {
    QOREdgeCurve* EdgeCurve = nullptr;
    QORCrvParam Param;
    short EdgeOrientation = 1;   // of the edge in the wire
    short CurveOrientation = 1;  // of the curve in the edge
  };

  virtual ~QORPGMUnFoldedAeroTopoEval() = default;
  virtual long GetSupportGeoFromVertexOnCurve(QORBody* iWire, QORBody* iPoint, WireParm& oParm) const = 0;
  virtual long SetBuildParams(QORGeoFactory* iFactory, const QORTopData& iData) = 0;
};

/// Points at lengths along sections, and curves through points.
class QORExport QORPGMUnFoldedAeroGeomTools {
 public:
  enum SensReport { SensUndefined = 0, SensStretch = 1, SensShrink = 2 };  // lengths over or times the cosine

  virtual ~QORPGMUnFoldedAeroGeomTools() = default;
  virtual long SetBuildParams(QORGeoFactory* iFactory, const QORTopData& iData) = 0;
  virtual QORBody* Create3DPoint(const QORMathPoint& iPoint) = 0;
  virtual QORBody* Create3DPoint(const double* iCoordinates) = 0;

  // ------------------------------------------------------------- compensation
  /// Sections are turned about a direction by an angle that may change along the wire. Without parameters two angles
  /// hold at its ends.
  virtual long CreateAngleLawOnWire(const QORRawColldouble& iParameters, const QORRawColldouble& iAngles,
                                    QORBody* iWire, const QORMathDirection& iDirection) = 0;
  /// Along the section of the shell at a point of the wire. The direction, when given, chooses the side and becomes the
  /// way that was taken; else the point must lie at an end of the section: elsewhere no point is made.
  virtual long CreatePtAtLengthFromWire(QORBody* iShell, QORBody* iWire, QORBody* iPoint, QORMathVector* ioDirection,
                                        SensReport iSense, double iLength, QORBody*& oPoint) = 0;

  // ------------------------------------------------------------- points that answer to each other
  /// Places on the circle through three points, as angles from the second one; on a line, as lengths.
  virtual long EvalInterpolation(const QORMathPoint& iA, const QORMathPoint& iB, const QORMathPoint& iC,
                                 const QORMathPoint* iD, QORMathPoint& oCenter, double& oA, double& oB, double& oC,
                                 double& oD) const = 0;
  virtual long EvalDirectionFromPoints(const QORMathPoint& iA, const QORMathPoint& iB, const QORMathPoint& iC,
                                       QORMathDirection& oAtA) const = 0;
  /// Carries a point near three others to where it lies near their images.
  virtual long InterpolationFunction(const QORMathPoint iFrom[3], const QORMathPoint& iPoint, const QORMathPoint iTo[3],
                                     QORMathPoint& oPoint) const = 0;
  virtual long FindEquivalentPointByInterpolation(const QORMathSetOfPointsND& iFrom, const QORMathSetOfPointsND& iTo,
                                                  int& ioLow, int& ioHigh, const QORMathPoint& iPoint,
                                                  QORMathPoint& oPoint) const = 0;

  // ------------------------------------------------------------- curves through points
  virtual bool IsLookLikeLinear(const QORMathSetOfPointsNDTwoTangents& iPoints) const = 0;
  /// Constraints: 0 free, 1 tangent, 3 both derivatives imposed.
  virtual long Interpolation(const QORMathSetOfPointsND& iPoints, const QORMathSetOfPointsND& iFirst,
                             const QORMathSetOfPointsND& iSecond, const QORMathSetOfPointsND& iConstraints,
                             QORCurve*& oCurve) = 0;
  /// The same as an edge.
  virtual long Interpolation(const QORMathSetOfPointsND& iPoints, const QORMathSetOfPointsND& iFirst,
                             const QORMathSetOfPointsND& iSecond, const QORMathSetOfPointsND& iConstraints,
                             QOREdge*& oEdge) = 0;
  /// The smooth curve through points that were found one after the other, with the tangents at its ends. Single spikes
  /// are taken out of the set first; small ways back are told by their positions. When the transfer leads to a plane
  /// shell, a line or an arc takes the place of a curve that is one: reversed where it begins at the other end. The gap
  /// is the farthest that the curve strays from the polyline.
  virtual long InterpolateSetOfPoints(QORMathSetOfPointsNDTwoTangents& ioPoints, QORCurve*& oCurve,
                                      unsigned char& oReversed, QORRawCollint& oTwists, double& oMaxGap,
                                      const QORPGMUnFoldedAeroDataTransfo* iData = nullptr) = 0;
  /// The smooth curve that is straight where the points are, from break to break. Negative also when there is a curve:
  /// only that tells.
  virtual long NewInterpolateSetOfPoints(const QORMathSetOfPointsNDTwoTangents& iPoints, QORMathSetOfPointsND& ioBreaks,
                                         QORCurve*& oCurve) = 0;
  /// Derivatives that keep straight pieces straight; pieces end at the breaks.
  virtual long RecognizeLineAndFixFirstAndSecondDerivatives(const QORMathSetOfPointsND& iPoints,
                                                            QORMathSetOfPointsND& ioBreaks,
                                                            QORMathSetOfPointsND& oFirst, QORMathSetOfPointsND& oSecond,
                                                            QORMathSetOfPointsND& oConstraints, double iLength) = 0;
  /// One smooth edge through points that were found one after the other: repeated ones and small steps back are left
  /// out, and told by their position; its ends are exact.
  virtual long LissageNew(const QORMathSetOfPointsNDTwoTangents& iPoints, QORBody*& oWire, QORRawCollint& oTwists,
                          double iMergeTolerance = 0) = 0;
};
