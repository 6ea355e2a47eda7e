#pragma once
#include <map>
#include <vector>

#include "Topology/Body.h"
#include "Topology/BodyBuilding.h"
#include "Topology/JournalList.h"

/// A copy of a shell, cut open along some of its edges. Others that lie on its faces are lines: they divide these, and
/// only those whose numbers are given, in the order of FindLines, are cut open, too.
class QORExport QORTornShell {
 public:
  /// The journal tells each copy from its original. Differentiated parts of an edge come from their own side only.
  QORTornShell(QORBody* iShell, const QORListPtrQOREdge& iEdges, bool iDifferentiate,
               QORSoftwareConfiguration* iConfiguration, QORVUXJournalList& ioJournal,
               const std::vector<int>& iLines = {});
  ~QORTornShell();
  QORTornShell(const QORTornShell&) = delete;

  QORBody* GetBody() const { return _body; }
  QORCell* GetImage(QORCell* iCell) const;                       // null for what was torn or divided
  QOREdge* GetPart(QOREdge* iTorn, QORFace* iSide) const;        // on the side of a face of the shell
  QORVertex* GetPart(QORVertex* iVertex, QOREdge* iEdge) const;  // at the end of an edge of the copy
  std::vector<int> FindLines(const QORListPtrQOREdge& iCopies) const;
  QORCell* GetOriginal(QORCell* iCopy) const;  // null for parts of what was torn

 private:
  struct Part {
    QOREdge* torn;
    QORCell* side;  // in the copy
    QOREdge* edge;
  };
  QORBody* _body;
  QORBody* _divided = nullptr;                           // the shell with its further edges, if any
  std::map<QORCell*, QORCell*, QORCellLess> _undivided;  // cells of the shell: the same in the divided one
  std::vector<QOREdge*> _lines;                          // there
  std::unique_ptr<QORSmartBodyDuplicator> _copy;
  std::vector<Part> _parts;
  std::map<QORCell*, QORCell*, QORCellLess> _originals;  // by copies

  using Origins = std::map<QORCell*, QORCell*, QORCellLess>;
  QORListPtrQOREdge Divide(QORBody* iShell, const QORListPtrQOREdge& iEdges, QORSoftwareConfiguration* iConfiguration,
                           Origins& oOrigins);
  void Report(const Origins& iOrigins, const QORVUXJournalList& iSteps, QORVUXJournalList& ioJournal) const;
  QORCell* CopyOf(QORCell* iCell) const;
  void Tear(const QORListPtrQOREdge& iEdges, bool iDifferentiate, QORSoftwareConfiguration* iConfiguration,
            QORVUXJournalList& ioJournal);
};
