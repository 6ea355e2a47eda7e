#pragma once
#include <string>
#include <vector>

#include "Base/CellLists.h"
#include "Maths/PointVector.h"
#include "Operators/Draft.h"
#include "Topology/Operator.h"

/// What came of walls that were drafted as zones.
struct DraftedZones {
  QORBody* body = nullptr;                      // null when all walls stay
  std::vector<QORDraftRefusal> left, refusals;  // walls that stay, and all that was tried in vain
};

/// Drafts walls for which it does not do to turn each in its place: a zone of new faces hangs from the neutral line of
/// connected walls and ends where it meets the part. Rounds may vanish under it, and ribs run into each other.
///
/// The share is that of the walls in all work on the part: little time goes into small remains. It is taken from the
/// patience, in seconds, that all ways to draft the part have together. The mode is that of the
/// operator: 1 adds matter, -1 removes it. With a parting the part is drafted on the side that
/// the direction points to; both sides, one after the other. The journal of the data follows all cells.
DraftedZones DraftByZones(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid,
                          const QORMathDirection& iPulling, double iDegrees, int iMode, const QORListPtrQORFace& iWalls,
                          double iShare, double& ioPatience);
