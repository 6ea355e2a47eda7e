#pragma once
#include "Base/Export.h"

class QORBody;

/// Lengths that count as none where edges of a part are rounded. That happens on a copy that has one size in all units,
/// so they grow with the part. A run finds them out once, for all its threads and for what other operators do within
/// it: the copy stands in one place for them, too.
QORExport void QORFindFilletResolution(QORBody* iPart);
QORExport double QORFilletResolution();
