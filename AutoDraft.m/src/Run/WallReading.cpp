#include "Run/WallReading.h"

#include <algorithm>
#include <utility>

#include "Topology/Objects.h"

WallReading::WallReading(const DraftSettings& iSettings, QORBody* iSolid, const WallPlan& iPlan, double& ioBudget)
    : _settings(iSettings), _solid(iSolid), _plan(iPlan), _budget(ioBudget) {}

const QORListPtrQORFace& WallReading::GetUneven() const {
  if (!_uneven) _uneven = FindUnevenWalls(_settings, _solid, _plan.turning);
  return *_uneven;
}

/// Below a wall that hangs the underside must go on, to close the room behind it. Few round ones do that well.
bool WallReading::EndsOnRoundUnderside(const QORListPtrQORFace& iWalls) const {
  constexpr double kRound = .01;  // of a slope
  QORListPtrQORFace beside;
  for (QORFace* wall : iWalls) {
    QORListPtrQORFace around;
    wall->GetNeighbours(_solid, around);
    beside.Append(around);
  }
  return std::ranges::any_of(QORMeasureSlopes(_solid, beside, _settings.pulling), [](const QORFaceSlopes& slopes) {
    return slopes.least < -kRound && slopes.most - slopes.least > kRound;
  });
}

WallWay WallReading::GetUsual() const {
  WallWay way;
  if ((_settings.keepsBorders || SavesMatterFirst(_solid)) && !EndsOnRoundUnderside(GetUneven()))
    way.hanging = GetUneven();
  way.takesFromBelow = _plan.fromBelow.Size() > 0;
  way.joinsTouching = !SavesMatterFirst(_solid);
  return way;
}

WallWay WallReading::Swap(const WallWay& iWay) const {
  WallWay other;
  if (!iWay.hanging.Size()) other.hanging = GetUneven();
  other.takesFromBelow = iWay.takesFromBelow, other.joinsTouching = iWay.joinsTouching;
  return other;
}

void WallReading::Read(WallWay& ioWay) const {
  QORWallDraft draft(_solid->GetFactory(), QORTopData(), _solid, _settings.pulling, _settings.angle,
                     _settings.adds ? QORWallDraft::Add : QORWallDraft::Remove);
  draft.KeepFaces(_plan.staying), draft.KeepFaces(ioWay.hanging);
  if (ioWay.takesFromBelow)
    draft.SetFromBelow(_plan.fromBelow);
  else
    draft.KeepFaces(_plan.fromBelow);
  draft.SetJoinsTouching(ioWay.joinsTouching);
  draft.SetBudget(_budget);
  draft.Foresee();
  _budget = draft.GetBudget();
  ioWay.mayCutColumns = draft.MayCutColumns();
  QORListPtrQORFace others, stuck;
  for (const QORDraftRefusal& one : draft.GetLeft()) {
    ioWay.left.AppendUnique(one.wall);
    if (_plan.fromBelow.Locate(one.wall))
      ioWay.leavesFromBelow = true;
    else if (others.AppendUnique(one.wall) && !IsBeside(_solid, one.wall, ioWay.hanging))
      stuck.Append(one.wall);
  }
  ioWay.areaLeft = AreaOf(others), ioWay.areaStuck = AreaOf(stuck);
}

bool IsBeside(QORBody* iSolid, QORFace* iWall, const QORListPtrQORFace& iOthers) {
  if (!iOthers.Size()) return false;
  QORListPtrQORFace around;
  iWall->GetNeighbours(iSolid, around);
  around.Append(iWall);
  return std::any_of(around.begin(), around.end(), [&](QORFace* face) { return iOthers.Locate(face) > 0; });
}

bool WallReading::TakesLong() const {
  constexpr int kMostFaces = 250;
  return _solid->GetFaces().Size() > kMostFaces;
}

/// Columns may free walls. Whether those are cut depends on all walls, which are to be read and turned then.
bool WallReading::HasTimeForColumns() const {
  constexpr double kFace = 16e-3;  // seconds
  return _budget >= kFace * _solid->GetFaces().Size();
}

bool WallReading::CanTurnFromBelow() const {
  WallPlan plan = _plan;
  for (QORFace* wall : _plan.turning)
    if (!IsBeside(_solid, wall, _plan.fromBelow)) plan.turning.RemoveValue(wall), plan.staying.Append(wall);
  WallWay way;
  WallReading(_settings, _solid, plan, _budget).Read(way);
  if (!way.leavesFromBelow || !way.mayCutColumns || !HasTimeForColumns()) return !way.leavesFromBelow;
  WallWay all;
  Read(all);
  return !all.leavesFromBelow || all.mayCutColumns;
}

bool WallReading::LeavesAnyBeside(const WallWay& iWay, const QORListPtrQORFace& iWalls) const {
  return std::any_of(iWay.left.begin(), iWay.left.end(), [&](QORFace* left) { return IsBeside(_solid, left, iWalls); });
}
