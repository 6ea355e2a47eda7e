#pragma once
#include "AutoBase/FaceCoupleSet.h"

/// Walls and slots just two radii thick, between planes or about an axis: one fillet there goes from side to side.
class QORAutoFilletFindOffsetCouples : public QORAutoBaseFaceCoupleSet {
  QORVUXDeclareMetaClass(QORAutoFilletFindOffsetCouples);

 public:
  QORAutoFilletFindOffsetCouples(QORTopOracle* iOracle, double iConvexRadius, double iConcaveRadius)
      : QORAutoBaseFaceCoupleSet(iOracle), _convex(iConvexRadius), _concave(iConcaveRadius) {}
  void Run(QORShell* iShell);  // finds them anew

 private:
  struct Side {
    QORFace* face;
    QORMathPoint point;    // on it
    QORMathVector normal;  // there, into the matter
  };
  static bool AreOffsetCandidates(const Side& iOne, const Side& iOther);
  static bool IsNormalOutward(const Side& iRound);
  /// How far one lies behind another, in the matter. Sense +1: both have it on the same side.
  static double ComputeOffset(const Side& iFrom, const Side& iTo, int& oSense);

  double _convex, _concave;
};
