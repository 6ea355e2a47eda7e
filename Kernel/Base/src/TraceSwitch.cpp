#include "Base/TraceSwitch.h"

#include <cstdlib>

#include "Base/System.h"
#include "Base/Trace.h"

QORVUXOutput& QORTraceOutput(const char* iVariable) {
  static auto* const nowhere = new QORVUXOutput(QORUnicodeString(), 2);  // others may write while the process ends
  const char* const value = QORGetEnv(iVariable);
  return value && std::atoi(value) ? QORVUXOutput::GetOut() : *nowhere;
}
