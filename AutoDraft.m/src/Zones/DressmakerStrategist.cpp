#include "Zones/DressmakerStrategist.h"

#include <algorithm>

#include "Walls/DraftContext.h"
#include "Zones/DraftZones.h"

QORVUXImplementMetaClass(QORAutoDraftDressmakerStrategist, QORAutoBaseDressmakerStrategist);

/// Of the walls that its ribbons have.
static double AreaOfWalls(const QORAutoBaseSewingTrial* iGroup) {
  QORListPtrQORFace walls;
  for (QORAutoBaseZone* zone : iGroup->GetZones()) {
    QORAutoBaseLinearZone* const linear = zone->GetAsLinearZone();
    if (!linear || !linear->GetAsDraftLinearZone()) continue;
    for (QORFace* wall : linear->GetAsDraftLinearZone()->GetRibbon().GetBorderFaces()) walls.AppendUnique(wall);
  }
  return AreaOf(walls);
}

bool QORAutoDraftDressmakerStrategist::ComputeTrials(QORListPtrQORAutoBaseSewingTrial& ioTrials) {
  if (GetPassNumber() > 2 || !GetZones().Size()) return false;
  if (GetPassNumber() == 1) {
    ioTrials.Append(new QORAutoBaseSewingTrial(GetOracle()));
    ioTrials[1]->SetZones(GetZones());
    return true;
  }
  if (!_context.GetLeft().Size()) return false;
  for (QORAutoBaseZone* zone : GetZones()) zone->SetSewn(false);
  QORListPtrQORAutoBaseSewingTrial groups;
  QORAutoBaseConnectedZonesPlanner(GetOracle(), GetZones()).Run(groups);
  std::vector<std::pair<double, QORAutoBaseSewingTrial*>> sizes;
  for (QORAutoBaseSewingTrial* group : groups) sizes.push_back({-AreaOfWalls(group), group});
  std::ranges::stable_sort(sizes, {}, &std::pair<double, QORAutoBaseSewingTrial*>::first);
  for (const auto& [size, group] : sizes) ioTrials.Append(group);
  return true;
}
