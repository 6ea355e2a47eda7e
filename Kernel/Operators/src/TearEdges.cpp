#include "Operators/Flattening.h"
#include "Topology/BodyBuilding.h"

int QORTopTearEdges::Run() {
  QORListPtrQOREdge edges;
  edges.Append(_edges);
  _edges.RemoveAll(), _records.clear(), _parts.clear();
  for (QOREdge* edge : edges) {
    QORCell* const cell = _copy && edge ? _copy->GetImage(edge) : edge;  // none for an edge of another body
    if (!cell || !_body->Contains(cell)) continue;
    QOREdge* const own = cell->CastToEdge();
    Record record{{}, {}, {own->GetStartVertex(), own->GetEndVertex()}};
    QORListPtrQORDomain domains;
    QORListPtrQORCell sides;
    if (_body->UnMergeEdge(own, _configuration, domains, &sides, &record.made) < 0) continue;  // on a border already
    for (QORCell* side : sides) record.sides.Append(side->CastToFace());
    _edges.Append(own);
    _records.push_back(record);
  }
  for (const Record& record : _records)
    for (QORVertex* const vertex : record.ends) {
      QORVertex* own = vertex;
      if (QORListPtrQORVertex& made = _parts[vertex]; !made.Size())
        if (_body->UnMergeVertex2(own, _configuration, &made) < 0 || !made.Size())
          made.RemoveAll(), made.Append(vertex);
    }
  return _records.empty();
}

void QORTopTearEdges::GetEdgeRecord(int iEdge, QOREdge*& oTorn, QORListPtrQOREdge& oMade,
                                    QORListPtrQORFace& oSides) const {
  const Record& record = _records.at(size_t(iEdge - 1));
  oTorn = _edges[iEdge], oMade = record.made, oSides = record.sides;
}

void QORTopTearEdges::GetVertexRecord(int iEdge, int iEnd, QORVertex*& oVertex, QORListPtrQORVertex& oMade) const {
  oVertex = _records.at(size_t(iEdge - 1)).ends[iEnd - 1];
  oMade = _parts.at(oVertex);
}
