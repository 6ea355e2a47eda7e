#include "Base/Mutex.h"

#include <algorithm>
#include <utility>
#include <vector>

// The locks of this thread, the latest one last. A factory that stands outside of all functions ends after the thread's
// own variables, and locks once more.
static std::vector<std::recursive_mutex*>& Held() {
  static thread_local std::vector<std::recursive_mutex*>* held = nullptr;
  struct Janitor {
    ~Janitor() { delete std::exchange(held, nullptr); }
  };
  static thread_local Janitor janitor;
  (void)janitor;
  if (!held) held = new std::vector<std::recursive_mutex*>;
  return *held;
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
