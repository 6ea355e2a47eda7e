#include "Operators/TornShell.h"

#include <set>

#include "Geometry/Factory.h"
#include "Operators/Flattening.h"

QORTornShell::QORTornShell(QORBody* iShell, const QORListPtrQOREdge& iEdges, bool iDifferentiate,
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

QORTornShell::~QORTornShell() {
  _copy.reset();
  if (QORGeoFactory* const factory = _body->GetFactory()) factory->Remove(_body, 1);  // not after a broken-off run
}

void QORTornShell::Tear(const QORListPtrQOREdge& iEdges, bool iDifferentiate, QORSoftwareConfiguration* iConfiguration,
                        QORVUXJournalList& ioJournal) {
  QORTopTearEdges tear(_body->GetFactory(), QORTopData(iConfiguration));
  tear.SetBody(_body);
  tear.SetEdges(iEdges);
  tear.SetDuplicator(_copy.get());
  tear.Run();
  auto report = [&](QORCell* torn, const QORListPtrQORGeometry& made) {
    QORListPtrQORGeometry origin;
    origin.Append(torn);
    ioJournal.ReportUnspecModify(origin, made);
  };
  std::set<QORVertex*> told;
  for (int i = 1; i <= tear.GetEdges().Size(); i++) {
    QOREdge* image;
    QORListPtrQOREdge parts;
    QORListPtrQORFace sides;
    tear.GetEdgeRecord(i, image, parts, sides);
    QOREdge* const edge = _originals.at(image)->CastToEdge();
    _originals.erase(image);
    QORListPtrQORGeometry torn, made;
    torn.Append(image), made.Append(parts);
    for (int k = 1; k <= parts.Size(); k++) {
      _parts.push_back({edge, sides[k], parts[k]});
      if (!iDifferentiate) continue;
      QORListPtrQORGeometry origins = torn;
      origins.Append(sides[k]);
      ioJournal.ReportCreation(origins, parts[k]);
    }
    iDifferentiate ? ioJournal.Report(QORVUXJournal::Deletion, torn, made) : report(image, made);
    for (const int end : {1, 2}) {
      QORVertex* vertex;
      QORListPtrQORVertex ends;
      tear.GetVertexRecord(i, end, vertex, ends);
      if (ends.Size() < 2 || !told.insert(vertex).second) continue;
      made.RemoveAll(), made.Append(ends);
      report(vertex, made);
      _originals.erase(vertex);
    }
  }
}

QORCell* QORTornShell::GetImage(QORCell* iCell) const {
  QORCell* const image = _copy->GetImage(iCell);
  return image && _body->Contains(image) ? image : nullptr;
}

QOREdge* QORTornShell::GetPart(QOREdge* iTorn, QORFace* iSide) const {
  for (const Part& part : _parts)
    if (part.torn == iTorn && iSide && part.side == _copy->GetImage(iSide)) return part.edge;
  return nullptr;
}

QORVertex* QORTornShell::GetPart(QORVertex* iVertex, QOREdge* iEdge) const {
  QORMathPoint place, start, end;
  iVertex->GetMathPoint(place);
  iEdge->GetStartVertex()->GetMathPoint(start), iEdge->GetEndVertex()->GetMathPoint(end);
  return place.DistanceTo(start) <= place.DistanceTo(end) ? iEdge->GetStartVertex() : iEdge->GetEndVertex();
}

QORCell* QORTornShell::GetOriginal(QORCell* iCopy) const {
  const auto found = _originals.find(iCopy);
  return found == _originals.end() ? nullptr : found->second;
}
