#include "ImageReport.h"

#include <map>

void ReportImages(const QORVUXJournalList& iStep, QORBody* iBefore, QORBody* iAfter, QORVUXJournalList& ioJournal) {
  QORListPtrQORCell cells, made;
  iBefore->GetCells(-1, cells), iAfter->GetCells(-1, made);
  std::map<QORCell*, QORListPtrQORGeometry, QORCellLess> origins;  // of each new cell
  for (QORCell* image : made) {
    if (iBefore->Contains(image)) continue;
    QORListPtrQORGeometry firsts;
    iStep.FindFirsts(image, firsts);
    QORListPtrQORGeometry& own = origins[image];
    for (QORCell* cell : cells)
      if (firsts.Locate(cell) && cell->GetDimension() == image->GetDimension()) own.Append(cell);
  }
  for (QORCell* cell : cells) {
    if (iAfter->Contains(cell)) continue;
    QORListPtrQORGeometry from, to;
    from.Append(cell);
    for (const auto& [image, firsts] : origins)
      if (firsts.Locate(cell)) to.Append(image);
    ioJournal.ReportUnspecModify(from, to);
  }
  for (const auto& [image, firsts] : origins) {
    if (firsts.Size()) continue;
    QORListPtrQORCell edges;
    image->GetBoundedCells(iAfter, edges);
    QORListPtrQORGeometry from;
    for (QORCell* edge : edges) {
      const auto source = origins.find(edge);
      if (source == origins.end())
        from.AppendUnique(edge);
      else
        for (QORGeometry* cell : source->second) from.AppendUnique(cell);
    }
    ioJournal.ReportCreation(from, image);
  }
}

void ReportUnchanged(QORBody* iBody, QORVUXJournalList& ioJournal) {
  QORListPtrQORCell cells;
  iBody->GetCells(-1, cells);
  QORListPtrQORGeometry kept;
  kept.Append(cells);
  ioJournal.Report(QORVUXJournal::Keep, kept, {});
}
