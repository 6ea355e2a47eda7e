#pragma once
#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "Base/CellLists.h"

class QORVUXJournalItem;
class QORVUXJournalList;

/// The way back through a journal, over any number of steps.
class QORJournalTrail {
 public:
  explicit QORJournalTrail(const QORVUXJournalList* iJournal);
  struct Origin {
    QORCell* cell;
    bool created;  // by at least one step on the way; else it was modified, divided or joined only
  };
  /// The first cells on each way back that the caller knows, without the cell itself.
  template <class Known>
  std::vector<Origin> FindOrigins(QORCell* iCell, Known iKnown) const {
    std::vector<Origin> origins;
    std::vector<const QORGeometry*> way;
    Walk(iCell, false, iKnown, way, origins);
    return origins;
  }
  /// Whether something of the same kind goes on in its place.
  bool IsContinued(const QORGeometry* iObject) const { return _continued.count(iObject) > 0; }

 private:
  struct Step {
    QORGeometry* from;
    bool creates;
  };
  static QORCell* CellOf(QORGeometry* iObject);
  static void Enter(std::vector<Origin>& ioOrigins, QORCell* iCell, bool iCreated);

  template <class Known>
  void Walk(const QORGeometry* iObject, bool iCreated, Known& iKnown, std::vector<const QORGeometry*>& ioWay,
            std::vector<Origin>& ioOrigins) const {
    auto found = _steps.find(iObject);
    if (found == _steps.end() || std::find(ioWay.begin(), ioWay.end(), iObject) != ioWay.end()) return;
    ioWay.push_back(iObject);
    for (const Step& step : found->second) {
      QORCell* cell = CellOf(step.from);
      if (step.from != iObject && cell && iKnown(cell))
        Enter(ioOrigins, cell, iCreated || step.creates);
      else
        Walk(step.from, iCreated || step.creates, iKnown, ioWay, ioOrigins);
    }
    ioWay.pop_back();
  }

  std::unordered_map<const QORGeometry*, std::vector<Step>> _steps;
  std::unordered_set<const QORGeometry*> _continued;
};
