#include "FlatSolver.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

namespace {

using Point = QORFlatSolver::Point;

double Cross(const Point& iA, const Point& iB) { return iA[0] * iB[1] - iA[1] * iB[0]; }

double DoubleArea(const std::vector<Point>& iFlat, const QORFlatSolver::Triangle& iTriangle) {
  return Cross(iFlat[iTriangle[1]] - iFlat[iTriangle[0]], iFlat[iTriangle[2]] - iFlat[iTriangle[0]]);
}

/// Least positive root of a t² + b t + c, infinite when there is none; c is positive.
double FirstRoot(double iA, double iB, double iC) {
  const double root = iB * iB - 4 * iA * iC;
  if (root < 0) return HUGE_VAL;
  const double q = -(iB + std::copysign(std::sqrt(root), iB)) / 2;
  double first = HUGE_VAL;
  for (const double t : {iA != 0 ? q / iA : HUGE_VAL, q != 0 ? iC / q : HUGE_VAL})
    if (t > 0) first = std::min(first, t);
  return first;
}

}  // namespace

QORFlatSolver::Rest QORFlatSolver::RestOf(const Eigen::Vector3d& iA, const Eigen::Vector3d& iB,
                                          const Eigen::Vector3d& iC) {
  constexpr double LeastHeight = 1e-3;  // of the first side: flatter triangles have no shape to keep
  const Eigen::Vector3d side = iB - iA, other = iC - iA;
  const double length = std::max(side.norm(), 1e-12), along = other.dot(side) / length;
  const double height = std::max((other - along / length * side).norm(), LeastHeight * length);
  const double twice = length * height;
  return {{Point(-height, along - length) / twice, Point(height, -along) / twice, Point(0, 1 / height)}, twice / 2};
}

QORFlatSolver::QORFlatSolver(const std::vector<Eigen::Vector3d>& iPoints, const std::vector<Triangle>& iTriangles)
    : _triangles(iTriangles), _weights(iTriangles.size(), 1) {
  for (const auto& [a, b, c] : _triangles) _rests.push_back(RestOf(iPoints[a], iPoints[b], iPoints[c]));
}

Eigen::Matrix2d QORFlatSolver::Stretch(size_t iTriangle, const std::vector<Point>& iFlat) const {
  Eigen::Matrix2d stretch = Eigen::Matrix2d::Zero();
  for (int k = 0; k < 3; k++) stretch += iFlat[_triangles[iTriangle][k]] * _rests[iTriangle].slopes[k].transpose();
  return stretch;
}

std::vector<double> QORFlatSolver::GetStrains(const std::vector<Point>& iFlat) const {
  std::vector<double> strains;
  for (size_t t = 0; t < _triangles.size(); t++) {
    const Eigen::Matrix2d stretch = Stretch(t, iFlat);
    const double size = stretch.determinant();
    strains.push_back(size > 0 ? stretch.squaredNorm() * (1 + 1 / (size * size)) : HUGE_VAL);
  }
  return strains;
}

double QORFlatSolver::Energy(const std::vector<Point>& iFlat, const std::vector<Pin>& iPins, double iStiffness) const {
  const std::vector<double> strains = GetStrains(iFlat);
  double sum = 0;
  for (size_t t = 0; t < strains.size(); t++) sum += _weights[t] * _rests[t].area * strains[t];
  for (const Pin& pin : iPins) sum += iStiffness * (iFlat[pin.vertex] - pin.place).squaredNorm();
  return sum;
}

/// Newton's step. The second derivatives of the energy by the stretches have four modes in closed form: one for each
/// principal stretch, one that turns them and one that shears them. Only the turn can bend the wrong way; it is left
/// out then, so the step always leads down.
Eigen::VectorXd QORFlatSolver::Step(const std::vector<Point>& iFlat, const std::vector<Pin>& iPins, double iStiffness,
                                    double& oSlope) {
  const int size = int(2 * iFlat.size());
  std::vector<Eigen::Triplet<double>> entries;
  entries.reserve(36 * _triangles.size() + size);
  Eigen::VectorXd slope = Eigen::VectorXd::Zero(size);
  double heaviest = 0;
  for (size_t t = 0; t < _triangles.size(); t++) {
    const Eigen::JacobiSVD<Eigen::Matrix2d> parts(Stretch(t, iFlat), Eigen::ComputeFullU | Eigen::ComputeFullV);
    const Eigen::Matrix2d &u = parts.matrixU(), v = parts.matrixV().transpose();
    const double a = parts.singularValues()[0], b = parts.singularValues()[1];
    const double byA = 2 * a - 2 / (a * a * a), byB = 2 * b - 2 / (b * b * b);
    const double turned = std::max((byA + byB) / (a + b), 0.0);
    const double sheared = 2 + 2 * (a * a + a * b + b * b) / (a * a * a * b * b * b);
    const double half = std::sqrt(0.5);
    const std::pair<double, Eigen::Matrix2d> modes[] = {
        {2 + 6 / std::pow(a, 4), u * Eigen::Matrix2d{{1, 0}, {0, 0}} * v},
        {2 + 6 / std::pow(b, 4), u * Eigen::Matrix2d{{0, 0}, {0, 1}} * v},
        {turned, u * Eigen::Matrix2d{{0, -half}, {half, 0}} * v},
        {sheared, u * Eigen::Matrix2d{{0, half}, {half, 0}} * v}};
    const double weight = _weights[t] * _rests[t].area;
    const Eigen::Matrix2d force = weight * (u * Eigen::Vector2d(byA, byB).asDiagonal() * v);
    Eigen::Matrix<double, 6, 6> block = Eigen::Matrix<double, 6, 6>::Zero();
    for (const auto& [value, mode] : modes) {
      Eigen::Matrix<double, 6, 1> moves;
      for (int k = 0; k < 3; k++) moves.segment<2>(2 * k) = mode * _rests[t].slopes[k];
      block += weight * value * moves * moves.transpose();
    }
    heaviest = std::max(heaviest, block.diagonal().maxCoeff());
    for (int i = 0; i < 6; i++) {
      const int row = 2 * _triangles[t][i / 2] + i % 2;
      for (int j = 0; j < 6; j++) entries.emplace_back(row, 2 * _triangles[t][j / 2] + j % 2, block(i, j));
      slope[row] += force.row(i % 2).dot(_rests[t].slopes[i / 2]);
    }
  }
  for (const Pin& pin : iPins)
    for (int k = 0; k < 2; k++) {
      entries.emplace_back(2 * pin.vertex + k, 2 * pin.vertex + k, 2 * iStiffness);
      slope[2 * pin.vertex + k] += 2 * iStiffness * (iFlat[pin.vertex][k] - pin.place[k]);
    }
  for (int i = 0; i < size; i++) entries.emplace_back(i, i, 1e-12 * heaviest);  // the whole may be moved freely
  Eigen::SparseMatrix<double> matrix(size, size);
  matrix.setFromTriplets(entries.begin(), entries.end());
  if (!_analysed) _factors.analyzePattern(matrix), _analysed = true;
  _factors.factorize(matrix);
  const Eigen::VectorXd step = _factors.solve(-slope);
  oSlope = slope.dot(step);
  return step;
}

/// Where the first triangle would have no area left.
double QORFlatSolver::LongestStep(const std::vector<Point>& iFlat, const Eigen::VectorXd& iStep) const {
  double longest = HUGE_VAL;
  auto moveOf = [&](int vertex) -> Point { return iStep.segment<2>(2 * vertex); };
  for (const auto& [a, b, c] : _triangles) {
    const Point side = iFlat[b] - iFlat[a], other = iFlat[c] - iFlat[a];
    const Point sideMove = moveOf(b) - moveOf(a), otherMove = moveOf(c) - moveOf(a);
    longest = std::min(longest, FirstRoot(Cross(sideMove, otherMove), Cross(side, otherMove) + Cross(sideMove, other),
                                          Cross(side, other)));
  }
  return longest;
}

void QORFlatSolver::Relax(std::vector<Point>& ioFlat, const std::vector<Pin>& iPins, double iStiffness) {
  constexpr int Most = 200;
  constexpr double Enough = 1e-12;  // share of the energy that a step may still gain
  double energy = Energy(ioFlat, iPins, iStiffness);
  for (int i = 0; i < Most; i++) {
    double slope;
    const Eigen::VectorXd step = Step(ioFlat, iPins, iStiffness, slope);
    if (!(slope < -Enough * energy)) return;
    double length = std::min(1.0, 0.9 * LongestStep(ioFlat, step));
    for (int halved = 0;; halved++, length /= 2) {
      if (halved == 40) return;
      std::vector<Point> next = ioFlat;
      for (size_t v = 0; v < next.size(); v++) next[v] += length * step.segment<2>(int(2 * v));
      const double better = Energy(next, iPins, iStiffness);
      if (!(better <= energy + 1e-4 * length * slope)) continue;
      ioFlat = std::move(next), energy = better;
      break;
    }
  }
}

std::vector<Point> QORCircularState(size_t iCount, const std::vector<QORFlatSolver::Triangle>& iTriangles,
                                    const std::vector<int>& iLoop, const std::vector<double>& iLengths,
                                    double iRadius) {
  std::vector<Point> flat(iCount, Point::Zero());
  std::vector<char> fixed(iCount, false);
  double whole = 0, way = 0;
  for (const double length : iLengths) whole += length;
  for (size_t i = 0; i < iLoop.size(); i++) {
    flat[iLoop[i]] = iRadius * Point(std::cos(2 * M_PI * way / whole), std::sin(2 * M_PI * way / whole));
    fixed[iLoop[i]] = true;
    way += iLengths[i];
  }
  std::vector<int> rows(iCount, -1);
  int size = 0;
  for (size_t v = 0; v < iCount; v++)
    if (!fixed[v]) rows[v] = size++;
  std::vector<Eigen::Triplet<double>> entries;
  Eigen::MatrixXd sides = Eigen::MatrixXd::Zero(size, 2);
  for (const auto& corners : iTriangles)
    for (int k = 0; k < 3; k++)
      for (const auto& [from, to] : {std::pair(corners[k], corners[(k + 1) % 3]), {corners[(k + 1) % 3], corners[k]}}) {
        if (rows[from] < 0) continue;
        entries.emplace_back(rows[from], rows[from], 1);
        if (rows[to] >= 0)
          entries.emplace_back(rows[from], rows[to], -1);
        else
          sides.row(rows[from]) += flat[to].transpose();
      }
  if (size) {
    Eigen::SparseMatrix<double> matrix(size, size);
    matrix.setFromTriplets(entries.begin(), entries.end());
    const Eigen::MatrixXd places = Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>>(matrix).solve(sides);
    for (size_t v = 0; v < iCount; v++)
      if (rows[v] >= 0) flat[v] = places.row(rows[v]).transpose();
  }
  const bool spoilt = std::any_of(iTriangles.begin(), iTriangles.end(),
                                  [&](const auto& triangle) { return !(DoubleArea(flat, triangle) > 0); });
  return spoilt ? std::vector<Point>() : flat;
}
