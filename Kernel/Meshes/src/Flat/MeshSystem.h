#pragma once
#include <Eigen/Dense>
#include <array>
#include <vector>

/// A symmetric, positive system of equations with two unknowns for each vertex of a triangle mesh, solved directly.
///
///   QORMeshSystem system(points, triangles);
///   system.Clear();
///   for (…) system.Add(triangle, block);  // the share of one triangle
///   if (system.Factorise()) x = system.Solve(b);
///
/// The mesh is cut in halves again and again. Each part is solved for by itself, in terms of the vertices on its rim,
/// so that the work is done on small dense matrices, and for the parts side by side. The order of the sums is fixed:
/// the number of threads changes nothing.
class QORMeshSystem {
 public:
  using Triangle = std::array<int, 3>;
  using Block = Eigen::Matrix<double, 6, 6>;

  /// The points only tell how to cut the mesh.
  QORMeshSystem(const std::vector<Eigen::Vector3d>& iPoints, const std::vector<Triangle>& iTriangles);

  void Clear();
  /// Different triangles may be set at the same time.
  void Set(size_t iTriangle, const Block& iBlock) { _blocks[iTriangle] = iBlock; }
  /// On the diagonal, at both unknowns of the vertex.
  void Stiffen(int iVertex, double iBy) { _diagonal[iVertex] += iBy; }
  /// False when the system has no unique solution.
  bool Factorise();
  Eigen::VectorXd Solve(Eigen::VectorXd iRight) const;

 private:
  struct Part {
    int first = -1, second = -1;  // the parts that it is made of
    int weight = 0;               // vertices in it and below
    std::vector<int> own, rim;    // vertices solved for here, and those that they hang on, in the order of solution
    std::vector<int> triangles;
    std::vector<std::array<int, 3>> places;  // of their corners among own and rim
    std::vector<int> intoParent;             // place of each vertex of the rim in the parent
    std::vector<double> factor, rest;        // columns of the own vertices; what is left for the rim
  };
  std::vector<Part> _parts;  // children before parents
  std::vector<Triangle> _triangles;
  std::vector<Block, Eigen::aligned_allocator<Block>> _blocks;
  std::vector<double> _diagonal;
  std::vector<int> _order;  // place of each vertex in the solution

  int Divide(const std::vector<Eigen::Vector3d>& iPoints, const std::vector<std::vector<int>>& iNeighbours,
             std::vector<int> ioVertices, std::vector<int>& ioSides);
  void FindRims();
  bool Factorise(int iPart);
};
