#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Draft/DraftSurfaces.h"

namespace drafts {

/// Between which surfaces a border runs.
struct MovedBorder {
  enum Kind {
    Stays,        // both faces do
    Crosses,      // where both surfaces cross
    Hinge,        // a wall turns about it into the surface beyond, which it crosses nowhere any more
    AlongNormal,  // both touch and turn together: the old border moves along the normal
    ToRound,      // a wall goes over into its round where that is as steep
    OfRound,      // a round touches its level face
    OutOfRound,   // a wall cuts into a smooth face that stays, or leaves it
    Torn,         // a round that moves beside a smooth face that stays
    AtStep        // the old border moves along the normal of its wall, and a step joins both
  } kind = Stays;
  Sheet first, second;   // cross in it
  bool isJoint = false;  // between rounds, the first of which bends sharply: corners are better found without it
};

/// What is done with each kind of face: the surface that it gets, and where that ends at those of its neighbours.
class Borders : public Surfaces {
 protected:
  explicit Borders(const Roles& iRoles) : Surfaces(iRoles) {}
  static Roles Read(const TopoDS_Shape& iSolid, const Terms& iTerms);

  Sheet SurfaceOf(int iFace);
  MovedBorder BorderOf(int iEdge) const;
  double DepthIn(int iWall, int iFace, const gp_Pnt& iPoint, const gp_Vec& iInto) const;
  gp_Vec WayOf(int iFace, const gp_Pnt& iPoint) const;
  gp_Vec AsideAt(int iEdge, double iPlace) const;

 private:
  struct FaceKind;
  static const FaceKind kKinds[];  // DraftKinds.cpp

  const FaceKind* KindOf(int iFace) const;
  Sheet SurfaceAbove(int iWall) { return SurfaceOf(_roles[iWall].above); }
  std::array<int, 2> FacesAt(int iEdge) const;
  MovedBorder BorderAt(int iEdge, MovedBorder::Kind iKind) const;
  MovedBorder BorderOfTouching(int iEdge) const;
  Sheet SheetOf(int iFace) const { return std::make_shared<Carrier>(solid.faces[iFace].on); }
  Sheet SectionAt(int iEdge) const;
  Sheet PlaneOfTouch(int iEdge, int iWall) const;
  bool IsHinge(int iEdge) const;
  bool HangsFrom(int iEdge, int iWall, int iFace) const;
  bool RestsOnNeutral(int iEdge, int iWall) const;
  double BendIn(int iFace, const gp_Pnt& iPoint, const gp_Vec& iInto) const;

  // Where some kinds end at a face that they touch.
  std::optional<MovedBorder> EndOfKind(int iEdge) const;
  std::optional<MovedBorder> EndOfRound(int iEdge, int iRound, int iOther) const;
  std::optional<MovedBorder> EndOfLeaningRound(int iEdge, int iRound, int iOther) const;
  std::optional<MovedBorder> EndOfBall(int iEdge, int iBall, int iOther) const;
  std::optional<MovedBorder> EndOfRolled(int iEdge, int iRound, int iOther) const;
};

}  // namespace drafts
