/*
 * Tests what surrounds a run: progress bars and interruption, data kept for a run, operators with
 * extensions and observers, version levels, threads and system services. The operators used here
 * note their hooks in a string or add up numbers, so a test can tell how far a run came.
 * EnableInterrupt gives an operator its bar, and VUXTkCompatCtx::Run turns a raised error into a
 * returned QORError. StopLater works on the shared counters asked and stopAt, which a test must
 * set before its run. Two tests walk through sources and hold the level constants against one
 * table.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <regex>
#include <thread>

#include "Base/Configuration.h"
#include "Base/Error.h"
#include "Base/Operator.h"
#include "Base/Progress.h"
#include "Base/ProgressStep.h"
#include "Base/Run.h"
#include "Base/Stream.h"
#include "Base/Thread.h"
#include "Base/Trace.h"
#include "Support/Faults/Faults.h"

// Progress.

static int asked = 0, stopAt = 0;
// Nonzero means stop. With asked at 0 and stopAt at 4, three polls pass, and the fourth and all
// later ones stop until asked is set back.
static unsigned char StopLater(int, int) { return ++asked >= stopAt; }
static unsigned char StopNow(int, int) { return 1; }

TEST(Progress, ChildrenMoveTheirRange) {
  auto* const bar = new QORVUXProgressBar;
  auto* const child = bar->CreateChild(20, 60);
  auto* const grandchild = child->CreateChild(50, 100);
  // An empty range: completing this child cannot move the parent, but it still hears of an
  // interruption.
  auto* const listener = bar->CreateChild(0, 0);
  EXPECT_EQ(grandchild->SetProgress(1, 4), 1);  // 25 % of 50 … 100 = 62.5, of 20 … 60 = 45
  EXPECT_DOUBLE_EQ(child->GetProgress(), 62.5);
  EXPECT_DOUBLE_EQ(bar->GetProgress(), 45);
  listener->ForceComplete();
  grandchild->SetProgress(0);  // never back
  EXPECT_DOUBLE_EQ(bar->GetProgress(), 45);

  // Set after the children were made, and it must reach them all the same, even when the caller
  // has given back its reference to the bar.
  bar->SetInterruptFunction(StopNow);
  bar->Release();  // its children keep it
  EXPECT_EQ(listener->SetProgress(1), 0);
  EXPECT_TRUE(grandchild->MustInterruptExecution());
  grandchild->Release();
  child->Release();
  listener->Release();
}

TEST(Progress, OcctAlgorithmsEndWhenTheCallerStops) {
  auto* const bar = new QORVUXProgressBar;
  EXPECT_EQ(RunOcctSteps(bar, 100), 100);
  EXPECT_GE(bar->GetProgress(), 99);
  EXPECT_EQ(RunOcctSteps(nullptr, 5), 5);
  bar->SetInterruptFunction(StopNow);
  // The stop is noticed between steps, so up to two may still be done.
  EXPECT_LT(RunOcctSteps(bar, 100), 3);
  bar->Release();
}

// What is kept for a run.

static int keptCount = 0;
struct Kept {
  Kept() { keptCount++; }
  ~Kept() { keptCount--; }
  int value = 0;
};

TEST(KeptForRun, LastsOverAllStepsAndGoesWithTheRun) {
  // The outer run is the one that counts. Runs begun inside it share its Kept, so value++ gives 0,
  // 1 and 2 over the three steps. What QORBeginRun returns has to go back to the matching
  // QOREndRun.
  const unsigned outside = QORBeginRun();
  for (int step = 0; step < 3; step++) {
    const unsigned former = QORBeginRun();
    EXPECT_EQ(QORKeptForRun<Kept>().value++, step);
    QOREndRun(former);
  }
  // Another thread has a run of its own and thus a second Kept that starts at 0. It goes with that
  // run, which leaves one after the join.
  std::thread([] {
    const unsigned former = QORBeginRun();
    EXPECT_EQ(QORKeptForRun<Kept>().value, 0);
    EXPECT_EQ(keptCount, 2);
    QOREndRun(former);
  }).join();
  EXPECT_EQ(keptCount, 1);
  QOREndRun(outside);
  EXPECT_EQ(keptCount, 0);
}

// Operators.

namespace {
struct Adder : QORVUXOperator, QORExtGeoOperator {  // operator and implementation in one object
  int sum = 0, polls = 0;
  std::string calls;
  // Operator and extension are one object here, so the operator must not delete its extension.
  Adder() { SetExtension(this, false); }
  using QORVUXOperator::EnableInterrupt;
  bool BeforeRun(int a, int b) override { return calls += "before ", QORExtGeoOperator::BeforeRun(a, b); }
  void AfterRun(int, int, int iStatus) override { calls += "after" + std::to_string(iStatus); }
  int Run() override { return QORVUXOperator::Run(); }
  int RunOperator() override {
    calls += "run ";
    for (int i = 1; i <= 10; i++) {
      sum += i;
      // The 0 looks like a plain status. The operator has to find out from the bar that the run
      // was interrupted and raise the error itself.
      if (GetProgressBar() && !GetProgressBar()->SetProgress(i, 10)) return 0;  // does not even tell
    }
    return 3;
  }
  void WriteInput(QORVUXStream&) override { calls += "input "; }
  void WriteInputExt(QORVUXStream& ioStream) override {
    calls += "ext ";
    QORExtGeoOperator::WriteInputExt(ioStream);
  }
};

struct Extension : QORExtGeoOperator {
  static int alive;
  // Belongs to the test and must outlive the operator, which deletes the extension but not this
  // string.
  std::string* calls;
  explicit Extension(std::string* iCalls) : calls(iCalls) { alive++; }
  ~Extension() override { alive--; }
  int RunOperator() override { return *calls += "run ", 5; }
  void WriteInput(QORVUXStream&) override { *calls += "input "; }
  void WriteInputExt(QORVUXStream& ioStream) override {
    *calls += "ext ";
    QORExtGeoOperator::WriteInputExt(ioStream);
  }
};
int Extension::alive = 0;
}  // namespace

// A crash leaves all functions without their ends.
TEST(Operator, CrashesLeaveNoBarAndNoTimerBehind) {
  struct Crashing : Adder {
    int RunOperator() override {
      EXPECT_EQ(QORVUXProgressBar::OfRun(), GetProgressBar());
      // The signal leaves RunOperator without running destructors, so the bar of the run and the
      // timer must be put right by whoever catches the crash.
      return std::raise(SIGSEGV);
    }
  };
  Crashing operation;
  operation.EnableInterrupt(StopLater);
  // Far above the number of polls in this run, so that the crash ends it and not an interruption.
  asked = 0, stopAt = 100;
  ASSERT_TRUE(operation.GetProgressBar());
  const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { operation.Run(); }));
  ASSERT_TRUE(error);
  EXPECT_EQ(QORVUXProgressBar::OfRun(), nullptr);
  // Two readings 5 ms apart are equal only if the timer was stopped.
  const double elapsed = operation.GetTimer()->GetElapsed();
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_EQ(operation.GetTimer()->GetElapsed(), elapsed);
}

// Of two steps of a half each, the second one runs an operator that tells its tenths. Outside of steps such a one is
// silent: who calls it may call a hundred more.
TEST(Operator, MovesTheBarWithinItsStep) {
  struct Inner : Adder {
    int RunOperator() override {
      // The inner operator has no bar of its own; what it reaches is read from the bar of the
      // outer one.
      for (int i = 1; i <= 10; i++) QORProgressStep::Reach(i, 10), reached.push_back(outer->GetProgress());
      return 0;
    }
    const QORVUXProgressBar* outer = nullptr;
    std::vector<double> reached;
  };
  struct Outer : Adder {
    int RunOperator() override {
      inner.outer = GetProgressBar();
      inner.Run();
      EXPECT_EQ(GetProgressBar()->GetProgress(), 0);
      // Drops the ten zeros noted while the inner run was silent.
      inner.reached.clear();
      { const QORProgressStep half(0.5); }
      // A step reaches its end when it goes out of scope, here at once, so the bar stands at half.
      EXPECT_EQ(GetProgressBar()->GetProgress(), 50);
      // Covers 50 to 100 while it lives, so tenth i of the inner run lands at 50 + 5 i: 55 for the
      // first, 100 for the last.
      const QORProgressStep rest(1);
      inner.Run();
      return 0;
    }
    Inner inner;
  };
  Outer operation;
  operation.EnableInterrupt([](int, int) { return (unsigned char)(0); });
  operation.Run();
  EXPECT_EQ(operation.inner.reached, (std::vector<double>{55, 60, 65, 70, 75, 80, 85, 90, 95, 100}));
}

TEST(Operator, RunsAndRecordsThroughItsExtension) {
  std::string calls;
  {
    // The operator takes over the extension, as the count after the block shows.
    QORVUXOperator operation(nullptr, new Extension(&calls));
    EXPECT_EQ(operation.Run(), 5);
    QORVUXStream stream(1);
    operation.WriteInput(stream);
    // The operator calls WriteInputExt, and the version of the base class goes on to WriteInput,
    // hence ext before input.
    EXPECT_EQ(calls, "run ext input ");
    EXPECT_EQ(operation.GetNumberOfReplay(), 1);
    short level, version;
    EXPECT_EQ(operation.IsRecordable(level, version), nullptr);
    EXPECT_STREQ(operation.GetOperatorId()->CastToCharPtr(), "");
  }
  EXPECT_EQ(Extension::alive, 0);

  QORVUXOperator plain;  // an operator without a run is no success
  QORError* const error = VUXTkCompatCtx::Run([&] { plain.Run(); });
  ASSERT_TRUE(error);
  error->Flush();
}

TEST(Operator, AnInterruptedRunRaises110) {
  Adder adder;
  EXPECT_EQ(adder.Run(), 3);
  EXPECT_EQ(adder.sum, 55);
  EXPECT_EQ(adder.calls, "before run after3");

  for (int stop : {1, 4}) {  // before the run, in its midst
    Adder stopped;
    asked = 0;
    stopAt = stop;
    stopped.EnableInterrupt(StopLater);
    QORError* const error = VUXTkCompatCtx::Run([&] { stopped.Run(); });
    ASSERT_TRUE(error);
    EXPECT_EQ(error->GetId(), 110);
    EXPECT_STREQ(error->GetCatalogue(), "QORMathematics");
    // One poll comes before RunOperator, so with stop 1 nothing is added. With stop 4 three more
    // polls follow, after adding 1, 2 and 3, and the last one stops at a sum of 6.
    EXPECT_EQ(stopped.sum, stop == 1 ? 0 : 1 + 2 + 3);
    error->Flush();
    // Some ten polls from -100 stay far below stopAt. The same operator must run to its end again
    // and not remember the interruption.
    asked = -100;  // from now on the same function lets it run
    EXPECT_EQ(stopped.Run(), 3);
    EXPECT_EQ(stopped.GetProgressBar()->GetProgress(), 100);
  }
}

TEST(Operator, ObserversSeeFailedRunsToo) {
  struct Observer : QORVUXRunObserver {
    std::string seen;
    void* Before(QORVUXOperator& iOperator) override { return &iOperator; }
    // Gets back as iRun what Before returned for this run. A failed run comes with its error, a
    // sound one with null and its status, so the two runs below leave "5" and "no".
    void After(QORVUXOperator& iOperator, void* iRun, int iStatus, const QORError* iError) override {
      EXPECT_EQ(iRun, &iOperator);
      seen += iError ? iError->GetShortMessage() : std::to_string(iStatus);
    }
  } observer;
  struct Failing : QORVUXOperator {
    int RunOperator() override { QORFatalErrorSimple("no", __FILE__); }
  } failing;
  std::string calls;
  QORVUXOperator sound(nullptr, new Extension(&calls));
  QORVUXRunObserver::Register(&observer);
  sound.Run();
  VUXTkCompatCtx::Run([&] { failing.Run(); })->Flush();
  // The observer is a local, so it has to be taken out before the test ends, or later runs would
  // call a dead object.
  QORVUXRunObserver::Register(nullptr);
  EXPECT_EQ(observer.seen, "5no");
}

// Version levels.

TEST(Versions, ALevelTurnsOnAllBeforeIt) {
  const short flag = 5001;
  struct Case {
    short level;
    bool isOn, isFormerOn, isNextOn;
  };
  // At level 5000 the flag 5000 is on and 5001 is still off; level 0 turns on none of the three.
  for (const Case& expected : {Case{flag, true, true, false}, Case{short(flag - 1), false, true, false},
                               Case{0, false, false, false}, Case{QORVUXVersionLevel_Newest, true, true, true}}) {
    QORSoftwareConfiguration* const configuration = GetVUXSoftwareConfiguration(expected.level);
    EXPECT_EQ(QORTopCheckRibVersion(flag, configuration), expected.isOn);
    EXPECT_EQ(QORTopCheckRibVersion(flag - 1, configuration), expected.isFormerOn);
    EXPECT_EQ(QORTopCheckRibVersion(flag + 1, configuration), expected.isNextOn);
    configuration->Release();
  }
  EXPECT_EQ(GetVUXLevel(nullptr, ""), 0);
  const QORSoftwareConfiguration newest;
  EXPECT_EQ(GetVUXLevel(&newest, "anywhere"), 32000);
}

/// The table of all levels: each higher than the one before, and only hot fixes in a range of hot fixes.
std::map<std::string, int> ReadVersionLevels() {
  std::map<std::string, int> levels;
  std::ifstream table(HALVO_SOURCES "/Kernel/Base/VersionLevels.txt");
  std::string name;
  // last moves on after the checks of a row, so each level is compared with the one before it. The
  // loop ends at the first row that does not parse.
  for (int level, last = 0; table >> level >> name; last = level) {
    EXPECT_GT(level, last) << name;
    // The check goes both ways: 5901 needs a name that starts with VUX and contains HF, and such a
    // name may not stand at 5899.
    EXPECT_EQ(level % 1000 >= 900, name.starts_with("VUX") && name.find("HF") != name.npos) << name;
    EXPECT_TRUE(levels.emplace(name, level).second) << name;
  }
  // Tells the end of the file from a row that did not parse, which would otherwise quietly cut the
  // table short.
  EXPECT_TRUE(table.eof()) << "after " << name;
  return levels;
}

/// Modules define the levels that they read; each says what it changes and has the number of the table.
TEST(Versions, ConstantsAgreeWithTheTable) {
  const std::map<std::string, int> levels = ReadVersionLevels();
  // A missing or half read table shows here at once and not as many unknown names below.
  ASSERT_GT(levels.size(), 500u);
  const std::regex definition(R"(constexpr short QORVUXVersionLevel_(\w+)\s*=\s*(\d+);)");
  int count = 0;
  for (std::filesystem::recursive_directory_iterator entry(HALVO_SOURCES), end; entry != end; ++entry) {
    const std::filesystem::path path = entry->path();
    // Keeps the walk out of build folders and hidden ones; the entry itself is still looked at.
    if (entry->is_directory() && (path.filename() == "build" || path.filename().string().starts_with(".")))
      entry.disable_recursion_pending();
    if (path.extension() != ".h" && path.extension() != ".cpp") continue;
    std::ifstream file(path);
    std::string former;
    // The step of the loop also runs on continue, so former is the line directly above in every
    // case.
    for (std::string line; std::getline(file, line); former = line) {
      std::smatch found;
      // The plain search comes first because a regular expression on each line of the whole tree
      // would be slow. Newest is left out, as it is not looked up in the table.
      if (line.find("QORVUXVersionLevel_") == line.npos || line.starts_with("//") ||
          !std::regex_search(line, found, definition) || found[1] == "Newest")
        continue;
      const auto level = levels.find(found[1]);
      ASSERT_NE(level, levels.end()) << path << ": " << line;
      EXPECT_EQ(found[2], std::to_string(level->second)) << path << ": " << line;
      // One comment may stand above several.
      EXPECT_TRUE(former.find("//") != former.npos || former.find("QORVUXVersionLevel_") != former.npos)
          << path << ": say what the level changes above\n"
          << line;
      count++;
    }
  }
  // If the pattern no longer fitted the sources, nothing would be compared and the test would pass
  // without this.
  EXPECT_GT(count, 0);
}

/// The automatic mid-surface has its levels in rows.
TEST(Versions, RowsAgreeWithTheTable) {
  const std::map<std::string, int> levels = ReadVersionLevels();
  std::ifstream file(HALVO_SOURCES "/AutoMidSurface.m/src/Ground/PilotLevels.h");
  const std::string text{std::istreambuf_iterator<char>(file), {}};
  // The raw string needs the = as delimiter, since the pattern itself contains a parenthesis
  // followed by a quote. Of each row, the second number and the name are compared with the table.
  const std::regex row(R"=(\{(\d+), (\d+), "(\w+)"\})=");
  int count = 0;
  for (std::sregex_iterator found(text.begin(), text.end(), row), end; found != end; ++found, ++count) {
    const auto level = levels.find((*found)[3]);
    ASSERT_NE(level, levels.end()) << found->str();
    EXPECT_EQ((*found)[2], std::to_string(level->second)) << found->str();
  }
  EXPECT_GT(count, 0);
}

TEST(Versions, SwitchesAreSetBackByMinusOne) {
  EXPECT_TRUE(GetWeekVersioning("Owner", 12, "Switch", 1));
  SetWeekVersioning("Owner", "Switch", 0);
  EXPECT_FALSE(GetWeekVersioning("Owner", 12, "Switch", 1));
  // The switch lasts beyond this test, so -1 also leaves things as they were for others.
  SetWeekVersioning("Owner", "Switch", -1);
  EXPECT_TRUE(GetWeekVersioning("Owner", 12, "Switch", 1));
  EXPECT_EQ(GetKYVProjectLevel(59), 3);
  EXPECT_EQ(GetKYVProjectLevel(24), 0);
}

// Threads.

TEST(Threads, AllEndAndTheFirstErrorIsRaised) {
  // Static because a local struct cannot use automatic variables of the function around it. They
  // are set again below, as statics keep their values when the test is repeated in one process.
  static std::atomic<int> running, most, ended;
  running = most = ended = 0;
  struct Work : QORVUXThread {
    int number = 0;
    int Run() override {
      const int now = ++running;
      // Raises most to now unless another thread got higher. A failed exchange loads the present
      // value into former, so the loop ends as soon as that is no longer below now.
      for (int former = most; former < now && !most.compare_exchange_weak(former, now);) {
      }
      // Four at a time, number 3 still sleeps its 20 ms while 4 to 7 pass in 2 ms each. So seven
      // fails first, and the error that is raised must go by the place in the table, not by time.
      std::this_thread::sleep_for(std::chrono::milliseconds(number == 3 ? 20 : 2));
      // Both counters change before the error is raised, so failing works count as ended too.
      running--;
      ended++;
      if (number == 3 || number == 7) QORFatalErrorSimple(number == 3 ? "three" : "seven", "");
      return 0;
    }
  } works[12];
  QORVUXThread* table[13] = {};  // the last one is null
  for (int i = 0; i < 12; i++) {
    works[i].number = i;
    table[i] = works + i;
  }
  QORError* const error = VUXTkCompatCtx::Run([&] { QORVUXThreadManager::MultiRun(table, 13, 4); });
  ASSERT_TRUE(error);
  EXPECT_STREQ(error->GetShortMessage(), "three");  // though seven failed earlier
  error->Flush();
  // A failure does not keep the remaining works from running, and the null in the table is passed
  // over.
  EXPECT_EQ(ended, 12);
  EXPECT_LE(most, 4);
  EXPECT_GE(QORVUXParallelComputing::GetNbPhysicalCores(), 1);
}

// System.

TEST(System, DebugSwitchesNeedDebug) {
  setenv("HalvoTestSwitch", "12abc", 1);
  // Without debug the switch reads as 0 although the environment has it. This has to be checked
  // before the activation below; after that the leading digits of "12abc" give 12.
  EXPECT_EQ(QORMathDebug::integerGetEnv("HalvoTestSwitch"), 0);
  EXPECT_STREQ(QORGetEnv("HalvoTestSwitch"), "12abc");
  QORVUXActivateDebug("test");
  EXPECT_EQ(QORMathDebug::integerGetEnv("HalvoTestSwitch"), 12);
  EXPECT_EQ(QORMathDebug::doubleGetEnv("HalvoNoSuchSwitch"), 0);
}

TEST(System, ReadsFilesToTheirEnd) {
  const std::string folder = testing::TempDir() + "halvo\\deep\\er";
  ASSERT_EQ(QORCreateDirectory(folder.c_str()), S_OK);
  const std::string path = folder + "\\file.txt";
  {
    // The block closes the output before the file is read, so that nothing is left in a buffer.
    QORVUXOutput file(path.c_str(), 2);
    file << "0123456789";
  }
  QORFile* file = nullptr;
  ASSERT_EQ(QORFOpen(path.c_str(), "r", file), S_OK);
  size_t size = 0, count = 0;
  EXPECT_EQ(QORFSize(file, size), S_OK);
  EXPECT_EQ(size, 10u);
  std::string text;
  // Goes on while QORFEof answers 1. Ten bytes in parts of 4 come as 4, 4 and 2, and count keeps
  // old bytes of the last part out of the text.
  for (char part[4]; QORFEof(file) == 1; text.append(part, count)) ASSERT_EQ(QORFRead(file, part, 4, count), S_OK);
  EXPECT_EQ(text, "0123456789");
  QORFClose(file);
  // file still points to what was closed above, so a failed open has to set it to null.
  EXPECT_LT(QORFOpen(folder.c_str(), "r", file), 0);
  EXPECT_EQ(file, nullptr);
  EXPECT_LT(_QORFileAccess("/no/such/file", 0), 0);
  std::filesystem::remove_all(testing::TempDir() + "halvo");
}
