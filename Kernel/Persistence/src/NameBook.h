#pragma once
#include <memory>
#include <unordered_map>
#include <vector>

#include "Base/Mutex.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Objects.h"

/// Which names stand for which cells, and how names come from each other. A cell has its names wherever it is; bodies
/// only decide which of them they show. One thread at a time: lock it first.
///
/// Cells are never looked into here when they may have been removed.
class QORNameBook {
 public:
  struct Name {
    QORPersistentCell* name;
    int direction;  // of the cell against the name
  };
  using Names = std::vector<QORPersistentCell*>;

  explicit QORNameBook(QORPersistentCellFactory* iFactory) : _factory(iFactory) {}
  ~QORNameBook();
  QORMutex& GetMutex() { return _mutex; }
  QORPersistentCellFactory* GetFactory() const { return _factory; }

  // Bodies.
  QORPersistentBody* AddBody(QORBody* iBody, bool iShowsAll);  // a skin when it is one shell
  void RemoveBody(QORPersistentBody* iBody, bool iWithKernelBody);
  bool Owns(const QORPersistentBody* iBody) const;
  QORPersistentBody* FindBody(const QORBody* iBody) const;  // the one that was made first, or null
  void Refresh(QORPersistentBody* ioBody);                  // after the kernel body has changed
  void ForgetNames(QORPersistentBody* ioBody);
  QORPersistentBody* FindHolder(const QORCell* iCell) const;  // the first body that holds the cell, or null

  // What a body shows.
  static bool Shows(const QORPersistentBody* iBody, const QORPersistentCell* iName, const QORCell* iCell);
  bool IsNamed(const QORPersistentBody* iBody, const QORCell* iCell) const;  // by a name that somebody asked for
  /// Cells of a name and its refinements.
  std::vector<std::pair<QORCell*, int>> CellsOf(const QORPersistentCell* iName, const QORPersistentBody* iBody) const;
  static void Show(QORPersistentBody* ioBody, const QORCell* iCell) { ioBody->_named.insert(iCell); }
  void ShowEverywhere(const QORCell* iCell);
  void Replace(QORPersistentCell* iName, QORPersistentBody* ioBody, QORCell* iCell, int iDirection);
  void Invert(QORPersistentCell* iName, const QORPersistentBody* iBody);

  // Names.
  QORPersistentCell* NewName(int iDimension, QORPersistentBody* iHome, bool iAsked = true);
  QORPersistentShell* NewShell(QORPersistentBody* iHome);
  const std::vector<Name>& NamesOf(const QORCell* iCell) const;
  void Give(QORPersistentCell* iName, QORCell* iCell, int iDirection);
  /// The name that stands for this cell alone, made as a refinement when there are only wider ones; null without names.
  QORPersistentCell* Exact(QORCell* iCell);
  /// The same as something that is asked for: made when there is none.
  QORPersistentCell* Ask(QORCell* iCell, QORPersistentBody* iHome, int iDirection = 1);
  /// The image keeps the names of its origin.
  void Carry(QORCell* iFrom, QORCell* iTo);

  // How names come from each other.
  static bool IsAsked(const QORPersistentCell* iName) { return iName->_asked; }
  static void SetAsked(QORPersistentCell* ioName) { ioName->_asked = true; }
  static void Refine(QORPersistentCell* iWider, QORPersistentCell* iFiner);
  static void Create(QORPersistentCell* iOrigin, QORPersistentCell* iCreated);
  static const Names& Wider(const QORPersistentCell* iName) { return iName->_wider; }
  static const Names& Finer(const QORPersistentCell* iName) { return iName->_finer; }
  static const Names& Origins(const QORPersistentCell* iName) { return iName->_origins; }
  static const Names& Creations(const QORPersistentCell* iName) { return iName->_creations; }
  static const std::vector<QORCell*>& AllCells(const QORPersistentCell* iName) { return iName->_cells; }
  /// A name with all that is reached from it, each once, in the order of finding.
  template <class Next>
  static Names Reach(Names iStarts, Next iNext) {
    std::unordered_set<const QORPersistentCell*> seen(iStarts.begin(), iStarts.end());
    for (size_t i = 0; i < iStarts.size(); i++) {
      const QORPersistentCell* name = iStarts[i];
      iNext(name, [&](QORPersistentCell* found) {
        if (seen.insert(found).second) iStarts.push_back(found);
      });
    }
    return iStarts;
  }

 private:
  struct Entry {
    QORWatched<const QORCell> cell;  // no other one may come to its address and to its names
    std::vector<Name> names;
    std::vector<QORPersistentBody*> holders;
  };
  Entry& EntryOf(const QORCell* iCell);
  bool IsAlone(const QORPersistentCell* iName, const QORCell* iCell, const Entry& iEntry) const;
  void Leave(QORPersistentBody* iBody, QORCell* iCell);
  void Drop(QORPersistentCell* iName, QORCell* iCell);

  QORPersistentCellFactory* _factory;
  QORMutex _mutex;
  std::unordered_map<const QORCell*, Entry> _cells;
  std::vector<std::unique_ptr<QORPersistentCell>> _names;
  std::vector<QORPersistentBody*> _bodies;
};

/// How the second cell runs against the first one, from which it comes: +1 or -1.
int QORSenseOf(QORCell* iFrom, QORCell* iTo);

/// Cells that one expects to have names: faces; edges of wires and free borders; free ends of wires, single vertices.
void QORGetExpectedCells(QORBody* iBody, int iDimension, QORListPtrQORCell& ioCells);  // -1 = all

#define QORLockBook(book) const std::lock_guard lock((book).GetMutex())
