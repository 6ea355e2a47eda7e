#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <functional>
#include <optional>
#include <set>

#include "Walls/Pairing.h"

namespace walls {

/// Ranks of faces, in order.
using Side = std::vector<int>;

/// The walls as sheets: which faces go on into each other, and which side of each sheet carries its middle.
class Sides {
 public:
  explicit Sides(const Pairing& iPairing);

  struct Opposite {
    int face;
    const Pair* pair;
  };
  const std::vector<Opposite>& OppositesOf(int iFace) const { return _opposites[iFace]; }
  bool IsWall(int iFace) const { return !_opposites[iFace].empty(); }
  double ThicknessOf(int iFace) const { return _thickness[iFace]; }  // mean over its pairs

  /// Whether the wall goes on from a face to its neighbour. Across a sharp edge the other sides must meet, too, bent
  /// the other way, or both a little outside, as at the nose of a blade: else it is a rim.
  bool GoesOn(int iFace, const Skin::Neighbour& iNext) const;

  /// The sides that carry the middles: never both sides of a pair, faces that are wall all over first.
  /// What is hardly wider than thick is left out: measured by the thickest wall of a side, or each wall by its own.
  /// Then also what has room for balls as thick as it counts as wide, where it hangs on other walls.
  enum class Webs { ByThickest, ByEach };
  /// Where several faces are worth the same, as both sides of a plate are, the first or the last one of the file
  /// counts.
  enum class Ties { FirstFirst, LastFirst };
  std::vector<Side> Choose(Webs iWebs = Webs::ByThickest, Ties iTies = Ties::FirstFirst) const;
  /// What lies opposite to a side.
  Side OtherOf(const Side& iSide) const;
  /// Parts that are held together by faces which go on into each other.
  std::vector<Side> PartsOf(const Side& iFaces) const;

  const Pairing& GetPairing() const { return _pairing; }

 private:
  struct Main {
    double area = 0;  // that the face sees at its most frequent thickness
    double seen = 0;  // at any
    double both = 0;  // area of both sides at the most frequent one
  };
  Main MainOf(int iFace) const;
  double WorthOf(int iFace) const;
  std::vector<int> InTurn(Ties iTies, std::vector<double>& oWorth) const;
  Side Grow(int iSeed, std::vector<int>& ioState, const std::vector<double>& iWorth) const;
  double MixedOn(const Side& iSide) const;
  bool MayTurn(const Side& iSide, const Side& iOther, const std::set<int>& iTaken) const;
  std::vector<Side> WithStepsOutside(const std::vector<Side>& iSides) const;
  struct Tube {
    Side bore;
    std::set<int> outside;
  };
  std::optional<Tube> FindOpenTube(const Side& iOuter, const Side& iInner) const;
  std::vector<Side> WithBoresInside(const std::vector<Side>& iSides) const;
  double ThicknessBelow(const Side& iSide) const;
  bool IsAttached(const Side& iSide) const;
  bool AreLevel(int iOne, int iOther) const;
  std::set<const Pair*> WithBeyondRibs(const std::set<const Pair*>& iWalls) const;
  std::vector<Side> WithoutWebs(const std::vector<Side>& iSides, Webs iWebs) const;

  const Pairing& _pairing;
  std::vector<std::vector<Opposite>> _opposites;  // by face
  std::vector<double> _thickness;
  std::vector<double> _pads;  // area of each face that sees a pad or pocket on the other side
};

/// Thicknesses that count as one.
inline bool AreAlike(const Pair& iOne, const Pair& iOther) {
  return std::abs(iOne.thickness - iOther.thickness) < 0.08 * iOther.thickness;
}

}  // namespace walls
