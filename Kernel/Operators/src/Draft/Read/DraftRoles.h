#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <optional>
#include <span>

#include "Draft/Read/DraftOldShape.h"
#include "Draft/Read/DraftRefusals.h"

namespace drafts {

/// Each border from which a wall hangs stays where it is; those that get steep only as far as they rise gently; or the
/// wall turns about one level line, which takes all others along.
enum class Keeping { All, Gentle, None };

struct Terms {
  gp_Dir up;           // the way the part leaves its mold
  double angle = 0;    // of a wall to that direction, in radians
  bool isCut = false;  // matter is removed above the neutral line instead of being added below it
  std::function<bool(const TopoDS_Face&)> stays;  // faces that are not to be drafted
  /// Walls that the lower half of the mold shapes: they lean the other way.
  std::function<bool(const TopoDS_Face&)> isFromBelow = {};
  std::function<void()> poll = {};  // throws when the caller interrupts
  bool leavesColumns = true;        // upright, round places that are in the way
  bool joinsTouching = true;        // walls that touch in a corner turn about one line
  Refusals* refusals = nullptr;     // where to note walls that a try leaves upright
  /// How well a wall is to keep the borders from which it hangs.
  std::function<Keeping(const TopoDS_Face&)> keepingOf = {};
};

/// Walls that go smoothly into each other, so that they must turn about one level line.
struct Chain {
  std::vector<int> walls;
  double low = 1e100, high = -1e100;
  bool drafted = true;
  bool isFromBelow = false;                 // they lean the other way
  bool isSlight = false;                    // to turn it would move its borders by more than it is worth
  bool hasChamfers = false, sheds = false;  // its chamfers stay where they are
  bool hasBevels = false, bevels = false;   // chamfers beside it are laid anew between it and their other face
  bool mayCrease = false, creases = false;  // rounds beyond the neutral line stay: it turns about their border
  double crease = 0;                        // the level of that border
  double level = 0;                         // of the neutral line
  double shift = 0;                         // outwards on that level: past a round above the wall, which stays
  bool mayRoll = false, rolls = false;      // rounds beside it are rolled anew instead of shifted
  bool mayTear = false;                     // steps may open where shifted rounds leave others that could roll
  bool isAlone = false;                     // all that lies beside it stays, with steps where they no longer meet
  Why why;                                  // it could not be drafted
  int inTheWay = -1;                        // the face that was, where it is known
  int keptBy = -1;                          // the wall that kept all others from it
};

/// What a face has to do with a draft. A round or chamfer between a wall and a level face goes with its wall.
struct Role {
  int chain = -1;                               // of a wall
  bool isFromBelow = false;                     // a wall that leans the other way
  enum Form { Free, Plane, Ring } form = Free;  // of a wall; a ring goes round the pulling direction
  bool stays = false;                           // a wall that its chain leaves behind
  int line = -1;             // of a wall: the border from which it hangs, where that is curved and not level
  double anchor = 0;         // of a wall: the height where it is nearest to the neutral line
  double tilt = 0;           // of a wall: by how much it leans already, as an angle; negative: it overhangs
  double lean = 0;           // of a wall: how much less it moves, as those between it and that line lean already
  int above = -1;            // such a one that leans unevenly: both become one surface
  int wall = -1, onto = -1;  // of a round or chamfer: the wall and the level face beside it
  int border = -1;           // of a free-form round: its edge on the level face
  double radius = 0;         // 0: a chamfer
  double level = 0;          // where the wall goes over into it
  double bulge = 1;          // 1: its centre lies behind the wall; -1: in front of it
  gp_Vec outward;            // from the wall, level
  bool isBall = false;       // of rounds that meet in a corner; its wall is the upright one of them
  /// Of the round between two plane walls that ends in a ball, or leans already: these walls. It keeps its radius and
  /// leans, as only so the rounds still meet in a ball; any other becomes a cone.
  std::array<int, 2> between{-1, -1};
  Sheet upright;  // stands on the line where it touches the level face
  /// Of a round that is rolled anew: the faces between which the ball rolls, and upright on these, what runs along the
  /// lines where it touches them.
  bool isRolled = false;
  std::array<int, 2> sides{-1, -1};
  int rim = -1;  // its border on the first of them
  std::array<Sheet, 2> fences;
  std::array<int, 3> holders{-1, -1, -1};  // of a ball that is held by three faces
  /// Of a chamfer that is laid anew: how far it goes from the corner along both sides, seen along its border.
  bool isBevel = false;
  std::array<double, 2> widths{};
};

/// A solid with what each of its faces has to do with a draft, and which walls turn together. DraftRead.h finds that
/// out; a search sets in `chains` which of them turn, and how.
class Roles : public OldShape {
 public:
  std::vector<Chain> chains;
  bool stacks = false;  // some walls go on behind others, and become one plane with them

  bool IsTurned(int iFace) const {
    return iFace >= 0 && _roles[iFace].chain >= 0 && chains[_roles[iFace].chain].drafted && !_roles[iFace].stays;
  }
  bool Changes(int iFace) const { return IsTurned(iFace) || Follows(iFace); }
  /// The chain that a face belongs to or goes with, -1 for others.
  int ChainOf(int iFace) const;
  /// Leaves a wall as it is while its chain is inclined.
  void Leave(int iWall, bool iStays = true) { _roles[iWall].stays = iStays; }
  bool IsLeft(int iWall) const { return _roles[iWall].stays; }
  /// Leaves chains as they are, except those without which others would stay, too.
  void Rest(std::set<int> iChains);
  /// Turns some chains about a lower line, at which they stay where they are.
  void Lower(std::span<const int> iChains, double iLevel);

  bool LeansUnevenly(int iWall) const;
  bool KeepsBorders() const {  // other than the highest ones
    return !_divided.empty() || !_parts.empty() ||
           std::ranges::any_of(_roles, [](const Role& role) { return role.line >= 0; });
  }
  double AreaOf(int iWall) const { return drafts::AreaOf(solid.faces[iWall].old); }
  double AreaOf(const Chain& iChain) const;
  double GetWallArea() const;

  /// A border of a wall, or of what goes with it.
  struct Crest {
    std::vector<gp_Pnt> points;
    double low, high;  // of the face; of the border
    bool isWall;
    double length;   // seen along the pulling direction
    double neutral;  // the height from which the wall hangs
    bool isTop;      // the wall hangs from it
  };
  std::vector<Crest> FindCrests(int iChain) const;
  /// Drafted chains beyond the ledges on which one ends, where these are narrower than the way that it moves.
  std::vector<int> FindBeyondLedges(int iChain) const;

 protected:
  Roles(const OldShape& iShape, const Terms& iTerms);
  void FindLeans();

  const Chain& ChainAt(int iWall) const { return chains[_roles[iWall].chain]; }
  bool Follows(int iFace) const;
  static std::array<int, 2> SidesOf(const Role& iRole);
  double SenseOf(int iWall) const { return _roles[iWall].isFromBelow ? -1 : 1; }               // in which a wall leans
  bool StandsOnNeutral(int iWall) const { return _terms.isCut != _roles[iWall].isFromBelow; }  // or it hangs from it
  gp_Vec UpTo(int iWall) const { return StandsOnNeutral(iWall) ? -_up : _up; }                 // its neutral line
  bool RestsUpright(int iFace) const;
  bool IsBehind(int iEdge, int iWall, int iFace) const;
  double ShiftAt(int iWall, double iHeight) const;
  /// How far the border of a round on its wall lies above its centre, as given.
  double RiseOf(const Role& iRound) const { return iRound.bulge * iRound.radius * std::sin(_roles[iRound.wall].tilt); }
  gp_Vec NormalAlong(int iEdge, double iPlace, int iWall) const;
  double MostAside(int iWall) const;
  Keeping KeepingOf(int iWall) const {
    return _terms.keepingOf ? _terms.keepingOf(solid.faces[iWall].old) : Keeping::All;
  }

  /// Of a wall into an upper and a lower one, with what joins them.
  struct Division {
    int rising, side, step;  // edges: of the riser beside both walls, and below; -1: it goes on there
    int corner, high, low;   // vertices
    gp_Pnt landing;          // where the border below was cut
  };
  int RiserOf(const Division& iDivision) const {
    const auto &one = solid.edges[iDivision.rising].faces, &other = solid.edges[iDivision.side].faces;
    return std::ranges::count(other, one[0]) ? one[0] : one[1];
  }
  bool Merge(int iEdge);
  Terms _terms;
  double _tan, _sin, _cos;
  std::vector<Role> _roles;
  std::vector<std::optional<Role>> _rolling;  // roles that take their place when a chain rolls
  std::vector<Division> _divided;
  std::set<int> _parts;  // edges between parts of one wall that hang from different lines
  std::set<int> _isCut;  // edges that are no longer as long as in the part

 private:
  void LeanLikeBeside(std::vector<int> iLeaning, const std::vector<int>& iOpen);
};

}  // namespace drafts
