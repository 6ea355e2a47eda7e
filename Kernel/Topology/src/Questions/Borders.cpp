#include "Geometry/Factory.h"
#include "Model/Access.h"
#include "Questions/CellSets.h"
#include "Topology/Queries.h"

// Free borders, and the loops that they form.

int BoundingOfDomain::Run() {
  _cells.RemoveAll();
  if (!_domain || _domain->GetDimension() < 1 || _domain->GetDimension() > 2) return 0;
  QORListPtrQORCell cells;
  for (int i = 1; i <= _domain->GetNbCells(); i++) cells.Append(_domain->GetCell(i));
  for (QORCell* cell : QORBorders(cells, _domain->GetDimension()).border) _cells.Append(cell);
  return 0;
}

void GetInternalEdgesOfShellBody(QORBody* iBody, QORListPtrQOREdge& ioEdges) {
  if (!iBody) return;
  for (QORCell* edge : QORTopoAccess::Index(iBody).Cells(1))
    if (QORTopoAccess::Index(iBody).Above(edge).size() > 1) ioEdges.Append(edge->CastToEdge());
}

void GetBorderEdgesOnVertex(QORSoftwareConfiguration*, QORVertex* iVertex, QORBody* iBody, QORListPtrQOREdge& ioEdges,
                            int) {
  if (!iVertex || !iBody) return;
  QORCellSet edges;
  for (auto& use : QORTopoAccess::Index(iBody).Above(iVertex))
    if (QORTopoAccess::Index(iBody).Above(use.cell).size() == 1) edges.Insert(use.cell);
  edges.AppendTo(ioEdges);
}

namespace {

/// One side of an edge, where a face has it on its border. It runs so that N × its direction leads into the face.
struct HalfEdge {
  QORCell* edge = nullptr;
  QORFace* face = nullptr;
  short side = 1, orientation = 1;  // of the edge on the face, of the face in its shell

  short Sense() const { return short(side * orientation); }
  QORVertex* End() const {
    return Sense() > 0 ? edge->CastToEdge()->GetEndVertex() : edge->CastToEdge()->GetStartVertex();
  }

  /// The next one round the same face.
  HalfEdge Next() const {
    for (int l = 1; l <= face->GetNbDomains(); l++) {
      QORDomain* loop = face->GetDomain(l);
      for (int e = 1; e <= loop->GetNbCells(); e++) {
        short here = 1;
        if (loop->GetCell(e, &here) != edge || here != side) continue;
        const int count = loop->GetNbCells(), next = (e - 1 + orientation + count) % count + 1;
        HalfEdge found = *this;
        found.edge = loop->GetCell(next, &found.side);
        return found;
      }
    }
    return {};
  }
};

class BorderWalk {
 public:
  explicit BorderWalk(QORBody* iBody)
      : _index(QORTopoAccess::Index(iBody)), _orientations(QORFaceOrientations(iBody)) {}

  /// All free edges, chained in travel order. Where more than two faces meet, a chain ends.
  std::vector<std::vector<HalfEdge>> GetChains() const {
    std::vector<HalfEdge> edges;
    std::unordered_map<const QORCell*, HalfEdge> next;
    QORCellSet followers;
    for (QORCell* edge : _index.Cells(1)) {
      if (_index.Above(edge).size() != 1) continue;
      edges.push_back(SideOf(*_index.Above(edge).begin(), edge));
      const HalfEdge& behind = next[edge] = FreeEdgeBehind(edges.back());
      followers.Insert(behind.edge);
    }
    std::vector<std::vector<HalfEdge>> chains;
    QORCellSet done;
    for (bool open : {true, false})  // closed ones may begin anywhere
      for (const HalfEdge& first : edges) {
        if (done.Contains(first.edge) || (open && followers.Contains(first.edge))) continue;
        chains.emplace_back();
        for (HalfEdge edge = first; edge.edge && done.Insert(edge.edge); edge = next[edge.edge])
          chains.back().push_back(edge);
      }
    return chains;
  }

 private:
  HalfEdge SideOf(const QORBodyIndex::Use& iUse, QORCell* iEdge) const {
    return {iEdge, iUse.cell->CastToFace(), iUse.side, _orientations.at(iUse.cell)};
  }

  /// Round the end vertex, from face to face, to the next free edge: two loops that touch there are not mixed up.
  HalfEdge FreeEdgeBehind(HalfEdge iFrom) const {
    for (size_t turns = 0; turns <= _orientations.size(); turns++) {
      HalfEdge next = iFrom.Next();
      if (!next.edge || _index.Above(next.edge).size() == 1) return next;
      if (_index.Above(next.edge).size() > 2) return {};
      HalfEdge across;
      for (auto& use : _index.Above(next.edge)) {
        HalfEdge other = SideOf(use, next.edge);
        if ((other.face != next.face || other.side != next.side) && other.Sense() == -next.Sense()) across = other;
      }
      if (!across.edge) return {};  // faces that do not agree about their sides
      iFrom = across;
    }
    return {};
  }

  const QORBodyIndex& _index;
  std::unordered_map<const QORCell*, short> _orientations;
};

}  // namespace

QORBody* QORGetBoundingWires(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody) {
  if (!iFactory || !iBody) return nullptr;
  QORBody* wires = nullptr;
  QORListPtrQORGeometry edges;
  for (const std::vector<HalfEdge>& chain : BorderWalk(iBody).GetChains()) {
    if (!wires) wires = iFactory->CreateBody();
    QORDomain* wire = wires->CreateDomain(1);
    for (const HalfEdge& part : chain) {
      wire->AddCell(part.edge, part.Sense());
      edges.Append(part.edge);
    }
    wires->AddDomain(wire);
  }
  if (!wires) return nullptr;
  wires->Complete();
  if (iData.GetJournal()) iData.GetJournal()->Report(QORVUXJournal::Keep, edges, edges);
  return wires;
}
