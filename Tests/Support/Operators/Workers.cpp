/*
 * Gives tasks to worker processes and turns their answers into plain values. RoundBoxes sends
 * fillets, through the pool or as an errand. The other tasks go through Create, which names a
 * library and a function in it for the worker to call; the exported functions at the top are such
 * entries and are meant to run there, not in the calling process. Processes finds the living
 * workers in /proc.
 */
#include "Workers.h"

#include <BRepPrimAPI_MakeBox.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <thread>

#include <dlfcn.h>
#include <unistd.h>

#include "Base/Error.h"
#include "Workers/WorkerPool.h"

// For a worker, which takes it for the maker of an operator.
extern "C" QORExport void* HalvoFindThenGoOn() {
  // The answer must be kept before the loop, which has no exit of its own.
  QORKeepAnswer({{}, {7}, {}});
  for (;;) QORCountWork(0.01);
}

// These two find no operator, and no task: the worker's answer is that they failed.
extern "C" QORExport void* HalvoFailWithoutMemory() {
  // Volatile, so that the compiler can neither foresee the size nor leave out the call. No address
  // space has room for so much, so malloc gives null.
  const volatile size_t all = PTRDIFF_MAX;
  void* volatile const none = std::malloc(all);
  throw std::runtime_error(none ? "all memory" : "no memory");
}

extern "C" QORExport void* HalvoFailWithMemory() {
  const auto take = [](size_t megabytes) -> void* {
    void* volatile const memory = std::malloc(megabytes << 20);
    return memory;
  };
  // When a mapped block is freed, glibc raises the size from which it maps blocks to that of this
  // one, but on 64-bit systems not beyond 32 MB. So 30 has to be above all sizes below and under
  // that limit.
  std::free(take(30));  // from now on, what is smaller comes from the 64 MB that a thread has for itself
  std::thread([&] {
    // These two hold 40 of the 64 MB. Another 20 still fits, but 25 does not go into the 24 that
    // are left.
    void* const kept[] = {take(20), take(20)};
    std::free(take(20));
    std::free(take(25));  // has no room in the rest: the C library tries in vain, then finds it elsewhere
    for (void* const memory : kept) std::free(memory);
    VUXTkCompatCtx::CountMishaps();
  }).join();
  throw std::runtime_error("enough memory");
}

namespace Workers {

// Indexed by the state of a QORWorkerAnswer, so the order must be that of its enumeration.
static constexpr const char* kStates[] = {"done", "failed", "crashed", "too slow", "not needed", "interrupted"};

std::vector<Answer> RoundBoxes(const std::vector<double>& iRadii, const Limits& iLimits) {
  const QORWorkerTask fillet("fillet", QORWorkerTask::Find("fillet"));
  std::vector<QORWorkerMessage> tasks;
  std::vector<TopTools_IndexedMapOfShape> faces;
  for (const double radius : iRadii) {
    const TopoDS_Shape box = BRepPrimAPI_MakeBox(10, 20, 30).Shell();
    TopTools_IndexedMapOfShape edges;
    TopExp::MapShapes(box, TopAbs_EDGE, edges);
    tasks.push_back({{box, edges(1)}, {radius}, {}});
    // One map of faces for each task, at the same index as its answer, to recognize them when they
    // come back.
    faces.emplace_back();
    TopExp::MapShapes(box, TopAbs_FACE, faces.back());
  }
  QORWorkerLimits limits{.cpuSeconds = iLimits.cpuSeconds, .interrupted = iLimits.interrupted};
  int done = 0;
  if (iLimits.enough)
    limits.enough = [&](const QORWorkerAnswer& answer) {
      // Only tasks that are done count: with enough = 2, a failure between two successes does not
      // matter and the second success returns true. The errand below does not get this function,
      // so there the number has no effect.
      return answer.state == QORWorkerAnswer::Done && ++done == iLimits.enough;
    };

  std::vector<Answer> answers;
  std::vector<QORWorkerAnswer> all;
  if (iLimits.meanwhile) {
    QORWorkerErrand errand(fillet, tasks, iLimits.cpuSeconds);
    all = errand.Wait(iLimits.interrupted);
    // An errand's messages are read one by one, and only for tasks that are done.
    for (size_t i = 0; i < all.size(); i++)
      if (all[i].state == QORWorkerAnswer::Done) all[i].message = errand.Read(i);
  } else {
    all = QORWorkerPool::Get().Run(fillet, tasks, limits);
  }
  for (const QORWorkerAnswer& answer : all) {
    Answer told{kStates[answer.state]};
    told.work = answer.cpuSeconds;
    // The task answers with the faces that go, then with those that come.
    const size_t gone = answer.state == QORWorkerAnswer::Done ? size_t(answer.message.numbers[0]) : 0;
    if (gone) told.newFaces = int(answer.message.numbers[1]);
    // The current answer is not yet in the list, so its size is the index of this task's box. With
    // the numbers 4 and 5, shapes 0 to 3 are looked up and newFaces is 5. The map ignores
    // orientation, so a reversed face still counts as the same.
    for (size_t i = 0; i < gone; i++) told.ownFaces += faces[answers.size()].Contains(answer.message.shapes[i]);
    answers.push_back(told);
  }
  return answers;
}

// An operator whose library makes it this way.
static QORWorkerAnswer Create(const char* iLibrary, const char* iEntry, double iSeconds = 30) {
  const QORWorkerTask create("operator", QORWorkerTask::Find("operator"));
  return QORWorkerPool::Get().Run(create, {{{}, {1}, {iLibrary, iEntry, ""}}}, {.cpuSeconds = iSeconds})[0];
}

static std::string OwnLibrary() {
  // Asks the loader which file holds a function of this library, so that the worker can open the
  // same one.
  Dl_info library{};
  dladdr(reinterpret_cast<void*>(&HalvoFindThenGoOn), &library);
  return library.dli_fname;
}

Answer Crash() {
  // The C library's own abort serves as the entry and ends the process that calls it.
  const QORWorkerAnswer answer = Create("libc.so.6", "abort");
  Answer told{kStates[answer.state]};
  told.work = answer.cpuSeconds;
  return told;
}

std::string FailAfterAllocations(bool iSucceed) {
  return kStates[Create(OwnLibrary().c_str(), iSucceed ? "HalvoFailWithMemory" : "HalvoFailWithoutMemory").state];
}

int FoundInTime() {
  const QORWorkerAnswer answer = Create(OwnLibrary().c_str(), "HalvoFindThenGoOn", 0.1);
  // Both are needed: the work ran out, and the answer kept before that came along. Otherwise the
  // result is 0.
  return answer.state == QORWorkerAnswer::TooSlow && !answer.message.numbers.empty() ? int(answer.message.numbers[0])
                                                                                     : 0;
}

std::vector<int> Processes() {
  std::vector<int> found;
  for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
    // Entries that are no process have no such file; then nothing is read and the name stays
    // empty.
    std::ifstream status(entry.path() / "status");
    std::string word, name;
    int parent = 0;
    while (status >> word) {
      if (word == "Name:") status >> name;
      // The name stands before the parent in this file, so both are known here.
      if (word == "PPid:" && status >> parent) break;
    }
    // The system cuts names after 15 characters, and this one has 12. Entries such as "self" lead
    // to this process, which is not its own parent, so they never reach stoi.
    if (name == "halvo-worker" && parent == getpid()) found.push_back(std::stoi(entry.path().filename()));
  }
  return found;
}

}  // namespace Workers
