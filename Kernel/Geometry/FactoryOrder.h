#pragma once
#include "Base/Export.h"

class QORGeoFactory;

/// The order in which factories were made: addresses would give another one in each run.
QORExport bool QORIsOlderFactory(const QORGeoFactory* iFirst, const QORGeoFactory* iSecond);
