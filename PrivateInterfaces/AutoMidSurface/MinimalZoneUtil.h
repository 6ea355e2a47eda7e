#pragma once
#include "AutoMidSurface/MinimalZone.h"

/// The building of one zone. Made for each use.
class QORExport QORAutoMidSurfaceMinimalZoneUtil {
 public:
  QORAutoMidSurfaceMinimalZoneUtil(QORkyvAutoMidSurfaceContext* iContext, QORAutoMidSurfaceMinimalZone* ioZone)
      : _pContext(iContext), _pMinimalZone(ioZone) {}
  /// Finds what lies midway between the sides of a wall in the middle of the part, and tells the zone how thick the
  /// wall is there. S_FALSE: parts of the wall have no middle; E_FAIL: none has one.
  long RunMidSurfaceMinimal(QORAutoMidSurfaceFacesGroup* iWall, QORPersistentBody*& oMiddle);

 private:
  QORkyvAutoMidSurfaceContext* const _pContext;
  QORAutoMidSurfaceMinimalZone* const _pMinimalZone;
};
