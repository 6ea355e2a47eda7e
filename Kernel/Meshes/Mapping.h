#pragma once
#include <memory>
#include <vector>

#include "Meshes/PolyMesh.h"

class QORBody;
class QOREdge;
class QORMathSetOfPointsND;
class QORSoftwareConfiguration;
class QORTriangleTree;
class QORVUXStream;

/// Takes points from a folded mesh to a flat one with the same triangles. Counted; keeps both meshes.
class QORExport QORPolyMeshMappingFunction : public QORPolyRefCounted {
 public:
  QORPolyMeshMappingFunction(QORIPolyMesh* iFolded, QORIPolyMesh* iFlat, QORSoftwareConfiguration* iConfiguration = 0);
  QORPolyMeshMappingFunction(QORVUXStream& ioStream, QORSoftwareConfiguration* iConfiguration);  // what Stream wrote
  ~QORPolyMeshMappingFunction() override;

  QORIPolyMesh* GetMesh0() const { return _folded; }  // both stay the function's
  QORIPolyMesh* GetMesh1() const { return _flat; }    // it may be moved: the answers follow

  // While it is locked the folded mesh must not change, and several threads may ask.
  void Lock();
  void UnLock();
  /// Images of the place on the folded mesh that is nearest to the point: several on a cut whose sides lie apart in the
  /// flat mesh. The array ends by free.
  long Eval(const QORMathPoint& iPoint, int& oNumber, QORMathPoint*& oImages) const;
  /// The same from all triangles that are no more than so much farther away, the nearest first.
  std::vector<QORMathPoint> EvalAround(const QORMathPoint& iPoint, double iFarther) const;
  /// Flat to folded length, from the areas round the corners, at a place inside a triangle; the weights need no sum.
  long EvalDistortion(int iTriangle, double iA, double iB, double iC, double& oDistortion) const;
  void Stream(QORVUXStream& ioStream) const;

 private:
  friend class QORPolyMeshMappingFunctionTopoTools;
  struct Foot {
    int triangle;
    double shares[3];
  };
  QORVar<QORIPolyMesh> _folded, _flat;
  mutable std::unique_ptr<QORTriangleTree> _tree;
  mutable unsigned _treeEdits = 0;
  bool _locked = false;

  const QORTriangleTree* GetTree() const;  // null without triangles
  Foot FootIn(int iTriangle, const QORMathPoint& iPoint) const;
  QORMathPoint ImageOf(const Foot& iFoot) const;
};

/// Takes edges to the flat mesh.
class QORExport QORPolyMeshMappingFunctionTopoTools {
 public:
  QORPolyMeshMappingFunctionTopoTools(QORPolyMeshMappingFunction* iFunction, QORSoftwareConfiguration*,
                                      double iResolution)
      : _function(iFunction), _resolution(iResolution) {}
  /// Points along the edge and their images, as many of each: closer than the tolerance to the edge, and one wherever
  /// it passes from one triangle to another. Both are the caller's, and null on failure.
  long Eval(QOREdge* iEdge, double iTolerance, QORMathSetOfPointsND*& oImages, QORMathSetOfPointsND*& oSources) const;

 private:
  QORVar<QORPolyMeshMappingFunction> _function;
  double _resolution;
};

// A mapping on a body, saved with it.
QORExport QORPolyMeshMappingFunction* QORPGMGetPolyMeshMappingFunction(
    QORBody* iBody);  // the caller releases it; or null
QORExport void QORPGMSetPolyMeshMappingFunction(QORBody* ioBody, QORPolyMeshMappingFunction* iFunction);
