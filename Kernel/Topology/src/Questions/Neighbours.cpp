#include <algorithm>

#include "Model/Access.h"
#include "Model/BodyIndex.h"

// The walk round a vertex: edge, face, edge … as they follow each other; one fan for each set of faces that are joined
// across edges there.
namespace {

class VertexWalk {
 public:
  VertexWalk(QORVertex* iVertex, const QORBodyIndex& iIndex) : _vertex(iVertex), _index(iIndex) {
    for (auto& use : iIndex.Above(iVertex))
      if (std::find(_edges.begin(), _edges.end(), use.cell) == _edges.end()) _edges.push_back(use.cell);
    // Open fans first, from their border on: begun elsewhere, one would fall in two.
    for (bool atBorder : {true, false})
      for (QORCell* edge : _edges)
        if (!Seen(edge) && (!atBorder || iIndex.Above(edge).size() == 1 || iIndex.Above(edge).size() > 2)) Fan(edge);
  }

  std::vector<QORCell*> cells;
  std::vector<short> sides;

 private:
  bool Seen(QORCell* iCell) const { return std::find(cells.begin(), cells.end(), iCell) != cells.end(); }
  void Enter(QORCell* iCell, short iSide) {
    cells.push_back(iCell);
    sides.push_back(iSide);
  }

  void Fan(QORCell* iEdge) {
    Enter(iEdge, iEdge->CastToEdge()->GetStartVertex() == _vertex ? 1 : -1);
    // Where more than two faces meet at an edge, each branch is walked.
    for (auto& use : _index.Above(iEdge)) {
      if (Seen(use.cell)) continue;
      Enter(use.cell, use.side);
      QORListPtrQORCell border;
      use.cell->GetCells(1, border);
      for (QORCell* next : border)
        if (!Seen(next) && _vertex->Bounds(next)) Fan(next);
      if (_index.Above(iEdge).size() == 2) break;  // the other way round closes the fan
    }
  }

  QORVertex* _vertex;
  const QORBodyIndex& _index;
  std::vector<QORCell*> _edges;
};

}  // namespace

QORCellIterator* QORCell::CreateNeighbourIterator(QORBody* iBody) {
  const QORBodyIndex& index = QORTopoAccess::Index(iBody);
  if (QORVertex* vertex = CastToVertex()) {
    VertexWalk walk(vertex, index);
    return new QORCellIterator(walk.cells, walk.sides);
  }
  std::vector<QORCell*> cells;
  std::vector<short> sides;
  for (auto& use : index.Above(this)) {
    cells.push_back(use.cell);
    sides.push_back(use.side);
  }
  return new QORCellIterator(cells, sides);
}
