#include "Workers.h"

#include <BRepPrimAPI_MakeBox.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <filesystem>
#include <fstream>

#include <dlfcn.h>
#include <unistd.h>

#include "Workers/WorkerPool.h"

// For a worker, which takes it for the maker of an operator.
extern "C" QORExport void* HalvoFindThenGoOn() {
  QORKeepAnswer({{}, {7}, {}});
  for (;;) QORCountWork(0.01);
}

namespace Workers {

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
    faces.emplace_back();
    TopExp::MapShapes(box, TopAbs_FACE, faces.back());
  }
  QORWorkerLimits limits{.cpuSeconds = iLimits.cpuSeconds, .interrupted = iLimits.interrupted};
  int done = 0;
  if (iLimits.enough)
    limits.enough = [&](const QORWorkerAnswer& answer) {
      return answer.state == QORWorkerAnswer::Done && ++done == iLimits.enough;
    };

  std::vector<Answer> answers;
  std::vector<QORWorkerAnswer> all;
  if (iLimits.meanwhile) {
    QORWorkerErrand errand(fillet, tasks, iLimits.cpuSeconds);
    all = errand.Wait(iLimits.interrupted);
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
    for (size_t i = 0; i < gone; i++) told.ownFaces += faces[answers.size()].Contains(answer.message.shapes[i]);
    answers.push_back(told);
  }
  return answers;
}

// An operator whose library makes it this way.
Answer Crash() {
  const QORWorkerTask create("operator", QORWorkerTask::Find("operator"));
  const QORWorkerAnswer answer = QORWorkerPool::Get().Run(create, {{{}, {1}, {"libc.so.6", "abort", ""}}})[0];
  Answer told{kStates[answer.state]};
  told.work = answer.cpuSeconds;
  return told;
}

int FoundInTime() {
  Dl_info library{};
  dladdr(reinterpret_cast<void*>(&HalvoFindThenGoOn), &library);
  const QORWorkerTask create("operator", QORWorkerTask::Find("operator"));
  const QORWorkerMessage task{{}, {1}, {library.dli_fname, "HalvoFindThenGoOn", ""}};
  const QORWorkerAnswer answer = QORWorkerPool::Get().Run(create, {task}, {.cpuSeconds = 0.1})[0];
  return answer.state == QORWorkerAnswer::TooSlow && !answer.message.numbers.empty() ? int(answer.message.numbers[0])
                                                                                     : 0;
}

std::vector<int> Processes() {
  std::vector<int> found;
  for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
    std::ifstream status(entry.path() / "status");
    std::string word, name;
    int parent = 0;
    while (status >> word) {
      if (word == "Name:") status >> name;
      if (word == "PPid:" && status >> parent) break;
    }
    if (name == "halvo-worker" && parent == getpid()) found.push_back(std::stoi(entry.path().filename()));
  }
  return found;
}

}  // namespace Workers
