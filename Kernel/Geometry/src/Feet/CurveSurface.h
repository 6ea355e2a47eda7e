#pragma once
#include <vector>

#include "Geometry/Objects.h"

struct QORMeeting {
  double t, u, v;
};

/// Places where a curve comes as near to a surface as the tolerance allows, crossing it or touching it, in the order of
/// the curve. A stretch that runs on the surface counts once.
std::vector<QORMeeting> QORFindMeetings(const QORCurve* iCurve, const QORCrvLimits& iLimits, const QORSurface* iSurface,
                                        const QORSurLimits& iSurfaceLimits, double iTolerance);
