#pragma once
#include "QORWallThicknessAnalysis.h"

/// The thickness of a wall is the way through it along its inward normal.
class QORWallThicknessRayMethod : public QORWallThicknessMethod {
 public:
  using QORWallThicknessMethod::QORWallThicknessMethod;

 protected:
  QORWallThicknessMeasure Measure(const QORWallThicknessPolyhedron& iPolyhedron, int iVertex,
                                  const QORWallThicknessCollidablePolyhedron& iWalls) const override;
  /// A ray may run beside what is thinner, so spheres have the last word where rays find the least: both methods agree
  /// on how thin a body is.
  void FindThinnest(const std::vector<QORWallThicknessPolyhedron*>& ioMeshes,
                    const QORWallThicknessCollidablePolyhedron& iWalls,
                    const QORWallThicknessFrontierSupportSet& iSupports) override;

 private:
  /// On an edge the ray may leave the matter at once, through the other face.
  bool IsBlockedAtEdge(const QORWallThicknessCells& iCells, const QORMathVector& iDirection,
                       const QORTessPolyMeshVertexEdge& iPlace) const;

  struct Place {
    double least;  // no wall is thinner there
    QORWallThicknessPolyhedron* mesh;
    int vertex;
  };
  void AskSpheres(std::vector<Place>& ioPlaces, const QORWallThicknessCollidablePolyhedron& iWalls,
                  const QORWallThicknessFrontierSupportSet& iSupports);

  double _thinnest = QORMathInfinite;  // so far
};
