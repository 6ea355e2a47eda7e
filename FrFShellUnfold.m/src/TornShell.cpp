#include "TornShell.h"

#include "Geometry/Factory.h"

TornShell::TornShell(QORBody* iShell, const QORListPtrQOREdge& iEdges, bool iDifferentiate,
                     QORSoftwareConfiguration* iConfiguration, QORVUXJournalList& ioJournal)
    : _body(iShell->GetFactory()->CreateBody()) {
  _copy.reset(_body->CreateDuplicator(iShell, QORTopData(iConfiguration, &ioJournal)));
  _copy->SetFullDuplication(1);
  _copy->Run();
  QORListPtrQORCell cells;
  iShell->GetCells(-1, cells);
  for (QORCell* cell : cells) _originals[_copy->GetImage(cell)] = cell;
  Tear(iEdges, iDifferentiate, iConfiguration, ioJournal);
  _body->Complete();
}

TornShell::~TornShell() {
  _copy.reset();
  _body->GetFactory()->Remove(_body, 1);
}

void TornShell::Tear(const QORListPtrQOREdge& iEdges, bool iDifferentiate, QORSoftwareConfiguration* iConfiguration,
                     QORVUXJournalList& ioJournal) {
  for (QOREdge* edge : iEdges) {
    QORCell* const copy = edge ? GetImage(edge) : nullptr;  // none for an edge of another body
    if (!copy) continue;
    QOREdge* const image = copy->CastToEdge();
    QORListPtrQORDomain domains;
    QORListPtrQORCell sides;
    QORListPtrQOREdge parts;
    if (_body->UnMergeEdge(image, iConfiguration, domains, &sides, &parts) < 0) continue;  // on a border already
    _originals.erase(image);
    QORListPtrQORGeometry torn, made;
    torn.Append(image);
    for (int i = 1; i <= parts.Size(); i++) {
      _parts.push_back({edge, sides[i], parts[i]});
      made.Append(parts[i]);
      if (!iDifferentiate) continue;
      QORListPtrQORGeometry origins = torn;
      origins.Append(sides[i]);
      ioJournal.ReportCreation(origins, parts[i]);
    }
    iDifferentiate ? ioJournal.Report(QORVUXJournal::Deletion, torn, made) : ioJournal.ReportUnspecModify(torn, made);
  }
  // Also where borders touched before, and the tear has made one of them.
  QORListPtrQORCell vertices;
  _body->GetCells(0, vertices);
  for (QORCell* cell : vertices) {
    QORVertex *const vertex = cell->CastToVertex(), *first = vertex;
    QORListPtrQORVertex parts;
    if (_body->UnMergeVertex2(first, iConfiguration, &parts) < 0 || parts.Size() < 2) continue;
    QORListPtrQORGeometry torn, made;
    torn.Append(vertex);
    for (QORVertex* part : parts) made.Append(part);
    ioJournal.ReportUnspecModify(torn, made);
    _originals.erase(vertex);
  }
}

QORCell* TornShell::GetImage(QORCell* iCell) const {
  QORCell* const image = _copy->GetImage(iCell);
  return image && _body->Contains(image) ? image : nullptr;
}

QOREdge* TornShell::GetPart(QOREdge* iTorn, QORFace* iSide) const {
  for (const Part& part : _parts)
    if (part.torn == iTorn && iSide && part.side == _copy->GetImage(iSide)) return part.edge;
  return nullptr;
}

QORVertex* TornShell::GetPart(QORVertex* iVertex, QOREdge* iEdge) const {
  QORMathPoint place, start, end;
  iVertex->GetMathPoint(place);
  iEdge->GetStartVertex()->GetMathPoint(start), iEdge->GetEndVertex()->GetMathPoint(end);
  return place.DistanceTo(start) <= place.DistanceTo(end) ? iEdge->GetStartVertex() : iEdge->GetEndVertex();
}

QORCell* TornShell::GetOriginal(QORCell* iCopy) const {
  const auto found = _originals.find(iCopy);
  return found == _originals.end() ? nullptr : found->second;
}
