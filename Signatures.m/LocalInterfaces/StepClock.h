#pragma once
#include <ctime>

#include "Base/Trace.h"

/// Tells the trace how long each step has taken.
class StepClock {
 public:
  void Tell(const char* iStep) {
    const std::clock_t now = std::clock();
    QORVUXOutput::GetOut() << "Time: took " << double(now - _start) / CLOCKS_PER_SEC << " seconds to " << iStep << "\n";
    _start = now;
  }

 private:
  std::clock_t _start = std::clock();
};
