#pragma once
#include "AutoMidSurface/Objects.h"
#include "Geometry/Parameters.h"
#include "Geometry/Points.h"
#include "Maths/PointVector.h"

class QORCurve;
QORDeclareListPtr(QORMathPoint);

/// How edges of the part lie to each other: angles, distances, chains, and how the matter turns between faces. What
/// these need for themselves, they remove again. Lists that they give out are the caller's to delete.
class QORExport QORAutoMidSurfaceGeoUtil {
 public:
  using Context = QORkyvAutoMidSurfaceContext;

  // Between the two faces of an edge of the part, through the matter: folded angles lie in 0 (sharp as a knife) … pi.
  static long ComputeEdgeAngle(Context* iContext, QOREdge* iEdge, double& oAngle);  // not folded
  static long ComputeMaxEdgeAngle(Context* iContext, const QORListPtrQOREdge& iEdges, double& oAngle);
  /// How far walls of a thickness go on past their corner in the sharpest of the edges. S_FALSE and no distance when
  /// none is acute, or faces run on smoothly.
  static long ComputeMinEdgeAngle(Context* iContext, const QORListPtrQOREdge& iEdges, double iThickness,
                                  double& oDistance);
  static long ComputeMinEdgeAngleOfArcs(Context* iContext, const QORListPtrQORAutoMidSurfaceArc& iArcs,
                                        double iThickness, double& oDistance);  // of their edges

  // Distances.
  /// E_FAIL and 0 when the bodies touch.
  static long ComputeDistance(Context* iContext, QORBody* iOne, QORBody* iOther, double& oDistance, int = 2, int = 2);
  static long ComputeDistance(Context* iContext, QORBody* iOne, QORBody* iOther, double& oDistance,
                              QORMathPoint& oOnOne, QORMathPoint& oOnOther, QORCell** oCellOfOne = 0,
                              QORCell** oCellOfOther = 0);
  static long ComputeDistanceBetweenFaces(Context* iContext, const QORListPtrQOREdge& iOnes,
                                          const QORListPtrQOREdge& iOthers, double& oDistance);  // of their borders
  static long ProjectPointOnCurve(Context* iContext, const QORMathPoint& iPoint, QORCurve* iCurve, QORMathPoint& oFoot,
                                  const QORCrvLimits* iLimits = 0);
  static long ComputeBarycenter(const QORListPtrQORMathPoint& iPoints, QORMathPoint* oPoint);
  static long ComputeBarycenter(const QORListPtrQORPoint& iPoints, QORMathPoint* oPoint);
  static long ComputeBarycenter(const QORListValQORMathPoint& iPoints, QORMathPoint& oPoint);
  /// On an edge, square to it and into the face.
  static long ComputeDirectionInFaceAtEdge(Context* iContext, const QORCrvParam& iPlace, QOREdge* iEdge, QORFace* iFace,
                                           QORMathPoint& oPoint, QORMathVector& oDirection);

  // Chains: edges in a row, each sharing a vertex with the next one.
  static long SortEdgesByConnexity(const QORListPtrQOREdge& iEdges,
                                   QORListPtrQOREdge& ioChain);  // E_FAIL: more than one
  /// Face i belongs to edge i, and moves with it.
  static long SortEdgesAndFacesByConnexity(const QORListPtrQOREdge& iEdges, const QORListPtrQORFace& iFaces,
                                           QORListPtrQOREdge& ioChain, QORListPtrQORFace& ioFaces);
  static long SortEdgesAndGetExtremities(const QORListPtrQOREdge& iEdges, QORListPtrQOREdge& oChain,
                                         QORListPtrQORVertex& oEnds);
  static long GetChainEndVertices(const QORListPtrQOREdge& iChain, QORVertex*& oStart, QORVertex*& oEnd);
  static long GroupEdgesByConnexity(const QORListPtrQOREdge& iEdges, QORListPtrListPOfQOREdge& ioChains);
  /// S_OK when the edges run along each other, no farther apart than a distance and on this share of one of them at
  /// least; S_FALSE when not.
  static long ComputeEdgesConnection(Context* iContext, const QORListPtrQOREdge& iOnes,
                                     const QORListPtrQOREdge& iOthers, double* oMeanDistance = 0,
                                     const double* iMaxDistance = 0, const double* iMinRatio = 0);
  /// The chains of both that do so; position i of one list goes with position i of the other.
  static long FindConnectedEdgeGroups(Context* iContext, const QORListPtrQOREdge& iOnes,
                                      const QORListPtrQOREdge& iOthers, double iMaxDistance,
                                      QORListPtrListPOfQOREdge& ioChainsOfOnes,
                                      QORListPtrListPOfQOREdge& ioChainsOfOthers);

  // How the matter turns from one chain of faces to another: values of QORAutoMidSurfaceArc::EquivalentConvexity.
  enum { Undetermined = 0, Concave = 1, Convex = 2, FreeForm = 3, Ambiguous = 4 };
  /// Face i is that beside edge i. Between faces that look away from each other only fillets tell.
  static long ComputeConvexity(Context* iContext, const QORListPtrQOREdge& iEdges1, const QORListPtrQORFace& iFaces1,
                               const QORListPtrQOREdge& iEdges2, const QORListPtrQORFace& iFaces2, int& oConvexity,
                               const QORListPtrQORFace* iFillets = 0, bool iAreSidesClose = false,
                               short* oIsStep = 0);  // free form, but the one side lies above the other
  /// Puts both sides in order, and makes them run the same way.
  static long AlignEdgeChains(Context* iContext, QORBody* iBody, QORListPtrQOREdge ioEdges[2],
                              QORListPtrQORFace ioFaces[2]);
  static long AreAllFillets(Context* iContext, const QORListPtrQORFace& iFaces, short& oYes);
  static long ComputeEdgesConvexity(Context* iContext, const QORListPtrQOREdge& iEdges, int& oConvexity);
};
