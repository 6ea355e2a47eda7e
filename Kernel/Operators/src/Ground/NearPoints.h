#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <BRepBuilderAPI_CellFilter.hxx>
#include <algorithm>
#include <gp_Pnt.hxx>
#include <vector>

namespace cutting {

/// Points that are found again from any place within a distance.
class NearPoints {
 public:
  explicit NearPoints(double iReach) : _reach(iReach, iReach, iReach), _cells(100 * iReach), _near(iReach) {}
  void Add(const gp_Pnt& iPoint) {
    _near.Add(iPoint.XYZ());
    _cells.Add(++_count, iPoint.XYZ());
  }
  /// Ranks in the order in which they were added, from 0.
  std::vector<int> Find(const gp_Pnt& iPlace) {
    _near.ClearResList();
    _near.SetCurrent(iPlace.XYZ());
    _cells.Inspect(iPlace.XYZ() - _reach, iPlace.XYZ() + _reach, _near);
    std::vector<int> ranks;
    for (int number : _near.ResInd()) ranks.push_back(number - 1);
    std::sort(ranks.begin(), ranks.end());
    return ranks;
  }

 private:
  gp_XYZ _reach;
  int _count = 0;
  BRepBuilderAPI_CellFilter _cells;
  BRepBuilderAPI_VertexInspector _near;
};

}  // namespace cutting
