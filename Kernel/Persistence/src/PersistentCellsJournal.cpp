#include <algorithm>

#include "JournalTrail.h"
#include "NameBook.h"
#include "NetJournal.h"

QORVUXImplementMetaClass(QORPersistentCellsJournal, QORVUXVirtual);

QORPersistentCellsJournal::QORPersistentCellsJournal(QORPersistentCellFactory* iFactory, QORSoftwareConfiguration*,
                                                     QORAutoBaseThreadContext*, short)
    : _factory(iFactory) {}

void QORPersistentCellsJournal::ReportCreation(QORPersistentCell* iCreated,
                                               const QORListPtrQORPersistentCell& iParents) {
  if (!_factory || !iCreated) return;
  QORLockBook(_factory->GetBook());
  for (QORPersistentCell* parent : iParents)
    if (parent) QORNameBook::Create(parent, iCreated);
  if (std::find(_created.begin(), _created.end(), iCreated) == _created.end()) _created.push_back(iCreated);
}

void QORPersistentCellsJournal::ReportModification(QORPersistentCell* iFrom, QORPersistentCell* iTo) {
  if (!_factory || !iFrom || !iTo || iFrom == iTo || iFrom->GetDimension() != iTo->GetDimension()) return;
  QORNameBook& book = _factory->GetBook();
  QORLockBook(book);
  QORListPtrQORPersistentCell finer;
  iTo->GetAllChildren(finer);
  if (finer.Locate(iFrom)) return;  // a name cannot refine its own refinement
  QORNameBook::Refine(iFrom, iTo);
  for (QORCell* cell : std::vector<QORCell*>(QORNameBook::AllCells(iTo))) book.Give(iFrom, cell, 1);
}

void QORPersistentCellsJournal::ReportCreationFromVUXJournal(const QORListPtrQORCell& iCells,
                                                             QORVUXJournalList* iJournal, const QORRawCollint*, int,
                                                             bool iModifiedToo, short, QORPersistentBody* iOrigin) {
  if (!_factory || !iJournal) return;
  QORNameBook& book = _factory->GetBook();
  QORLockBook(book);
  const QORJournalTrail trail(iJournal);
  for (QORCell* cell : iCells) {
    QORPersistentBody* home = cell && cell->GetDimension() < 3 ? book.FindHolder(cell) : nullptr;
    if (!home) continue;
    QORListPtrQORPersistentCell parents;
    bool created = false;
    for (const QORJournalTrail::Origin& origin : trail.FindOrigins(cell, [&](QORCell* iKnown) {
           return iOrigin ? iOrigin->GetBody()->Contains(iKnown) != 0 : book.FindHolder(iKnown) != nullptr;
         })) {
      if (!origin.created && !iModifiedToo) continue;
      created = true;
      parents.AppendUnique(book.Ask(origin.cell, book.FindHolder(origin.cell)));
    }
    if (!created) continue;
    book.ShowEverywhere(cell);
    ReportCreation(book.Ask(cell, home), parents);
  }
}

void QORPersistentCellsJournal::GetAllCreatedCells(QORListPtrQORPersistentCell& ioCells, short) const {
  for (QORPersistentCell* name : _created) ioCells.AppendUnique(name);
}

void QORPersistentCellsJournal::FillVUXJournal(QORVUXJournalList* ioJournal, QORPersistentBody* iFrom,
                                               QORPersistentBody* iTo, bool iNoCreations, bool iNoDeletions,
                                               bool iFacesOnly, const QORListPtrQORPersistentCell*,
                                               const QORListPtrQORPersistentCell*) {
  if (!_factory || !ioJournal) return;
  QORNameBook& book = _factory->GetBook();
  QORLockBook(book);
  if (!book.Owns(iFrom) || !book.Owns(iTo)) return;
  QORNetJournal journal(book, iTo);
  journal.AddOrigin(iFrom, false);
  journal.Write(ioJournal, {!iNoCreations, !iNoDeletions, iFacesOnly});
}
