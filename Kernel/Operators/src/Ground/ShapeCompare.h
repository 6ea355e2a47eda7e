#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <gp_Trsf.hxx>

#include "Topology/ShapeHistory.h"

namespace cutting {

/// Two faces, edges or vertices that stand for each other, and the largest distance between them.
struct Match {
  TopoDS_Shape first, second;
  double deviation;
};

/// Pairs of cells at the same place. Each cell is used once; a pair may lie apart by up to half the size of its cells,
/// vertices by a tenth of that of the first shape, and at least by the tolerance. Cells without partner are appended to
/// the last list.
std::vector<Match> MatchCells(const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond, double iMaxAngle,
                              double iTolerance, QORShapes& ioLeft);

/// A body and how it lies in another one.
struct Likeness {
  double share = 0;                   // of the area of both bodies that has its image in the other
  gp_Trsf motion;                     // first → second; never a mirror image
  std::vector<Match> same, modified;  // modified: on the same surface, with another border
  QORShapes firstOnly, secondOnly;
};

/// The rigid motion under which most faces of the first shape lie on equal faces of the second. Only these are listed,
/// unless what was modified is asked for, too.
Likeness FindMotion(const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond, double iTolerance, bool iWithModified);

/// A direction along which straight lines run on faces, and the share of all area that these have.
struct Generator {
  gp_Dir direction;
  double share;
  QORShapes faces;
};
std::vector<Generator> FindGenerators(const TopoDS_Shape& iShape);  // best first

}  // namespace cutting
