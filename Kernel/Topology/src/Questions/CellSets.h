#pragma once
#include <functional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "Model/BodyIndex.h"
#include "Topology/AnyCells.h"

/// Sets of cells, as the queries handle them: in order, each cell once.
class QORCellSet {
 public:
  QORCellSet() = default;
  explicit QORCellSet(const QORAnyCells& iCells, int iDimension = -1) {  // -1 = all
    for (QORCell* cell : iCells)
      if (iDimension < 0 || cell->GetDimension() == iDimension) Insert(cell);
  }
  bool Insert(QORCell* iCell) {  // true when it was not there yet
    if (!iCell || !_known.insert(iCell).second) return false;
    _cells.push_back(iCell);
    return true;
  }
  bool Contains(const QORCell* iCell) const { return _known.count(iCell) != 0; }
  size_t size() const { return _cells.size(); }
  QORCell* operator[](size_t iRank) const { return _cells[iRank]; }
  auto begin() const { return _cells.begin(); }
  auto end() const { return _cells.end(); }

  template <class Class, int Slots>
  void AppendTo(QORGMList<Class, Slots>& ioList) const {
    for (QORCell* cell : _cells) ioList.Append(static_cast<Class*>(cell));
  }
  template <class Class, class List>
  void AppendTo(QORCellTable<Class, List>& ioTable) const {
    for (QORCell* cell : _cells) ioTable.Insert(static_cast<Class*>(cell));
  }

 private:
  std::vector<QORCell*> _cells;
  std::unordered_set<const QORCell*> _known;
};

/// What bounds the cells, of one dimension; cells of that dimension themselves.
QORCellSet QORBoundaryOf(const QORAnyCells& iCells, int iDimension);

/// Edges used once and those used more often by some faces, and end vertices of edges likewise; each with one of the
/// cells that use it.
struct QORBorders {
  QORBorders(const QORAnyCells& iCells, int iDimension);  // of the faces (2) or edges (1) among them
  std::vector<QORCell*> border, inner, users;             // the users of the border
};

/// Sets of cells that are joined, in the order of their first cells. The function names what two joined cells have in
/// common, or calls join itself.
class QORCellGroups {
 public:
  explicit QORCellGroups(const QORCellSet& iCells);
  void JoinThrough(int iDimension, const std::function<bool(QORCell*)>& iSeparates = {});
  void Join(size_t iOne, size_t iOther);
  std::vector<std::vector<QORCell*>> Get();

 private:
  int Root(int iRank);
  const QORCellSet& _cells;
  std::vector<int> _parents;
};

/// All cells reached from the starts, these first, then in the order in which they are met. The function names the
/// neighbours of a cell that may be entered.
QORCellSet QORSpread(const QORCellSet& iStarts, const std::function<void(QORCell*, std::vector<QORCell*>&)>& iNext);

/// Whether two edges go on smoothly at their vertex.
bool QORIsSmooth(QORVertex* iVertex, QOREdge* iOne, QOREdge* iOther, double iAngTol);
