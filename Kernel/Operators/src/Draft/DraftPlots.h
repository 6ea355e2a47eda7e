#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <algorithm>
#include <array>
#include <gp_Ax3.hxx>
#include <vector>

#include "Topology/ShapeHistory.h"

/// Parts of a solid that are drafted in different ways, told apart by rectangles seen along the pulling direction.
namespace drafts {

struct Plot {
  double x0 = 1e100, x1 = -1e100, y0 = 1e100, y1 = -1e100;
  void Add(double x, double y, double iRoom = 0) {
    x0 = std::min(x0, x - iRoom), x1 = std::max(x1, x + iRoom);
    y0 = std::min(y0, y - iRoom), y1 = std::max(y1, y + iRoom);
  }
  bool Meets(const Plot& iOther) const { return x0 < iOther.x1 && iOther.x0 < x1 && y0 < iOther.y1 && iOther.y0 < y1; }
  bool Holds(double x, double y) const { return x > x0 && x < x1 && y > y0 && y < y1; }
  Plot Grown(double iBy) const { return {x0 - iBy, x1 + iBy, y0 - iBy, y1 + iBy}; }
};

/// Those that meet become one.
std::vector<Plot> Joined(std::vector<Plot> iPlots);

/// On a plot in a frame whose axis is the pulling direction, from one height to another, higher or lower one. It gets
/// narrower by the slope on all sides. Null when nothing would be left at the end.
TopoDS_Shape SolidOn(const gp_Ax3& iFrame, const Plot& iPlot, double iFrom, double iTo, double iSlope);

/// One draft of a solid within some other solids, and another one outside them. Null without a sound solid, and where
/// it would have more than a volume.
QORShapeOutcome JoinedAt(const QORShapes& iBounds, const QORShapeOutcome& iWithin, const QORShapeOutcome& iOutside,
                         double iMost);

/// Two parts of a solid that touch, each with its own history, as one. Faces and edges of the bodies before they were
/// cut apart stay as they are.
QORShapeOutcome United(const QORShapeOutcome& iOne, const QORShapeOutcome& iOther, const QORShapes& iBefore);
bool IsInOnePiece(const QORShapeOutcome& iOutcome);

}  // namespace drafts
