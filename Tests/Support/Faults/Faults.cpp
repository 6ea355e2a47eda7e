#include "Faults.h"

#include <Message_ProgressScope.hxx>
#include <Standard_ErrorHandler.hxx>
#include <Standard_OutOfMemory.hxx>
#include <csignal>
#include <limits>
#include <stdexcept>

#include "Base/Diagnosis.h"
#include "Base/OcctProgress.h"

void CauseFault(Fault iFault) {
  switch (iFault) {
    case Fault::OwnError:
      QORError::Throw(new QORTopOpInError("TopOpInTest_ERR_42", "QORTopologicalOperators"), "/some/folder/Place.cpp",
                      7);
    case Fault::OcctFailure:
      throw Standard_Failure("no surface");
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
