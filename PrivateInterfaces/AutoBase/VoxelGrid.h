#pragma once
#include <array>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "Base/Export.h"
#include "Maths/PointVector.h"

/// Space cut into equal cells along its axes; each knows what lies in it, by number. Only cells that hold something
/// take memory.
class QORExport QORAutoBaseVoxelGrid {
 public:
  using Cell = std::array<int, 3>;  // how many lie between it and the one at the origin, along each axis
  explicit QORAutoBaseVoxelGrid(double iStep) : _step(iStep) {}
  Cell GetCellIndexes(const QORMathPoint& iPoint) const;
  void AddToCell(const Cell& iCell, int iNumber);
  /// What lies in a cell and those round it, cell by cell, in the order in which it was added.
  template <class Visit>
  void ForEachNear(const Cell& iCell, const Visit& iVisit) const {
    for (int x = -1; x <= 1; x++)
      for (int y = -1; y <= 1; y++)
        for (int z = -1; z <= 1; z++)
          if (const auto cell = _cells.find(KeyOf({iCell[0] + x, iCell[1] + y, iCell[2] + z})); cell != _cells.end())
            for (const int number : cell->second) iVisit(number);
  }

 private:
  static uint64_t KeyOf(const Cell& iCell);
  double _step;
  std::unordered_map<uint64_t, std::vector<int>> _cells;
};
