#pragma once
#include <cstddef>
#include <functional>

#include "Base/Export.h"

/// The run of an operator for which this thread works, also inside of the calls below; 0: none. Whoever starts a run
/// sets it, and puts it back.
QORExport unsigned& QORRunOfThread();

/// Calls iBody(first, end) for stretches that together make up iFrom to iTo, on all cores. Where they end differs from
/// run to run. What it raises comes out here, crashes as well: on another thread nobody else could catch them.
QORExport void QORParallelStretches(size_t iFrom, size_t iTo, const std::function<void(size_t, size_t)>& iBody);

/// Calls iBody(i) for i from iFrom up to, without, iTo, in the same way.
template <class Body>
void QORParallelFor(size_t iFrom, size_t iTo, const Body& iBody) {
  QORParallelStretches(iFrom, iTo, [&iBody](size_t iFirst, size_t iEnd) {
    for (size_t i = iFirst; i < iEnd; i++) iBody(i);
  });
}
