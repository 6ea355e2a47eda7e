#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Workers/WorkerPool.h"

/// Messages as bytes, and the cells of a task found again in its answer.
std::string QORWorkerPack(const QORWorkerMessage& iMessage);
QORWorkerMessage QORWorkerUnpack(const std::string& iBytes);

/// The message with the caller's own cells in place of their copies. `iCopies` are what became of `iOriginals` on their
/// way to the worker and back, cell by cell.
QORWorkerMessage QORWorkerReunite(const QORWorkerMessage& iMessage, const QORShapes& iCopies,
                                  const QORShapes& iOriginals);
