#pragma once
#include "AutoMidSurface/Objects.h"
#include "Base/CellLists.h"
#include "Maths/PointVector.h"
#include "QORMidSurfaceJunctionInput.h"

class QORSkinMesh;

/// How thick a part is, and what is done to its middle once it is there: openings close or are named, all faces know
/// how thick they are.
class QORExport QORAutoMidSurfaceOpUtil {
 public:
  /// The skin looks outwards. Farther from it than the limit nothing is outside that lies beside a wall.
  static bool IsInMatter(const QORSkinMesh& iSkin, const QORMathPoint& iPoint, double iMost);

  /// The thickest wall of a solid and the average, with the faces that are rims, for certain or perhaps. 1: not all of
  /// it is walls.
  static long ComputeMaxThickness(QORkyvAutoMidSurfaceContext* iContext, QORBody* iSolid, double& oMost,
                                  double& oAverage, QORListPtrQORFace* oLateral = nullptr,
                                  QORListPtrQORFace* oCandidates = nullptr);

  /// Joins middles as the inputs say, with the edges of the result where they meet, and those where surfaces between
  /// them end. A failure when none of them could be joined.
  static long RunJunctionSolver(QORkyvAutoMidSurfaceContext* iContext, QORPersistentBody* iMiddles,
                                const QORListPtrQORMidSurfaceJunctionInput& iJunctions, QORPersistentBody*& oResult,
                                QORListPtrQORPersistentEdge& ioJunctionEdges,
                                QORListPtrQORPersistentEdge& ioLateralEdges);

  /// Borders of the middle that end inside the part, whose skin is given.
  static long ComputeTrickyEdges(QORkyvAutoMidSurfaceContext* iContext, QORBody* iMiddle, const QORSkinMesh& iSkin,
                                 QORListPtrQOREdge& oEdges);
  /// Those of some border edges; face i is that beside edge i.
  static long FilterEdgesByPositionInInput(QORkyvAutoMidSurfaceContext* iContext, QORBody* iMiddle,
                                           const QORSkinMesh& iSkin, const QORListPtrQOREdge& iEdges,
                                           const QORListPtrQORFace& iFaces, QORListPtrQOREdge& ioEdges);
  /// Names them in a warning, if there are any.
  static long CreateWarningBody(QORkyvAutoMidSurfaceContext* iContext, const QORListPtrQOREdge& iEdges);

  /// How thick the part is on a face of its middle, on average; 0: nobody knows yet.
  static double GetThickness(const QORFace* iFace);
  /// Faces that only join others, as at a step in thickness, are as thick as these.
  static long PropagateThicknessAttributes(QORBody* ioMiddle);

  // One body of pieces that touch or cross each other, with the thickness of all faces. The middle is one already: for
  // tests of the kernel's ways to one. Null when there is nothing to join.
  /// Its skins, trimmed by each other.
  static long RunTrimPieces(QORkyvAutoMidSurfaceContext* iContext, QORPersistentBody* iMiddle,
                            QORPersistentBody*& oResult);
  /// Its faces, each for itself, joined along common borders.
  static long RunJoinNonManifold(QORkyvAutoMidSurfaceContext* iContext, QORPersistentBody* iMiddle,
                                 QORPersistentBody*& oResult);

  /// Fills the openings along these border edges: where they run round one, or cut into the border of the middle. Only
  /// fills that lie as the middle should are taken. 1 and the body itself: nothing could be closed.
  static long RemoveHoles(QORkyvAutoMidSurfaceContext* iContext, QORPersistentBody* iMiddle,
                          const QORListPtrQOREdge& iEdges, const QORSkinMesh& iSkin, double iThickest,
                          QORPersistentBody*& oResult);
  /// The steps of it. Of one opening: the body with its fills, null when it stays open.
  static long RunAutoSkinFiller(QORkyvAutoMidSurfaceContext* iContext, QORPersistentBody* iMiddle,
                                const QORListPtrQOREdge& iEdges, QORPersistentBody*& oResult,
                                const QORMathPoint* iCentre = 0);  // where the faces beside it go on to
  /// Whether the faces that one body has more than the other lie in the matter: midway where it is a wall, anywhere
  /// where it is thicker than any wall.
  static bool CheckFillFacesOfHoles(QORBody* iFilled, QORBody* iBefore, const QORSkinMesh& iSkin, double iThickest);
  /// What a middle has grown by becomes one face with its neighbours, where it lies on the same surface.
  static long RunSimplify(QORkyvAutoMidSurfaceContext* iContext, QORPersistentBody* iGrown, QORBody* iBefore,
                          QORPersistentBody*& oResult);
};
