#pragma once
#include <mutex>

#include "Base/Export.h"

/// A recursive mutex that does not stay locked when a crash ends the call that holds it: whoever catches the crash
/// (VUXTkCompatCtx) unlocks it, since no destructor runs on the way there. Use it with std::lock_guard.
class QORExport QORMutex {
 public:
  void lock();
  bool try_lock();
  void unlock();

  /// Locks of this thread so far, and the end of those that were taken since.
  static size_t CountHeld();
  static void UnlockDownTo(size_t iHeld);

 private:
  std::recursive_mutex _mutex;
};
