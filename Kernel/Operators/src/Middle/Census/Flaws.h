#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Census/Census.h"
#include "Topology/ShapeHistory.h"

namespace middles {

/// What is wrong with a middle beside what it leaves out: shares of its area, or of the length of its edges.
struct Flaws {
  Flaws(const walls::Pairing& iPairing, const TopoDS_Shape& iMiddle, const Census& iCensus);

  double twice = 0;          // another face of it lies beside in the same wall
  double parting = 0;        // the same where one has just left the other: sheets that branch off smoothly begin so
  double outside = 0;        // in the air
  double slivers = 0;        // edges of faces much narrower than thick
  double open = 0;           // borders where the wall goes on, and no lump begins
  double pierced = 0;        // borders that come out of the side of a lump
  int apart = 0;             // pieces that neither an edge nor a lump joins to others
  std::vector<int> doubled;  // faces that lie twice in some part, by rank from 0
  std::vector<int> leaving;  // faces that leave the matter
  QORShapes ends;            // borders that are open in some part

  /// Whether a middle with these flaws may take the place of another one, of which it holds so much more.
  bool AreWorth(const Flaws& iOther, double iWon, bool iMayBeNarrow = false) const;
};

}  // namespace middles
