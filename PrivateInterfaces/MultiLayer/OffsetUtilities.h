#pragma once
// Geometry that all operators for layers need.
#include "Base/CellLists.h"
#include "Base/Collection.h"
#include "Base/TopData.h"
#include "Geometry/Parameters.h"
#include "Maths/PointVector.h"

class QORCurve;
class QORMLOFaceLayeringInfo;
class QORMLOLayerInfoForMLR;
class QORMultiLayerOffsetOpe;
class QORSurface;

struct QORMLOTessellationParameters {
  double _Resolution = 1;     // length scale of the model
  double _MaxStep = 5;        // longest piece
  double _StepLength = 0.25;  // of a short curve
  double _SagFactor = 0.01;   // largest distance of a piece from the curve
  double _Tolerance = 0.001;  // when lengths are compared
};

class QORExport QORMultiLayerOffsetUtilities {
 public:
  // 0, or E_FAIL.
  /// Two edges that share one vertex: 2 when they go on smoothly there, 1 at a corner.
  static long EvalEdgeEdgeContinuity(QOREdge* iFirst, QOREdge* iSecond, short& oContinuity, QORVertex** oVertex = 0);
  /// Whether two faces turn by no more than the angle across their edge at a place.
  static long EvalFaceFaceContinuityOnEdgeAtPoint(const QORCrvParam& iPlace, QOREdge* iEdge, QORFace* iFirst,
                                                  QORFace* iSecond, double iAngle, const QORTopData& iData,
                                                  unsigned char& oIsContinuous);
  static long GetEdgeParamFromPCurveParam(const QORCrvParam& iParam, QOREdge* iEdge, QORFace* iFace,
                                          QORCrvParam& oParam);

  /// A frame on a surface: along one of its directions, its normal, and across. Unit vectors.
  static void GetPointSurfaceVectors(QORSurface* iSurface, const QORSurParam& iPlace, unsigned char iAlongU,
                                     QORMathVector& oTangent, QORMathVector& oNormal, QORMathVector& oBinormal);
  /// Offset vectors along an edge between those at its ends: each keeps its place in the frames of the face. Where
  /// their lengths differ by more than 0.1 they change smoothly.
  static void InterpolatePointsOffsetOnEdge(QOREdge* iEdge, QORFace* iFace, const QORMathVector& iStart,
                                            const QORMathVector& iEnd, const QORListValQORCrvParam& iPlaces,
                                            QORListValQORMathVector& ioOffsets);
  static void TessellateCurve(QORSoftwareConfiguration* iConfiguration, QORCurve* iCurve, const QORCrvLimits& iLimits,
                              const QORMLOTessellationParameters& iParameters, QORListValQORMathPoint& ioPoints,
                              QORListValQORCrvParam& ioPlaces);

  /// Faces that behave like fillets for an offset: they bend more tightly than a reference radius less the value, and
  /// turn. The radius is that of the pilot, 15, unless it is given, or 3/4 of a size. Input edges tell across which
  /// direction a face is looked at. Traces: the edges along such faces, appended.
  static void ComputeConceptFilletFaces(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                        QORBody* iBody, const double& iValue, QORListPtrQORFace& oFaces,
                                        const double* iRadius = 0, const double* iSize = 0,
                                        const QORListPtrQOREdge* iEdges = 0, QORListPtrQOREdge* ioTraces = 0);

  // For debugging: what lies on each face, hung on the faces, and shown as thick bodies.
  static void CreateFaceLayeringDebugAttributes(const std::vector<QORMLOLayerInfoForMLR>& iLayers,
                                                const std::vector<QORMLOFaceLayeringInfo>& iFaces);
  /// A place on the body to name the faces on which an operator is to run for a fault to be found.
  static void CreateIssueIsolationDebugAttributes(QORBody* iBody, QORMultiLayerOffsetOpe* iOperator);
  /// Null when no face carries such an attribute.
  static QORBody* CreateFaceLayeringDebugBodyForAllFaces(QORBody* iBody, QORGeoFactory& iFactory,
                                                         QORSoftwareConfiguration* iConfiguration);
  static void CreateFaceLayeringDebugBodiesForOneFace(QORFace* iFace, QORBody* iBody, QORGeoFactory& iFactory,
                                                      QORSoftwareConfiguration* iConfiguration,
                                                      QORListPtrQORBody& ioBodies);
  /// Null when the face cannot be thickened by so much.
  static QORBody* CreateFaceLayeringDebugBodyForOneFaceAndOneLayer(QORBody* iFace, double iOffset);
};
