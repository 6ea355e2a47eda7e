#pragma once
// Space cut into equal cells along its axes; each knows what lies in it, by number. Only cells that hold something take
// memory.
//
//   QORAutoBaseVoxelGridBuilder builder(step);
//   for (…) builder.AddToCell(builder.GetCellIndexes(place), number);
//   const QORAutoBaseVoxelGrid grid(builder);
#include <array>
#include <cstdint>
#include <unordered_map>
#include <utility>
#include <vector>

#include "Base/Export.h"
#include "Maths/PointVector.h"

/// Where its cells lie.
class QORExport QORAutoBaseVoxelGeometry {
 public:
  using Cell = std::array<int, 3>;  // how many lie between it and the one at the origin, along each axis
  explicit QORAutoBaseVoxelGeometry(double iStep) : _step(iStep) {}
  Cell GetCellIndexes(const QORMathPoint& iPoint) const;

 protected:
  using Cells = std::unordered_map<uint64_t, std::vector<int>>;
  static uint64_t KeyOf(const Cell& iCell);

 private:
  double _step;
};

class QORExport QORAutoBaseVoxelGridBuilder : public QORAutoBaseVoxelGeometry {
 public:
  using QORAutoBaseVoxelGeometry::QORAutoBaseVoxelGeometry;
  void AddToCell(const Cell& iCell, int iNumber) { _cells[KeyOf(iCell)].push_back(iNumber); }
  Cells ReleaseCells() { return std::exchange(_cells, {}); }  // the grid's

 private:
  Cells _cells;
};

class QORExport QORAutoBaseVoxelGrid : public QORAutoBaseVoxelGeometry {
 public:
  explicit QORAutoBaseVoxelGrid(QORAutoBaseVoxelGridBuilder& ioBuilder)
      : QORAutoBaseVoxelGeometry(ioBuilder), _cells(ioBuilder.ReleaseCells()) {}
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
  const Cells _cells;
};
