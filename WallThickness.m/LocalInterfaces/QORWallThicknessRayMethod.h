#pragma once
#include "QORWallThicknessAnalysis.h"

/// The thickness of a wall is the way through it along its inward normal.
class QORWallThicknessRayMethod : public QORWallThicknessMethod {
 public:
  using QORWallThicknessMethod::QORWallThicknessMethod;

 protected:
  QORWallThicknessMeasure Measure(const QORWallThicknessPolyhedron& iPolyhedron, int iVertex,
                                  const QORWallThicknessCollidablePolyhedron& iWalls) const override;

 private:
  /// On an edge the ray may leave the matter at once, through the other face.
  bool IsBlockedAtEdge(const QORWallThicknessCells& iCells, const QORMathVector& iDirection,
                       const QORTessPolyMeshVertexEdge& iPlace) const;
};
