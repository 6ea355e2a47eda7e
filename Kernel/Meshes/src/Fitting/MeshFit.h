#pragma once
#include <TopoDS_Face.hxx>
#include <memory>
#include <vector>

#include "Meshes/PolyMesh.h"
#include "Meshes/SplineFit.h"

/// What a face must keep to.
struct QORMeshFitTask {
  const QORIPolyMesh &mesh, &base;  // the base is a coarser mesh of the same surface
  double tolerance, share;          // of the vertices that must lie within the tolerance
  double most;                      // how far off the others may be
  double stiffness;
  int mostArcs;
};

struct QORMeshFit {
  int answer = 2;  // 0 done; 1 fewer vertices than asked are near enough; 2 not such a mesh; 3 no surface
  TopoDS_Face face;
  std::unique_ptr<QORSplineFit> fit;
};

/// One face for a whole mesh, which may have holes and handles.
QORMeshFit QORFitMesh(const QORMeshFitTask& iTask);
