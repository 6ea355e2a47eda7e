#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <thread>

#include "Base/Error.h"
#include "Support/Operators/Workers.h"

namespace {

using Workers::Answer;

std::vector<std::string> StatesOf(const std::vector<Answer>& iAnswers) {
  std::vector<std::string> states;
  for (const Answer& answer : iAnswers) states.push_back(answer.state);
  return states;
}

// One failing task costs no other, and answers come in the order of the tasks.
TEST(WorkerPool, AnswersEachTaskInItsPlace) {
  const std::vector<Answer> answers = Workers::RoundBoxes({1, 0, 2, 100, 3});
  EXPECT_EQ(StatesOf(answers), (std::vector<std::string>{"done", "failed", "done", "failed", "done"}));
  for (const int i : {0, 2, 4}) {
    // The strip and the four faces that it cuts; those came back as the caller's own cells.
    EXPECT_EQ(answers[i].newFaces, 5);
    EXPECT_EQ(answers[i].ownFaces, 4);
  }
}

TEST(WorkerPool, LivesOnWhenWorkersAreKilled) {
  Workers::RoundBoxes({1});
  const std::vector<int> before = Workers::Processes();
  ASSERT_FALSE(before.empty());
  for (const int process : before) kill(process, SIGKILL);
  for (const int process : before) {
    siginfo_t end;
    ASSERT_EQ(waitid(P_PID, id_t(process), &end, WEXITED | WNOWAIT), 0);
  }
  EXPECT_EQ(StatesOf(Workers::RoundBoxes({1, 2})), (std::vector<std::string>{"done", "done"}));
}

// The process that makes the workers answers nobody then: a new one takes its place at once.
TEST(WorkerPool, LivesOnWhenTheFirstProcessIsStopped) {
  Workers::RoundBoxes({1});
  std::vector<int> processes = Workers::Processes();
  std::ranges::sort(processes);
  ASSERT_GE(processes.size(), 2u);
  kill(processes[0], SIGSTOP);
  for (size_t i = 1; i < processes.size(); i++) kill(processes[i], SIGKILL);
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(StatesOf(Workers::RoundBoxes({1})), std::vector<std::string>{"done"});
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));  // on a busy machine, too
}

// What befalls a worker from outside is no answer about the task.
TEST(WorkerPool, LostTasksAreCarriedOutAgainThenRaised) {
  int kills = 1;
  const auto killAll = [&] {
    for (const int process : kills-- > 0 ? Workers::Processes() : std::vector<int>()) kill(process, SIGKILL);
    return false;
  };
  EXPECT_EQ(StatesOf(Workers::RoundBoxes({1, 0, 2}, {.interrupted = killAll})),
            (std::vector<std::string>{"done", "failed", "done"}));
  kills = 1000;
  const std::unique_ptr<QORError> error(
      VUXTkCompatCtx::Run([&] { Workers::RoundBoxes({1}, {.interrupted = killAll}); }));
  ASSERT_TRUE(error);
  EXPECT_FALSE(error->IsSoft());  // nobody may take it for "not possible"
}

// It would crash again, and who waits for it must know how much work it has taken.
TEST(WorkerPool, CrashesOfTheTaskAreAnswers) {
  const Answer crash = Workers::Crash();
  EXPECT_EQ(crash.state, "crashed");
#ifndef __SANITIZE_ADDRESS__  // which takes the calls for memory by which work is counted
  EXPECT_GT(crash.work, 0);
#endif
  EXPECT_EQ(StatesOf(Workers::RoundBoxes({1})), std::vector<std::string>{"done"});
}

// What an algorithm answers after one of its allocations has failed says nothing about the task.
TEST(WorkerPool, OnlyAllocationsThatFailMakeAnAnswerWorthless) {
  EXPECT_EQ(Workers::FailAfterAllocations(true), "failed");
  EXPECT_EQ(Workers::FailAfterAllocations(false), "crashed");  // twice
}

TEST(WorkerPool, ExceptionsCostNoWorker) {
  struct OfTheCaller {};
  for (int i = 0; i < 4 * int(std::thread::hardware_concurrency()); i++)
    EXPECT_THROW(
        Workers::RoundBoxes({1, 2}, {.interrupted = []() -> bool { throw OfTheCaller(); }, .meanwhile = i % 2 == 0}),
        OfTheCaller);
  EXPECT_EQ(StatesOf(Workers::RoundBoxes({1})), std::vector<std::string>{"done"});
}

// A forked process and its parent would get each other's answers if they shared the workers.
TEST(WorkerPool, ForkedProcessesHaveTheirOwnWorkers) {
  Workers::RoundBoxes({1});
  const std::vector<int> before = Workers::Processes();
  const pid_t child = fork();
  if (!child) {
    bool good = Workers::Processes().empty();
    for (int i = 0; i < 3; i++)
      good &= StatesOf(Workers::RoundBoxes({1, 0})) == std::vector<std::string>{"done", "failed"};
    _exit(good ? 0 : 1);
  }
  for (int i = 0; i < 3; i++)
    EXPECT_EQ(StatesOf(Workers::RoundBoxes({0, 1})), (std::vector<std::string>{"failed", "done"}));
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  for (const int process : before) EXPECT_EQ(kill(process, 0), 0);
}

TEST(WorkerPool, EndsTasksThatUseUpTheirTime) {
  EXPECT_EQ(StatesOf(Workers::RoundBoxes({1}, {.cpuSeconds = 1e-5})), std::vector<std::string>{"too slow"});
  EXPECT_EQ(StatesOf(Workers::RoundBoxes({1})), std::vector<std::string>{"done"});
}

// So a refusal tells the faces at fault, also when there was no time to try everything.
TEST(WorkerPool, KeepsWhatWasFoundInTime) {
  EXPECT_EQ(Workers::FoundInTime(), 7);
  EXPECT_EQ(StatesOf(Workers::RoundBoxes({1})), std::vector<std::string>{"done"});
}

// A limit must not let through today what it ended yesterday on a busier machine.
TEST(WorkerPool, CountsTheSameWorkForTheSameTask) {
  for (int i = 0; i < 3; i++) Workers::RoundBoxes({1});  // a worker's first tasks take more
  const double work = Workers::RoundBoxes({1})[0].work;
  EXPECT_GT(work, 1e-4);
  for (int i = 0; i < 10; i++) EXPECT_NEAR(Workers::RoundBoxes({1})[0].work / work, 1, 0.05);
}

TEST(WorkerPool, TellsWhatBecameOfErrands) {
  const std::vector<Answer> answers = Workers::RoundBoxes({1, 0, 2, 100}, {.meanwhile = true});
  EXPECT_EQ(StatesOf(answers), (std::vector<std::string>{"done", "failed", "done", "failed"}));
  for (const int i : {0, 2}) {
    EXPECT_EQ(answers[i].newFaces, 5);
    EXPECT_EQ(answers[i].ownFaces, 4);
  }
  EXPECT_EQ(StatesOf(Workers::RoundBoxes({1}, {.cpuSeconds = 1e-5, .meanwhile = true})),
            std::vector<std::string>{"too slow"});
}

// What is kept depends on the order of the tasks, not on who was quicker.
TEST(WorkerPool, StopsWhereItIsEnough) {
  for (int i = 0; i < 5; i++)
    EXPECT_EQ(StatesOf(Workers::RoundBoxes({0, 1, 2, 3}, {.enough = 2})),
              (std::vector<std::string>{"failed", "done", "done", "not needed"}));
}

TEST(WorkerPool, EndsAllWhenInterrupted) {
  EXPECT_EQ(StatesOf(Workers::RoundBoxes({1, 2}, {.interrupted = [] { return true; }})),
            (std::vector<std::string>{"interrupted", "interrupted"}));
}

// CTest also runs it with a relative path to the libraries.
TEST(WorkerPool, IsFoundAfterTheHostWentElsewhere) {
  const std::filesystem::path former = std::filesystem::current_path();
  std::filesystem::current_path("/");
  EXPECT_EQ(StatesOf(Workers::RoundBoxes({1})), std::vector<std::string>{"done"});
  std::filesystem::current_path(former);
}

}  // namespace
