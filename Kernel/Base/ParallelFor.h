#pragma once
// For those who link TBB.
#include <tbb/blocked_range.h>
#include <tbb/parallel_for.h>

#include "Base/Error.h"

/// Calls iBody(i) for i from iFrom up to, without, iTo, on all cores. What it raises comes out here, crashes as well:
/// on a thread of TBB nobody else could catch them.
template <class Body>
void QORParallelFor(size_t iFrom, size_t iTo, const Body& iBody) {
  tbb::parallel_for(tbb::blocked_range<size_t>(iFrom, iTo), [&](const tbb::blocked_range<size_t>& iRange) {
    QORError* const error = VUXTkCompatCtx::Run([&] {
      for (size_t i = iRange.begin(); i < iRange.end(); i++) iBody(i);
    });
    if (error) QORError::Throw(error);
  });
}
