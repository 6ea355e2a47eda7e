#pragma once
#include "Base/Export.h"

// How face signatures are compared. Each thread has its own values, so that searches side by side do not disturb each
// other; a search reads those of the thread that starts it.

/// Weight of the tilt of a face about the centre of its body: 0 for bodies of other proportions.
QORExport extern constinit thread_local double TiltSignatureWeight;  // 1
/// Weight of the loops of a face.
QORExport extern constinit thread_local double LoopSignatureWeight;  // 1
/// Are faces with other numbers of loops left out?
QORExport extern constinit thread_local bool LoopCountCheck;  // true
