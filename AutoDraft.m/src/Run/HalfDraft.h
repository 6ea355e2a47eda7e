#pragma once
#include <map>
#include <string>
#include <vector>

#include "DraftTool.h"
#include "Topology/JournalList.h"
#include "Topology/Operator.h"

class QORVUXProgressBar;
class QORAutoDraftShell;
class WallLedger;

/// The bodies on the way live until the end, as the journal speaks of their cells. After an error nothing stays.
class Bodies {
 public:
  Bodies() = default;
  Bodies(const Bodies&) = delete;
  ~Bodies();
  QORBody* Keep(QORBody* iBody);
  QORBody* Release(QORBody* iBody);  // the caller's from now on

 private:
  std::vector<QORBody*> _bodies;
};

/// Why faces still need a draft.
using Reasons = std::map<std::string, QORListPtrQORFace>;

/// What became of faces, in a later body.
QORListPtrQORFace ImagesOf(const QORListPtrQORFace& iFaces, QORVUXJournalList& iJournal, QORBody* iLater);

/// A solid on the side of the parting that the pulling direction points to.
struct MoldHalf {
  QORBody* solid;
  const QORAutoDraftShell& faces;
  QORListPtrQORFace kept, hanging;  // walls that stay, by the caller's wish or as nothing catches them
  QORListPtrQORFace fromBelow;      // walls of hollows that are open below: they turn with the others, the other way
  QORVUXProgressBar& progress;
  WallLedger& ledger;     // of the solid
  double& patience;       // for all that is to be drafted, in seconds
  bool hasRounds = true;  // that need a draft, too
};
struct DraftedHalf {
  QORBody* body = nullptr;  // null when nothing could be inclined
  Reasons left;
};

/// Decides, try after try, which walls turn in their places and which are drafted as zones, which may change how faces
/// meet. Where walls end at several heights each border stays where it is: such walls are zones from the start.
class QORAutoDraftDressmakerStrategist {
 public:
  QORAutoDraftDressmakerStrategist(const QORAutoDraftTool& iTool, Bodies& ioBodies) : _tool(iTool), _bodies(ioBodies) {}
  DraftedHalf Draft(const MoldHalf& iHalf, const QORTopData& iData) const;

 private:
  const QORAutoDraftTool& _tool;
  Bodies& _bodies;
};

/// Walls that end at several heights: each of their borders stays where it is. None where that is not worth the time.
QORListPtrQORFace FindUnevenWalls(const QORAutoDraftTool& iSettings, QORBody* iSolid, const QORListPtrQORFace& iWalls);
/// Faces too steep in part only that do not round off a wall. Those that may end at walls come with what goes on
/// smoothly below them.
QORListPtrQORFace FindRoundBodies(const QORAutoDraftShell& iFaces, QORBody* iSolid, const QORListPtrQORFace& iSpared,
                                  bool iMayEndAtWalls);
/// The same for the other half of the mold.
QORAutoDraftTool FromBelow(QORAutoDraftTool iSettings);

/// All that lies on one side of the parting.
struct DraftedSide {
  std::vector<QORBody*> solids;         // as they were where nothing could be inclined
  QORListPtrQORFace inclined, corners;  // corners: steps between inclined walls that do not meet
  QORListPtrQORFace fromBelow;          // inclined the other way, as the lower half of the mold shapes them
  Reasons left;
  bool needsDraft = false, isDrafted = false;  // some of it
};
