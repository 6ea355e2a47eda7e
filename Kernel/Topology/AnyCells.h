#pragma once
#include <vector>

#include "Topology/CellTables.h"
#include "Topology/Cells.h"

/// One cell, a list or a table of cells: what queries are asked about. Nulls are left out, repetitions kept.
class QORExport QORAnyCells {
 public:
  QORAnyCells() = default;
  QORAnyCells(QORCell* iCell) { Add(iCell); }
  template <class Class, int Slots>
  QORAnyCells(const QORGMList<Class, Slots>& iCells) {
    _cells.reserve(iCells.Size());
    for (Class* cell : iCells) Add(cell);
  }
  QORAnyCells(const QORGeomHashTableBase& iCells);
  QORAnyCells(std::vector<QORCell*> iCells) : _cells(std::move(iCells)) {}

  int GetDimension() const { return _cells.empty() ? -1 : _cells.front()->GetDimension(); }
  size_t size() const { return _cells.size(); }
  bool empty() const { return _cells.empty(); }
  std::vector<QORCell*>::const_iterator begin() const { return _cells.begin(); }
  std::vector<QORCell*>::const_iterator end() const { return _cells.end(); }

 private:
  void Add(QORCell* iCell) {
    if (iCell) _cells.push_back(iCell);
  }
  std::vector<QORCell*> _cells;
};
