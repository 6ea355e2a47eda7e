#pragma once
// How thick the part is on each face of its middle, which gets it as a QORMidSurfaceAttr. The first two steps are
// QORAutoMidSurfaceOpeImpl::AttachAutoMidSurfaceAttr, the third one is TreatMissingAttributes (Run/Operation.cpp):
//
//   Gauge::Measure                  from skin to skin, place by place
//   QORTopMiddle::Wall              what the kernel knows of the whole wall, for faces too narrow to be measured
//   PropagateThicknessAttributes    that of the neighbours, for faces that only join others (Mend/OpUtil.h)
#include <map>
#include <utility>
#include <vector>

#include "Meshes/SkinMesh.h"
#include "Operators/Walls.h"

struct Thickness {
  double least = QORMathInfinite, most = 0, sum = 0, area = 0;  // sum: of the thickness over the area
  void Extend(double iLeast, double iMost) { least = std::min(least, iLeast), most = std::max(most, iMost); }
};

/// Measures across the middle. A wall may taper along a face, end in a wedge, or lie with others on one face, so what
/// is known of walls as a whole does not tell it.
class Gauge {
 public:
  explicit Gauge(const QORWalls& iWalls);
  /// Of the triangles of one face. Nothing is known of one that most of its area lies across the walls: it joins their
  /// middles at a step.
  Thickness Measure(const QORSkinMesh& iMiddle, const std::vector<const QORSkinMesh::Triangle*>& iTriangles) const;

 private:
  /// At a corner of a triangle, where a ray may pass the rim. Along a tapered wall two places beside it tell how thick
  /// it is there. Below 0: nothing is known.
  double MeasureTowards(const QORMathPoint& iStart, const QORMathVector& iFirst, const QORMathVector& iSecond, int iU,
                        int iV, const QORMathDirection& iNormal) const;
  enum Answer { Through, Across, Elsewhere };
  /// `oWall`: null where it is none that is known.
  Answer MeasureAt(const QORMathPoint& iPlace, const QORMathDirection& iNormal, double iUnequal, double& oThickness,
                   const QORWallPair** oWall = nullptr) const;
  const QORSkinMesh& _skin;
  std::map<std::pair<QORFace*, QORFace*>, const QORWallPair*> _walls;
};
