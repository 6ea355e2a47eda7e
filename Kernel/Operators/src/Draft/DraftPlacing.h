#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Draft/DraftBorders.h"

namespace drafts {

constexpr char kNoRoom[] = "inclined walls would meet before they end: there is not enough room between them";
constexpr char kNoBorder[] = "no border could be found between an inclined wall and a face beside it";
constexpr double kFar = 0.5;  // share of the part by which no place on a border moves

class Mark;

/// What becomes of a border: the wall may leave the round beside it, or the border turn back on itself.
enum class Traced { Found, Leaves, Lost, Turns };

/// Places the topology on the inclined surfaces: which of them cross in each border, where the corners lie then, and
/// how the edges run between these. What is in the way is noted.
class Placing : public Borders {
 public:
  /// Faces may fold and cross others: the shape must go through Unite.
  bool folds = false;
  /// False: the chains in `blamed` are in the way, each with its reason.
  bool Incline();
  /// The same for what lies round some chains only, where the others are known to do: most tries end here. The others
  /// could not go on from the corners that it splits.
  bool InclineAround(std::span<const int> iChains);

  std::set<int> blamed;
  /// Edges that a try has turned round: without them, and the faces between them, another one may end well.
  std::set<int> vanishing;
  /// Edges at which a wall leaves a smooth face that stays: a step may open there.
  std::set<int> parting;
  /// The same where a wall by itself could not go on meeting its neighbours.
  std::set<int> stepping;
  /// Chains that would go on meeting such a face if their rounds were rolled.
  std::set<int> tearing;
  /// The walls round each place where a try has failed, and where that is.
  std::vector<std::vector<int>> places;
  std::vector<gp_Pnt> spots;
  /// Of some chains, walls that hang from several borders or from a curved one; where there are none, those beside
  /// them.
  QORShapes FindKeeping(const std::set<int>& iChains) const;

 protected:
  explicit Placing(const Roles& iRoles) : Borders(iRoles) {}

  bool Blame(int iFace, const Why& iWhy, int iInTheWay = -1);  // false
  /// Of each of them one of the others is in the way, unless that is known to be another face.
  template <class Faces>
  bool BlameAll(const Faces& iFaces, const Why& iWhy, int iInTheWay = -1) {
    const std::vector<int> all(std::begin(iFaces), std::end(iFaces));
    for (const int face : all) Blame(face, iWhy, iInTheWay >= 0 ? iInTheWay : FindObstacle(face, all));
    return false;
  }
  template <class Faces>
  void AddPlace(const Faces& iFaces) {
    std::vector<int> walls;
    for (const int face : iFaces)
      if (const int wall = Follows(face) ? _roles[face].wall : face; IsTurned(wall)) walls.push_back(wall);
    places.push_back(walls);
  }
  void StepAlong(int iEdge, bool iIfSquare = true);

  std::vector<MovedBorder> _borders;  // of each edge
  std::vector<char> _isMoved;         // vertices

 private:
  /// Why a corner or a border could not be found, with the faces round each place where that has failed.
  struct Miss {
    std::vector<std::vector<int>> around;
    Why why;
    int inTheWay = -1;
    bool parts = false;  // a wall leaves a smooth face there
  };
  struct Region {  // what is looked at
    std::vector<char> vertices, edges, faces;
  };
  void Blame(const Miss& iMiss);
  int FindObstacle(int iWall, const std::vector<int>& iAround) const;

  // Corners (DraftCorners.cpp).
  Region All() const;
  Region Around(std::span<const int> iChains) const;
  std::vector<std::vector<int>> Steps() const;
  bool PlaceIn(const Region& iRegion, std::vector<int>& oCorners);
  void PlaceOrBlame(int iVertex, std::vector<int>& ioCorners);
  std::optional<Miss> Place(int iVertex);
  bool HasEdgeBeside(int iVertex, int iEdge) const;
  std::optional<Miss> Slide(int iVertex, int iAlong, double iRun, std::vector<Probe>& ioOn, gp_Pnt& oPlace);
  std::optional<Miss> Cross(int iVertex, std::vector<Probe>& ioOn, size_t iFirst, gp_Pnt& ioPlace,
                            double iLeastSpace = 1e-2) const;
  bool FitsAll(int iVertex, const gp_Pnt& iPlace) const;
  bool SplitCorners(const std::vector<int>& iCorners);
  void FindVanishing(const std::vector<int>& iMisfits, const Region& iRegion);
  void StepAt(int iVertex);
  bool Leaves(int iEdge) const;
  void Part(int iEdge);

  // Edges (DraftEdges.cpp).
  bool TraceIn(const Region& iRegion);
  std::optional<Miss> Trace(int iEdge);
  std::optional<Miss> Shorten(int iEdge);
  Traced Follow(int iEdge, int iSteps, std::vector<gp_Pnt>& oPoints) const;
  Traced FollowAndFit(int iEdge);
  Mark MarkOf(int iEdge) const;

  std::vector<std::optional<bool>> _leaves;  // whether walls leave the smooth faces beside them, edge by edge
};

}  // namespace drafts
