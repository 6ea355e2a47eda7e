#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <OSD_Signal.hxx>
#include <Standard_Failure.hxx>
#include <Standard_OutOfMemory.hxx>

/// First statement behind each `catch (const Standard_Failure& failure)` that goes another way: only failures of
/// geometry are an answer. OCCT derives exhausted memory and crashes from the same class; these pass on.
inline void QORPassOnMishap(const Standard_Failure& iFailure) {
  if (iFailure.IsKind(STANDARD_TYPE(OSD_Signal)) || iFailure.IsKind(STANDARD_TYPE(Standard_OutOfMemory))) throw;
}

/// What to tell the user: the kernel's algorithms raise the class itself, with words for him. Those of OCCT raise its
/// children, with words for programmers.
inline const char* QORReasonOf(const Standard_Failure& iFailure) {
  const bool isOwn = iFailure.DynamicType() == STANDARD_TYPE(Standard_Failure) && *iFailure.GetMessageString();
  return isOwn ? iFailure.GetMessageString() : "This cannot be computed on these shapes";
}
