#include "Middle/Sides/Meeting.h"
#include "Maths/Exactness.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

namespace middles {

namespace {

// Surfaces that touch count as one: where they cross is anywhere. Two middles cross properly down to 1°, a rim that
// touches another one (line and arc) does so only from 3° on.
constexpr double kSameMiddle = 0.9998, kSame = 0.9986;
constexpr double kFlattest = 2e-3;  // crossings of lower angles are left to the other surfaces
constexpr int kMostSteps = 20;
constexpr int kMostHalvings = 5;  // of a step that leads farther off

/// The surfaces that differ in direction there, by position.
std::vector<size_t> Independent(const gp_XYZ& iPlace, std::vector<On>& ioOn, bool iIsOne) {
  std::vector<size_t> chosen;
  std::vector<gp_XYZ> normals;
  for (size_t i = 0; i < ioOn.size(); i++) {
    gp_XYZ normal;
    ioOn[i].surface->Off(iPlace, ioOn[i].uv, normal);
    bool isKnown = false;
    for (size_t k = 0; k < chosen.size(); k++) {
      const bool areMiddles = ioOn[i].isMiddle && ioOn[chosen[k]].isMiddle;
      isKnown |= (areMiddles && iIsOne) || std::abs(normals[k].Dot(normal)) > (areMiddles ? kSameMiddle : kSame);
    }
    if (!isKnown) chosen.push_back(i), normals.push_back(normal);
  }
  return chosen;
}

}  // namespace

bool Meet(gp_XYZ& ioPlace, std::vector<On>& ioOn, const MeetingLimits& iLimits) {
  const gp_XYZ start = ioPlace;
  const std::vector<size_t> chosen = Independent(ioPlace, ioOn, iLimits.isOne);
  const int count = int(chosen.size()), rows = count + (iLimits.across ? 1 : 0);
  Eigen::Matrix<double, Eigen::Dynamic, 3> normals(rows, 3);
  Eigen::VectorXd ways(rows);
  const auto look = [&] {  // how far off the place is
    for (int k = 0; k < count; k++) {
      gp_XYZ normal;
      On& on = ioOn[chosen[k]];
      ways[k] = -on.surface->Off(ioPlace, on.uv, normal);
      normals.row(k) << normal.X(), normal.Y(), normal.Z();
    }
    if (iLimits.across) {
      normals.row(count) << iLimits.across->X(), iLimits.across->Y(), iLimits.across->Z();
      ways[count] = -iLimits.across->Dot(ioPlace - start);
    }
    return ways.norm();
  };
  double off = look();
  for (int step = 0; step < kMostSteps; step++) {
    Eigen::JacobiSVD<Eigen::MatrixXd> solver(normals, Eigen::ComputeThinU | Eigen::ComputeThinV);
    solver.setThreshold(kFlattest);
    const Eigen::Vector3d solved = solver.solve(ways);
    gp_XYZ move(solved[0], solved[1], solved[2]);
    const gp_XYZ before = ioPlace;
    const double last = off;
    // Where surfaces do not cross, whole steps would wander about, and chance upon a place far away.
    for (int i = 0; i <= kMostHalvings; i++, move /= 2) {
      ioPlace = before + move;
      if (!((ioPlace - start).Modulus() <= iLimits.reach)) return false;
      off = look();
      if (off <= std::max(last, iLimits.gap)) break;
    }
    if (move.Modulus() < QORNoLength) break;
  }
  return std::all_of(ioOn.begin(), ioOn.end(), [&](On& on) {
    gp_XYZ normal;
    return std::abs(on.surface->Off(ioPlace, on.uv, normal)) < iLimits.gap;
  });
}

}  // namespace middles
