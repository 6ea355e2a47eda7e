#pragma once
#include "Base/Text.h"
#include "Topology/Body.h"

/// Journals of wires that were carried over, cut and laid down: each cell of the result is told once, with its origins
/// in the body that the caller gave.
class QORExport QORUnFoldedAeroJournalTools {
 public:
  /// What the journal says of the result is put in terms of the input; everything else in it is dropped. So are
  /// vertices that come from one between two edges of the input.
  static long FormatJournal(QORBody* iInput, QORBody* iResult, QORVUXJournalList* ioJournal,
                            QORVUXJournal::Type iType = QORVUXJournal::Modification);
  /// The same of several results; cells without origins are told, too.
  static long FormatJournal(QORBody* iInput, const QORListPtrQORBody& iResults, QORVUXJournalList* ioJournal);
  /// The same, without cells that come from larger ones, such as a vertex made on an edge.
  static long FormatJournalByHomogenization(QORBody* iInput, QORBody* iResult, QORVUXJournalList* ioJournal,
                                            QORVUXJournal::Type iType = QORVUXJournal::Modification);
  /// Creations become replacements, cells of the support are forgotten, and the ends of open wires answer to each
  /// other.
  static long FormatProjectJournal(QORBody* iFrom, QORBody* iTo, QORBody* iSupport, QORVUXJournalList* ioJournal);
  /// The same for wires that were carried over edge by edge: items with numbers are dropped, and pairs that are no
  /// wires passed over.
  static void FormatProjectJournalCx2(QORBody* iFrom, QORBody* iSupport, QORBody* iTo, QORVUXJournalList* ioJournal);
  /// Drops what speaks of anything but the input.
  static long RemoveNoPertinentItems(QORBody* iInput, QORVUXJournalList* ioJournal);
  /// Numbers on items are removed: 1 those that made vertices, 0 the others, -1 all.
  static long RemoveInfoJournalAfterCleanCurve(QORVUXJournalList* ioJournal, int iVertices);
  static void SuppresGeometricTypeFromJournalItem(QORVUXJournalList* ioJournal, unsigned iType);
  static void SuppresItemTypeFromJournal(QORVUXJournalList* ioJournal, QORVUXJournal::Type iType);
  static void DumpVUXJournal(const QORUnicodeString& iTitle, QORVUXJournalList* iJournal);  // to the trace output
};
