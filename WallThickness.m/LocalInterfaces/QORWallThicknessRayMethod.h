#pragma once
#include "QORWallThicknessAnalysis.h"

/// The thickness of a wall is the way through it along its inward normal.
class QORWallThicknessRayMethod : public QORWallThicknessMethod {
 public:
  using QORWallThicknessMethod::QORWallThicknessMethod;

 protected:
  std::unique_ptr<QORWallThicknessVolumeMeasurer> CreateMeasurer(double iSag, double iMaxLength) const override;
};

/// The rays of one volume. A ray may run beside what is thinner, so spheres have the last word where rays find the
/// least: both methods agree on how thin a volume is.
class QORWallThicknessRayCaster : public QORWallThicknessVolumeMeasurer {
 public:
  using QORWallThicknessVolumeMeasurer::QORWallThicknessVolumeMeasurer;

 protected:
  void MeasurePolyhedra(const std::vector<QORWallThicknessPolyhedron*>& ioMeshes,
                        const QORWallThicknessCollidablePolyhedron& iWalls,
                        const QORWallThicknessFrontierSupportSet& iSupports) override;

 private:
  void CastRays(QORWallThicknessPolyhedron& ioPolyhedron, const QORWallThicknessCollidablePolyhedron& iWalls) const;
  /// On an edge the ray may leave the matter at once, through the other face.
  bool IsBlockedAtConcaveEdge(const QORWallThicknessCells& iCells, const QORMathVector& iDirection,
                              const QORTessPolyMeshVertexEdge& iPlace) const;

  void AskSpheres(std::vector<Place>& ioPlaces, const QORWallThicknessCollidablePolyhedron& iWalls,
                  const QORWallThicknessFrontierSupportSet& iSupports);

  std::vector<Place> FindBehind(const std::vector<Place>& iThrough, const std::vector<Place>& iAskew) const;
};
