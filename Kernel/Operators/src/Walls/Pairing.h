#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <memory>

#include <gp_Trsf.hxx>

#include "Walls/Samples.h"
#include "Walls/Skin.h"

namespace walls {

/// Bulges of faces that curve away from the matter.
inline constexpr double kHollow = -0.1;

/// Two faces that look at each other through the matter.
struct Pair {
  int faces[2];               // ranks, the lower first
  double seen[2] = {0, 0};    // area of each that sees the other
  double balls[2] = {0, 0};   // the part of it where a ball as thick as the wall has room: not so beside a rim
  double bulges[2] = {0, 0};  // mean of each: curvature × thickness, below 0 where it curves away from the matter
  double volume = 0, middle = 0;
  double low = 0, thickness = 0, high = 0;  // from surface to surface; without the outermost 5 % on either end
  bool isWall = false;
  bool isHollow = false;  // a bore near to a flat side, or to another bore; or a bar that is round on one side
  bool isBlock = false;   // two sides of a block, or of what bores leave of it, in a solid with next to no walls
  bool isFacet = false;   // one of many small faces before a large one: grooves of a knob, flats round a tube
  bool isCorner = false;  // where two walls meet at a slant, between the back of one and a side of the other
  bool isPad = false;     // the middle goes on below: a web between letters in a plate, or, on a casting, a pad or
                          // pocket that is no taller than the wall around is thick

  double Seen() const { return seen[0] + seen[1]; }
  double SeenFrom(int iFace) const { return seen[iFace == faces[0] ? 0 : 1]; }
  int Other(int iFace) const { return faces[iFace == faces[0] ? 1 : 0]; }
  /// A bore, and the rounding where an arm runs into its hub; or the roundings of what stands on a wall.
  bool HasHollowSides() const { return bulges[0] < kHollow && bulges[1] < kHollow; }
  bool IsEven(double iPlay) const { return high - low < iPlay * thickness; }
};

/// Share of the volume: with less, walls are the flanges and legs of a block.
inline constexpr double kFewWalls = 0.05;

/// All that is read from a solid to find its walls.
struct Pairing {
  explicit Pairing(const TopoDS_Shape& iSolid);

  TopoDS_Shape solid;
  Skin skin;
  gp_Trsf upright;  // turns the part as it stands: its box is as large however it lies in space
  double size = 0, volume = 0;
  std::shared_ptr<const SolidRays> rays;
  std::vector<double> areas;  // by face
  std::vector<Sample> samples;
  std::vector<Pair> pairs;
  double explained = 0;  // share of the volume between walls

  /// The pair of two faces, or null.
  const Pair* Find(int iFace, int iOther) const;
  bool HasFewWalls() const { return explained < kFewWalls; }
};

}  // namespace walls
