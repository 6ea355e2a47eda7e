#include "MultiZoneCreator.h"

#include <algorithm>

#include "Operators/HangingWalls.h"

QORAutoDraftMultiZoneCreator::Zones QORAutoDraftMultiZoneCreator::CreateZones(QORBody* iSolid,
                                                                              const QORListPtrQORFace& iWalls,
                                                                              double iShare, double& ioPatience) const {
  QORHangingWalls inclined(iSolid->GetFactory(), _data, iSolid, iWalls, _tool.pulling, _tool.angle, _tool.adds);
  // A tenth of the walls is worth all the time that somebody would wait for a part.
  constexpr double kMostSeconds = 16;
  const double patience = std::min(ioPatience, kMostSeconds * std::min(1., 10 * iShare));
  inclined.SetPatience(patience);
  const auto error = QORTry([&] { inclined.Run(); });
  ioPatience -= patience - inclined.GetPatience();
  Zones zones{error ? nullptr : inclined.GetResult(), inclined.GetLeft(), inclined.GetRefusals()};
  if (error)
    for (QORFace* wall : iWalls) zones.left.push_back({wall, "its zone cannot be built"});
  return zones;
}
