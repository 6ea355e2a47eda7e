#pragma once
#include "AutoMidSurface/Structure.h"

/// Finds the framework of a part: none unless it is a large moulded one with many ribs and no hull, or a test asks.
void DetectStructurePattern(QORkyvAutoMidSurfaceContext* iContext, const QORAutoMidSurfaceGraph& iGraph,
                            QORListPtrQORAutoMidSurfaceMicroJunction& ioFound);
