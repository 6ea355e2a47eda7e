#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Shape.hxx>
#include <functional>
#include <gp_XY.hxx>
#include <gp_XYZ.hxx>
#include <limits>
#include <vector>

#include "Base/Export.h"
#include "Base/LargeVector.h"

struct QORShapeMeshLimits {
  double sag;                                             // largest distance of a side from its surface
  double step = std::numeric_limits<double>::infinity();  // longest side
  double angle = 0.5;                                     // largest turn between neighbours along edges
  double sagOnEdges = 0;                                  // 0 = sag
  double leastStep = 0;                                   // shorter sides are never cut
  int linesInU = 0, linesInV = 0;                         // cut sides that would cross more than one of so many lines
  bool isQuick = false;  // triangles for the operator's own use: made sooner, but not those that users' records know
  bool overlooksKnots = false;  // quick ones on splines: those that follow something calm may have very many
  /// Whether the sag is to hold within a box, by its lowest and highest corner; preset: everywhere. On any thread.
  std::function<bool(const gp_XYZ&, const gp_XYZ&)> matters = {};
};

/// One conforming triangle mesh over all faces of a shape. Numbers count from 0, cells are ranks in the three maps.
struct QORShapeMesh {
  enum Place { OnFace, OnEdge, OnVertex };
  struct Vertex {
    gp_XYZ point;
    Place place;
    int cell;          // of the dimension that `place` tells
    double parameter;  // on an edge
    int ordinal;       // rank along the edge, from 1
  };
  struct Triangle {
    int corners[3];  // right-hand normal as TopoDS has it: out of a solid
    int face;
    gp_XY uv[3];  // by corner: each face beside an edge has its own
  };
  QORLargeVector<Vertex> vertices;     // in the order in which the triangles need them
  QORLargeVector<Triangle> triangles;  // face by face
  TopTools_IndexedMapOfShape faces, edges, corners;
  std::vector<int> missing;  // faces that could not be meshed
  bool kept = true;          // all limits hold
};

/// Works on all threads of the current TBB arena; the result does not depend on their number.
QORExport QORShapeMesh QORMeshShape(const TopoDS_Shape& iShape, const QORShapeMeshLimits& iLimits);
