#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>

#include "Topology/ShapeHistory.h"

namespace cutting {

enum class ClosedShells { StayShells, BecomeSolids };

/// One shape in which all bodies share cells: what crosses is cut, what lies on each other is there once, solids are
/// divided by skins and by each other.
QORShapeOutcome Merge(const QORShapes& iBodies, ClosedShells iClosed = ClosedShells::StayShells,
                      const Message_ProgressRange& iProgress = Message_ProgressRange());

/// Where two cells meet, for those who look up what carries a result cell.
struct CommonCell {
  TopoDS_Shape shape;
  QORShapes first, second;  // the lowest cells of either body
};
struct CommonPart : QORShapeOutcome {
  std::vector<CommonCell> cells;
};

/// What two bodies have in common: overlaps of faces, section curves as ordered wires, single points. The wires run so
/// that the side on their left on the first body is the side to which the normals of the second one point. Null when
/// they are apart.
CommonPart Intersect(const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond, double iTolerance,
                     const Message_ProgressRange& iProgress = Message_ProgressRange());

}  // namespace cutting
