#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Draft/DraftModel.h"

namespace drafts {

/// A line round inclined walls.
struct Line {
  enum Kind {
    Neutral = 1,  // a sharp edge from which they hang
    Reflect = 2,  // where they leave a round face that is inclined enough beyond
    Landing = 3   // where they end
  } kind;
  std::vector<gp_Pnt> points;
  gp_Vec normal;  // of the face beside them, out of the part
};

/// What the draft of a solid would do: lines, and walls that would stay.
struct Sketch {
  std::vector<Line> lines;
  std::vector<QORShapeFault> left;
  bool mayCutColumns = false;  // which would free some of these walls
};

/// The same search as for the draft itself, on places alone: no face is built.
Sketch SketchOf(const TopoDS_Shape& iSolid, const Terms& iTerms, bool iWithLines, double& ioBudget);

}  // namespace drafts
