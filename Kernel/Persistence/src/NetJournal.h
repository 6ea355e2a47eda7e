#pragma once
#include "NameBook.h"
#include "Topology/JournalList.h"

/// What became of the cells of some bodies in another one, read from the names: all steps between are bridged.
class QORNetJournal {
 public:
  struct Wishes {
    bool creations = true, deletions = true, facesOnly = false;
  };

  QORNetJournal(QORNameBook& iBook, QORPersistentBody* iResult) : _book(iBook), _result(iResult) {}
  void AddOrigin(QORPersistentBody* iBody, bool iModificationsOnly);
  void Write(QORVUXJournalList* ioJournal, const Wishes& iWishes);

 private:
  struct Origin {
    QORCell* cell;
    bool modificationsOnly;
  };
  QORListPtrQORGeometry Continued(QORCell* iCell) const;
  QORListPtrQORGeometry Creators(QORCell* iCell) const;
  bool IsKept(QORCell* iCell) const;

  QORNameBook& _book;
  QORPersistentBody* _result;
  std::vector<Origin> _cells;                                         // in the order of the bodies
  std::unordered_map<const QORPersistentCell*, size_t> _byExactName;  // → rank in _cells
  QORListPtrQORBody _bodies;
  bool _all = true;  // nothing is left out of any origin
};
