#pragma once
#include "Base/Export.h"

class QORVUXOutput;

/// Where a library tells how it works: the standard output while the variable of this name is set to a number other
/// than 0, else nowhere. For long texts ask IsOpen first.
///
///   QORTraceOutput("AutoFilletOnPlies") << ribbons.Size() << " ribbons\n";
QORExport QORVUXOutput& QORTraceOutput(const char* iVariable);
