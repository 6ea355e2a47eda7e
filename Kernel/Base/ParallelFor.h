#pragma once
#include <chrono>
#include <cstddef>
#include <functional>

#include "Base/Export.h"

/// The run of an operator for which this thread works, also inside of the calls below; 0: none. Whoever starts a run
/// sets it, and puts it back.
QORExport unsigned& QORRunOfThread();

/// Calls iBody(first, end) for stretches that together make up iFrom to iTo, on all cores. Where they end differs from
/// run to run. What it raises comes out here, crashes as well: on another thread nobody else could catch them. It may
/// have fewer threads than there are cores.
QORExport void QORParallelStretches(size_t iFrom, size_t iTo, const std::function<void(size_t, size_t)>& iBody,
                                    size_t iMostThreads = size_t(-1));

/// Calls iBody(i) for i from iFrom up to, without, iTo, in the same way.
template <class Body>
void QORParallelFor(size_t iFrom, size_t iTo, const Body& iBody) {
  QORParallelStretches(iFrom, iTo, [&iBody](size_t iFirst, size_t iEnd) {
    for (size_t i = iFirst; i < iEnd; i++) iBody(i);
  });
}

/// The same, alone at first, and then on as many threads as what is left is worth. Each goes on looking for work for a
/// millisecond after such a loop, and most loops are shorter than that.
template <class Body>
void QORParallelForLong(size_t iFrom, size_t iTo, const Body& iBody) {
  constexpr auto kWorthThread = std::chrono::milliseconds(3);
  const auto begun = std::chrono::steady_clock::now();
  if (iFrom >= iTo) return;
  size_t next = iFrom;
  do iBody(next++);
  while (next < iTo && std::chrono::steady_clock::now() - begun < kWorthThread);
  if (next == iTo) return;
  const auto runStretch = [&iBody](size_t iFirst, size_t iEnd) {
    for (size_t i = iFirst; i < iEnd; i++) iBody(i);
  };
  QORParallelStretches(next, iTo, runStretch, 1 + (iTo - next) / (next - iFrom));
}
