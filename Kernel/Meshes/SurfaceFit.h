#pragma once
#include <cmath>
#include <memory>

#include "Meshes/CldPolygon.h"
#include "Topology/Operator.h"

class QORIPolyMesh;
class QORSplineFit;

/// Points that know where on a surface they belong. Points count from 0. Counted.
class QORExport QORPowerCldPolygon : public QORPolyRefCounted {
 public:
  QORPowerCldPolygon(int iCount, const double* iXyz, double iTolerance);
  int GetNbPoints() const { return int(_points.size()); }
  void SetUV(int iPoint, double iU, double iV) { _points.at(iPoint).u = iU, _points.at(iPoint).v = iV; }
  void SetTolerance(int iPoint, double iTolerance) { _points.at(iPoint).tolerance = iTolerance; }
  void SetFixed(int iPoint, bool iOn) {
    _points.at(iPoint).fixed = iOn;
  }  // the surface goes through it as well as it can

  // Accepted, without effect.
  void SetFilter(int, bool) {}

 private:
  friend class QORPolygon2Surface;
  struct Point {
    QORMathPoint place;
    double tolerance;
    double u = 0, v = 0;
    bool fixed = false;
  };
  std::vector<Point> _points;
};
QORExport QORPowerCldPolygon* CreatePowerCloudOfPoints(int iCount, const double* iXyz,
                                                       double iTolerance);  // the caller's

/// Fits a face to points. Those of a cloud keep their parameters, so what is known in them holds on the new surface,
/// which covers all of them and the reference face. A mesh may have holes and handles; the face has
/// its borders and its normals, and a slit where a handle had to be cut.
class QORExport QORPolygon2Surface : public QORTopOperator {
  QORVUXDeclareMetaClass(QORPolygon2Surface);

 public:
  QORPolygon2Surface(QORGeoFactory* iFactory, const QORTopData& iData, QORPowerCldPolygon* iCloud);
  QORPolygon2Surface(QORGeoFactory* iFactory, const QORTopData& iData, QORIPolyMesh* iMesh);
  ~QORPolygon2Surface() override;

  void SetTolerance(double iTolerance) { _tolerance = iTolerance; }
  void SetSuccessRatio(double iRatio) { _share = iRatio; }  // of the points that must lie within the tolerance
  void SetProgress(QORVUXProgressBar* iProgress) { Extension().SetParentProgressBar(iProgress, 0, 100); }
  // Clouds.
  void SetMaxArcs(int iCount) { _mostArcs = iCount; }
  void SetStiffness(double iStiffness) { _stiffness = iStiffness; }
  void SetReferenceFace(QORFace* iFace) { _reference = iFace; }
  // Meshes.
  /// Beyond it a vertex makes the run go on, with the mesh cut open where it is pressed together. Preset: any.
  void SetMaxDeviation(double iMost) { _most = iMost; }
  // A coarser mesh of the same surface makes the start faster.
  void SetBase(QORCldPolygon* iBase);  // taken over
  void SetBase(QORIPolyMesh* iBase) { _base = iBase; }

  /// 0 done; 1 fewer points than asked lie within the tolerance: the face is there all the same; 2 not such a mesh; 3
  /// no surface.
  int RunOperator() override;
  QORFace* GetFace();
  double GetMaxDeviation() const;
  double GetSuccessRatio() const;
  void GetPointsOutOfTolerance(QORListValQORMathPoint& ioPoints, QORRawColldouble* ioErrors = nullptr) const;

  // Accepted, without effect.
  void SetContinuity(short) {}  // the surface is always smooth in curvature
  void SetBorderQuality() {}
  void SetHighQuality() {}
  void SetWeights(const double[10]) {}
  void SetRefinement(double) {}
  void SetKeepBorders(bool) {}
  void SetVertexOption(int) {}

 private:
  QORVar<QORPowerCldPolygon> _cloud;
  QORVar<QORIPolyMesh> _mesh, _base;
  QORFace* _reference = nullptr;
  double _tolerance, _share = 0.99, _most = HUGE_VAL, _stiffness = 1;
  int _mostArcs = 1024;
  std::unique_ptr<QORSplineFit> _fit;

  int FitCloud();
  int FitMesh();
};

QORExport QORPolygon2Surface* QORCreatePolygon2Surface(QORGeoFactory* iFactory, const QORTopData& iData,
                                                       QORPowerCldPolygon* iCloud, short);
QORExport QORPolygon2Surface* QORCreatePolygon2Surface(QORGeoFactory* iFactory, const QORTopData& iData,
                                                       QORCldPolygon* iPolygon, short);
QORExport QORPolygon2Surface* QORCreatePolygon2Surface(QORGeoFactory* iFactory, const QORTopData& iData,
                                                       QORIPolyMesh* iMesh);
