#pragma once
// Sets of cells: their borders, groups, neighbours and what they have in common. Inputs may be one cell, a list or a
// table (QORAnyCells); results are appended, each cell once, in the order of the inputs.
//
//   QORListPtrQOREdge border, inner;
//   QORGMLumoShapeUtilities::GetBorders(faces, border, &inner);
//
// Faces are connected through edges, edges through vertices.
#include "Geometry/Parameters.h"
#include "Maths/PointVector.h"
#include "Topology/AnyCells.h"
#include "Topology/Body.h"

class QORMathOBBCloud;
class QORMathStream;
class QORSoftwareConfiguration;

class QORExport QORGMLumoShapeUtilities {
 public:
  // Borders.
  /// Edges used once by the set, holes included, and the others; a face given twice counts once. ioFaces runs parallel
  /// to the border.
  static void GetBorders(const QORAnyCells& iFaces, QORListPtrQOREdge& ioBorder, QORListPtrQOREdge* ioInner = 0,
                         int = 0, QORListPtrQORFace* ioFaces = 0);
  static void GetBorderEdgeList(QORBody* iBody, QORListPtrQOREdge& ioEdges);
  static void GetFreeBorderEdges(QORBody* iBody, const QORListPtrQOREdge* iAmong, QORListPtrQOREdge& ioEdges,
                                 QORListPtrQORFace* ioFaces = 0);
  static int IsBorderVertex(QORVertex* iVertex, QORBody* iBody);
  static void GetEdgesFromInnerLoop(const QORAnyCells& iFaces, QORListPtrQOREdge& ioEdges);

  // Chains and groups. The caller deletes each list.
  /// Vertices used once: none of a closed chain, two of an open one; with the edges that end there.
  static void GetExtremities(const QORAnyCells& iEdges, QORListPtrQORVertex& ioVertices,
                             QORListPtrQOREdge* ioEndEdges = 0);
  static void GetGroupsOfConnexEdges(QORBody* iBody, const QORAnyCells& iEdges, QORListPtrListPOfQOREdge& ioGroups);
  static void GetGroupsOfConnexFaces(QORBody* iBody, const QORAnyCells& iFaces, QORListPtrListPOfQORFace& ioGroups);
  static void GetGroupsOfConnexCells(QORBody* iBody, const QORAnyCells& iCells, QORListPtrListPOfQORCell& ioGroups);
  static void GetGroupsOfSmoothConnexEdges(QORSoftwareConfiguration*, QORBody* iBody, const QORAnyCells& iEdges,
                                           QORListPtrListPOfQOREdge& ioGroups, double iAngTol = QORSmoothAngle);
  static int AreConnected(const QORAnyCells& iOnes,
                          const QORAnyCells& iOthers);  // share a cell or one that bounds both

  // Neighbours.
  /// Of edges and vertices: all faces there. Of faces: those across their edges, without the given ones.
  static void GetAdjacentFaces(QORSoftwareConfiguration*, const QORAnyCells& iCells, QORBody* iBody,
                               QORListPtrQORFace& ioFaces);
  static void GetConnectedFaces(QORBody* iBody, const QORAnyCells& iFaces, QORListPtrQORFace& ioFaces);
  static QORFace* GetAdjacentFace(QOREdge* iEdge, QORFace* iFace, QORBody* iBody);  // across; null on a free border
  static QORFace* GetOtherFace(QOREdge* iEdge, QORFace* iFace, QORBody* iBody, QORShell* iShell = 0);
  static void GetAdjacentEdges(QORSoftwareConfiguration*, const QORAnyCells& iVerticesOrEdges, QORBody* iBody,
                               QORListPtrQOREdge& ioEdges);
  /// All faces reached through smooth edges, without the given ones; barriers are not entered.
  static void GetSmoothAdjacentFaces(QORSoftwareConfiguration*, const QORAnyCells& iFaces, QORBody* iBody,
                                     QORListPtrQORFace& ioFaces, double iAngTol,
                                     const QORListPtrQORFace* iBarriers = 0);

  // Growth. The start cells come first.
  /// Through shared vertices, never across a stop; smoothly only where the chain runs on within the tolerance.
  static void PropagateEdgesAmongEdges(QORSoftwareConfiguration*, QORGeoFactory*, QORBody* iBody,
                                       const QORAnyCells& iStarts, const QORAnyCells& iAmong,
                                       QORListPtrQOREdge& ioEdges, int iUseStops, const QORListPtrQORVertex* iStops,
                                       int iSmoothOnly, const double* iAngTol);
  static void PropagateFacesAmongFaces(QORSoftwareConfiguration*, QORGeoFactory*, QORBody* iBody,
                                       const QORAnyCells& iStarts, const QORAnyCells& iAmong,
                                       QORListPtrQORFace& ioFaces, const QORListPtrQOREdge* iBarriers = 0,
                                       int iSmoothOnly = 0, const double* iAngTol = 0, void* = 0);
  static void PropagateEdge(QOREdge* iEdge, QORBody* iBody, QORListPtrQOREdge& ioEdges);  // smooth chain, both ways
  /// Groups of faces whose normals differ by no more than the angle across their edges.
  static void GetSmoothSkinsWithAnglePropagation(const QORAnyCells& iFaces, double iAngle,
                                                 QORListPtrListPOfQORFace& ioGroups);

  /// 1 all sharp, 2 all smooth, 0 mixed, none, or a free border among them.
  static int GetEdgeContinuity(QORSoftwareConfiguration*, QORBody* iBody, const QORAnyCells& iEdges, int = 0,
                               const double* iAngTol = 0);
  static long EvalNormal(QORFace* iFace, QORBody* iBody, const QORSurParam& iPlace, QORMathVector& oNormal);  // N

  // What sets have in common, and what bounds them.
  static void GetCommonEdges(const QORAnyCells& iOnes, const QORAnyCells& iOthers, QORListPtrQOREdge& ioEdges);
  static void GetCommonVertices(const QORAnyCells& iOnes, const QORAnyCells& iOthers, QORListPtrQORVertex& ioVertices);
  static void GetCommonBoundingEdges(const QORAnyCells& iOnes, const QORAnyCells& iOthers, QORListPtrQOREdge& ioEdges) {
    GetCommonEdges(iOnes, iOthers, ioEdges);
  }
  static void GetBoundingCells(const QORAnyCells& iCells, QORListPtrQORCell& ioCells);  // one dimension down
  static void GetVerticesFromEdges(const QORAnyCells& iEdges, QORListPtrQORVertex& ioVertices);
  static void GetVerticesFromFaces(const QORAnyCells& iFaces, QORListPtrQORVertex& ioVertices);
  static void GetEdgesFromFaces(const QORAnyCells& iFaces, QORListPtrQOREdge& ioEdges, int = 1);

  // The same cells in a list of another type; other kinds are left out.
  static void GetCells(const QORAnyCells& iCells, QORListPtrQORCell& ioCells);
  static void GetFaces(const QORAnyCells& iCells, QORListPtrQORFace& ioFaces);
  static void GetEdges(const QORAnyCells& iCells, QORListPtrQOREdge& ioEdges);
  static void ConvertListOfFacesToListOfCells(const QORListPtrQORFace& iFaces, QORListPtrQORCell& ioCells) {
    ioCells.Append(iFaces);
  }
  /// The same entries in any order.
  template <class List>
  static bool AreSameLists(const List& iFirst, const List& iSecond) {
    return ::AreSameLists(iFirst, iSecond);
  }
  template <class List>
  static bool AreListsEquivalent(const List& iFirst, const List& iSecond) {
    return ::AreSameLists(iFirst, iSecond);
  }

  /// A new body with all their domains: the cells are shared.
  static QORBody* CreateNewBodyByMergingBodyList(QORSoftwareConfiguration*, const QORListPtrQORBody& iBodies);
  static void ComputeOBBCloudFromCellHT(const QORCellHashTable& iCells, QORMathOBBCloud& ioCloud);
  /// The features of a body's view that hold these faces; none without a view.
  template <class View, class Manifolds>
  static void GetDeclManifolds(View* iView, const QORListPtrQORFace& iFaces, Manifolds& ioManifolds) {
    for (int i = 1; iView && i <= iFaces.Size(); i++)
      if (auto* manifold = iView->GetDeclManifold(iFaces[i])) ioManifolds.AppendUnique(manifold);
  }
};

/// The same questions with tables for results.
class QORExport QORGMTopoUtilities {
 public:
  static void GetBorders(const QORAnyCells& iFaces, QORCellHashTable& ioEdges);
  static void GetAllBoundaryEdges(const QORAnyCells& iFaces, QOREdgeHashTable& ioEdges);  // the same
  static void GetExtremities(const QORAnyCells& iEdges, QORVertexHashTable& ioVertices, void* = 0,
                             QOREdgeHashTable* ioEndEdges = 0);
  static void GetVertices(const QORAnyCells& iCells, QORVertexHashTable& ioVertices);
  static void GetFaces(const QORAnyCells& iCells, QORFaceHashTable& ioFaces);

  // One dimension down, one dimension up.
  template <class Table>
  static void GetBoundaryCells(QORCell* iCell, Table& ioCells) {
    QORListPtrQORCell cells;
    QORGMLumoShapeUtilities::GetBoundingCells(iCell, cells);
    Enter(cells, ioCells);
  }
  template <class Table>
  static void GetBoundedCells(QORCell* iCell, QORBody* iBody, Table& ioCells) {
    QORListPtrQORCell cells;
    iCell->GetBoundedCells(iBody, cells);
    Enter(cells, ioCells);
  }

  static void GetAdjacentFaces(QORSoftwareConfiguration*, const QORAnyCells& iCells, QORBody* iBody,
                               QORFaceHashTable& ioFaces);
  static void FindAdjacentFacesToFaces(QORSoftwareConfiguration* iConfiguration, QORBody* iBody,
                                       const QORAnyCells& iFaces, QORFaceHashTable& ioFaces, int = 0, int = 0) {
    GetAdjacentFaces(iConfiguration, iFaces, iBody, ioFaces);
  }
  static void GetAdjacentEdges(QORVertex* iVertex, const QORFaceHashTable& iFaces, QOREdgeHashTable& ioEdges);
  static void GetAdjacentEdges(QORVertex* iVertex, QORBody* iBody, QOREdgeHashTable& ioEdges);
  /// Shared by two of the edges or more; with iOfAll by every one of them.
  static void GetCommonVertices(const QORAnyCells& iEdges, QORVertexHashTable& ioVertices, int iOfAll = 0);
  static void GetCommonBorderVertices(const QORAnyCells& iOnes, const QORAnyCells& iOthers,
                                      QORVertexHashTable& ioVertices);  // on the borders of both sets
  static void GetSkinBorderVertices(QORBody* iBody, QORVertexHashTable& ioVertices);
  static void GetEdgesFromOuterLoop(const QORAnyCells& iFaces, QOREdgeHashTable& ioEdges);
  /// The caller deletes each group and frees the array; faces are not connected across separators.
  static void GetGroupsOfConnectedEdges(QORBody* iBody, const QORAnyCells& iEdges, QOREdgeHashTable**& oGroups,
                                        int& oCount);
  static void GetGroupsOfConnectedFaces(const QORAnyCells& iFaces, QORFaceHashTable**& oGroups, int& oCount,
                                        const QOREdgeHashTable* iSeparators = 0);
  static int AreConnected(const QORAnyCells& iOnes, const QORAnyCells& iOthers) {
    return QORGMLumoShapeUtilities::AreConnected(iOnes, iOthers);
  }

 private:
  template <class Class, class List>
  static void Enter(const QORListPtrQORCell& iCells, QORCellTable<Class, List>& ioTable) {
    for (QORCell* cell : iCells) ioTable.Insert(static_cast<Class*>(cell));
  }
  template <class Class, int Slots>
  static void Enter(const QORListPtrQORCell& iCells, QORGMList<Class, Slots>& ioList) {
    for (QORCell* cell : iCells) ioList.AppendUnique(static_cast<Class*>(cell));
  }
};

class QORExport QORGMLumoShapeMathUtilities {
 public:
  static bool AreSamePoint(void*, const QORMathPoint& iFirst, const QORMathPoint& iSecond, double iTolerance);
  static void StreamMathPointList(QORMathStream& ioStream, const QORListValQORMathPoint& iPoints);
};
