#pragma once
// Operators in worker processes. A task carries one there and back: it writes what its operator works on, a new task of
// its kind reads that in the worker and runs, and what came out is read here.
#include "Base/ObjectModel.h"
#include "Base/Text.h"

class QORBody;
class QORGeoFactory;
class QORVUXStream;

class QORExport QORIPGMMultiProcTaskAdapter : public QORVUXVirtual {
 public:
  // Here. All answer S_OK or what went wrong.
  virtual long WriteInput(QORVUXStream& ioStream) = 0;
  virtual long ReadOutput(QORVUXStream& ioStream) = 0;
  /// The file of the library that the worker loads, and its exported function without arguments that gives a new task.
  virtual long GetLibraryName(QORString& oName) = 0;
  virtual long GetEntryName(QORString& oName) = 0;

  // In the worker, with a factory of its own in the stream.
  virtual long ReadInput(QORVUXStream& ioStream) = 0;
  virtual long Run(QORVUXStream& ioOutput) = 0;
};

/// Carries a task out in a worker, which is given so much work in seconds of a usual core. Raises when it takes more,
/// or when the worker crashes.
QORExport long QORRunInWorker(QORIPGMMultiProcTaskAdapter& ioTask, QORGeoFactory* iFactory, double iMostSeconds);
