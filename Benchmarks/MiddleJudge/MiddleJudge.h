#pragma once
// Is this the mid-surface of that solid? Judged place by place, with OCCT only and without a word on how it was made.
#include <map>
#include <memory>

#include "JudgeMesh.h"

namespace judge {

/// The walls of a solid. A ray from each place of its skin goes into the matter; where both ends face each other and
/// the largest ball has nearly the diameter of their distance, the place is core. It is wall when half of the skin
/// around is core, and the wall is about twice as wide as thick, seen from the other end, too. So plates, bends, tubes
/// and ribs are walls; rims, bars, blocks, what is left beside slots in them, and places where walls meet are not.
class Walls {
 public:
  explicit Walls(const TopoDS_Shape& iSolid);

  struct Wall {
    Place place;
    int opposite;  // face, by rank from 0
    double thickness;
    gp_XYZ middle;
    bool isBar = false;  // 1.5 to 2 times as wide as thick, a wedge, or a spot in a block: a middle or none
    double cosine = 1;   // between the normals of both sides
    // What is left beside a hole in a plate may have its middle in that of the plate as well. 0: lies in no plate
    double plate = 0;
    gp_XYZ inPlate = {};
    bool isInCorner = false;  // of two plates at a sharp slant
    /// How far a result misses the middle, as a share of the thickness.
    double OffFrom(const Mesh& iMiddle, double iSag) const;
  };
  const std::vector<Wall>& GetWalls() const { return _walls; }
  const std::vector<gp_XYZ>& GetLumps() const { return _lumps; }  // places deep in the matter that is no wall
  const Mesh& GetMesh() const { return *_mesh; }
  /// Whether a wall has its middle there, or ends nearby.
  bool IsBesideMiddle(const gp_XYZ& iPlace) const;
  /// Whether plates meet there at a sharp slant: their middles come near each other up to their common edge.
  bool IsInCorner(const gp_XYZ& iPlace) const;
  double GetThickness(double iShare = 0.5) const;     // that so much of the walls does not exceed
  double GetExplained() const { return _explained; }  // share of the volume that lies between walls
  /// Whether there are but bars, and a few places in the midst of a block: such a solid needs no middle.
  bool AreSpots() const;

 private:
  struct Sight;
  class Survey;
  struct Plate;
  using Plates = std::map<std::pair<int, int>, Plate>;  // by their faces
  class Around;
  Sight Look(const Place& iPlace) const;
  std::vector<double> CellsOfDoubt() const;
  bool EndsInEdge(const Wall& iWall) const;
  void LeaveSlantedRims();
  void LeaveWedges();
  void LeaveSpots(double iSkin);
  bool IsRelief(const Wall& iWall) const;
  Plates FindPlates(const std::vector<Place>& iPlaces, const std::vector<Sight>& iSights) const;
  void LeadIntoCorners(const Plates& iPlates);
  void LayIntoPlates(const Plates& iPlates);
  void FindLumps(const std::vector<Place>& iPlaces, const std::vector<Sight>& iSights, double iSpacing);
  bool IsInWall(const gp_XYZ& iPlace, double iSpacing) const;
  std::unique_ptr<Mesh> _mesh;
  std::vector<Wall> _walls;
  std::vector<gp_XYZ> _lumps;
  double _sag, _spacing = 0, _explained = 0;
};

struct Verdict {
  bool isValid = false;
  int faces = 0;
  int groups = 0;         // pieces; those that only a lump joins count as one
  double covered = 0;     // share of the walls whose middle lies within 0.05 t of the result
  double farthest = 9;    // 99 % of the middles lie nearer than this, in t
  double outside = 0;     // share of the result's area outside the solid
  double folded = 0;      // where another face of it lies beside it in the same wall
  double openInside = 0;  // share of its borders that end in the matter, though a wall goes on there
  double pierced = 0;     // that come out of the side of a wall
  double explained = 0;   // share of the solid's volume that lies between walls
  double idle = 0;        // share of the result's area where no wall is, as through a block

  bool IsExact() const { return covered >= 0.98 && farthest <= 0.05; }
  bool IsWhole() const { return groups == 1 && openInside <= 0.01; }
  /// A sheet may go on through a lump, or through a plate too narrow for a wall. But one through a block, of which next
  /// to nothing is walls, is for nothing.
  bool IsOfWalls() const { return idle <= 0.5 || explained >= 0.05; }
  bool IsLean() const { return folded <= 0.05 && pierced <= 0.02 && outside <= 0.01 && IsOfWalls(); }
  bool IsRight() const { return isValid && IsExact() && IsWhole() && IsLean(); }
};
Verdict Judge(const Walls& iWalls, const TopoDS_Shape& iResult);

}  // namespace judge
