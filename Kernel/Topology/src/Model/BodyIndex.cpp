/*
 * Gives the cells of a body ranks by dimension and turns the bounding relation round, so that a
 * cell can be asked which cells one dimension up use it. The constructor walks down from the
 * domains through AddCell, then Connect builds one flat array of uses with an offset table for
 * each of dimensions 0 to 2. Connect looks ranks up, so it has to run after all cells are in.
 */
#include "Model/BodyIndex.h"

#include "Topology/Body.h"

QORBodyIndex::QORBodyIndex(const QORBody& iBody) {
  for (int i = 1; i <= iBody.GetNbDomains(); i++) {
    QORDomain* domain = iBody.GetDomain(i);
    if (domain->GetDimension() == 2) _ranks.Reserve(_ranks.Size() + 5 * domain->GetNbCells());
    for (int c = 1; c <= domain->GetNbCells(); c++) AddCell(domain->GetCell(c));
  }
  for (int dimension = 0; dimension < 3; dimension++) Connect(dimension);
}

bool QORBodyIndex::Add(QORCell* iCell) {
  auto& cells = _cells[iCell->GetDimension()];
  // The size before the push is the cell's place in its vector. A cell met again keeps its first
  // rank, and AddCell does not descend into it a second time.
  if (!_ranks.Insert(iCell, int(cells.size())).second) return false;
  cells.push_back(iCell);
  return true;
}

void QORBodyIndex::AddCell(QORCell* iCell) {
  if (!Add(iCell)) return;
  if (QOREdge* edge = iCell->CastToEdge()) {
    for (QORVertex* vertex : {edge->GetStartVertex(), edge->GetEndVertex()})
      if (vertex) Add(vertex);
    return;
  }
  for (int i = 1; i <= iCell->GetNbDomains(); i++) {
    QORDomain* domain = iCell->GetDomain(i);
    for (int c = 1; c <= domain->GetNbCells(); c++) AddCell(domain->GetCell(c));
  }
}

void QORBodyIndex::Connect(int iDimension) {
  std::vector<std::pair<int, Use>> all;
  all.reserve(_cells[iDimension].size() * 3);
  for (QORCell* big : _cells[iDimension + 1]) {
    if (QOREdge* edge = big->CastToEdge()) {
      if (edge->GetStartVertex()) all.push_back({Rank(edge->GetStartVertex()), {big, 1}});
      if (edge->GetEndVertex()) all.push_back({Rank(edge->GetEndVertex()), {big, -1}});
      continue;
    }
    for (int i = 1; i <= big->GetNbDomains(); i++) {
      QORDomain* domain = big->GetDomain(i);
      for (int c = 1; c <= domain->GetNbCells(); c++) {
        short side = 1;
        QORCell* cell = domain->GetCell(c, &side);
        all.push_back({Rank(cell), {big, side}});
      }
    }
  }
  // Counting sort: uses of one cell stay in order of construction.
  auto& firsts = _firsts[iDimension];
  // One slot more than there are cells gives the last cell an end too. Uses of ranks 0, 2, 0 among
  // three cells count as 0 2 0 1 and sum to 0 2 2 3, so rank 1 has the empty range from 2 to 2.
  firsts.assign(_cells[iDimension].size() + 1, 0);
  for (auto& [rank, use] : all) firsts[rank + 1]++;
  for (size_t i = 1; i < firsts.size(); i++) firsts[i] += firsts[i - 1];
  std::vector<int> next(firsts.begin(), firsts.end() - 1);
  _uses[iDimension].resize(all.size());
  for (auto& [rank, use] : all) _uses[iDimension][next[rank]++] = use;
}

QORBodyIndex::Uses QORBodyIndex::Above(const QORCell* iCell) const {
  int dimension = iCell->GetDimension(), rank = dimension < 3 ? Rank(iCell) : -1;
  // Volumes bound nothing and absent cells have no rank; both get an empty range.
  if (rank < 0) return {nullptr, nullptr};
  const Use* uses = _uses[dimension].data();
  return {uses + _firsts[dimension][rank], uses + _firsts[dimension][rank + 1]};
}
