#pragma once
#include "Meshes/TriangleTree.h"

struct RTCSceneTy;

/// Finds the triangle that a ray meets first, in single precision and fast. Its answer is a proposal. Whoever asks sees
/// to it that all corners and rays are finite: Embree ends the process where they are not.
class QORRayFinder {
 public:
  /// Coordinates are taken about the middle, where single precision is best.
  QORRayFinder(const std::vector<QORTriangleTree::Triangle>& iTriangles, const QORMathPoint& iMiddle, double iSize);
  ~QORRayFinder();
  int Find(const QORMathVector& iOrigin, const QORMathVector& iDirection, double iFrom, double iTo) const;  // −1 = none

 private:
  RTCSceneTy* _scene;
  double _margin;
};
