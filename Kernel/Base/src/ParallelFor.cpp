#include "Base/ParallelFor.h"

#include <tbb/blocked_range.h>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>
#include <tbb/task_group.h>

#include <exception>
#include <memory>
#include <utility>

#include "Base/AtEnd.h"
#include "Base/Error.h"
#include "Base/OcctGuard.h"

unsigned& QORRunOfThread() {
  static thread_local unsigned run = 0;
  return run;
}

namespace {

/// Crashes become errors here, for on this thread nobody else could catch them. Failures of geometry stay what they
/// are: those who have another way catch them round the loop as they do elsewhere.
template <class Body>
void RunGuarded(const Body& iBody) {
  std::exception_ptr failed;
  std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] {
    try {
      iBody();
    } catch (const Standard_Failure& failure) {
      QORPassOnMishap(failure);
      failed = std::current_exception();
      throw;
    }
  }));
  if (failed) std::rethrow_exception(failed);
  if (error) QORError::Throw(error.release());
}

}  // namespace

void QORParallelStretches(size_t iFrom, size_t iTo, const std::function<void(size_t, size_t)>& iBody,
                          size_t iMostThreads) {
  const unsigned run = QORRunOfThread();
  VUXTkCompatCtx::CountMishaps();  // where threads start, calls of the system overwrite the mark of a failed allocation
  tbb::task_group_context group;
  const auto runStretch = [&](const tbb::blocked_range<size_t>& iRange) {
    const unsigned former = std::exchange(QORRunOfThread(), run);  // a thread that waits may help another run
    const QORAtEnd putBack([&] { QORRunOfThread() = former; });
    RunGuarded([&] { iBody(iRange.begin(), iRange.end()); });
  };
  const auto loop = [&] { tbb::parallel_for(tbb::blocked_range<size_t>(iFrom, iTo), runStretch, group); };
  if (iMostThreads < size_t(tbb::this_task_arena::max_concurrency()))
    tbb::task_arena(int(iMostThreads)).execute(loop);
  else
    loop();
  // Where something fails in a loop round this one, this one ends early and in silence. What it was to make is not
  // there: nobody may go on with that. The loop outside raises its own error, and drops this one.
  if (group.is_group_execution_cancelled()) QORError::Throw(QORVUXInterruptCreation());
}
