#include "Base/Run.h"

#include <atomic>
#include <cerrno>
#include <cstddef>
#include <cstdlib>
#include <map>
#include <mutex>
#include <new>
#include <thread>
#include <tuple>
#include <utility>

#include "Base/ParallelFor.h"

namespace {

// By run, thread and kind.
struct Memory {
  std::mutex mutex;
  std::map<std::tuple<unsigned, std::thread::id, std::type_index>, std::shared_ptr<void>> kept;
  std::map<std::pair<unsigned, std::type_index>, std::shared_ptr<void>> shared;
};

Memory& Known() {
  // Threads may end after the program's own objects; and a run may end, first of all, when there is no memory left.
  alignas(Memory) static std::byte place[sizeof(Memory)];
  static Memory* const memory = new (place) Memory;
  return *memory;
}

// Runs ask for some megabytes and give them back, thousands of times. The C library hands them on to the system each
// time, and gets them again page by page: up to a fifth of the time of a fillet. It learns to keep as much as was once
// given back in one piece, 32 MB at most. Where the host has set its own limits, these stay.
void KeepFreedMemory() {
  constexpr size_t kMost = 32 << 20, kHead = 1 << 16;
  const int mark = errno;                             // of a failed allocation: this one may fail
  void* volatile piece = std::malloc(kMost - kHead);  // volatile: or the compiler leaves both calls out
  std::free(piece);
  errno = mark;
}

unsigned NewRun() {
  [[maybe_unused]] static const bool isFirst = (KeepFreedMemory(), true);
  static std::atomic<unsigned> last{0};
  const unsigned run = ++last;
  return run ? run : ++last;
}

}  // namespace

std::shared_ptr<void>& QORKeptForRun(std::type_index iKind) {
  Memory& memory = Known();
  const std::lock_guard lock(memory.mutex);
  return memory.kept[{QORRunOfThread(), std::this_thread::get_id(), iKind}];
}

void* QORSharedInRun(std::type_index iKind, std::shared_ptr<void> (*iMake)()) {
  Memory& memory = Known();
  const std::lock_guard lock(memory.mutex);
  std::shared_ptr<void>& shared = memory.shared[{QORRunOfThread(), iKind}];
  if (!shared) shared = iMake();
  return shared.get();
}

unsigned QORBeginRun() {
  const unsigned former = QORRunOfThread();
  if (!former) QORRunOfThread() = NewRun();
  return former;
}

void QOREndRun(unsigned iFormer) {
  const unsigned run = std::exchange(QORRunOfThread(), iFormer);
  if (iFormer) return;
  Memory& memory = Known();
  {
    const std::lock_guard lock(memory.mutex);
    std::erase_if(memory.shared, [&](const auto& one) { return one.first.first == run; });
  }
  // One at a time, each outside the lock: some are large.
  for (std::shared_ptr<void> gone;; gone.reset()) {
    const std::lock_guard lock(memory.mutex);
    const auto first = memory.kept.lower_bound({run, std::thread::id(), typeid(void)});
    if (first == memory.kept.end() || std::get<0>(first->first) != run) return;
    gone = std::move(first->second);
    memory.kept.erase(first);
  }
}
