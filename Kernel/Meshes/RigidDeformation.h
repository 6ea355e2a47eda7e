#pragma once
#include <vector>

#include "Meshes/PolyMesh.h"

class QORSoftwareConfiguration;

// A flat mesh moved so that its triangles keep the shapes of a folded one as well as they can, with wishes for its
// border. All objects are counted and end by Release; vertices count from 0.
//
//   YRMDynFactory* factory = YRMDynCreateFactory(allocator, 727, status);
//   YRMDynMesh *folded = factory->CreateMesh(…), *flat = factory->CreateMesh(…);
//   YRMDynDeformation* deformation = factory->CreateDeformation(folded, flat);
//   deformation->Run(uv);

class QORExport QORMemAllocator : public QORPolyRefCounted {
 public:
  static QORMemAllocator* Create(int) { return new QORMemAllocator; }
};

class QORExport YRMDynMesh : public QORPolyRefCounted {
 public:
  YRMDynMesh(int iNbVertices, int iNbTriangles, const double* iXyz, const int* iCorners)
      : _xyz(iXyz, iXyz + 3 * iNbVertices), _corners(iCorners, iCorners + 3 * iNbTriangles) {}

 private:
  friend class YRMDynDeformation;
  std::vector<double> _xyz;
  std::vector<int> _corners;
};

class QORExport YRMDynDeformation : public QORPolyRefCounted {
 public:
  YRMDynDeformation(YRMDynMesh* iFolded, YRMDynMesh* iFlat) : _folded(iFolded), _flat(iFlat) {}
  void SetTolerance(double iTolerance) { _tolerance = iTolerance; }  // the run ends when nothing moves farther
  void SetNbIterations(int iCount) { _most = iCount; }
  // Weights beside that of the shapes, which is 1; not set = 0.
  void SetBorderFixing(double iWeight) { _fixing = iWeight; }
  void SetArea(double iWeight) { _area = iWeight; }
  void SetBorderLength(double iWeight) { _length = iWeight; }
  /// The border runs straight at these vertices.
  void SetAngles(int iCount, const int* iVertices, double iWeight, double = 0) {
    _straight.assign(iVertices, iVertices + iCount), _straightness = iWeight;
  }
  void Run(double* oUv);                             // two coordinates a vertex
  bool IsSuccessful() const { return _successful; }  // no triangle is turned over

 private:
  QORVar<YRMDynMesh> _folded, _flat;
  double _tolerance = 0, _fixing = 0, _area = 0, _length = 0, _straightness = 0;
  int _most = 50;
  std::vector<int> _straight;
  bool _successful = false;
};

class QORExport YRMDynFactory : public QORPolyRefCounted {
 public:
  YRMDynMesh* CreateMesh(int iNbVertices, int iNbTriangles, const double* iXyz, const int* iCorners) {
    return new YRMDynMesh(iNbVertices, iNbTriangles, iXyz, iCorners);
  }
  YRMDynDeformation* CreateDeformation(YRMDynMesh* iFolded, YRMDynMesh* iFlat, double = 0, double = 0, int = 0) {
    return new YRMDynDeformation(iFolded, iFlat);
  }

  // Accepted, without effect.
  void SetSoftBodyLevel(QORSoftwareConfiguration*) {}
};
QORExport YRMDynFactory* YRMDynCreateFactory(QORMemAllocator* iAllocator, int, int& oStatus);  // status 0: done
QORExport void YRMDynRemoveFactory(YRMDynFactory* iFactory);
