#include "Base/Mutex.h"

#include <algorithm>
#include <vector>

// The locks of this thread, the latest one last.
static std::vector<std::recursive_mutex*>& Held() {
  static thread_local std::vector<std::recursive_mutex*> held;
  return held;
}

void QORMutex::lock() {
  auto& held = Held();
  held.reserve(held.size() + 1);  // nothing may fail between the lock and its entry
  _mutex.lock();
  held.push_back(&_mutex);
}

bool QORMutex::try_lock() {
  auto& held = Held();
  held.reserve(held.size() + 1);
  if (!_mutex.try_lock()) return false;
  held.push_back(&_mutex);
  return true;
}

void QORMutex::unlock() {
  auto& held = Held();
  const auto latest = std::find(held.rbegin(), held.rend(), &_mutex);
  if (latest != held.rend()) held.erase(std::next(latest).base());
  _mutex.unlock();
}

size_t QORMutex::CountHeld() { return Held().size(); }

void QORMutex::UnlockDownTo(size_t iHeld) {
  for (auto& held = Held(); held.size() > iHeld; held.pop_back()) held.back()->unlock();
}
