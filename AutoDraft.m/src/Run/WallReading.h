#pragma once
#include <optional>
#include <vector>

#include "Operators/Draft.h"
#include "Walls/DraftContext.h"

/// One way to incline the walls of a solid, as far as the places of its corners tell. That takes a tenth of the time of
/// a draft.
struct WallWay {
  QORListPtrQORFace hanging;   // from their borders; the other walls turn in their places
  bool takesFromBelow = true;  // walls from below turn with the others, not with the other half of the mold
  bool joinsTouching = true;   // walls that touch in a corner turn about one line

  QORListPtrQORFace left;        // walls that could not turn
  bool leavesFromBelow = false;  // some of them are from below
  bool mayCutColumns = false;    // the draft may free some of them in a way that places don't tell
  double areaLeft = 0;           // of the others
  double areaStuck = 0;          // without those beside walls that hang: they may turn after these
};

/// Whether a wall is one of some others, or next to one.
bool IsBeside(QORBody* iSolid, QORFace* iWall, const QORListPtrQORFace& iOthers);

/// Reads what is to become of walls: which turn, which hang and which wait. Solids may fail where places do not, so the
/// draft tries its ways all the same, and asks here whether another one is worth its time.
class WallReading {
 public:
  /// The solid may have changed since its plan was made. Readings take from this budget, which may be apart from that
  /// of the drafts.
  WallReading(const DraftSettings& iSettings, QORBody* iSolid, const WallPlan& iPlan, double& ioBudget);

  const QORListPtrQORFace& GetUneven() const;
  /// The way that is tried first.
  WallWay GetUsual() const;
  /// The same with uneven walls turning where they hang, and the other way round.
  WallWay Swap(const WallWay& iWay) const;
  void Read(WallWay& ioWay) const;
  /// Whether to read all walls takes a tenth of the budget.
  bool TakesLong() const;
  /// Whether all walls from below can turn with those beside them. The others are read only where columns may help.
  bool CanTurnFromBelow() const;
  /// Whether one of some walls, or one beside it, cannot turn.
  bool LeavesAnyBeside(const WallWay& iWay, const QORListPtrQORFace& iWalls) const;

 private:
  bool HasTimeForColumns() const;
  bool EndsOnRoundUnderside(const QORListPtrQORFace& iWalls) const;

  const DraftSettings& _settings;
  QORBody* const _solid;
  const WallPlan& _plan;
  double& _budget;
  mutable std::optional<QORListPtrQORFace> _uneven;  // where anybody has asked
};
