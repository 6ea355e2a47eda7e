#pragma once
#include <string>

#include "Operators/Fillet.h"

/// The strip that the kernel's ball leaves between two sets of faces of a body, as a body of its own.
class QORAutoFilletFaceFaceFillet {
 public:
  QORAutoFilletFaceFaceFillet(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody)
      : _fillet(iFactory, iData, iBody) {}
  void AddLimitingBody(QORBody* iBody, int iSide);  // of one shell: what lies on that side of it stays
  void SetBestInInSelectionPoint(const QORMathPoint& iPoint) { _fillet.SetBestInInSelectionPoint(iPoint); }

  /// Null when no fillet lies there. Side +1: the ball lies where the oriented normals point.
  QORBody* Run(const QORListPtrQORFace& iFirst, const QORListPtrQORFace& iSecond, int iSide, double iRadius);
  QORBody* Run(QORDynFilletRibbon& iRibbon);  // one whose radius follows, or with two arcs
  const std::string& GetReason() const { return _reason; }

 private:
  QORDynAdvancedFillet _fillet;
  std::string _reason;
};
