#include "NetJournal.h"

#include <algorithm>

#include "Topology/JournalTools.h"

void QORNetJournal::AddOrigin(QORPersistentBody* iBody, bool iModificationsOnly) {
  _bodies.Append(iBody->GetBody());
  _all &= !iModificationsOnly;
  for (int dimension = 2; dimension >= 0; dimension--) {
    QORListPtrQORCell cells;
    iBody->GetBody()->GetCells(dimension, cells);
    for (QORCell* cell : cells) {
      if (QORPersistentCell* name = _book.Exact(cell)) _byExactName.emplace(name, _cells.size());
      _cells.push_back({cell, iModificationsOnly});
    }
  }
}

bool QORNetJournal::IsKept(QORCell* iCell) const {
  return std::any_of(_bodies.begin(), _bodies.end(), [&](QORBody* iBody) { return iBody->Contains(iCell); });
}

// A cell continues those whose exact names it has.
QORListPtrQORGeometry QORNetJournal::Continued(QORCell* iCell) const {
  QORListPtrQORGeometry origins;
  for (const QORNameBook::Name& name : _book.NamesOf(iCell))
    if (auto found = _byExactName.find(name.name); found != _byExactName.end())
      origins.AppendUnique(_cells[found->second].cell);
  return origins;
}

// The nearest named origins on every way back over creations; a name's wider names belong to what it was cut from.
QORListPtrQORGeometry QORNetJournal::Creators(QORCell* iCell) const {
  QORListPtrQORGeometry origins;
  QORNameBook::Names starts;
  for (const QORNameBook::Name& name : _book.NamesOf(iCell)) starts.push_back(name.name);
  QORNameBook::Reach(starts, [&](const QORPersistentCell* iName, auto iFound) {
    if (auto found = _byExactName.find(iName); found != _byExactName.end()) {
      if (!_cells[found->second].modificationsOnly) origins.AppendUnique(_cells[found->second].cell);
      return;
    }
    for (QORPersistentCell* wider : QORNameBook::Wider(iName)) iFound(wider);
    for (QORPersistentCell* origin : QORNameBook::Origins(iName)) iFound(origin);
  });
  return origins;
}

void QORNetJournal::Write(QORVUXJournalList* ioJournal, const Wishes& iWishes) {
  QORBody* result = _result->GetBody();
  QORVUXJournalList journal;
  std::unordered_map<const QORGeometry*, QORListPtrQORGeometry> images;  // of origins that are continued alone
  std::unordered_set<const QORGeometry*> continued;
  bool complete = true;
  for (int dimension = 2; dimension >= (iWishes.facesOnly ? 2 : 0); dimension--) {
    QORListPtrQORCell cells;
    result->GetCells(dimension, cells);
    for (QORCell* cell : cells) {
      if (IsKept(cell)) continue;
      QORListPtrQORGeometry origins = Continued(cell), made;
      made.Append(cell);
      for (QORGeometry* origin : origins) continued.insert(origin);
      if (origins.Size() == 1) {
        images[origins[1]].Append(cell);
      } else if (origins.Size() > 1) {
        journal.Report(QORVUXJournal::Absorption, origins, made);
      } else if (iWishes.creations) {
        origins = Creators(cell);
        if (origins.Size()) journal.ReportCreation(origins, cell);
        complete &= origins.Size() > 0;
      }
    }
  }
  QORListPtrQORGeometry deleted, kept;
  for (const Origin& origin : _cells) {
    if (iWishes.facesOnly && origin.cell->GetDimension() < 2) continue;
    if (result->Contains(origin.cell)) {
      kept.AppendUnique(origin.cell);
    } else if (auto found = images.find(origin.cell); found != images.end()) {
      QORListPtrQORGeometry first;
      first.Append(origin.cell);
      journal.ReportUnspecModify(first, found->second);
      images.erase(found);  // the same cell may stand in several bodies
    } else if (!continued.count(origin.cell) && !origin.modificationsOnly && iWishes.deletions) {
      complete &= !_book.NamesOf(origin.cell).empty();
      deleted.AppendUnique(origin.cell);
    }
  }
  // Cells that nobody named are found by what lies round them; what has no name must not count as deleted before.
  const bool wantsAll = _all && iWishes.creations && iWishes.deletions && !iWishes.facesOnly;
  for (QORGeometry* cell : deleted) {
    if (wantsAll && !complete && _book.NamesOf(static_cast<QORCell*>(cell)).empty()) continue;
    QORListPtrQORGeometry first;
    first.Append(cell);
    journal.ReportDeletion(first);
  }
  if (wantsAll && !complete) QORkyvJournalUtil::CompleteMinimalValidJournal(&journal, _bodies, result);
  if (!journal.GetNbItems() && kept.Size()) {
    const int highest = static_cast<QORCell*>(kept[1])->GetDimension();
    for (int i = kept.Size(); i > 0; i--)
      if (static_cast<QORCell*>(kept[i])->GetDimension() < highest) kept.RemovePosition(i);
    journal.Report(QORVUXJournal::Keep, kept, {});
  }
  journal.Duplicate(ioJournal);
}
