#pragma once
#include "QORWallThicknessAnalysis.h"

/// The thickness of a wall is the diameter of the largest sphere in the matter that touches the surface there.
class QORWallThicknessSphereMethod : public QORWallThicknessMethod {
 public:
  using QORWallThicknessMethod::QORWallThicknessMethod;
  /// With the debug switches "VUXMULTITHREAD" and "QORWallThickness_NbThreads" above 0: on so many threads.
  long Analyse(QORWallThicknessGlobalAnalysisDomain& iDomain) override;

 protected:
  std::unique_ptr<QORWallThicknessVolumeMeasurer> CreateMeasurer(double iSag, double iMaxLength) const override;
};

/// The spheres of one volume.
class QORWallThicknessSphereMaximizer : public QORWallThicknessVolumeMeasurer {
 public:
  using QORWallThicknessVolumeMeasurer::QORWallThicknessVolumeMeasurer;
  /// At one vertex. Any number of threads may ask.
  static QORWallThicknessMeasureList MaximizeSphere(const QORWallThicknessPolyhedron& iPolyhedron, int iVertex,
                                                    const QORWallThicknessCollidablePolyhedron& iWalls);
  /// The wall by such a sphere, or by one beside it: its diameter, negative where there are only corners.
  static double FindWall(const QORWallThicknessMeasureList& iSphere, const QORWallThicknessPolyhedron& iPolyhedron,
                         int iVertex, const QORWallThicknessCollidablePolyhedron& iWalls,
                         const QORWallThicknessFrontierSupportSet& iSupports);
  /// Notes the walls at vertices near to the tips of grooves that are thinner than that, and gives the thinnest one.
  static double FindWallsBeforeEdges(const std::vector<QORWallThicknessPolyhedron*>& ioMeshes,
                                     const QORWallThicknessCollidablePolyhedron& iWalls,
                                     const QORWallThicknessFrontierSupportSet& iSupports, double iMost);

 protected:
  void MeasurePolyhedra(const std::vector<QORWallThicknessPolyhedron*>& ioMeshes,
                        const QORWallThicknessCollidablePolyhedron& iWalls,
                        const QORWallThicknessFrontierSupportSet& iSupports) override;
  bool IsCloseToSharpEdge(const QORWallThicknessPolyhedron& iPolyhedron, const int* iCorners,
                          const QORWallThicknessFrontierSupportSet& iSupports) const override;
};
