#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <memory>

#include "Fillet/Ball/FilletKnown.h"
#include "Fillet/Ball/FilletPatch.h"
#include "Fillet/Skin/FilletLines.h"
#include "Fillet/Strip/FilletBend.h"
#include "Fillet/Strip/FilletStrip.h"
#include "Fillet/Strip/FilletTrail.h"

namespace fillets {

/// Where a strip cuts an edge that it does not run along.
struct Cut {
  TopoDS_Edge edge;
  TopoDS_Vertex vertex;          // the end of the edge that is cut away
  double at = 0;                 // on the edge
  double place = 0, across = 0;  // on the strip
  bool hasLeft = false;          // the ball has come over this edge well before the end of the chain
};
/// Which share of the edge is cut away, from the vertex on: below 0 the edge grows, 1 and more takes all of it.
double ShareOf(const Cut& iCut);
inline bool IsWhole(const Cut& iCut) { return ShareOf(iCut) >= 1 - 1e-6; }
TopoDS_Vertex FarEnd(const Cut& iCut);

struct Passage;

/// The way of a ball along a chain: between which faces it rolls, where it passes from one to the next, and what it
/// leaves behind.
class Way {
 public:
  /// Open ends are made longer by the excess, so that the faces there can cut them off; or they end a length before the
  /// vertex, where a patch is to close the corner, or in a wall.
  Way(const Skin& iSkin, Surroundings& iAround, const StripPlan& iPlan, double iExcess);

 protected:
  // The side on which the ball turns on the spot, in the strip of an earlier one, or both.
  enum { kRolls = -1, kOnBoth = 2 };
  // Where a face beside the chain narrows to nothing at its end, as beside a bore that touches a wall, the ball leaves
  // it over its other edge and leans on that one up to the end. That may be several edges, as where a bore has a seam.
  struct Lean {
    size_t side;
    TopoDS_Edge rim;
    double at;             // on the rim, where it begins
    double place;          // the same on the guide
    Section start;         // of the ball there
    double tip;            // on the rim, where it ends
    TopoDS_Vertex vertex;  // there
    TopoDS_Vertex joint;   // where it begins, if it takes all of the edge
  };
  struct Stop {
    size_t edge;
    double place;
    Section section;
  };
  // A bend of the wall on one side in which the ball turns.
  struct Turning {
    size_t side;
    std::array<Stop, 2> ends;
    std::vector<Cut> cuts;  // smooth edges in the wall, in their order
    std::shared_ptr<const Bend> bend;
  };
  // A part of the strip between the same two faces, right and left.
  struct Stretch {
    std::array<int, 2> faces;
    double from, to;
    Section start;
    double startPlace;
    double lift;  // of the ball, as in RollingBall; on a change the one it begins with
    int turns = kRolls;
    std::unique_ptr<Patch> patch;
    std::unique_ptr<Cap> cap;  // instead, where it turns
    const Lean* lean = nullptr;
    const Turning* bend = nullptr;  // in which it turns, if it does not in an earlier strip
    std::optional<RadiusChange> change = {};
    bool TurnsOn(int side) const { return turns == side || turns == kOnBoth; }
    bool StaysOn(int side) const { return turns != kRolls && !TurnsOn(side); }  // with one point
  };
  // A line across the strip: where the ball passes over a smooth edge, or an end.
  struct Crossing {
    double place;
    std::array<int, 2> after;
    Section start;  // of the ball on the faces after it
    std::vector<Cut> cuts;
    int turns = kRolls;
    bool bent = false;            // the ball is ahead of the chain here, which cannot guide it
    double joint = 0;             // beside a place where the ball turns: where its way is interrupted
    std::array<double, 2> rails;  // where the strip's right and left border cross it
    std::array<TopoDS_Vertex, 2> corners;
    std::vector<TopoDS_Edge> covered;  // short ones that the ball leaves behind beside the chain
    const Turning* bend = nullptr;
  };

  // Between two joints the ball may leave a face over a smooth border and come back, as where a wall stands beside a
  // round rim: meanwhile it rolls on what lies behind.
  struct Detour {
    size_t side;
    int face;  // that it leaves
    struct Piece {
      TopoDS_Edge edge;  // of the border, with the part that the strip covers
      int beyond;
      std::array<double, 2> at;
    };
    std::vector<Piece> pieces;
    std::vector<double> places;  // of the lines across at their ends
  };

  const TopoDS_Face& Face(int number) const { return _skin.GetFace(number); }
  size_t Before(size_t crossing) const { return (crossing + _stretches.size() - 1) % _stretches.size(); }
  size_t After(size_t stretch) const { return (stretch + 1) % _crossings.size(); }
  TopoDS_Vertex Joint(size_t joint) const;
  const TopoDS_Edge& EdgeAt(double place) const;  // of the chain
  bool IsPointed(bool atEnd) const;
  bool StaysInside() const;  // whether the ball touches the faces themselves, as far as a few places tell
  bool IsSetBack(bool atEnd) const { return _setbacks[atEnd].has_value(); }
  bool Enters(bool atEnd) const { return _enters[atEnd]; }
  bool IsWalled(bool atEnd) const { return _setbacks[atEnd] == 0. || Enters(atEnd); }

  // Whether a strip closes over an edge just up to its other end, as where two strips meet over a notch between walls.
  bool EndsAtVertex(const Cut& cut, double reach = skins::kResolution) const;
  // The same for an edge that the ball passes over, as in the middle of a wall that two strips share.
  bool Closes(const Cut& cut) const;
  bool Covers(const Cut& cut) const { return IsWhole(cut) && !Closes(cut); }

  const Skin& _skin;
  const Chain _chain;
  const double _radius, _excess;  // the largest radius, if it changes
  const Setbacks _setbacks;
  const std::array<bool, 2> _enters;
  const Guide _guide;
  Surroundings& _around;
  double _lift = 0;
  bool _passesBeyond = false;  // the ends of smooth edges beside the chain, where the ball has left their faces before
  std::vector<std::array<int, 2>> _sides;  // of each edge: face on the right, on the left
  std::vector<Crossing> _crossings;        // one more than stretches, except on a ring
  std::vector<Stretch> _stretches;
  std::vector<Detour> _detours;
  std::vector<Turning> _bends;
  std::optional<Trail> _trail;    // where the ball has found its way by itself; crossings are its joints
  std::vector<Covered> _covered;  // by its strip

 private:
  void Roam(const StripPlan& plan);  // FilletRoam.cpp
  std::vector<Lean> _rims;           // of the stretches on a trail
  void FindSides();
  std::vector<Lean> FindLeans(bool atEnd) const;
  std::optional<Lean> LeanOn(const TopoDS_Edge& rim, const TopoDS_Vertex& vertex, size_t side, bool atEnd) const;
  Lean LeanBefore(const Lean& next, const TopoDS_Edge& rim, const TopoDS_Vertex& vertex, bool atEnd) const;
  LeaningBall BallOn(const Lean& lean, int face) const;
  RollingBall BallBetween(const std::array<int, 2>& faces, double lift) const;
  std::array<std::vector<Lean>, 2> _leans;  // at both ends of the chain, from there on
  // --- Radii that change along the chain: FilletGrowth.cpp
  void ReadRadii(const StripPlan& plan);
  bool Changes() const { return !_lifts.empty(); }
  double LiftOn(size_t edge) const { return Changes() ? _lifts[edge] : _lift; }
  double LiftAtJoint(size_t joint) const;
  void FindChanges();
  void InsertChanges();
  void ReadLift(Stretch& ioStretch) const;
  std::vector<double> _lifts;            // of each edge, if they differ
  std::array<double, 2> _endLifts = {};  // at open ends
  bool _changesInLarger = false;
  std::array<StripPlan::Fade, 2> _fades = {};
  bool Fades(bool atEnd) const { return _fades[atEnd].length > 0; }
  bool BecomesSmooth(bool atEnd) const;
  // Whether the ball finds no place at a pointed end: one that fades between faces at an angle does.
  bool HasTip(bool atEnd) const {
    return IsPointed(atEnd) && (!Fades(atEnd) || BecomesSmooth(atEnd) || IsHardlySharp(atEnd));
  }
  bool IsHardlySharp(bool atEnd) const;
  std::vector<std::vector<StripPlan::Knot>> _profiles;
  void FollowProfile(size_t edge, double from, double to);
  std::vector<RadiusChange> _changes;
  struct Gate;
  bool IsBeside(const std::array<int, 2>& faces) const;
  Section LastInside(size_t edge, size_t side, const RollingBall& ball) const;
  size_t JointOn(size_t joint, size_t side, int face) const;
  Section SectionAt(size_t joint, const RollingBall& ball, const std::array<int, 2>& faces) const;
  Section SectionInside(size_t edge, const RollingBall& ball) const;
  Section SectionOver(size_t edge, double place, const RollingBall& ball) const;
  bool SettleInCusp(size_t edge, const gp_Pnt& point, const gp_Dir& along, const RollingBall& ball,
                    Section& section) const;
  Patch::Tip TipAt(bool atEnd) const;
  TopoDS_Edge GateAt(size_t joint, int from, int to) const;
  Cut PassOver(const Guide& guide, size_t joint, int side, const std::array<int, 2>& faces, const TopoDS_Edge& gate,
               const TopoDS_Vertex& start, Section& section) const;
  bool FindPlace(Crossing& crossing, const Guide& guide, size_t joint, double next) const;
  std::array<std::vector<Gate>, 2> GatesAt(size_t first, size_t last) const;
  Guide GuidePast(size_t first, size_t last, double& oStart) const;
  void PassJoints(size_t first, size_t last, std::vector<Crossing>& ioCrossings) const;
  std::vector<gp_Pnt> Trace(const RollingBall& ball, const Section& start, const gp_Vec& ahead,
                            const gp_Pnt& target) const;
  Guide LineOfCentres(const Stretch& stretch, const RollingBall& ball, double& ioStartPlace) const;
  int TurnsAt(size_t edge) const;
  Guide Beside(size_t joint, bool after) const;
  std::array<Crossing, 2> TurnAround(size_t edge, int side) const;
  std::array<Crossing, 2> TurnBetween(size_t first, size_t last) const;
  std::vector<Crossing> FindCrossings() const;
  void FindStretches(bool over);
  void RollAll(bool over);
  // On a ring, where bends lead past its start, the edges are counted on beyond the last one.
  const std::array<int, 2>& SidesAt(size_t edge) const { return _sides[edge % _sides.size()]; }
  double PlaceOf(size_t edge) const {
    const size_t count = _sides.size();
    return edge <= count ? _guide.GetJoint(edge) : _guide.GetJoint(edge - count) + _guide.GetLength();
  }
  bool Meets(std::array<Stop, 2>& ioStops, size_t other) const;
  bool TakeWall(Turning& ioTurn) const;
  std::vector<KnownCrossings::Stop> StopsBeside(size_t edge) const;
  bool TurnsIn(Turning& ioTurn, const KnownCrossings::Way& way, KnownCrossings& ioKnown) const;
  bool FindBends();
  const Turning* BendOver(size_t joint) const;
  std::array<Crossing, 2> TurnIn(const Turning& turn) const;
  double Room(const Guide& guide, const Roller& ball, const Section& section, double end, int direction,
              double most) const;
  double TurnBeside(size_t stretch, bool after) const;
  void Roll(Stretch& stretch) const;
  struct Seam {
    TopoDS_Edge edge;
    TopoDS_Vertex vertex;
    int beyond;
    TopoDS_Edge covered;  // it meets the border where the strip covers such an edge
  };
  void FindDetours();
  void BeginInside();
  bool IsInside(const Stretch& stretch, size_t side, double place) const;
  bool TakeDetour(size_t stretch, size_t side);
  std::vector<Detour> WalkBehind(const Passage& out, const Passage& back, const Section& leaving, size_t side, int face,
                                 const std::vector<TopoDS_Edge>& covered, std::vector<Seam>& oSeams) const;
  bool Leave(size_t first, size_t last, size_t side, const Passage& out, const Passage& back);
  void PartAt(std::vector<Crossing>& crossings, size_t first, size_t last);
  bool Blocks(int face, const gp_XY& near, const Section& section, size_t side) const;
  bool Meet(const RollingBall& ball, const Border& border, size_t side, Section& ioSection, double& ioPlace,
            double& ioAt) const;
};

}  // namespace fillets
