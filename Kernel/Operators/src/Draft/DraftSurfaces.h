#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Draft/Read/DraftRoles.h"

namespace drafts {

/// Walls that are set to turn: the topology from which a try starts, how far each face moves outwards, and the surface
/// that it gets.
class Surfaces : public Roles {
 public:
  /// From now on the rounds beside those chains that ask for it are rolled anew. To be called first.
  void StartRolling();
  /// Walls that were divided are whole again where their upper part stays.
  void RejoinAtRest();
  void Drop(const std::set<int>& iEdges);
  void Open(const std::set<int>& iEdges);

 protected:
  explicit Surfaces(const Roles& iRoles) : Roles(iRoles) {}

  // How far faces move (DraftSurfaces.cpp).
  void ShiftPastRounds();
  double ShiftOf(int iFace, double iHeight) const;
  double ShiftOfRound(const Role& iRound) const;
  gp_Vec GuessShift(std::span<const int> iFaces, const gp_Pnt& iFrom) const;

  // Of walls.
  Sheet InclinedPlane(int iWall) const;
  Sheet InclinedRing(int iWall) const;
  Sheet InclinedFree(int iWall) const;
  Sheet InclinedAlong(int iWall) const;
  Sheet LeaningRound(int iWall) const;
  gp_Ax1 LeaningAxis(int iWall) const;

  // Of what goes with them.
  Sheet MovedRound(int iRound);
  Sheet MovedFree(int iRound);
  Sheet MovedChamfer(int iFace) const;
  Sheet MovedBall(int iBall);
  gp_Pnt CentreOf(int iBall) const;

  // Of what is laid anew between other surfaces (DraftRolling.cpp, DraftBevels.cpp).
  Sheet Rolled(int iRound);
  Sheet Bevelled(int iFace) const;

 private:
  void JoinRim(const Division& iDivision, int iRiser);
  void Rejoin(const Division& iDivision);
  void CutAtCrease(int iWall);
  double GapAt(const Role& iRound) const;
  bool FindSlopingBorder(int iWall, gp_Pnt& oOn, gp_Vec& oAlong) const;
  gp_Pnt HeldBall(int iBall) const;
  Sheet RolledAnew(int iRound);
  std::optional<gp_Vec> WayOfSides(const Role& iRole) const;
  Sheet SlidWithSides(int iRound, const gp_Vec& iWay);
  std::array<double, 2> RangeAlong(int iFace, int iEdge) const;
};

}  // namespace drafts
