#pragma once
// While the engine is being built: what is not there yet says so. This header goes with the last call.
#include "Base/Error.h"
#pragma GCC diagnostic ignored "-Wunused-parameter"

[[noreturn]] inline void QORAutoBaseNotBuilt(const char* iFile = __builtin_FILE(), int iLine = __builtin_LINE()) {
  QORVUXnull("not built yet", iFile, iLine);
}
