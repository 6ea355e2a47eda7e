#pragma once
#include <unordered_map>
#include <vector>

#include "Topology/Objects.h"

class QORVUXJournalList;

/// The faces of a body, divided along its sharp edges.
struct QORExport SmoothSkins {
  explicit SmoothSkins(QORBody* iBody);

  std::vector<QORListPtrQORFace> skins;  // in the order of the body
  std::unordered_map<const QORFace*, int> skinOf;
  struct Contact {
    QOREdge* edge;
    int skins[2];  // may be the same one
    int convexity;
  };
  std::vector<Contact> contacts;  // the sharp edges
};

/// A face of each skin that is gone after a rounding, though it lay all on top of the part or all in its depth: a
/// sliver or a crack, swallowed by fillets that are larger than it. Those that may go are not told.
QORExport QORListPtrQORFace FindSwallowedSkins(QORBody* iBody, QORVUXJournalList* iJournal,
                                               const QORListPtrQORFace& iMayGo);
