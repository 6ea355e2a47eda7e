#pragma once
// Questions about cells in their body: what they bound, how they meet, which way they look, how large they are.
//
//   QORShell* shell = QORTopTools::GetShell(body, face);
//   double angle = QORTopTools::AverageAngleComputation(edge, face, other);  // pi/2 at a square convex edge
#include <functional>
#include <memory>
#include <unordered_map>

#include "Base/TopData.h"
#include "Topology/AnyCells.h"
#include "Topology/Body.h"

class QORLaw;
class QORMath3x3Matrix;
class QORSoftwareConfiguration;

/// Orientation of each face in the shells of a body.
QORExport std::unordered_map<const QORCell*, short> QORFaceOrientations(QORBody* iBody);

class QORExport TopologicalBasic {
 public:
  static long GetBnddFaces(QOREdge* iEdge, QORBody* iBody, QORListPtrQORFace& ioFaces);
  static long GetBnddCells(QORCell* iCell, QORBody* iBody, QORListPtrQORCell& ioCells);  // one dimension up
  static void GetCommonBorderCells(QORCell* iFirst, QORCell* iSecond, int iDimension, QORListPtrQORCell& ioCells);
  /// 1 sharp, 2 smooth, as QOREdge::GetSharpness; 0 when the faces do not meet there.
  static short GetGlobalSharpness(QORSoftwareConfiguration*, QOREdge* iEdge, QORFace* iFirst, QORFace* iSecond,
                                  QORTopSharpness& ioSharpness, void* = 0, QORShell* iShell = 0);
  static long GetGeometryOn(QORVertex* iVertex, QOREdge* iEdge, QORCrvParam& oParam);
  static long GetGeometryOn(QORVertex* iVertex, QORFace* iFace, QORSurParam& oParam);
  /// 2 when the second edge continues the first one, 1 at a corner, 0 when they do not meet; the status is the same.
  static short CheckTangencyContinuity(QOREdge* iFirst, QOREdge* iSecond, QORVertex* iVertex, double& oAngle,
                                       short& oStatus, double iAngTol = QORSmoothAngle);
  /// 2 when both faces have one tangent plane at the vertex, 1 when not, 0 when one has none.
  static short CheckNormalContinuity(QORSoftwareConfiguration*, QORFace* iFirst, QORFace* iSecond, QORVertex* iVertex,
                                     double iAngTol = QORSmoothAngle);
};

class QORExport QORTopTools {
 public:
  // Shells. N is the oriented normal: face normal × orientation in the shell, into the matter of a solid.
  /// Shell of the body, or of its volumes, that holds a face or an edge; the orientation is that of a face.
  static QORShell* GetShell(QORBody* iBody, QORCell* iCell, short* ioOrientation = 0);
  /// The true number, also when there is room for fewer.
  static int GetBnddFacesOnShell(QOREdge* iEdge, QORShell* iShell, QORBody* iBody, QORFace** oFaces, int iRoom);
  static int GetBorderedFaces(QORBody* iBody, QOREdge* iEdge, QORListPtrQORFace& ioFaces, QORRawCollint* ioSides = 0,
                              int = 4);  // their number, negative when the edge is not in the body
  static void GetAllEdges(const QORAnyCells& iFaces, QORListPtrQOREdge& ioEdges);
  static void GetBorderEdges(const QORAnyCells& iFaces, QORListPtrQOREdge& ioEdges);  // used by one of the faces only
  /// N at a place, preset inside the face; without a shell in the one that holds the face.
  static long EvalNormalOnShell(QORFace* iFace, QORMathVector& oNormal, QORSurParam* iPlace = 0, QORShell* iShell = 0);
  /// N of the face at the vertex: 1 along the direction, -1 against it, 0 square to it.
  static short GetOrientationAlongDirection(QORFace* iFace, const QORMathVector& iDirection, short = 1,
                                            QORShell* iShell = 0, QORBody* iBody = 0, QORVertex* iVertex = 0,
                                            QOREdge* iEdge = 0, double iTolerance = QORSmoothAngle);

  // Angles through the matter.
  /// Mean along the edge: in (0, pi) when convex, in (-pi, 0) when concave, pi when flat. Sense: orientation × side of
  /// the first face; without it only the size counts.
  static double AverageAngleComputation(QOREdge* iEdge, QORFace* iFirst, QORFace* iSecond, int iSense = 1);
  /// At a ratio of the edge, in [0, 2 pi): pi when flat, more when concave.
  static long LocalAngleComputation(QOREdge* iEdge, QORFace* iFirst, QORFace* iSecond, double iRatio, double& oAngle);

  // Sizes and kinds.
  static long CalcLength(QORSoftwareConfiguration*, QOREdge* iEdge, int, double& oLength);
  static long Get2DExactBoundingBox(QORFace* iFace, QORSurLimits& oLimits);  // of its borders in (u, v)
  static long EvalMiddle(QOREdge* iEdge, QORMathPoint& oPoint);
  static bool IsAVUXPolyhedralTopology(QORGeometry* iCellOrBody);  // its faces have triangles in place of a surface
  static bool IsAVUXExactTopology(QORGeometry* iCellOrBody) { return !IsAVUXPolyhedralTopology(iCellOrBody); }

  // Small bodies.
  static QORBody* CreateBodyMonoWireMonoEdge(QORGeoFactory* iFactory, QOREdge* iEdge, QORBody* ioBody = 0, int = 0);
  static QORBody* CreateBodyWithTheSameTypeOf(QORCell* iCell, QORGeoFactory* iFactory, int = 1);  // empty
};
using QORPGMTopTools = QORTopTools;

// Which way a face looks.

/// +1 when the face normal points out of the matter, -1 into it, 0 when the face is in no shell of the body.
QORExport short GetFaceOriVsOutwardBodyOri(QORFace* iFace, QORBody* iBody, int = 0);
QORExport short GetSideFaceVsShell(QORDomain* iShell, QORFace* iFace);  // its orientation there, 0 = absent
class QORExport QORkyvOrientationUtil {
 public:
  static short ComputeOrientationFaceVsShell(QORFace* iFace, QORBody* iBody);
  static QORMathVector ComputeNormalVsShell(QORFace* iFace, QORBody* iBody, const QORSurParam& iPlace);  // N
};

// Borders.

/// The free edges of a shell or the end vertices of a wire; none when it is closed.
class QORExport BoundingOfDomain {
 public:
  explicit BoundingOfDomain(QORDomain* iDomain) : _domain(iDomain) {}
  int Run();
  void GetCells(QORListPtrQORCell& ioCells) const { ioCells.Append(_cells); }

 private:
  QORDomain* _domain;
  QORListPtrQORCell _cells;
};
/// A body of one wire for each boundary loop, of the body's own edges, the shell on their left; null when it is closed.
/// Where more than two faces meet at the border, wires end.
QORExport QORBody* QORGetBoundingWires(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
QORExport void GetInternalEdgesOfShellBody(QORBody* iBody, QORListPtrQOREdge& ioEdges);  // between two faces and more
QORExport void GetBorderEdgesOnVertex(QORSoftwareConfiguration*, QORVertex* iVertex, QORBody* iBody,
                                      QORListPtrQOREdge& ioEdges, int = 0);

// At a vertex or an edge.

/// Edges and faces round a vertex, in turning order, with the shell of each face.
class QORExport QORRadialIterator {
 public:
  QORRadialIterator(QORVertex* iVertex, QORBody* iBody);
  QORCell* Next(short* oOrientation = 0, QORShell** oShell = 0);  // null at the end

 private:
  QORBody* _body;
  std::unique_ptr<QORCellIterator> _cells;
};
QORExport QORRadialIterator* CreateRadialIterator(QORVertex* iVertex, QORBody* iBody, const QORTopData& iData);
/// 1 at a convex corner of the face, -1 at a re-entrant one, 0 straight on or when the edges do not meet there; the
/// byte tells whether they do.
QORExport int ComputeVertexConvexityInFace(QORSoftwareConfiguration*, QORVertex* iVertex, QOREdge* iEdge,
                                           QOREdge* iNext, QORLoop* iLoop, QORFace* iFace, unsigned char& oFound,
                                           int = 1);
QORExport QORVertex* GetOtherVertex(QOREdge* iEdge, QORVertex* iVertex);  // the other end; null when it is no end
/// Largest distance between the ends of the edges that meet there.
QORExport double ComputeGapOnVertex(QORVertex* iVertex, QORSoftwareConfiguration*);
QORExport double GetSquareMinDist(QORVertex* iVertex, QORCell* iCell);
/// Angle between N of both faces at a place of their edge; sense > 0 when they continue each other, < 0 folded back.
QORExport long EvalLocalAngle(QOREdge* iEdge, const QORCrvParam& iPlace, QORFace* iFirst, QORFace* iSecond,
                              double& oAngle, double& oSense);

// Wires.

class QORExport QORWireAnalysis {
 public:
  explicit QORWireAnalysis(QORDomain* iWire, QORLaw* = 0, int = 0, QORSoftwareConfiguration* = 0) : _wire(iWire) {}
  int IsG1(double iAngTol) const;  // 1 when nothing in it, the closing joint included, turns by more

 private:
  QORDomain* _wire;
};

class QORExport WireUtilities {
 public:
  /// Null when the domain, or the edges in this order, are no wire.
  static WireUtilities* CreateWireUtilities(QORDomain* iWire, QORVertex*, QORGeoFactory*, QORSoftwareConfiguration*);
  static WireUtilities* CreateWireUtilities(const QORListPtrQOREdge& iEdges, const QORRawCollint& iOrientations, int,
                                            QORGeoFactory*, QORSoftwareConfiguration*);
  double GetLength() const;

 private:
  QORListPtrQOREdge _edges;
};

// Evaluation.

class QORExport QORTopMathEvalToolKit {
 public:
  QORTopMathEvalToolKit(QORGeoFactory*, QORSoftwareConfiguration*) {}
  QORTopMathEvalToolKit(QORGeoFactory*, const QORTopData&) {}
  long EvalNormalOnEdge(QORFace* iFace, QOREdge* iEdge, const QORCrvParam& iPlace, QORMathVector& oNormal) const;
  long EvalPlaceOnEdge(QORFace* iFace, QOREdge* iEdge, const QORCrvParam& iPlace, QORSurParam& oPlace) const;
  long EvalTangent(QOREdge* iEdge, const QORCrvParam& iPlace, QORMathVector& oTangent) const;
  long GetTangentOnEdgeFromVertex(QOREdge* iEdge, QORVertex* iVertex, QORMathVector& oTangent, int = 0) const;  // away
};

/// 1 when the surface folds within the face, or the border of the face crosses itself.
QORExport int IsTwistedFace(QORFace* iFace, unsigned char, QORSoftwareConfiguration*, unsigned char);

/// Size, centre and inertia of a cell or a body, measured when asked for.
class QORExport QORDynMassProperties3D {
 public:
  virtual ~QORDynMassProperties3D();
  double GetLength() const;                           // of all edges, each once
  double GetArea() const;                             // of all faces, each once
  double GetVolume() const;                           // 0 of open shells
  void GetCenter(QORMathPoint& oCentre) const;        // of the matter, else of the faces, else of the edges
  void GetInertia(QORMath3x3Matrix& oInertia) const;  // of the same, about the centre

 private:
  friend QORExport QORDynMassProperties3D* QORDynCreateMassProperties3D(const QORTopData&, QORGeometry*);
  struct Work;
  explicit QORDynMassProperties3D(Work* iWork);
  std::unique_ptr<Work> _work;
};
/// The caller deletes it; null when there is nothing to measure.
QORExport QORDynMassProperties3D* QORDynCreateMassProperties3D(const QORTopData& iData, QORGeometry* iCellOrBody);
inline QORDynMassProperties3D* QORVUXDynCreateMassProperties3D(const QORTopData& iData, QORGeometry* iCellOrBody) {
  return QORDynCreateMassProperties3D(iData, iCellOrBody);
}

class QORExport QORGeoFilterUtils {
 public:
  /// False only when the bodies surely lie apart.
  static bool IsIntersectionPossible(QORSoftwareConfiguration*, QORBody* iFirst, QORBody* iSecond);
};
