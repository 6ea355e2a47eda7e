#include "Zones/DressmakerStrategist.h"

#include <algorithm>

#include "Walls/DraftContext.h"
#include "Zones/DraftZones.h"

QORVUXImplementMetaClass(QORAutoDraftDressmakerStrategist, QORAutoBaseDressmakerStrategist);

static bool HasRounds(const QORListPtrQORAutoBaseZone& iZones) {
  return std::ranges::any_of(iZones, [](QORAutoBaseZone* zone) {
    QORAutoBaseHardZone* const corner = zone->GetAsHardZone();
    return corner && corner->GetAsDraftHardZone() && corner->GetAsDraftHardZone()->HasRounds();
  });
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
  for (const bool withRounds : {false, true})
    for (QORAutoBaseSewingTrial* group : groups)
      if (HasRounds(group->GetZones()) == withRounds) ioTrials.Append(group);
  return true;
}
