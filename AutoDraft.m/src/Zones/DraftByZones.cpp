#include "DraftByZones.h"

#include <algorithm>

#include "Operators/Mold.h"

DraftedZones DraftByZones(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid,
                          const QORMathDirection& iPulling, double iDegrees, int iMode, const QORListPtrQORFace& iWalls,
                          double iShare, double& ioPatience) {
  DraftedZones zones;
  QORMoldWalls inclined(iFactory, iData, iSolid, iWalls, iPulling, iDegrees, iMode > 0);
  // A tenth of the walls is worth all the time that somebody would wait for a part.
  constexpr double kMostSeconds = 16;
  const double patience = std::min(ioPatience, kMostSeconds * std::min(1., 10 * iShare));
  inclined.SetPatience(patience);
  const auto error = QORTry([&] { inclined.Run(); });
  ioPatience -= patience - inclined.GetPatience();
  zones.body = error ? nullptr : inclined.GetResult();
  zones.left = inclined.GetLeft(), zones.refusals = inclined.GetRefusals();
  if (error)
    for (QORFace* wall : iWalls) zones.left.push_back({wall, "its zone cannot be built"});
  return zones;
}
