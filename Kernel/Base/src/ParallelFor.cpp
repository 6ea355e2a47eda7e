#include "Base/ParallelFor.h"

#include <tbb/blocked_range.h>
#include <tbb/parallel_for.h>

#include <utility>

#include "Base/AtEnd.h"
#include "Base/Error.h"

unsigned& QORRunOfThread() {
  static thread_local unsigned run = 0;
  return run;
}

void QORParallelStretches(size_t iFrom, size_t iTo, const std::function<void(size_t, size_t)>& iBody) {
  const unsigned run = QORRunOfThread();
  VUXTkCompatCtx::CountMishaps();  // where threads start, calls of the system overwrite the mark of a failed allocation
  tbb::parallel_for(tbb::blocked_range<size_t>(iFrom, iTo), [&](const tbb::blocked_range<size_t>& iRange) {
    const unsigned former = std::exchange(QORRunOfThread(), run);  // a thread that waits may help another run
    const QORAtEnd putBack([&] { QORRunOfThread() = former; });
    if (QORError* const error = VUXTkCompatCtx::Run([&] { iBody(iRange.begin(), iRange.end()); }))
      QORError::Throw(error);
  });
}
