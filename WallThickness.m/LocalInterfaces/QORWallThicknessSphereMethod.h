#pragma once
#include "QORWallThicknessAnalysis.h"

/// The thickness of a wall is the diameter of the largest sphere in the matter that touches the surface there.
class QORWallThicknessSphereMethod : public QORWallThicknessMethod {
 public:
  using QORWallThicknessMethod::QORWallThicknessMethod;
  /// With the debug switches "VUXMULTITHREAD" and "QORWallThickness_NbThreads" above 0: on so many threads.
  long Analyse(QORWallThicknessGlobalAnalysisDomain& iDomain) override;

  QORWallThicknessMeasure Measure(const QORWallThicknessPolyhedron& iPolyhedron, int iVertex,
                                  const QORWallThicknessCollidablePolyhedron& iWalls) const override;

 protected:
  bool IsCloseToSharpEdge(const QORWallThicknessPolyhedron& iPolyhedron, const int* iCorners,
                          const QORWallThicknessFrontierSupportSet& iSupports) const override;

 private:
  /// Of the most curved line through the place, when the matter lies on its inner side: no larger sphere touches there.
  bool ComputeCurvatureRadius(const QORTessPolyMeshVertexUV& iPlace, const QORMathVector& iDirection,
                              double& oRadius) const;
};
