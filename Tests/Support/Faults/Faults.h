#pragma once
#include "Base/Export.h"
#include "Base/Progress.h"

/// What can go wrong in a library below the caller's.
enum class Fault {
  OwnError,           // a QORTopOpInError with key "TopOpInTest_ERR_42"
  OcctFailure,        // a Standard_Failure "no surface"
  OcctCaughtFailure,  // the same in a parallel loop, with a catch for it round the loop: nothing comes out
  OcctOutOfMemory,    // a Standard_OutOfMemory
  BadAlloc,           // std::bad_alloc, from a request that no machine can fulfil
  SegmentationFault,  // inside OCC_CATCH_SIGNALS
  IntegerDivision,    // by zero, inside OCC_CATCH_SIGNALS
  EndlessRecursion,   // inside OCC_CATCH_SIGNALS
  ThreadCrash,        // on a thread of OCCT's own, in an algorithm that runs in parallel
  ThreadRecursion,    // endless, there
  ThreadNoMemory,     // an allocation that fails there, and that the algorithm makes light of
  UncaughtCrash,      // the same without it
  StandardException   // std::runtime_error
};
QORExport void CauseFault(Fault iFault);

/// An algorithm of OCCT with this number of steps; gives how many it did before it was stopped.
QORExport int RunOcctSteps(QORVUXProgressBar* iBar, int iSteps);
