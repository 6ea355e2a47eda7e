#pragma once
#include "Topology/Body.h"

/// Tells what became of the cells of one body, after a step that speaks of others too, such as points that cut it.
/// Cells of the result that come from none of them are told as made from the edges that they end.
void ReportImages(const QORVUXJournalList& iStep, QORBody* iBefore, QORBody* iAfter, QORVUXJournalList& ioJournal);
/// A run that changes nothing says so.
void ReportUnchanged(QORBody* iBody, QORVUXJournalList& ioJournal);
