#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <optional>

#include "Maths/Exactness.h"
#include "Maths/Tolerance.h"
#include "Offset/Surface/OffsetCarrier.h"
#include "Offset/Surface/OffsetLeastSquares.h"

namespace offsets {

/// The line in which two moved faces cross, step by step.
struct CrossingLine {
  // Of the angle between faces that cross: others touch. Planes and round faces tell it exactly.
  static constexpr double kLeastSine = 0.02, kLeastExact = 0.5 * QORSmoothAngle;

  const Carrier &first, &second;
  gp_Pnt2d feet[2];

  CrossingLine(const Carrier& iFirst, const Carrier& iSecond, const gp_Pnt& iStart)
      : first(iFirst), second(iSecond), feet{iFirst.Locate(iStart), iSecond.Locate(iStart)} {}
  /// Null where the faces only touch: they look the same way. Walls that face each other cross at any angle.
  gp_Vec Way() const {
    const gp_Vec normals[] = {first.Normal(feet[0]), second.Normal(feet[1])}, way = normals[0].Crossed(normals[1]);
    const double least = first.type <= GeomAbs_Torus && second.type <= GeomAbs_Torus ? kLeastExact : kLeastSine;
    return way.Magnitude() < (normals[0] * normals[1] > 0 ? least : 1e-3) ? gp_Vec() : way.Normalized();
  }
  gp_Pnt OnBoth(gp_Pnt iPoint) {
    for (int round = 0; round < 10; round++) {
      gp_Vec normals[2];
      const double lacks[] = {first.Lack(iPoint, feet[0], normals[0]), second.Lack(iPoint, feet[1], normals[1])};
      const gp_Vec step = Solve({{normals[0], lacks[0]}, {normals[1], lacks[1]}}, {}, 1e-6);
      iPoint.Translate(step);
      if (step.Magnitude() < QORNoLength) break;
    }
    return iPoint;
  }
  /// The next point, or nothing where the line turns sharply for a step of this length.
  std::optional<gp_Pnt> Next(const gp_Pnt& iLast, const gp_Vec& iWay, double iStep) {
    const gp_Pnt next = OnBoth(iLast.Translated(iWay * iStep));
    if (next.Distance(iLast) > 2 * iStep || gp_Vec(iLast, next) * iWay < 0.5 * iStep) return {};
    return next;
  }
};

}  // namespace offsets
