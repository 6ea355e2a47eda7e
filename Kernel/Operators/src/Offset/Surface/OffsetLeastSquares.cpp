#include "Offset/Surface/OffsetLeastSquares.h"

#include <Eigen/Eigenvalues>

namespace offsets {

gp_Vec Solve(const std::vector<Equation>& iEquations, const std::vector<Equation>& iFurther, double iFree) {
  return Solve({&iEquations, &iFurther}, iFree);
}

gp_Vec Solve(std::initializer_list<const std::vector<Equation>*> iSets, double iFree) {
  using Vector = Eigen::Vector3d;
  auto vector = [](const gp_Vec& v) { return Vector(v.X(), v.Y(), v.Z()); };
  Vector step = Vector::Zero();
  Eigen::Matrix3d open = Eigen::Matrix3d::Identity();  // projects on the directions that are still free
  for (const auto* set : iSets) {
    if (set->empty()) continue;
    Eigen::Matrix3d matrix = Eigen::Matrix3d::Zero();
    Vector right = Vector::Zero();
    for (const Equation& equation : *set) {
      Vector normal = open * vector(equation.normal);
      matrix += normal * normal.transpose();
      right += normal * (equation.value - step.dot(vector(equation.normal)));
    }
    Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> eigen(matrix);
    for (int i = 0; i < 3; i++) {
      if (eigen.eigenvalues()[i] <= iFree) continue;
      Vector way = eigen.eigenvectors().col(i);
      step += way * (way.dot(right) / eigen.eigenvalues()[i]);
      open -= way * way.transpose();
    }
  }
  return {step.x(), step.y(), step.z()};
}

}  // namespace offsets
