#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>

#include <map>

#include "Topology/ShapeHistory.h"

namespace skins {

/// Skins that are to be joined, and how each comes to the others.
struct SkinMeeting {
  struct Growth {
    QORShapes edges;  // of one skin
    double length;
  };
  struct Border {
    QORShapes edges;     // of one skin
    int continuity = 0;  // 0 touches it, 1 tangent
    bool isLed = false;  // to the line in which the others meet, by their bridge or because they grow
  };
  using Bridge = std::vector<Border>;  // from more than two surfaces lead to the line in their midst
  QORShapes skins;
  std::vector<Growth> growths = {};
  std::vector<Bridge> bridges = {};
  TopoDS_Shape solid = {};  // what grows ends on its skin; may be null
  double gap = 0;           // borders that are this near touch
  bool simplify = true;
  bool cutsBack = false;  // skins that lie beyond the others at a border that is to grow end where these cut them
  bool hasWholeCorners = false;  // a strip round a corner stays whole, though only one of its borders reaches a skin
};

struct JoinedSkins : QORShapeOutcome {
  QORShapes seams;    // edges where pieces of different skins meet
  QORShapes lateral;  // free edges of the bridges, from skin to skin
  QORShapes left;     // edges that could not grow or be bridged
  /// Of an edge that was to grow or be bridged the share, up to 1, over which it has reached other skins, and each.
  struct Coverage {
    TopoDS_Shape edge;
    double share = 0;
    std::map<size_t, double> bySkin = {};
  };
  std::vector<Coverage> reached;
};

/// One road for all kinds of places: only strips grow, beyond the borders named; then all skins and strips cut each
/// other at once, and of the strips stay those pieces that go on from a skin without a cut between, or that link. So
/// overshoot goes, and nobody has to know how many skins meet in a place, or at which angle.
JoinedSkins JoinMeeting(const SkinMeeting& iMeeting, const Message_ProgressRange& iProgress = Message_ProgressRange());

}  // namespace skins
