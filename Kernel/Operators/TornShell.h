#pragma once
#include <map>
#include <vector>

#include "Topology/Body.h"
#include "Topology/BodyBuilding.h"
#include "Topology/JournalList.h"

/// A copy of a shell, cut open along some of its edges.
class QORExport QORTornShell {
 public:
  /// The journal tells each copy from its original. Differentiated parts of an edge come from their own side only.
  QORTornShell(QORBody* iShell, const QORListPtrQOREdge& iEdges, bool iDifferentiate,
            QORSoftwareConfiguration* iConfiguration, QORVUXJournalList& ioJournal);
  ~QORTornShell();
  QORTornShell(const QORTornShell&) = delete;

  QORBody* GetBody() const { return _body; }
  QORCell* GetImage(QORCell* iCell) const;                       // null for what was torn
  QOREdge* GetPart(QOREdge* iTorn, QORFace* iSide) const;        // on the side of a face of the shell
  QORVertex* GetPart(QORVertex* iVertex, QOREdge* iEdge) const;  // at the end of an edge of the copy
  QORCell* GetOriginal(QORCell* iCopy) const;                    // null for parts

 private:
  struct Part {
    QOREdge* torn;
    QORCell* side;  // in the copy
    QOREdge* edge;
  };
  QORBody* _body;
  std::unique_ptr<QORSmartBodyDuplicator> _copy;
  std::vector<Part> _parts;
  std::map<QORCell*, QORCell*, QORCellLess> _originals;  // by copies

  void Tear(const QORListPtrQOREdge& iEdges, bool iDifferentiate, QORSoftwareConfiguration* iConfiguration,
            QORVUXJournalList& ioJournal);
};
