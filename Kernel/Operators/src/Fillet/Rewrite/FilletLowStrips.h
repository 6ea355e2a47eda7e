#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Rewrite/FilletShallow.h"
#include "Fillet/Work/FilletWork.h"

namespace fillets {

using Radii = std::array<double, 2>;  // above and below

/// Whether it lies between two ridges or two notches.
inline bool IsFullRound(const Skin& iSkin, const LowWall& iWall) {
  return iSkin.SignOf(iWall.ridge) == iSkin.SignOf(iWall.notch);
}

struct LowOutline {
  std::vector<LowWall> walls;
  bool closed = false;
  // Where the faces beside it go on at other places than the walls do: where these begin and the last one ends, along
  // the ridges, or along the notches if their ball leads.
  std::vector<double> joints = {};
  // Where the walls change in height: one ball keeps its distance from them.
  struct Lead {
    int ball;
    bool isNear;                          // the other one lies in corners between walls, which are as round as itself
    std::optional<double> distance = {};  // where it is known; else half way between what the walls need
  };
  std::optional<Lead> lead = {};
  bool isDrawn = false;  // only its lines are wanted: whether the strips are sound takes as long to tell as to lay them
};

using Rounded = std::vector<std::pair<int, double>>;  // targets with their radii
Rounded MembersOf(const Work& iWork, const LowOutline& iOutline, const Radii& iRadii);

/// Two balls run along an outline without corners, one above and one below its walls, and touch each other on them.
/// Throws a Refusal or Standard_Failure.
void RoundBoth(Work& ioWork, const LowOutline& iOutline, const Radii& iRadii, const Rounded& iMembers);

/// All ridges or, below, all notches.
Chain BorderOf(const LowOutline& iOutline, bool iBelow);

/// The border of a face in its order, and those of its holes. None where it has seams, or more edges than a low wall.
std::vector<std::vector<TopoDS_Edge>> WiresOf(const Skin& iSkin, const TopoDS_Face& iFace);

/// Where the plane across a guide goes through a point, next to that: anywhere on a closed one, or between two places.
double PlaceOn(const Guide& iGuide, const gp_Pnt& iPoint, const std::optional<std::array<double, 2>>& iWithin = {});

}  // namespace fillets
