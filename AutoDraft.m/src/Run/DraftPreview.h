#pragma once
#include "DraftSettings.h"
#include "QORAutoBaseScan.h"

/// Where a draft would begin and end: rows of points on the lines about which walls turn, on reflect lines, where round
/// faces become too steep, and where the walls land. One scan of each kind.
void ScanDraft(const DraftSettings& iSettings, QORListPtrQORAutoBaseScan& ioScans);
