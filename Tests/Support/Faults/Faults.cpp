#include "Faults.h"

#include <Message_ProgressScope.hxx>
#include <OSD_Parallel.hxx>
#include <Standard_ErrorHandler.hxx>
#include <Standard_OutOfMemory.hxx>
#include <atomic>
#include <csignal>
#include <limits>
#include <stdexcept>
#include <thread>

#include "Base/Diagnosis.h"
#include "Base/OcctProgress.h"
#include "Base/ParallelFor.h"

/// Uses up the stack. The compiler must neither see that it never ends nor turn it into a loop.
[[gnu::noinline]] static int Recurse(int iDepth) {
  volatile char frame[4096];
  frame[iDepth & 4095] = char(iDepth);
  return iDepth < 0 ? 0 : Recurse(iDepth + 1) + frame[iDepth & 4095];
}

/// Calls it everywhere but on this thread, which waits until another one has come to its turn.
template <class Crash>
static void OnThreadsOfOcct(const Crash& iCrash) {
  const auto caller = std::this_thread::get_id();
  const bool isAlone = std::thread::hardware_concurrency() < 2;
  std::atomic<bool> hasCome = false;
  std::atomic<int> patience = 10000;
  OSD_Parallel::For(0, 200, [&](int) {
    if (isAlone || std::this_thread::get_id() != caller) {
      hasCome = true;
      iCrash();
    }
    for (; patience > 0 && !hasCome; patience--) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  });
}

void CauseFault(Fault iFault) {
  switch (iFault) {
    case Fault::OwnError:
      QORError::Throw(new QORTopOpInError("TopOpInTest_ERR_42", "QORTopologicalOperators"), "/some/folder/Place.cpp",
                      7);
    case Fault::OcctFailure:
      throw Standard_Failure("no surface");
    case Fault::OcctCaughtFailure:
      try {
        QORParallelFor(0, 100, [](size_t) { CauseFault(Fault::OcctFailure); });
      } catch (const Standard_Failure&) {
      }
      break;
    case Fault::OcctOutOfMemory:
      throw Standard_OutOfMemory("nothing left");
    case Fault::BadAlloc: {
      const volatile size_t all = std::numeric_limits<ptrdiff_t>::max();
      ::operator delete(::operator new(all));
      break;
    }
    case Fault::SegmentationFault: {
      VUXTkCompatCtx::CatchSignals();
      OCC_CATCH_SIGNALS
      std::raise(SIGSEGV);
      break;
    }
    case Fault::IntegerDivision: {
      VUXTkCompatCtx::CatchSignals();
      OCC_CATCH_SIGNALS
      std::raise(SIGFPE);
      break;
    }
    case Fault::EndlessRecursion: {
      VUXTkCompatCtx::CatchSignals();
      OCC_CATCH_SIGNALS
      Recurse(0);
      break;
    }
    case Fault::ThreadCrash:
      OnThreadsOfOcct([] { std::raise(SIGSEGV); });
      break;
    case Fault::ThreadRecursion:
      OnThreadsOfOcct([] { Recurse(0); });
      break;
    case Fault::ThreadNoMemory:
      OnThreadsOfOcct([] {
        try {
          CauseFault(Fault::BadAlloc);
        } catch (const std::bad_alloc&) {
        }
      });
      break;
    case Fault::UncaughtCrash:
      VUXTkCompatCtx::CatchSignals();
      std::raise(SIGSEGV);
      break;
    case Fault::StandardException:
      throw std::runtime_error("not ours");
  }
}

int RunOcctSteps(QORVUXProgressBar* iBar, int iSteps) {
  Handle(QOROcctProgress) progress = new QOROcctProgress(iBar);
  int done = 0;
  for (Message_ProgressScope scope(progress->Start(), "steps", iSteps); scope.More(); scope.Next())
    if (++done == iSteps) break;
  return done;
}
