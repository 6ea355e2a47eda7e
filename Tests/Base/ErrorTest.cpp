#include <gtest/gtest.h>

#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cmath>
#include <csignal>
#include <stdexcept>
#include <thread>

#include "Base/Diagnosis.h"
#include "Base/ParallelFor.h"
#include "Support/Faults/Faults.h"

// For the address sanitizer: it would end the program at a request that no machine can fulfil, and count what OCCT
// leaves behind when it jumps out of a crash.
extern "C" QORExport const char* __asan_default_options() { return "allocator_may_return_null=1"; }
extern "C" QORExport const char* __lsan_default_suppressions() { return "leak:libTKernel"; }

TEST(Error, PassesFromOneLibraryToAnother) {
  try {
    CauseFault(Fault::OwnError);
    FAIL();
  } catch (QORError* error) {
    EXPECT_TRUE(error->IsAKindOf(QORTopOpInError::ClassName()));
    EXPECT_TRUE(error->IsAKindOf("QORVUXInputError"));
    EXPECT_FALSE(error->IsAKindOf("QORVUXInternalError"));
    EXPECT_EQ(error->GetId(), 42);
    EXPECT_STREQ(error->GetFile(), "Place");
    EXPECT_EQ(error->GetLine(), 7);

    // Raised again it stays the same.
    EXPECT_EQ(VUXTkCompatCtx::Run([error] { QORError::Throw(error, "Other.cpp", 1); }), error);
    EXPECT_EQ(error->GetLine(), 7);
    error->Flush();
  }
}

TEST(Error, ForeignFailuresBecomeErrors) {
  struct Case {
    Fault fault;
    int id;
    bool isSoft;
    const char* text;
  };
  for (const Case& expected :
       {Case{Fault::OcctFailure, 0, true, "no surface"}, Case{Fault::OcctOutOfMemory, 111, false, ""},
        Case{Fault::BadAlloc, 111, false, ""}, Case{Fault::SegmentationFault, 0, false, "SIGSEGV"},
        Case{Fault::EndlessRecursion, 0, false, "SIGSEGV"},
        // OCCT hands these over as failures; the run that counts mishaps knows better.
        Case{Fault::ThreadCrash, 0, true, "SIGSEGV"}, Case{Fault::ThreadRecursion, 0, true, "SIGSEGV"}}) {
    // Twice: the first one must leave nothing behind that stops the second.
    for (int turn = 0; turn < 2; turn++) {
      QORError* const error = VUXTkCompatCtx::Run([&] { CauseFault(expected.fault); });
      ASSERT_TRUE(error);
      EXPECT_EQ(error->GetId(), expected.id);
      EXPECT_EQ(error->IsSoft(), expected.isSoft);
      EXPECT_NE(std::string(error->GetShortMessage()).find(expected.text), std::string::npos)
          << error->GetShortMessage();
      error->Flush();
    }
  }
  EXPECT_THROW(VUXTkCompatCtx::Run([] { CauseFault(Fault::StandardException); }), std::runtime_error);
  EXPECT_EQ(VUXTkCompatCtx::Run([] {}), nullptr);
  EXPECT_EQ(VUXTkCompatCtx::Current(), nullptr);
}

TEST(Error, InfinityIsNoCrashAfterADivisionThatWasOne) {
  QORError* const error = VUXTkCompatCtx::Run([] { CauseFault(Fault::IntegerDivision); });
  ASSERT_TRUE(error);
  EXPECT_NE(std::string(error->GetShortMessage()).find("SIGFPE"), std::string::npos);
  error->Flush();
  const volatile double zero = 0;
  EXPECT_EQ(1 / zero, HUGE_VAL);
}

TEST(Error, AFailureOfGeometryIsCaughtRoundAParallelLoopToo) {
  EXPECT_EQ(VUXTkCompatCtx::Run([] { CauseFault(Fault::OcctCaughtFailure); }), nullptr);
}

TEST(Error, NobodyGoesOnWithWhatALoopLeftHalfDone) {
  // One turn of the outer loop fails: that ends the loops within the others, too.
  std::atomic<int> halfDone = 0;
  for (int round = 0; round < 20; round++) {
    const auto error = QORTry([&] {
      QORParallelFor(0, 8, [&](size_t i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        if (i == 5) CauseFault(Fault::OcctFailure);
        std::atomic<int> turns = 0;
        QORParallelFor(0, 64, [&](size_t) {
          std::this_thread::sleep_for(std::chrono::microseconds(100));
          ++turns;
        });
        halfDone += turns < 64;
      });
    });
    ASSERT_TRUE(error);  // the failure, not the end of the others
    EXPECT_NE(std::string(error->GetShortMessage()).find("no surface"), std::string::npos);
  }
  EXPECT_EQ(halfDone, 0);
}

TEST(Error, AFailedAllocationIsNoticedOnTheThreadsOfOcct) {
  const unsigned before = VUXTkCompatCtx::CountMishaps();
  EXPECT_EQ(VUXTkCompatCtx::Run([] { CauseFault(Fault::ThreadNoMemory); }), nullptr);
  const unsigned after = VUXTkCompatCtx::CountMishaps();
  EXPECT_GT(after, before);
  EXPECT_EQ(VUXTkCompatCtx::Run([] {}), nullptr);
  EXPECT_EQ(VUXTkCompatCtx::CountMishaps(), after);  // counted once
}

TEST(Error, AFailedAllocationIsNoticedWhereThreadsStart) {
  const unsigned before = VUXTkCompatCtx::CountMishaps();
  errno = ENOMEM;  // as it leaves the mark, also where an algorithm makes light of it
  QORParallelFor(0, 2, [](size_t) {});
  EXPECT_EQ(VUXTkCompatCtx::CountMishaps(), before + 1);
}

#ifndef __SANITIZE_ADDRESS__  // which reserves more addresses than the limit allows
/// Number of the error that comes when the last small piece of memory is gone.
static int ExhaustMemory() {
  const rlimit limit{200 << 20, 200 << 20};
  setrlimit(RLIMIT_AS, &limit);
  struct Link {
    Link* next;
    char rest[24];
  };
  Link* chain = nullptr;
  return VUXTkCompatCtx::Run([&] {
           for (;;) chain = new Link{chain, {}};
         })
      ->GetId();
}

TEST(ErrorDeathTest, ExhaustedMemoryIsAnErrorToo) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(_exit(ExhaustMemory()), testing::ExitedWithCode(111), "");
}
#endif

TEST(Error, GuardsNest) {
  bool reached = false;
  QORError* const outer = VUXTkCompatCtx::Run([&] {
    QORError* const inner = VUXTkCompatCtx::Run([] { CauseFault(Fault::OwnError); });
    reached = inner;
    QORError::Throw(inner);
  });
  EXPECT_TRUE(reached);
  ASSERT_TRUE(outer);
  outer->Flush();
}

/// OCCT's handlers would end the process by exit(1). The application's own must get the crash.
TEST(ErrorDeathTest, ACrashOutsideOcctGoesWhereItWentBefore) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(
      {
        std::signal(SIGSEGV, [](int) { _exit(77); });
        CauseFault(Fault::UncaughtCrash);
      },
      testing::ExitedWithCode(77), "");
}

TEST(Error, TheNumberIsAtTheEndOfTheKey) {
  struct Case {
    const char* key;
    int number, id;
  };
  for (const Case& expected :
       {Case{"MathInteruptedOperator_ERR_110", 5, 110}, Case{"TopOpInNull", 5, 5}, Case{"Level2Check", 7, 7},
        Case{"", 3, 3}, Case{"8562", 0, 8562}, Case{"TooLong_99999999999", 4, 4}}) {
    const QORTopOpIntError error(expected.number, expected.key, "QORTopologicalOperators");
    EXPECT_EQ(error.GetId(), expected.id) << expected.key;
  }
  QORError* const interruption = QORVUXInterruptCreation("Somewhere.cpp", 9);
  EXPECT_EQ(interruption->GetId(), 110);
  EXPECT_FALSE(interruption->IsSoft());
  EXPECT_STREQ(interruption->GetFile(), "Somewhere");
  interruption->Flush();

  // The digits of a condition are no number: "== 110" is no interruption.
  QORError* const fatal = VUXTkCompatCtx::Run([] { QORFatalErrorSimple("size == 110", "Here.cpp"); });
  ASSERT_TRUE(fatal);
  EXPECT_EQ(fatal->GetId(), 0);
  EXPECT_TRUE(fatal->IsSoft());
  EXPECT_STREQ(fatal->GetShortMessage(), "size == 110");
  fatal->Flush();
}

TEST(Error, TheReturnManagerRaisesTheFirstOne) {
  auto* const first = new QORTopOpIntError(1, "First", "");
  QORError* const raised = VUXTkCompatCtx::Run([&] {
    QORReturnManager manager;
    manager.SetError(first);
    manager.SetError(new QORTopOpIntError(2, "Second", ""));
    manager.SetErrorForNullPointer();
    EXPECT_TRUE(manager.HasError());
    manager.Leave();
  });
  EXPECT_EQ(raised, first);
  raised->Flush();

  QORReturnManager left;  // without Leave nothing is raised
  left.SetErrorForNullPointer();
}

TEST(Diagnosis, GoesFromHandToHandWithItsReferences) {
  QORSetMessageText("Tests", "Gap", "Gap of /p1 mm, /p2 at /p10");
  auto* const diagnosis = new QORVUXDiagnosis("Gap", "Tests");
  diagnosis->SetRequestParameter(1, "0.5");
  diagnosis->SetRequestParameter(10, "the end");
  EXPECT_EQ(diagnosis->GetMessageText(), "Gap of 0.5 mm,  at the end");
  EXPECT_EQ(QORUnicodeString("Unknown", "Tests"), "Unknown");

  diagnosis->AddRef();  // 2: this test, and the list that the error takes over
  QORListPtrQORVUXDiagnosis given, taken;
  given.Append(diagnosis);
  auto* const error = new QORTopOpInError("Warning", "Tests");
  error->SetDiagnosisList(given);
  error->GetDiagnosisList(taken);  // 3
  error->SetDiagnosisList(taken);  // the former list goes: 2
  auto* const copy = QORPGMErrorStreamTools::CopyTopOpInError(error);
  error->Flush();  // 1
  EXPECT_EQ(diagnosis->AddRef(), 2u);
  diagnosis->Release();
  diagnosis->Release();

  taken.RemoveAll();
  copy->GetDiagnosisList(taken);
  ASSERT_EQ(taken.Size(), 1);
  EXPECT_NE(taken[1], diagnosis);
  EXPECT_EQ(taken[1]->GetMessageText(), "Gap of 0.5 mm,  at the end");
  taken[1]->Release();
  copy->Flush();
}
