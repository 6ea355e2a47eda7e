/*
 * Sorts the zones into trials, each a set of zones that is tried together. Without sewing there is
 * one pass: FindGroups takes the solver's connected sets, JoinAtWalls merges those that meet a
 * fillet over a wall, and ComputeTrials makes trials of them. With sewing, RunPassAlgorithm
 * changes its approach from pass to pass, and OnTrialFailed gathers the zones that the next pass
 * is told of.
 */
#include "Zones/DressmakerStrategist.h"

#include <algorithm>
#include <unordered_set>
#include <utility>
#include <vector>

#include "AutoBase/Zone.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Objects.h"
#include "Zones/FilletRequest.h"

QORVUXImplementMetaClass(QORAutoFilletDressmakerStrategist, QORAutoBaseDressmakerStrategist);

namespace {

using Group = QORAutoFilletDressmakerStrategist::Group;

// A zone that is no requester stays in the group but adds no corners; an edge without a
// representation adds none either.
Group ReadGroup(const QORListPtrQORAutoBaseZone& iZones, QORAutoBaseThreadContext* iContext) {
  Group group{iZones};
  for (QORAutoBaseZone* zone : iZones) {
    const QORAutoFilletRequester* const requester = QORAutoFilletRequester::Of(zone);
    if (!requester) continue;
    group.hasWalls = group.hasWalls || requester->GetRequest().isOverWall;
    for (const FilletRequest::Edge& asked : requester->GetRequest().edges)
      if (QOREdge* const edge = asked.name->GetEdgeRepresentation(iContext, asked.name->GetDefaultContainer()))
        group.corners.insert({edge->GetStartVertex(), edge->GetEndVertex()});
  }
  return group;
}

/// The fillet over a wall runs over those that meet it: they are laid together, though no track joins them.
void JoinAtWalls(std::vector<Group>& ioGroups) {
  const auto meet = [](const Group& one, const Group& other) {
    return std::ranges::any_of(one.corners, [&](QORVertex* corner) { return other.corners.count(corner) > 0; });
  };
  // Only a group with walls takes in others, and each gain restarts k, since new corners may meet
  // groups already passed over. Say A has corners 1 and 2, W with walls 2 and 3, B 1 and 9: W
  // takes A at 2, moves down to place 0, then takes B at 1.
  for (size_t i = 0; i < ioGroups.size(); i++)
    for (size_t k = 0; ioGroups[i].hasWalls && k < ioGroups.size(); k++) {
      if (k == i || !meet(ioGroups[i], ioGroups[k])) continue;
      ioGroups[i].zones.Append(ioGroups[k].zones);
      ioGroups[i].corners.insert(ioGroups[k].corners.begin(), ioGroups[k].corners.end());
      ioGroups.erase(ioGroups.begin() + std::ptrdiff_t(k));
      if (k < i) i--;
      k = size_t(-1);  // those that meet the new ones
    }
}

}  // namespace

void QORAutoFilletDressmakerStrategist::OnTrialFailed(QORAutoBaseSewingTrial* iTrial,
                                                      const QORListPtrQORPersistentCell& iCells) {
  QORListPtrQORAutoBaseZone zones;
  for (QORPersistentCell* cell : iCells)
    if (QORAutoBaseZone* const zone = cell ? FindZoneOfShell(cell) : nullptr) {
      QORListPtrQORAutoBaseZone beside;
      zone->GetNeighbourZones(beside, false, false);
      zones.Append(zone), zones.Append(beside);
    }
  // No cell led to a zone, so the trial's border zones stand in.
  if (!zones.Size()) QORVUXCheck(iTrial)->GetBorderZones(zones);
  _toReconsider.AppendUnique(zones);
}

bool QORAutoFilletDressmakerStrategist::RunPassAlgorithm(QORListPtrQORAutoBaseSewingTrial& ioTrials) {
  constexpr int kLastWithout = 4, kOneByOne = 6, kLast = 7;  // passes
  // Emptied at each pass, even one that makes no use of it, so failures count for one pass only.
  const QORListPtrQORAutoBaseZone without = std::exchange(_toReconsider, {});
  if (GetPassNumber() > kLast) return false;
  if (GetPassNumber() == kOneByOne)
    return QORAutoBaseConnectedZonesPlanner(GetOracle(), GetZones()).Run(ioTrials), true;
  QORAutoBaseIncompatibilitySolver solver(GetOracle(), GetZones());
  // The solver gets a pointer to the local list, which must outlive Run. Passes 5 and 7 go without
  // it.
  if (GetPassNumber() <= kLastWithout) solver.SetContext(&without);
  solver.Run(ioTrials);
  return true;
}

bool QORAutoFilletDressmakerStrategist::ComputeTrials(QORListPtrQORAutoBaseSewingTrial& ioTrials) {
  if (_sews) return RunPassAlgorithm(ioTrials);
  if (GetPassNumber() > 1) return false;
  const auto lay = [&](const QORListPtrQORAutoBaseZone& zones) {
    ioTrials.Append(new QORAutoBaseSewingTrial(GetOracle()));
    // The list counts from 1, so this is the trial just appended.
    ioTrials[ioTrials.Size()]->SetZones(zones);
  };
  QORListPtrQORAutoBaseZone others;
  for (const Group& group : FindGroups())
    if (group.hasWalls)
      lay(group.zones);
    else
      others.Append(group.zones);
  if (others.Size()) lay(others);
  return true;
}

std::vector<QORAutoFilletDressmakerStrategist::Group> QORAutoFilletDressmakerStrategist::FindGroups() const {
  QORAutoBaseIncompatibilitySolver solver(GetOracle(), GetZones());
  QORListPtrQORAutoBaseSewingTrial connected;
  solver.Run(connected);
  std::vector<Group> groups;
  for (QORAutoBaseSewingTrial* trial : connected) {
    groups.push_back(ReadGroup(trial->GetZones(), GetOracle()->GetThreadContext()));
    // The trials only carried the grouping and are freed here, once their zones are read.
    delete trial;
  }
  JoinAtWalls(groups);
  return groups;
}
