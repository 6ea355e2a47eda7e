/*
 * Turns points, normals and a centre into the single numbers that signature histograms are filled
 * with, and orders match results by value. The point-pair distances go through DistanceIf, which
 * hands two side tests to a lambda and returns the distance or 0; the variants differ in that
 * lambda alone. GMC rests on AreaPerimeterSolver, which measures the triangle that three normals
 * span on the unit sphere. Nothing here keeps state between calls, so the order of calls is free.
 */
#include "Signatures/Measures.h"

#include <algorithm>
#include <cmath>

using Utils = SignatureGeneratorUtilsBase;

// Upper ends of the measures' ranges: the face and loop records pass them as the last bin's limit,
// so a measure that could exceed its limit would need a new one here.
const double Utils::MaxA2Value = QORPI;
const double Utils::MaxTiltValue = QORPI;
const double Utils::MaxGMCValue = QORINV2PI;

namespace {

/// Directions that differ by less are one: planes that were turned are parallel only up to rounding.
constexpr double kSameDirection = 1e-6;

/// The distance of two points if they fit, else 0: is the second one behind the tangent plane of the first or on it,
/// and the first one before that of the second or on it?
template <class Fits>
double DistanceIf(const QORMathPoint& iP1, const QORMathPoint& iP2, const QORMathDirection& iN1,
                  const QORMathDirection& iN2, const QORTolerance& iTolerance, Fits iFits) {
  const QORMathVector way = iP1 - iP2;
  // Slightly below zero, so that points in a common plane, whose products are 0 up to rounding,
  // count as passing both tests.
  const double onPlane = -iTolerance.GetResolution();
  return iFits(way * iN1 > onPlane, way * iN2 > onPlane) ? way.Norm() : 0;
}

}  // namespace

// With both normals along +z, a first point at z = 2 and a second at z = 0, both products are 2
// and the result is 2. With the points exchanged both are -2, and D2NN gives the distance instead.
double Utils::D2PP(const QORMathPoint& iP1, const QORMathPoint& iP2, const QORMathDirection& iN1,
                   const QORMathDirection& iN2, const QORTolerance& iTolerance) {
  return DistanceIf(iP1, iP2, iN1, iN2, iTolerance, [](bool first, bool second) { return first && second; });
}

double Utils::D2P(const QORMathPoint& iP1, const QORMathPoint& iP2, const QORMathDirection& iN1,
                  const QORMathDirection& iN2, const QORTolerance& iTolerance) {
  return D2PP(iP1, iP2, iN1, iN2, iTolerance);
}

double Utils::D2_PN(const QORMathPoint& iP1, const QORMathPoint& iP2, const QORMathDirection& iN1,
                    const QORMathDirection& iN2, const QORTolerance& iTolerance) {
  return DistanceIf(iP1, iP2, iN1, iN2, iTolerance, [](bool first, bool second) { return first && !second; });
}

double Utils::D2N(const QORMathPoint& iP1, const QORMathPoint& iP2, const QORMathDirection& iN1,
                  const QORMathDirection& iN2, const QORTolerance& iTolerance) {
  return D2_PN(iP1, iP2, iN1, iN2, iTolerance);
}

double Utils::D2_NP(const QORMathPoint& iP1, const QORMathPoint& iP2, const QORMathDirection& iN1,
                    const QORMathDirection& iN2, const QORTolerance& iTolerance) {
  return DistanceIf(iP1, iP2, iN1, iN2, iTolerance, [](bool first, bool second) { return !first && second; });
}

// Accepts what either D2_PN or D2_NP accepts. For one pair of points, D2PP, D2NN and this one
// exclude each other, so at most one of them is not 0.
double Utils::D2NP(const QORMathPoint& iP1, const QORMathPoint& iP2, const QORMathDirection& iN1,
                   const QORMathDirection& iN2, const QORTolerance& iTolerance) {
  return DistanceIf(iP1, iP2, iN1, iN2, iTolerance, [](bool first, bool second) { return first != second; });
}

double Utils::D2NN(const QORMathPoint& iP1, const QORMathPoint& iP2, const QORMathDirection& iN1,
                   const QORMathDirection& iN2, const QORTolerance& iTolerance) {
  return DistanceIf(iP1, iP2, iN1, iN2, iTolerance, [](bool first, bool second) { return !first && !second; });
}

long Utils::AreaPerimeterSolver(const QORMathDirection iNormals[3], double& oArea, double& oPerimeter) {
  const QORMathDirection &a = iNormals[0], &b = iNormals[1], &c = iNormals[2];
  // The perimeter is the sum of the three arcs. For the x, y and z axes it is 3π/2; volume and sum
  // are both 1, so the area is 2·atan(1) = π/2, an eighth of the sphere.
  oPerimeter = a.GetAngleTo(b) + b.GetAngleTo(c) + c.GetAngleTo(a);
  // The tangent of half the spherical excess is this volume over this sum. Both vanish when two of the directions are
  // opposite: then any area would do, and rounding must not choose one.
  const double volume = std::abs((a ^ b) * c), sum = 1 + a * b + b * c + c * a;
  oArea = volume < kSameDirection && sum > -kSameDirection ? 0 : 2 * std::atan2(volume, sum);
  return 1;
}

long Utils::AreaPerimeterSolver(const QORMathDirection& iN1, const QORMathDirection& iN2, const QORMathDirection& iN3,
                                double& oArea, double& oPerimeter) {
  const QORMathDirection normals[3] = {iN1, iN2, iN3};
  return AreaPerimeterSolver(normals, oArea, oPerimeter);
}

double Utils::GMC(const QORMathDirection& iN1, const QORMathDirection& iN2, const QORMathDirection& iN3) {
  double area = 0, perimeter = 0;
  AreaPerimeterSolver(iN1, iN2, iN3, area, perimeter);
  // Equal normals have no perimeter to divide by and get the upper end of the range. Three normals
  // spread evenly over a great circle reach the same value: 2π / (2π)² = 1 / (2π).
  return perimeter > kSameDirection ? area / (perimeter * perimeter) : QORINV2PI;
}

double Utils::INVD2(const QORMathPoint& iP1, const QORMathPoint& iP2, const QORTolerance& iTolerance) {
  // This is the logarithm of 1 / d²: a distance of 0.5 gives ln 4, about 1.39, and distances above
  // 1 give negative values. The lower limit keeps coincident points from giving infinity.
  return -2 * std::log(std::max(iP1.DistanceTo(iP2), iTolerance.GetResolution()));
}

double Utils::Tilt(const QORMathPoint& iP, const QORMathDirection& iN, const QORMathPoint& iCentre,
                   const QORTolerance& iTolerance) {
  const QORMathVector way = iP - iCentre;
  // A point at the centre has no direction to measure from and counts as not tilted.
  return way.Norm() <= iTolerance.GetResolution() ? 0 : way.GetAngleTo(iN);
}

double Utils::PushForce(const QORMathPoint& iP, const QORMathDirection& iN, const QORMathPoint& iCentre, double iMass,
                        const QORTolerance&) {
  const QORMathVector way = iP - iCentre;
  const double square = way.SquareNorm();
  // Mass over squared distance, times the cosine between way and normal; negative where the normal
  // points towards the centre. For mass 25, way (3, 0, 4) and normal +z this is 1 · 4/5 = 0.8.
  return square > 0 ? iMass / square * (way * iN) / std::sqrt(square) : 0;
}

double Utils::ShearForce(const QORMathPoint& iP, const QORMathDirection& iN, const QORMathPoint& iCentre, double iMass,
                         const QORTolerance&) {
  const QORMathVector way = iP - iCentre;
  const double square = way.SquareNorm();
  // The sine takes the place of the cosine in PushForce, so the result has no sign. The same
  // example gives 0.6.
  return square > 0 ? iMass / square * (way ^ iN).Norm() / std::sqrt(square) : 0;
}

int Utils::ShapeMatchData::Compare(const void* iFirst, const void* iSecond) {
  return Compare1(static_cast<const ShapeMatchData*>(iFirst), static_cast<const ShapeMatchData*>(iSecond));
}

int Utils::ShapeMatchData::Compare1(const ShapeMatchData* iFirst, const ShapeMatchData* iSecond) {
  // Null entries go behind all others, and two of them are equal.
  if (!iFirst || !iSecond) return iFirst ? -1 : iSecond ? 1 : 0;
  const double difference = iFirst->value - iSecond->value;
  // The margin grows with the larger value, and the added 1 keeps it from vanishing near zero: for
  // 3 and 1 it is four times the relative factor.
  const double equal =
      (std::max(std::abs(iFirst->value), std::abs(iSecond->value)) + 1) * QORGetDefaultTolerance().GetRelativeFactor();
  return difference < -equal ? -1 : difference > equal ? 1 : 0;
}
