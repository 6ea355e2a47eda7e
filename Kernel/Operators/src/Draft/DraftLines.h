#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <gp_Pnt.hxx>
#include <gp_Vec.hxx>
#include <vector>

#include "Topology/ShapeHistory.h"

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

/// Those of a drafted solid, round its faces that the draft has inclined.
std::vector<Line> LinesRound(const QORShapes& iInclined, const TopoDS_Shape& iDrafted, const gp_Vec& iUp, bool iIsCut);

}  // namespace drafts
