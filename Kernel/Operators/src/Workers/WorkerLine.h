#pragma once
// The line between host and worker: a head, then as many bytes as it says. Instead of a length the worker may send one
// of these signals.
#include <cstddef>
#include <cstdint>
#include <string>

enum QORWorkerSignal : uint64_t {
  QORWorkerUsedUp = ~uint64_t(0),   // the work of the task
  QORWorkerCrashed = ~uint64_t(1),  // by itself, not by somebody who ended the process
  QORWorkerShort = ~uint64_t(2)     // an allocation failed, whether the task noticed or not
};

struct QORWorkerHead {
  uint64_t size = 0;
  double cpuSeconds = 0;  // of work: what a task may take, and what it took
};

/// The worker's end.
constexpr int QORWorkerLine = 0;

// Both wait until all is done; false when the other side has gone.
bool QORWorkerSend(const void* iData, size_t iSize);
bool QORWorkerReceive(QORWorkerHead& oHead, std::string& oBytes);
