#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Draft/Read/DraftRoles.h"

namespace drafts {

/// Finds out what each face of a solid has to do with a draft. Each of its steps looks for one kind of face, and knows
/// those that were found before; kKinds in DraftKinds.cpp has their order.
class Reader : public Roles {
 public:
  Reader(const TopoDS_Shape& iSolid, const Terms& iTerms);

  void FindWalls();
  void FindRounds();
  void FindFreeRounds();
  void FindChamfers();
  void FindLeaningRounds();
  void FindBalls();
  /// Which walls turn together. What comes from here on asks about that.
  void FindChains();
  void FindOwnLines();
  using Roles::FindLeans;
  void FindRolling();
  void FindHeldBalls();
  void FindBevels();
  void FindManners();

 private:
  // Walls (DraftRead.cpp).
  bool IsWall(int iFace) const;
  void RecogniseRounds();
  void FindSwallowed();
  void FindTilts();

  // Walls of several parts (DraftDivide.cpp).
  struct Jump {
    int wall, corner, rising, hanging, riser;
    bool risesFirst;  // the border of the wall comes down to the corner, and goes on along the ledge
    double rise;
  };
  struct Landing {
    int edge = -1;
    double place = 0, depth = 0;
    bool isInside = false;  // on the border of a hole
    int vertex = -1;        // where it is one
  };
  void DivideWalls();
  std::optional<Jump> FindJump(int iWall, const std::set<int>& iTried) const;
  std::optional<Jump> FindBend(int iWall, const std::set<int>& iTried) const;
  std::optional<Landing> FindLanding(const Jump& iJump) const;
  /// Where the riser goes on below a tab: a vertex, and the edges there of the tab, of both its wall and its riser, and
  /// between tab and riser.
  struct Passage {
    int foot, landing, below, rim;
  };
  std::optional<Passage> FindPassage(const Jump& iJump, int iLanding, const gp_Pnt& iFoot) const;
  bool Divide(const Jump& iJump);
  bool DivideBeside(const Jump& iJump, const Passage& iPassage);
  void PartWall(const Jump& iJump, const offsets::Loop& iUpper, const offsets::Loop& iLower, int iSide);
  void Prolong(int iRising, int iFrom, int iTo);
  bool DivideAtBend(const Jump& iBend);
  bool IsWithinPlane(int iEdge) const;
  bool GoesOnBesideLedge(int iEdge) const;
  bool PartsBelowArcs(int iEdge) const;
  bool ProtrudesAt(int iEdge, int iWall) const;
  bool IsHung(int iEdge, int iWall) const;
  bool HangsAt(int iEdge, int iWall, double iShare) const;
  bool IsLevel(int iEdge) const;
  bool IsAlone(int iWall, const offsets::Loop& iLoop) const;

  // Chains (DraftChains.cpp).
  struct Relief {
    int ground, raised;  // walls
    double out;
  };
  std::array<double, 2> HeightsOf(int iFace) const;
  std::vector<Relief> FindReliefs(const std::vector<std::array<double, 2>>& iHeights) const;
  bool ArePartsOfOne(int iWall, int iOther) const;
  void FindSlight();
  void FindCreases();

  // Rounds and chamfers (DraftRead.cpp, DraftReadRolling.cpp).
  template <class Take>
  void ForEachRound(const Take& iTake);
  int FindLevelBorder(int iFace, int iFrom) const;
  std::array<int, 2> PlanesBeside(int iRound) const;
  bool FindSides(int iFace, double iRadius, std::array<int, 2>& oSides) const;
  std::array<int, 2> LongSidesOf(int iFace) const;
  double DepthFrom(int iFace, const gp_Pnt& iPlace, const gp_Vec& iWay) const;
  bool ReadBevel(int iFace, int iWall, int iOther, Role& oRole) const;
};

}  // namespace drafts
