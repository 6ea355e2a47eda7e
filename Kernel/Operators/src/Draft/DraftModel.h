#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// Draft by moving the topology: every wall gets an inclined surface, and its neighbours meet it anew. Each face keeps
// its neighbours, as in offsets, whose model this one holds.
//
//   Model model(solid, terms);   DraftRead.cpp     which faces are walls, which rounds and chamfers go with them, and
//                                                  which walls turn about one line
//   model.Incline()              DraftSurfaces.cpp the surfaces of today's try
//                                DraftRolling.cpp  those of rounds between faces that lie anyhow
//                                DraftBevels.cpp   those of chamfers between them
//                                DraftCorners.cpp  new places of the vertices
//                                DraftEdges.cpp    new edges
//   model.Foresee()              DraftForesight.cpp  whether its faces would be sound, for previews and readings
//   model.Build()                DraftShape.cpp    the shape; cells that nothing has changed stay as they are
//
// Walls that no try can turn are given up by Tries::Leave (DraftTries.h). The ledger of a run names the line that has
// refused.
//
// Heights are measured along the pulling direction. A level line or plane is square to it.
#include <NCollection_DataMap.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <gp_Dir.hxx>
#include <memory>
#include <optional>
#include <span>

#include "Draft/DraftRefusals.h"
#include "Draft/DraftSlopes.h"
#include "Offset/Result/OffsetArrange.h"

class Geom_BSplineSurface;
class GeomAdaptor_Curve;

namespace drafts {

using offsets::Carrier;
using Sheet = std::shared_ptr<const Carrier>;

constexpr char kNoRoom[] = "inclined walls would meet before they end: there is not enough room between them";
constexpr char kNoStep[] = "no step could be built beside an inclined wall";
constexpr char kOpenStep[] = "a step beside an inclined wall would not close";
constexpr double kFar = 0.5;  // share of the part by which no place on a border moves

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
  bool makesBody = true;            // else lines are all that is asked for
  /// Places that count as cut out of the solid: whatever fails there is no obstacle.
  std::function<bool(const gp_Pnt&)> isCutOut = {};
  /// How well a wall is to keep the borders from which it hangs.
  std::function<Keeping(const TopoDS_Face&)> keepingOf = {};
};

/// Walls that go smoothly into each other, so that they must turn about one level line.
struct Chain {
  std::vector<int> walls;
  double low = 1e100, high = -1e100;
  bool drafted = true;
  bool isFromBelow = false;                 // they lean the other way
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
  int chain = -1;            // of a wall
  bool isFromBelow = false;  // a wall that leans the other way
  bool stays = false;        // a wall that its chain leaves behind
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

/// A surface that remembers where it was asked last: for splines the next foot is near.
class Probe {
 public:
  explicit Probe(const Carrier& iOn) : _on(&iOn) {}
  /// Height of a point over the surface, and the outward normal at its foot.
  double operator()(const gp_Pnt& iPoint, gp_Vec& oNormal) {
    if (!_isPlaced) _place = _on->Locate(iPoint);
    _isPlaced = true;
    return -_on->Lack(iPoint, _place, oNormal);
  }

 private:
  const Carrier* _on;
  gp_Pnt2d _place;
  bool _isPlaced = false;
};

/// A curve, which goes on straight beyond its ends.
void GoAlong(const Geom_Curve& iCurve, double iPlace, gp_Pnt& oPoint, gp_Vec& oAlong);
/// The step that has three given lengths along three directions. False: there is none.
bool Solve(const std::array<gp_Vec, 3>& iNormals, const std::array<double, 3>& iValues, gp_Vec& oStep);
/// The place with three given heights over three surfaces.
gp_Pnt WithHeights(std::array<Probe, 3> iOver, const std::array<double, 3>& iHeights, gp_Pnt iStart);
/// Straight lines from one row of points to another.
Handle(Geom_BSplineSurface) Ruled(const std::vector<gp_Pnt>& iLow, const std::vector<gp_Pnt>& iHigh,
                                  const std::vector<double>& iPlaces, double iWidth);

/// Known for the solids that were last asked about in a run.
double VolumeOf(const TopoDS_Shape& iSolid);

struct Line;
class Mark;

/// What becomes of a border: the wall may leave the round beside it, or the border turn back on itself.
enum class Traced { Found, Leaves, Lost, Turns };

class Model {
 public:
  Model(const TopoDS_Shape& iSolid, const Terms& iTerms);

  offsets::Model solid;  // as it is to be
  TopoDS_Shape given;    // as it was
  std::vector<Chain> chains;
  bool stacks = false;  // some walls go on behind others, and become one plane with them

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
  std::vector<Line> FindLines() const;  // round the walls that turn, as they are placed now

  /// From now on the rounds beside those chains that ask for it are rolled anew. To be called first.
  void StartRolling();
  /// Faces may fold and cross others: the shape must go through Unite.
  bool folds = false;
  /// Of the chains in `blamed`, walls that hang from several borders or from a curved one, and those beside them.
  QORShapes FindKeeping() const;
  bool KeepsBorders() const {  // other than the highest ones
    return !_divided.empty() || !_parts.empty() ||
           std::ranges::any_of(_roles, [](const Role& role) { return role.line >= 0; });
  }
  /// Walls that were divided are whole again where their upper part stays.
  void RejoinAtRest();
  /// Places the topology on the inclined surfaces. False: the chains in `blamed` are in the way, each with its reason.
  bool Incline();
  /// The same for what lies round some chains only, where the others are known to do: most tries end here. The others
  /// could not go on from the corners that it splits.
  bool InclineAround(std::span<const int> iChains);
  /// Places all that can be placed. Corners that cannot be found go with their walls, and such edges stay.
  void InclineAnyway();
  /// Whether the shape would be sound, as far as the borders of its faces tell; else the same chains are blamed.
  bool Foresee();
  /// The shape; null when a face of it is not sound, with its chains blamed.
  offsets::Built Build();
  std::set<int> blamed;
  /// Edges that a try has turned round: without them, and the faces between them, another one may end well.
  std::set<int> vanishing;
  void Drop(const std::set<int>& iEdges);
  /// Edges at which a wall leaves a smooth face that stays: a step may open there.
  std::set<int> parting;
  /// The same where a wall by itself could not go on meeting its neighbours.
  std::set<int> stepping;
  /// Chains that would go on meeting such a face if their rounds were rolled.
  std::set<int> tearing;
  void Open(const std::set<int>& iEdges);
  /// The walls round each place where a try has failed, and where that is.
  std::vector<std::vector<int>> places;
  std::vector<gp_Pnt> spots;
  /// Turns some chains about a lower line, at which they stay where they are.
  void Lower(std::span<const int> iChains, double iLevel);
  /// Leaves a wall as it is while its chain is inclined.
  void Leave(int iWall, bool iStays = true) { _roles[iWall].stays = iStays; }
  bool IsLeft(int iWall) const { return _roles[iWall].stays; }
  bool LeansUnevenly(int iWall) const;
  double AreaOf(int iWall) const { return drafts::AreaOf(solid.faces[iWall].old); }
  double AreaOf(const Chain& iChain) const;
  double GetWallArea() const;

  double GetSize() const { return _size; }  // of the solid, across
  double FindAreaOut() const;               // how much of the walls counts as cut out

  double HeightOf(const gp_Pnt& iPoint) const { return gp_Vec(iPoint.XYZ()) * _up; }
  bool IsTurned(int iFace) const {
    return iFace >= 0 && _roles[iFace].chain >= 0 && chains[_roles[iFace].chain].drafted && !_roles[iFace].stays;
  }
  bool Changes(int iFace) const { return IsTurned(iFace) || Follows(iFace); }
  /// The chain that a face belongs to or goes with, -1 for others.
  int ChainOf(int iFace) const;

 private:
  enum class Way {  // how a border is found
    Stays,          // both faces do
    Crosses,        // where both surfaces cross
    Hinge,          // a wall turns about it into the surface beyond, which it crosses nowhere any more
    AlongNormal,    // both touch and turn together: the old border moves along the normal
    ToRound,        // a wall goes over into its round where that is as steep
    OfRound,        // a round touches its level face
    OutOfRound,     // a wall cuts into a smooth face that stays, or leaves it
    Torn,           // a round that moves beside a smooth face that stays
    AtStep          // the old border moves along the normal of its wall, and a step joins both
  };
  struct Border {
    Way way = Way::Stays;
    Sheet first, second;   // cross in it
    bool isJoint = false;  // between rounds, the first of which bends sharply: corners are better found without it
  };
  struct Star {  // round a vertex
    std::vector<int> faces, edges;
  };
  struct Region {  // what is looked at
    std::vector<char> vertices, edges, faces;
  };

  // Walls of several parts.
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
  struct Division {
    int rising, side, step;  // edges: of the riser beside both walls, and below
    int corner, high, low;   // vertices
  };
  std::optional<Jump> FindJump(int iWall, const std::set<int>& iTried) const;
  std::optional<Landing> FindLanding(const Jump& iJump) const;
  bool Divide(const Jump& iJump);
  void DivideWalls();
  bool GoesOnBesideLedge(int iEdge) const;
  bool Merge(int iEdge);
  bool IsHung(int iEdge, int iWall) const;
  bool IsLevel(int iEdge) const;
  bool IsAlone(int iWall, const offsets::Loop& iLoop) const;
  std::optional<Jump> FindBend(int iWall, const std::set<int>& iTried) const;
  bool DivideAtBend(const Jump& iBend);
  void FindOwnLines();
  double MostAside(int iWall) const;
  gp_Vec NormalAlong(int iEdge, double iPlace, int iWall) const;
  Keeping KeepingOf(int iWall) const {
    return _terms.keepingOf ? _terms.keepingOf(solid.faces[iWall].old) : Keeping::All;
  }
  Sheet InclinedAlong(int iWall) const;
  bool ArePartsOfOne(int iWall, int iOther) const {
    return std::ranges::any_of(_parts, [&](int edge) {
      const auto& [one, other] = solid.edges[edge].faces;
      return (one == iWall && other == iOther) || (one == iOther && other == iWall);
    });
  }
  void Rejoin(const Division& iDivision);
  gp_Vec UpTo(int iWall) const { return StandsOnNeutral(iWall) ? -_up : _up; }  // its neutral line

  // Reading.
  bool IsUprightRing(int iFace) const;
  bool IsWall(int iFace) const;
  bool RestsUpright(int iFace) const;
  static Sheet AsBall(const Carrier& iSpline);
  void RecogniseRounds();
  void FindTilts();
  void FindRounds();
  std::array<int, 2> PlanesBeside(int iRound) const;
  void FindLeaningRounds();
  void FindBalls();
  void FindChamfers();
  bool IsBehind(int iEdge, int iWall, int iFace) const;
  void FindSwallowed();
  std::array<double, 2> HeightsOf(int iFace) const;
  bool IsOut(const gp_Pnt& iPlace) const { return _terms.isCutOut && _terms.isCutOut(iPlace); }
  bool IsOut(int iEdge) const;
  bool EndsOut(int iEdge) const {
    return _terms.isCutOut &&
           (IsOut(solid.vertices[End(iEdge, false)].from) || IsOut(solid.vertices[End(iEdge, true)].from));
  }
  struct Relief {
    int ground, raised;  // walls
    double out;
  };
  std::vector<Relief> FindReliefs(const std::vector<std::array<double, 2>>& iHeights) const;
  void FindChains();
  void FindLeans();
  void LeanLikeBeside(std::vector<int> iLeaning, const std::vector<int>& iOpen);
  void FindStars();
  void FindRolling();
  void FindCreases();
  void CutAtCrease(int iWall);
  std::array<int, 2> LongSidesOf(int iFace) const;
  void FindBevels();
  double DepthFrom(int iFace, const gp_Pnt& iPlace, const gp_Vec& iWay) const;
  bool ReadBevel(int iFace, int iWall, int iOther, Role& oRole) const;
  gp_Pnt CornerBehind(const Carrier& iOne, const Carrier& iOther, const gp_Pnt& iNear, const gp_Vec& iAlong) const;
  double RadiusOf(int iFace) const;
  bool LieOnOneSurface(int iFace, int iOther) const;
  bool FindSides(int iFace, double iRadius, std::array<int, 2>& oSides) const;
  int RimOf(int iFace, int iOther) const;
  static std::array<int, 2> SidesOf(const Role& iRole);
  void FindVanishing(const std::vector<int>& iMisfits, const Region& iRegion);
  int FindLevelBorder(int iFace, int iFrom) const;
  bool IsFreeRound(int iEdge, int iWall, int iFace);

  // Questions on the old shape.
  int End(int iEdge, bool iLast) const { return solid.End(iEdge, iLast); }
  int Start(const offsets::Use& iUse) const { return solid.Start(iUse); }
  int Root(int iVertex) const { return solid.Root(iVertex); }
  int Across(int iEdge, int iFace) const { return solid.Across(iEdge, iFace); }
  std::set<int> GetNeighbours(const std::set<int>& iFaces) const { return solid.GetNeighbours(iFaces); }
  gp_Vec Outward(int iFace, const gp_Pnt& iPoint) const { return _old[iFace]->NormalNear(iPoint); }
  gp_Vec Level(const gp_Vec& iWay) const { return iWay - _up * (iWay * _up); }
  double SenseOf(int iWall) const { return _roles[iWall].isFromBelow ? -1 : 1; }               // in which a wall leans
  bool StandsOnNeutral(int iWall) const { return _terms.isCut != _roles[iWall].isFromBelow; }  // or it hangs from it
  bool IsBeyondNeutral(const Role& iRound) const {
    const double above = iRound.level - ChainAt(iRound.wall).level;
    return (StandsOnNeutral(iRound.wall) ? above : -above) < 1e-5;
  }
  Slopes SlopesIn(int iFace, bool iIsFromBelow) const;
  gp_Vec Across(int iEdge, int iFace, double iPlace) const;
  gp_Pnt MiddleOf(int iEdge) const;
  gp_Pnt MiddleOf(const TopoDS_Face& iFace) const;
  bool Follows(int iFace) const {
    if (iFace < 0 || !IsTurned(_roles[iFace].wall)) return false;
    const Role& role = _roles[iFace];
    const Chain& chain = ChainAt(role.wall);
    if (chain.isAlone) return role.radius > 0 && std::abs(role.level - chain.level) < 1e-5;  // at rest
    if (chain.creases && role.radius > 0 && IsBeyondNeutral(role)) return false;
    return role.radius > 0 || role.isBevel || !chain.sheds;
  }
  gp_Vec WayOf(int iFace, const gp_Pnt& iPoint) const;
  gp_Vec AsideAt(int iEdge, double iPlace) const;
  const Chain& ChainAt(int iWall) const { return chains[_roles[iWall].chain]; }
  double ShiftAt(int iWall, double iHeight) const;
  double ShiftOf(int iFace, double iHeight) const;
  double ShiftOfRound(const Role& iRound) const;
  /// How far the border of a round on its wall lies above its centre, as given.
  double RiseOf(const Role& iRound) const { return iRound.bulge * iRound.radius * std::sin(_roles[iRound.wall].tilt); }
  double GapAt(const Role& iRound) const;
  double DepthIn(int iWall, int iFace, const gp_Pnt& iPoint, const gp_Vec& iInto) const;

  // Surfaces.
  void ShiftPastRounds();
  Sheet Inclined(int iWall) const;
  Sheet InclinedPlane(int iWall) const;
  Sheet InclinedRing(int iWall) const;
  Sheet InclinedFree(int iWall) const;
  gp_Ax1 LeaningAxis(int iWall) const;
  Sheet LeaningRound(int iWall) const;
  gp_Pnt CentreOf(int iBall) const;
  bool FindSlopingBorder(int iWall, gp_Pnt& oOn, gp_Vec& oAlong) const;
  Sheet Moved(int iRound);
  Sheet MovedBall(int iBall);
  Sheet MovedChamfer(int iFace, double iBy) const;
  Sheet MovedFree(int iRound, double iBy);
  Sheet Rolled(int iRound);
  Sheet RolledAnew(int iRound);
  std::optional<gp_Vec> WayOfSides(const Role& iRole) const;
  Sheet SlidWithSides(int iRound, const gp_Vec& iWay);
  std::array<double, 2> RangeAlong(int iFace, int iEdge) const;
  Sheet Bevelled(int iFace) const;
  gp_Pnt HeldBall(int iBall) const;

  // Places.
  Region All() const;
  Region Around(std::span<const int> iChains) const;
  bool PlaceIn(const Region& iRegion, std::vector<int>& oCorners);
  bool TraceIn(const Region& iRegion);
  std::vector<std::vector<int>> Steps() const;
  Border BorderOf(int iEdge) const;
  bool HangsFrom(int iEdge, int iWall, int iFace) const;
  bool RestsOnNeutral(int iEdge, int iWall) const;
  bool IsHinge(int iEdge) const;
  double BendIn(int iFace, const gp_Pnt& iPoint, const gp_Vec& iInto) const;
  Sheet PlaneOfTouch(int iEdge, int iWall) const;
  std::optional<Border> BorderOfRolled(int iEdge) const;
  Sheet SectionAt(int iEdge) const;
  bool Leaves(int iEdge) const;
  void Part(int iEdge);
  void StepAt(int iVertex);
  template <class Faces>
  void AddPlace(const Faces& iFaces) {
    std::vector<int> walls;
    for (const int face : iFaces)
      if (const int wall = Follows(face) ? _roles[face].wall : face; IsTurned(wall)) walls.push_back(wall);
    places.push_back(walls);
  }
  void StepAlong(int iEdge, bool iIfSquare = true);
  gp_Vec GuessShift(std::span<const int> iFaces, const gp_Pnt& iFrom) const;
  bool Place(int iVertex);
  void PlaceOut(int iVertex);
  bool Slide(int iVertex, int iAlong, double iRun, std::vector<Probe>& ioOn, gp_Pnt& oPlace);
  bool Cross(int iVertex, std::vector<Probe>& ioOn, size_t iFirst, gp_Pnt& ioPlace, double iLeastSpace = 1e-2);
  bool FitsAll(int iVertex, const gp_Pnt& iPlace) const;
  bool SplitCorners(const std::vector<int>& iCorners);
  bool Trace(int iEdge);
  bool Shorten(int iEdge);
  Traced Follow(int iEdge, int iSteps, std::vector<gp_Pnt>& oPoints) const;
  Traced FollowAndFit(int iEdge);
  Mark MarkOf(int iEdge) const;

  // The shape.
  bool Grows(int iFace) const;
  void FindKept();
  void BuildOwnEdge(int iEdge);
  Mark StartFace(int iFace, bool iStays);
  void BuildOwnFace(int iFace);
  std::vector<gp_Pnt2d> AddPCurve(const offsets::Face& iFace, const Mark& iMark, offsets::Edge& ioEdge);
  void JoinPrints(const offsets::Face& iFace, const offsets::Loop& iLoop, std::vector<std::vector<gp_Pnt2d>>& ioPrints);
  bool JoinSteps();
  double MostGapOf(int iEdge) const;
  bool IsTightEdge(int iEdge) const;
  bool IsTight(int iFace) const;
  bool CanBeMeshed(int iFace) const;
  std::vector<char> FindSound() const;
  void AddSpots(int iFace, const std::vector<gp_Pnt>& iCrossings);
  void BlameUnsound(const std::vector<char>& iIsSound, const std::vector<std::vector<gp_Pnt>>& iCrossings);
  bool IsOutside(int iSide, int iOther) const;

  // What is known of it before.
  std::optional<Line> LineAt(int iEdge, int iWall, const GeomAdaptor_Curve& iCurve, double iPlace) const;
  void MeasureBorder(int iEdge);
  void PrintBorder(int iEdge);
  std::vector<std::vector<gp_Pnt>> FindCrossings(const std::vector<char>& iBut) const;
  bool JoinStepsOnly();
  bool LooksSound();
  bool StepsClose();

  bool Blame(int iFace, const Why& iWhy, int iInTheWay = -1);  // false
  /// Of each of them one of the others is in the way, unless that is known to be another face.
  template <class Faces>
  bool BlameAll(const Faces& iFaces, const Why& iWhy, int iInTheWay = -1) {
    const std::vector<int> all(std::begin(iFaces), std::end(iFaces));
    for (const int face : all) Blame(face, iWhy, iInTheWay >= 0 ? iInTheWay : FindObstacle(face, all));
    return false;
  }
  int FindObstacle(int iWall, const std::vector<int>& iAround) const;

  gp_Vec _up;
  Terms _terms;
  double _tan, _sin, _cos, _size = 1;
  std::vector<Role> _roles;
  std::vector<std::optional<Role>> _rolling;  // roles that take their place when a chain rolls
  /// Of all tries: places in the middle of old faces.
  using Middles = NCollection_DataMap<TopoDS_Shape, gp_Pnt, TopTools_ShapeMapHasher>;
  std::shared_ptr<Middles> _middles = std::make_shared<Middles>();
  std::vector<Division> _divided;
  std::set<int> _parts;                      // edges between parts of one wall that hang from different lines
  std::set<int> _isCut;                      // edges that are no longer as long as in the part
  std::vector<Sheet> _old;                   // the surfaces as they were; those of now are in the faces
  std::map<int, Sheet> _splines;             // of rounds that were recognised: they keep these unless they move
  std::vector<Border> _borders;              // of each edge
  std::vector<Star> _stars;                  // of each vertex
  std::vector<std::array<bool, 2>> _along;   // whether an edge runs along the border of each of its faces
  std::vector<char> _isMoved;                // vertices
  bool _isOut = false;                       // the place at hand counts as cut out
  bool _hasParted = false;                   // the place at hand failed where a wall leaves a smooth face
  bool _isForced = false;                    // places are looked for in spite of those that fail
  std::vector<std::optional<bool>> _leaves;  // whether walls leave the smooth faces beside them, edge by edge
  std::vector<char> _keepsVertex, _keepsEdge, _keepsFace, _grows;
};

}  // namespace drafts
