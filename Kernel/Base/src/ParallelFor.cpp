#include "Base/ParallelFor.h"

#include <tbb/blocked_range.h>
#include <tbb/parallel_for.h>

#include "Base/Error.h"

void QORParallelStretches(size_t iFrom, size_t iTo, const std::function<void(size_t, size_t)>& iBody) {
  tbb::parallel_for(tbb::blocked_range<size_t>(iFrom, iTo), [&](const tbb::blocked_range<size_t>& iRange) {
    if (QORError* const error = VUXTkCompatCtx::Run([&] { iBody(iRange.begin(), iRange.end()); }))
      QORError::Throw(error);
  });
}
