#include "Zones/DressmakerStrategist.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

#include "AutoBase/Zone.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Objects.h"
#include "Zones/FilletRequest.h"

QORVUXImplementMetaClass(QORAutoFilletDressmakerStrategist, QORAutoBaseDressmakerStrategist);

QORAutoFilletTrial::QORAutoFilletTrial(QORTopOracle* iOracle, const QORListPtrQORAutoBaseZone& iZones,
                                       bool iMayCompromise)
    : QORAutoBaseSewingTrial(iOracle), _mayCompromise(iMayCompromise) {
  SetZones(iZones);
}
bool QORAutoFilletTrial::IsSameAs(const QORAutoBaseSewingTrial& iOther) const {
  const auto* const other = dynamic_cast<const QORAutoFilletTrial*>(&iOther);
  return other && other->_mayCompromise == _mayCompromise && QORAutoBaseSewingTrial::IsSameAs(iOther);
}

void QORAutoFilletDressmakerStrategist::OnTrialFailed(QORAutoBaseSewingTrial* iTrial,
                                                      const QORListPtrQORPersistentCell& iCells) {
  const int before = _toReconsider.Size();
  for (QORAutoBaseZone* zone : GetZones()) {
    const QORAutoFilletRequester* const requester = QORAutoFilletRequester::Of(zone);
    if (requester && std::ranges::any_of(requester->GetRequest().edges,
                                         [&](const FilletRequest::Edge& edge) { return iCells.Locate(edge.name) > 0; }))
      _toReconsider.AppendUnique(zone);
  }
  if (_toReconsider.Size() == before) _toReconsider.AppendUnique(QORVUXCheck(iTrial)->GetZones());
}

namespace {

using Group = QORAutoFilletDressmakerStrategist::Group;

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

bool QORAutoFilletDressmakerStrategist::ComputeTrials(QORListPtrQORAutoBaseSewingTrial& ioTrials) {
  if (_isLast) return false;
  std::vector<Group> groups = FindGroups(&_toReconsider);
  _isLast = groups.empty();
  if (_isLast) groups = FindGroups(nullptr);
  QORListPtrQORAutoBaseZone all;
  for (const Group& group : groups)
    if (_isLast || group.hasWalls)
      ioTrials.Append(new QORAutoFilletTrial(GetOracle(), group.zones, true));
    else
      all.Append(group.zones);
  if (all.Size()) ioTrials.Append(new QORAutoFilletTrial(GetOracle(), all, false));
  return true;
}

std::vector<QORAutoFilletDressmakerStrategist::Group> QORAutoFilletDressmakerStrategist::FindGroups(
    const QORListPtrQORAutoBaseZone* iWithout) const {
  QORAutoBaseIncompatibilitySolver solver(GetOracle(), GetZones());
  solver.SetContext(iWithout);
  QORListPtrQORAutoBaseSewingTrial connected;
  solver.Run(connected);
  std::vector<Group> groups;
  for (QORAutoBaseSewingTrial* trial : connected) {
    groups.push_back(ReadGroup(trial->GetZones(), GetOracle()->GetThreadContext()));
    delete trial;
  }
  JoinAtWalls(groups);
  return groups;
}
