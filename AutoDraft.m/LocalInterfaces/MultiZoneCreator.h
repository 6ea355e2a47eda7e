#pragma once
#include <vector>

#include "DraftTool.h"
#include "Operators/Draft.h"

/// Drafts walls for which it does not do to turn each in its place: a zone of new faces hangs from the neutral line of
/// connected walls and ends where it meets the part. Rounds may vanish under it, and ribs run into each other. With the
/// variable QORAutoDraftOnlyZones all walls are drafted like this.
class QORAutoDraftMultiZoneCreator {
 public:
  /// The journal of the data follows all cells.
  QORAutoDraftMultiZoneCreator(const QORAutoDraftTool& iTool, const QORTopData& iData) : _tool(iTool), _data(iData) {}

  struct Zones {
    QORBody* body = nullptr;                      // null when all walls stay
    std::vector<QORDraftRefusal> left, refusals;  // walls that stay, and all that was tried in vain
  };
  /// The share is that of the walls in all work on the part: little time goes into small remains. It is taken from the
  /// patience, in seconds, that all ways to draft the part have together.
  Zones CreateZones(QORBody* iSolid, const QORListPtrQORFace& iWalls, double iShare, double& ioPatience) const;

 private:
  const QORAutoDraftTool& _tool;
  const QORTopData& _data;
};
