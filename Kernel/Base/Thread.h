#pragma once
#include "Base/Export.h"

/// A piece of work for a thread of its own.
class QORExport QORVUXThread {
 public:
  virtual ~QORVUXThread() = default;
  virtual int Run() = 0;
};

class QORExport QORVUXThreadManager {
 public:
  /// Runs them, at most so many at a time; nulls are skipped. Returns when all have ended, then raises the error of the
  /// first one that failed, by its place in the table.
  static void MultiRun(QORVUXThread** iThreads, int iCount, int iConcurrent);
};

class QORExport QORVUXParallelComputing {
 public:
  static int GetNbPhysicalCores();  // those that this process may use, 1 or more
};
