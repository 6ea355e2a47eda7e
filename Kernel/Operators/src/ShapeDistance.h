#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Bnd_Box.hxx>
#include <gp_Pnt.hxx>
#include <limits>

#include "Topology/ShapeHistory.h"

namespace cutting {

/// Cells with their boxes, made once for many questions.
class DistanceTarget {
 public:
  DistanceTarget() = default;
  explicit DistanceTarget(const QORShapes& iShapes);  // faces, and the edges and vertices that bound nothing there
  struct Part {
    TopoDS_Shape cell;
    Bnd_Box box;
  };
  const std::vector<Part>& GetParts() const { return _parts; }
  bool Holds(const gp_Pnt& iPoint) const;  // inside one of its solids
  DistanceTarget Skin() const;             // the same parts, hollow

 private:
  std::vector<Part> _parts;
  QORShapes _solids;
};

struct Nearest {
  double distance = std::numeric_limits<double>::infinity();  // 0 where they touch or lie in each other
  gp_Pnt first, second;
  TopoDS_Shape firstCell, secondCell;  // the lowest that hold the points
};

/// Least distance; nothing exact is looked for beyond the limit. Among equal ones that nearest to the start point.
Nearest FindNearest(const DistanceTarget& iFirst, const DistanceTarget& iSecond,
                    double iLimit = std::numeric_limits<double>::infinity(), const gp_Pnt* iStart = nullptr);

}  // namespace cutting
