#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Workers/WorkerPool.h"

/// Messages as bytes, and the cells of a task found again in its answer.
std::string QORWorkerPack(const QORWorkerMessage& iMessage);
/// Several, on all cores.
std::vector<std::string> QORWorkerPackAll(const std::vector<QORWorkerMessage>& iMessages);
QORWorkerMessage QORWorkerUnpack(const std::string& iBytes);

/// The message with the caller's own cells in place of their copies. `iCopies` are what became of `iOriginals` on their
/// way to the worker and back, cell by cell.
QORWorkerMessage QORWorkerReunite(const QORWorkerMessage& iMessage, const QORShapes& iCopies,
                                  const QORShapes& iOriginals);
