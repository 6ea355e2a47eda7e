#pragma once
#include "Flat/FlatSolver.h"

/// A triangle mesh from which vertices are taken one by one, and the way back. A flat state of what is left leads to
/// one of the whole mesh: no triangle comes out turned over, and no border crosses another one that did not before.
///
///   QORThinnedMesh mesh(points, triangles);
///   mesh.Thin(2000);
///   flat = …;  // for mesh.GetTriangles()
///   while (mesh.GetSize() < triangles.size()) mesh.Fill(4 * mesh.GetSize(), flat), relax flat a little;
///
/// Vertices keep their numbers.
class QORThinnedMesh {
 public:
  using Point = QORFlatSolver::Point;
  using Triangle = QORFlatSolver::Triangle;

  QORThinnedMesh(const std::vector<Eigen::Vector3d>& iPoints, const std::vector<Triangle>& iTriangles);

  /// Until no more triangles are left than that, or none can go without spoiling the shape.
  void Thin(size_t iMostTriangles);
  /// Until there are so many triangles again, or all. False where rounding leaves a vertex no place.
  bool Fill(size_t iTriangles, std::vector<Point>& ioFlat);
  size_t GetSize() const { return _size; }
  std::vector<Triangle> GetTriangles() const;
  bool Has(int iVertex) const { return !_around[size_t(iVertex)].empty(); }

 private:
  /// The neighbours of a vertex in their order. On a border they begin and end there.
  struct Ring {
    std::vector<int> vertices;
    bool isOpen = false;
  };
  struct Step {
    int vertex;
    Ring ring;
    std::vector<int> gone;  // triangles that it took along
    size_t first;           // of those in their place
  };
  const std::vector<Eigen::Vector3d>& _points;
  std::vector<Triangle> _triangles;       // with those that have gone
  std::vector<std::vector<int>> _around;  // triangles at each vertex; none where it has gone
  std::vector<Step> _steps;
  size_t _size;

  Ring RingOf(int iVertex) const;
  bool AreNeighbours(int iA, int iB) const;
  bool CanMeet(const Ring& iRing, size_t iInto) const;
  double QualityOf(int iVertex, const Ring& iRing, int iApex) const;
  Point Settle(const Step& iStep, const std::vector<Point>& iFlat, Point iPlace) const;
  bool Take(int iVertex, double iReach);
  void Add(const Triangle& iTriangle);
  void Drop(int iTriangle);
};
