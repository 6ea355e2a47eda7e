#pragma once
#include <vector>

#include "AutoBase/FaceCoupleSet.h"
#include "Geometry/Surfaces.h"

/// Walls and slots just two radii thick, between planes or about an axis: one fillet there goes from side to side.
class QORAutoFilletFindOffsetCouples : public QORAutoBaseFaceCoupleSet {
  QORVUXDeclareMetaClass(QORAutoFilletFindOffsetCouples);

 public:
  QORAutoFilletFindOffsetCouples(QORTopOracle* iOracle, double iConvexRadius, double iConcaveRadius)
      : QORAutoBaseFaceCoupleSet(iOracle), _convex(iConvexRadius), _concave(iConcaveRadius) {}
  void Run(QORShell* iShell);  // finds them anew

 private:
  /// Faces on one plane or cylinder with the matter on the same side. A plate full of islands has few sides.
  struct Side {
    std::vector<QORFace*> faces;
    QORMathPoint point;                     // on the first
    QORMathVector normal;                   // there, into the matter
    const QORCylinder* cylinder = nullptr;  // null: a plane
    QORMathAxis axis;                       // of the cylinder
  };
  std::vector<Side> FindSides(QORShell* iShell) const;
  static bool AreOffsetCandidates(const Side& iOne, const Side& iOther);
  static bool IsNormalOutward(const Side& iRound);
  /// How far one lies behind another, in the matter. Sense +1: both have it on the same side.
  static double ComputeOffset(const Side& iFrom, const Side& iTo, int& oSense);

  double _convex, _concave;
};
