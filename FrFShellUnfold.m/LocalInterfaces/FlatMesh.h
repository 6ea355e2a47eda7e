#pragma once
#include <vector>

#include "Maths/LinePlaneFrame.h"
#include "Meshes/Mapping.h"
#include "Operators/Flattening.h"
#include "Operators/Redraw.h"
#include "QORFlattener.h"
#include "UnfoldMesh.h"

/// The mesh of a shell where it lies flat, in its plane.
class FlatMesh {
 public:
  FlatMesh(const UnfoldMesh& iMesh, QORFlattener& ioFlattener);

  QORMathPoint GetPoint(int iVertex) const { return plane.EvalPoint(uv[2 * iVertex], uv[2 * iVertex + 1]); }
  /// In the plane z = 0: the place of a vertex of the shell and the direction of an edge there, along the edge.
  QORUnfoldAnchor GetAnchor(QORVertex* iVertex, QOREdge* iEdge) const;
  /// There, too: where a place, or a direction, lies that goes along with a triangle.
  QORMathPoint GetImage(int iTriangle, const QORMathPoint& iPoint) const;
  QORMathVector GetImage(int iTriangle, const QORMathVector& iWay) const;
  /// Turns the plane so that what lies at one place comes to the other.
  void Place(const QORUnfoldAnchor& iFlat, const QORUnfoldAnchor& iGoal) { plane = QORPlaneBetween(iFlat, iGoal); }

  /// Weights of further wishes beside the shapes of the triangles, which count 1.
  struct Wishes {
    double borderLength = 0, borderPlace = 0, area = 0, straightness = 0;
    std::vector<int> straight;  // vertices of the border where it runs straight
  };
  /// Lets each triangle keep its shape as it can, whatever others of them must stretch. Nothing changes, and it says
  /// false, where that would turn triangles over.
  bool SolveARAP(const Wishes& iWishes);

  /// Where the cells of the shell lie; the plane is this one's.
  QORNewPlaces GetPlaces(QORBody* iShell) const;
  QORVar<QORPolyMeshMappingFunction> CreateMappingFunction() const;
  std::vector<int> GetVerticesOn(QOREdge* iEdge) const;  // from its start to its end
  /// Edges of the shell whose borders cross in the flat shape.
  void GetCrossingEdges(const std::vector<std::vector<int>>& iBorders, QORListPtrQOREdge& ioEdges) const;

  void GetLimits(double oLimits[4]) const;  // least u and v, largest u and v
  /// By how much of their lengths the sides have changed: of each triangle, and of all.
  std::vector<double> GetStrains() const;
  double GetStrain() const;

  std::vector<double> uv;  // two for each vertex
  QORMathPlane plane;

 private:
  const UnfoldMesh& _mesh;
  QORMathPoint InPlane(int iVertex) const { return {uv[2 * size_t(iVertex)], uv[2 * size_t(iVertex) + 1], 0}; }
};
