#pragma once
#include "AutoMidSurface/Junction.h"

/// The hull of a part: skins with more round them than any other, across whose walls others stand on them. Found after
/// all other junctions; at most one.
void SearchHullPattern(QORkyvAutoMidSurfaceContext* iContext, const QORAutoMidSurfaceGraph& iGraph,
                       QORListPtrQORAutoMidSurfaceMicroJunction& ioHulls);
