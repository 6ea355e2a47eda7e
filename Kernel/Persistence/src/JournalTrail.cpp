#include "JournalTrail.h"

#include "Topology/Cells.h"
#include "Topology/JournalList.h"

QORJournalTrail::QORJournalTrail(const QORVUXJournalList* iJournal) {
  if (!iJournal) return;
  for (QORVUXJournalItem* item : iJournal->GetItems()) {
    if (item->GetType() == QORVUXJournal::Keep) continue;
    // What takes over from deleted cells is something else than they were.
    const bool creates = item->GetType() == QORVUXJournal::Creation || item->GetType() == QORVUXJournal::Deletion;
    if (!creates) _continued.insert(item->GetFirstObjs()->begin(), item->GetFirstObjs()->end());
    for (QORGeometry* last : *item->GetLastObjs())
      for (QORGeometry* first : *item->GetFirstObjs())
        if (first != last) _steps[last].push_back({first, creates});
  }
}

QORCell* QORJournalTrail::CellOf(QORGeometry* iObject) { return dynamic_cast<QORCell*>(iObject); }

// A way without creations counts more than one with them.
void QORJournalTrail::Enter(std::vector<Origin>& ioOrigins, QORCell* iCell, bool iCreated) {
  for (Origin& origin : ioOrigins)
    if (origin.cell == iCell) {
      origin.created &= iCreated;
      return;
    }
  ioOrigins.push_back({iCell, iCreated});
}
