#pragma once
#include <vector>

#include "Base/PointerMap.h"
#include "Topology/Cells.h"

/// All cells of a body by dimension, in order of construction, and what each one bounds. Built once, then only read.
class QORBodyIndex {
 public:
  explicit QORBodyIndex(const QORBody& iBody);

  struct Use {
    QORCell* cell;
    short side;  // of the edge on the face, of the vertex on the edge (+1 start, -1 end), of the face in its volume
  };
  struct Uses {
    const Use *first, *last;
    const Use* begin() const { return first; }
    const Use* end() const { return last; }
    size_t size() const { return last - first; }
  };

  const std::vector<QORCell*>& Cells(int iDimension) const { return _cells[iDimension]; }
  bool Contains(const QORCell* iCell) const { return _ranks.Find(iCell); }
  /// Uses by cells one dimension up; a closed edge uses its vertex twice, a face may use an edge twice.
  Uses Above(const QORCell* iCell) const;
  /// Position among the cells of its dimension, from 0; -1 = absent.
  int Rank(const QORCell* iCell) const {
    const int* found = _ranks.Find(iCell);
    return found ? *found : -1;
  }

 private:
  bool Add(QORCell* iCell);
  void AddCell(QORCell* iCell);
  void Connect(int iDimension);

  std::vector<QORCell*> _cells[4];
  QORPointerMap<int> _ranks;
  std::vector<int> _firsts[3];  // rank → where its uses begin
  std::vector<Use> _uses[3];
};
