#pragma once
#include "Walls/DraftContext.h"

/// Drafts walls zone by zone: the engine finds which walls hang together and how they meet, the kernel inclines them.
/// Walls that no zone is for go with the first ones.
void DraftByZones(QORAutoDraftContext& ioContext);
