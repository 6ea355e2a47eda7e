#pragma once
#include <Eigen/Sparse>
#include <array>
#include <memory>
#include <vector>

/// Lays a surface of triangles flat with as little strain as possible: the sum over all triangles of s² + 1/s² for both
/// principal stretches, weighted by area. No triangle is ever turned over, since that would cost without limit.
class QORFlatSolver {
 public:
  using Point = Eigen::Vector2d;
  using Triangle = std::array<int, 3>;
  struct Pin {
    int vertex;
    Point place;
  };

  QORFlatSolver(const std::vector<Eigen::Vector3d>& iPoints, const std::vector<Triangle>& iTriangles);

  /// From a flat state without overturned triangles to the best one.
  void Relax(std::vector<Point>& ioFlat, const std::vector<Pin>& iPins = {}, double iStiffness = 0);
  /// Factors on top of the areas; a larger one keeps its triangle closer to its shape.
  void SetWeights(std::vector<double> iWeights) { _weights = std::move(iWeights); }
  /// Energy of each triangle by area and without weight: 4 where it keeps its shape.
  std::vector<double> GetStrains(const std::vector<Point>& iFlat) const;

 private:
  struct Rest {
    std::array<Point, 3> slopes;  // gradients of the three corners' shares, in the plane of the folded triangle
    double area;
  };
  std::vector<Triangle> _triangles;
  std::vector<Rest> _rests;
  std::vector<double> _weights;
  Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> _factors;
  bool _analysed = false;

  Eigen::Matrix2d Stretch(size_t iTriangle, const std::vector<Point>& iFlat) const;
  double Energy(const std::vector<Point>& iFlat, const std::vector<Pin>& iPins, double iStiffness) const;
  Eigen::VectorXd Step(const std::vector<Point>& iFlat, const std::vector<Pin>& iPins, double iStiffness,
                       double& oSlope);
  double LongestStep(const std::vector<Point>& iFlat, const Eigen::VectorXd& iStep) const;
};

/// A first flat state: the loop on a circle, every other vertex in the middle of its neighbours. The triangles must
/// fill the loop without gaps; none of them comes out turned over. Empty when rounding spoils that.
std::vector<QORFlatSolver::Point> QORCircularState(size_t iCount,
                                                   const std::vector<QORFlatSolver::Triangle>& iTriangles,
                                                   const std::vector<int>& iLoop, const std::vector<double>& iLengths,
                                                   double iRadius);
