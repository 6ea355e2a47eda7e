#pragma once
#include <unordered_map>

#include "AutoMidSurface/Objects.h"
#include "Topology/AnyCells.h"

/// Measures of cells, kept for the run that owns this object, and questions on sets of cells.
class QORExport QORAutoMidSurfaceTopoUtil {
 public:
  void SetContext(QORkyvAutoMidSurfaceContext* iContext) { _Context = iContext; }

  // Each cell is measured once.
  double ComputeFaceArea(QORFace* iFace);
  double ComputeEdgeLength(QOREdge* iEdge);
  long ComputeArea(const QORListPtrQORFace& iFaces, double& oArea);
  /// For faces whose area is known already.
  void KeepFaceArea(QORFace* iFace, double iArea) { _FaceAreaCache[iFace->GetPersistentTag()] = iArea; }

  // The same for once.
  static double ComputeFaceArea(QORkyvAutoMidSurfaceContext* iContext, QORFace* iFace);
  static long ComputeArea(QORkyvAutoMidSurfaceContext* iContext, const QORListPtrQORFace& iFaces, double& oArea);
  static long ComputeArea(QORkyvAutoMidSurfaceContext* iContext, QORBody* iBody, double& oArea);

  /// The border of some faces: their outer edges, and those of holes that a single face surrounds. Both lists are
  /// replaced.
  static long ComputeBorderEdges(const QORListPtrQORFace& iFaces, QORListPtrQOREdge& oOuter, QORListPtrQOREdge& oInner);
  /// Looks at all edges of a body side by side: the next question is answered from there.
  void KeepSharpness(QORBody* iBody);
  /// How its two faces meet: 1 sharp, 2 smooth, 0 when they are not two.
  static int ComputeEdgeSharpness(QORkyvAutoMidSurfaceContext* iContext, QOREdge* iEdge, QORBody* iBody);
  /// Some border edges of a skin, and all others of the holes that they belong to.
  static long ComputeListOfEdgesToFollow(QORBody* iBody, const QORListPtrQOREdge& iEdges, QORListPtrQOREdge& oEdges);
  /// Those that touch both a face of the one set and one of the other.
  static void GetCommonAdjacentFaces(const QORListPtrQORFace& iAmong, const QORListPtrQORFace& iOnes,
                                     const QORListPtrQORFace& iOthers, QORListPtrQORFace& ioFaces);

  static QORBody* CreateBodyFromCells(QORkyvAutoMidSurfaceContext* iContext, const QORListPtrQORCell& iCells);
  /// S_FALSE: none of them lies in the body.
  static long CreatePersistentEdges(QORkyvAutoMidSurfaceContext* iContext, const QORListPtrQOREdge& iEdges,
                                    QORPersistentBody* iBody, QORListPtrQORPersistentEdge& ioEdges);

 private:
  QORkyvAutoMidSurfaceContext* _Context = nullptr;
  std::unordered_map<unsigned, double> _FaceAreaCache, _EdgeLengthCache;  // by tags, which are never given again
  std::unordered_map<unsigned, int> _SharpnessCache;                      // of the edges of one body
  unsigned _SharpBody = 0;
};
