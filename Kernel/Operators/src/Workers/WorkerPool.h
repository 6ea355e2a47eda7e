#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// Some OCCT algorithms crash on real parts, others never end. Such a one runs in a worker: a process of our own that
// takes a task, answers, and waits for the next. A crash or a task that runs too long costs that task only. Workers
// are started when first needed, one per core at most, and end with the host.
//
// What befalls a worker from outside is no answer: the task is carried out once more, and an error that passes every
// layer is raised when its worker is lost again. A crash of the algorithm itself is one.
//
//   // beside the algorithm, at the file's level:
//   QORWorkerMessage OffsetTask(const QORWorkerMessage& iTask) { … }          // runs in the worker
//   const QORWorkerTask offsetTask("offset", OffsetTask);                      // known to both sides by this name
//
//   // where it is needed:
//   std::vector<QORWorkerAnswer> answers = QORWorkerPool::Get().Run(offsetTask, {{{shell}, {distance}}}, {.cpuSeconds =
//   20}); if (answers[0].state == QORWorkerAnswer::Done) use(answers[0].message.shapes[0]);
//
// A warm worker costs about a millisecond and the time to copy the shapes, a new one a few more; the first takes 50 ms.
#include <atomic>
#include <functional>
#include <future>
#include <string>
#include <vector>

#include "Topology/ShapeHistory.h"

/// What goes to a worker and what comes back. The shapes may share cells and geometry; a null shape stays null.
///
/// Cells of the task that come back as they were ARE the caller's cells again, and new cells lie on the caller's own
/// surfaces where the algorithm kept them. So a shape that was changed in one place fits into its old surroundings.
/// P-curves that the algorithm added to such a cell are added to the caller's: give it shapes that may be edited so.
/// To tell which cell came from which, send both in `shapes`, in pairs.
struct QORWorkerMessage {
  QORShapes shapes;
  std::vector<double> numbers;
  std::vector<std::string> texts;
  /// The faces are all that counts: edges go without their places on surfaces of others, which may be large.
  bool isPiece = false;
};

struct QORWorkerAnswer {
  enum State {
    Done,
    Failed,     // the task threw; `reason` holds what it said
    Crashed,    // or it needs more memory than a worker may have
    TooSlow,    // the work was used up; `message` holds what the task had kept
    NotNeeded,  // an earlier answer was enough
    Interrupted
  };
  State state = NotNeeded;
  QORWorkerMessage message;
  std::string reason;
  double cpuSeconds = 0;  // of work, counted like the limit
};

/// A function that workers can run.
class QORExport QORWorkerTask {
 public:
  using Function = QORWorkerMessage (*)(const QORWorkerMessage&);
  QORWorkerTask(const char* iName, Function iFunction);
  const std::string& GetName() const { return _name; }
  /// The function registered under a name, or null.
  static Function Find(const std::string& iName);

 private:
  std::string _name;
};

struct QORWorkerLimits {
  /// Work for each task, in seconds of a usual core. It is counted, not timed: a busy or slow machine changes no
  /// result.
  double cpuSeconds = 30;
  /// Asked in the order of the tasks, not of their ends: true = the tasks after this one are not needed.
  std::function<bool(const QORWorkerAnswer&)> enough = {};
  /// Asked about fifty times a second on the calling thread: true ends all.
  std::function<bool()> interrupted = {};
};

/// Counts the work of a process in seconds of a usual core, from nothing whenever it is started. The function given is
/// called once, when there is more than that.
struct QORWorkerMeter {
  void (*start)(double iMost, void (*iUsedUp)());
  double (*stop)();
  void (*add)(double iSeconds);
  double (*left)();
};

/// For long steps of our own that ask for nothing which the meter sees: how long a usual core takes for one. Counts in
/// workers alone. What is not to count may be taken off.
QORExport void QORCountWork(double iSeconds);

/// What a task may still take before its worker ends and all that it has found is lost. No end elsewhere.
double QORWorkLeft();

/// For tasks that try one thing after the other: what is to be answered should the work be used up from here on.
QORExport void QORKeepAnswer(const QORWorkerMessage& iAnswer);

class QORExport QORWorkerPool {
 public:
  static QORWorkerPool& Get();

  /// Runs the tasks side by side and gives their answers in the order of the tasks. Several threads may call it; they
  /// share the workers.
  std::vector<QORWorkerAnswer> Run(const QORWorkerTask& iTask, const std::vector<QORWorkerMessage>& iMessages,
                                   const QORWorkerLimits& iLimits = {});

  /// How many workers there can be at once: the cores that this process may use.
  int GetSize() const { return _size; }

  /// The life of a worker, for its main program: answers tasks until the host closes the connection.
  static int Serve(const QORWorkerMeter& iMeter);

 private:
  QORWorkerPool();
  friend class QORWorkerErrand;
  struct Worker;
  class Place;
  struct Job;
  struct State;
  // How tasks are written and answers read, each by its number. The next tasks that are due may be written ahead.
  using Write = std::function<void(const std::vector<size_t>&, std::vector<std::string>&)>;
  using Read = std::function<QORWorkerAnswer(const std::string&, size_t)>;
  std::vector<QORWorkerAnswer> Run(size_t iCount, const Write& iWrite, const Read& iRead,
                                   const QORWorkerLimits& iLimits);
  State* _state;  // never deleted: the workers end with the connection
  const int _size;
};

/// Tasks that workers see to while the caller goes on.
class QORExport QORWorkerErrand {
 public:
  /// The shapes may change as soon as this returns, but then the answers tell of them as they were.
  QORWorkerErrand(const QORWorkerTask& iTask, const std::vector<QORWorkerMessage>& iMessages, double iCpuSeconds);
  /// Ends what still runs.
  ~QORWorkerErrand();
  /// To be called once. Polls about fifty times a second. The answers come without their messages.
  std::vector<QORWorkerAnswer> Wait(const std::function<void()>& iPoll = {});
  /// What a task that is done has answered. To be called once, and only where it is wanted: the caller may have been at
  /// work on the same cells, and these may get p-curves by it.
  QORWorkerMessage Read(size_t iTask);

 private:
  const std::vector<QORWorkerMessage> _tasks;
  std::vector<std::string> _bytes;  // of the answers
  std::atomic<bool> _isOver = false;
  std::future<std::vector<QORWorkerAnswer>> _answers;
};
