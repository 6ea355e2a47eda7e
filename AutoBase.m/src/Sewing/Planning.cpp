// Which zones are sewn together.
#include <algorithm>
#include <unordered_set>

#include "AutoBase/Dressmaker.h"
#include "AutoBase/LinkTrack.h"
#include "AutoBase/Zone.h"
#include "Base/Trace.h"

using Trial = QORAutoBaseSewingTrial;
using Zone = QORAutoBaseZone;
using Zones = QORListPtrQORAutoBaseZone;

QORVUXImplementMetaClass(QORAutoBaseSewingTrial, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseZoneAlgorithm, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseIncompatibilitySolver, QORAutoBaseZoneAlgorithm);
QORVUXImplementMetaClass(QORAutoBaseConnectedZonesPlanner, QORAutoBaseZoneAlgorithm);
QORVUXImplementMetaClass(QORHardZoneSubdivisionSpec, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseDressmakerStrategist, QOROracleObject);

// ------------------------------------------------------------------ trials

void Trial::SetZones(const Zones& iZones) {
  _zones = iZones;
  // IsSameAs depends on this: with A, A, B against A, B, C the sizes agree and every zone is
  // found, though the sets differ.
  _zones.RemoveDuplicates();
}

bool Trial::IsSameAs(const Trial& iOther) const {
  if (_zones.Size() != iOther._zones.Size()) return false;
  const std::unordered_set<const Zone*> others(iOther._zones.begin(), iOther._zones.end());
  return std::all_of(_zones.begin(), _zones.end(), [&](const Zone* iZone) { return others.count(iZone) > 0; });
}

/// The links of a zone, each with the zone beyond it, or null.
template <class Visit>
static void ForEachLink(const Zone* iZone, Visit iVisit) {
  for (QORAutoBaseTrack* track : QORVUXCheck(iZone)->GetTracks())
    if (QORAutoBaseLinkTrack* const link = QORVUXCheck(track)->GetAsLinkTrack())
      iVisit(link, link->GetOtherZone(iZone));
}

// A zone is on the border if one of its links leads nowhere or to a zone outside this trial. In a
// chain A, B, C, a trial of A and B has B on its border because of C.
void Trial::GetBorderZones(Zones& oZones) const {
  oZones.RemoveAll();
  const std::unordered_set<const Zone*> own(_zones.begin(), _zones.end());
  for (Zone* zone : _zones) {
    bool isBorder = false;
    ForEachLink(zone, [&](QORAutoBaseLinkTrack*, const Zone* iBeyond) { isBorder |= !iBeyond || !own.count(iBeyond); });
    if (isBorder) oZones.Append(zone);
  }
}

// ------------------------------------------------------------------ walks

void QORAutoBaseZoneAlgorithm::SetVisitedMark(const Zones& iZones, bool iOn) {
  for (Zone* zone : iZones) QORVUXCheck(zone)->SetVisited(iOn);
}

// The marks sit on the zones themselves and outlive this object, so they are cleared before
// Compute relies on them and again after it.
void QORAutoBaseZoneAlgorithm::Run(QORListPtrQORAutoBaseSewingTrial& ioTrials) {
  SetVisitedMark(_zones, false);
  Compute(ioTrials);
  SetVisitedMark(_zones, false);
}

// Walks the links from one zone and collects the sewable zones it reaches. The result is false if
// a link leads to a zone that cannot be sewn, but the walk still goes on to the end. A start that
// cannot be sewn gives true and an empty set. oZones is emptied first, while ioBorderZones is only
// added to.
bool QORAutoBaseZoneAlgorithm::CollectConnectedZones(Zone* iStart, Zones& oZones, Zones& ioBorderZones) const {
  oZones.RemoveAll();
  std::unordered_set<const Zone*> found;
  std::vector<Zone*> stack{iStart};
  bool complete = true;
  while (!stack.empty()) {
    Zone* const zone = QORVUXCheck(stack.back());
    stack.pop_back();
    if (!zone->IsSewable() || !found.insert(zone).second) continue;
    oZones.Append(zone);
    ForEachLink(zone, [&](QORAutoBaseLinkTrack*, Zone* iBeyond) {
      if (!iBeyond) {
        ioBorderZones.AppendUnique(zone);
      } else if (!iBeyond->IsSewable()) {
        complete = false;
      } else if (!found.count(iBeyond)) {
        stack.push_back(iBeyond);
      }
    });
  }
  return complete;
}

void QORAutoBaseIncompatibilitySolver::Compute(QORListPtrQORAutoBaseSewingTrial& ioTrials) {
  const auto isFree = [&](const Zone* iZone) {
    return !iZone->IsVisited() && !(_notToGroup && _notToGroup->Locate(const_cast<Zone*>(iZone)));
  };
  for (Zone* start : GetZones()) {
    if (!QORVUXCheck(start)->IsSewable() || start->IsVisited()) continue;
    Zones group;
    std::vector<Zone*> stack{start};
    while (!stack.empty()) {
      Zone* const zone = stack.back();
      stack.pop_back();
      if (zone->IsVisited()) continue;
      Zones connected, border;
      const bool complete = CollectConnectedZones(zone, connected, border);
      // A set is taken whole or not at all: one zone already visited or listed in _notToGroup
      // refuses all of it. Refused sets are marked below as well, so their members do not start
      // again.
      const bool accepted = complete && std::all_of(connected.begin(), connected.end(), isFree);
      SetVisitedMark(connected, true);
      zone->SetVisited(true);  // one that cannot be sewn is in no set
      if (!accepted) continue;
      group.Append(connected);
      for (Zone* at : border)
        ForEachLink(at, [&](QORAutoBaseLinkTrack*, Zone* iBeyond) {
          if (iBeyond && !iBeyond->IsVisited()) stack.push_back(iBeyond);
        });
    }

    std::unordered_set<const Zone*> in(group.begin(), group.end());
    Zones kept;
    for (Zone* zone : group) {
      const auto& pairs = zone->GetIncompatibilities();
      // A pair counts only when its first zone is in the group and its second is not. If B holds
      // the pair (A, C) and the group is A, B, then B is dropped. It also leaves the set, so the
      // zones after it are judged without it.
      if (std::any_of(pairs.begin(), pairs.end(),
                      [&](const auto& iPair) { return in.count(iPair.first) && !in.count(iPair.second); })) {
        QORVUXOutput::GetOut() << "  * Unresolved incompatibility\n";
        in.erase(zone);
      } else {
        kept.Append(zone);
      }
    }
    if (!kept.Size()) continue;
    // The new trial has no owner yet; Dressmaker::Run takes it over from the list.
    ioTrials.Append(new Trial(GetOracle()));
    ioTrials[ioTrials.Size()]->SetZones(kept);
  }
}

void QORAutoBaseConnectedZonesPlanner::Compute(QORListPtrQORAutoBaseSewingTrial& ioTrials) {
  for (Zone* start : GetZones()) {
    if (!QORVUXCheck(start)->IsSewable() || start->IsVisited()) continue;
    Zones connected, border;
    if (!CollectConnectedZones(start, connected, border)) continue;
    SetVisitedMark(connected, true);
    ioTrials.Append(new Trial(GetOracle()));
    ioTrials[ioTrials.Size()]->SetZones(connected);
  }
}

// ------------------------------------------------------------------ passes

bool QORAutoBaseDressmakerStrategist::ComputeTrials(QORListPtrQORAutoBaseSewingTrial& ioTrials) {
  // PlanPass has already raised the count: pass 1 makes the trials, and false from pass 2 on ends
  // the loop in Dressmaker::Run.
  if (_pass > 1) return false;
  QORAutoBaseIncompatibilitySolver(GetOracle(), _zones).Run(ioTrials);
  return true;
}

bool QORAutoBaseDressmakerStrategist::PlanPass(QORListPtrQORAutoBaseSewingTrial& oTrials) {
  // Dressmaker::Run takes ownership of every trial in the list, so one left from the pass before
  // would be deleted twice.
  oTrials.RemoveAll();
  _pass++;
  if (!_connectedZonesOnly) return ComputeTrials(oTrials);
  if (_pass > 1) return false;
  QORAutoBaseConnectedZonesPlanner(GetOracle(), _zones).Run(oTrials);
  return true;
}

// Searches from the last zone back, so if the face lies in several shells the latest zone wins.
// Null means that no built shell holds it.
Zone* QORAutoBaseDressmakerStrategist::FindZoneOfShell(QORPersistentCell* iFace) const {
  for (int i = _zones.Size(); i > 0; i--)
    if (QORPersistentShell* const shell = QORVUXCheck(_zones[i])->GetBuiltShell(); shell && shell->IsInside(iFace))
      return _zones[i];
  return nullptr;
}
