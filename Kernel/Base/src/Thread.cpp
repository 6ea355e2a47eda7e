/*
 * Runs a list of tasks on a bounded number of system threads and counts the physical cores the
 * process may use. The workers, the calling thread among them, draw indexes from one counter until
 * none is left. Errors are kept by index until every helper has ended; then the one of lowest
 * index is thrown.
 */
#include "Base/Thread.h"

#include <sched.h>

#include <algorithm>
#include <atomic>
#include <exception>
#include <fstream>
#include <set>
#include <string>
#include <system_error>
#include <thread>
#include <vector>

#include "Base/Error.h"

void QORVUXThreadManager::MultiRun(QORVUXThread** iThreads, int iCount, int iConcurrent) {
  std::vector<std::exception_ptr> errors(std::max(iCount, 0));
  std::atomic<int> next{0};
  const auto work = [&] {
    // The atomic step gives each index to one worker, and a quick worker simply takes more of
    // them.
    for (int i; (i = next++) < iCount;) {
      if (!iThreads[i]) continue;
      try {
        if (QORError* error = VUXTkCompatCtx::Run([&] { iThreads[i]->Run(); })) throw error;
      } catch (...) {
        // An exception that left a helper thread would end the program, so it is stored.
        errors[i] = std::current_exception();
      }
    }
  };

  std::vector<std::thread> helpers;
  try {
    // Counts from 1 because the caller works too: a limit of 4 starts at most 3 helpers, a limit
    // of 1 none.
    for (int i = 1; i < std::min(iConcurrent, iCount); i++) helpers.emplace_back(work);
  } catch (const std::system_error&) {  // the system gives no more threads: those that run do the work
  }
  work();
  // The helpers use local variables of this function, so they must end before it does.
  for (std::thread& helper : helpers) helper.join();

  std::exception_ptr first;
  for (const std::exception_ptr& error : errors) {
    if (!error) continue;
    if (!first) {
      first = error;
      continue;
    }
    try {
      std::rethrow_exception(error);
    } catch (QORError* later) {
      later->Flush();
    } catch (...) {
    }
  }
  if (first) std::rethrow_exception(first);
}

int QORVUXParallelComputing::GetNbPhysicalCores() {
  cpu_set_t usable;
  if (sched_getaffinity(0, sizeof usable, &usable)) return 1;
  std::set<std::string> cores;  // two processors of one core name the same siblings
  for (int cpu = 0; cpu < CPU_SETSIZE; cpu++) {
    if (!CPU_ISSET(cpu, &usable)) continue;
    std::string siblings = std::to_string(cpu);
    // Processors 0 and 4 of one core both read "0,4" and count once. If the file cannot be opened,
    // the text stays the processor's own number and counts as a core.
    std::ifstream("/sys/devices/system/cpu/cpu" + siblings + "/topology/thread_siblings_list") >> siblings;
    cores.insert(siblings);
  }
  return std::max(int(cores.size()), 1);
}
