/*
 * Checks the debug switches that are read from the environment, the timing of nested calls and the
 * silencing of output. The switches take effect in Init, so a test first sets its variable and
 * activates debug mode, then calls Init, and after that opens and closes calls by name. What is
 * printed goes to a text that replaces the current output for the length of the test. All of this
 * is state of the whole process, which is why the helpers undo their changes when they are
 * destroyed.
 */
#include "AutoBase/Debug.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "Base/System.h"
#include "Base/Trace.h"

namespace {

/// A switch of the environment, for as long as it lives. Later tests run without it.
struct Variable {
  const char* name;
  // The pointer is kept, not the characters, so the name must outlive the object; the tests pass
  // literals. The last argument of setenv replaces a value that is already there.
  Variable(const char* iName, const char* iValue) : name(iName) { setenv(iName, iValue, 1); }
  ~Variable() {
    unsetenv(name);
    // Init has to come after unsetenv, as it is what reads the environment again.
    QORAUTOOPDEBUG::Init();
  }
};

/// Catches what goes to the trace.
struct Catcher {
  QORVUXOutput text{QORUnicodeString(""), 3};
  // Members are initialised in the order of their declaration, so the text exists before it
  // becomes the current output. The destructor puts the former output back before the text goes.
  QORVUXOutput* former = QORVUXOutput::SetCurrent(&text);
  ~Catcher() { QORVUXOutput::SetCurrent(former); }
};

}  // namespace

TEST(Debug, SwitchesNeedDebugMode) {
  const Variable coupling("QORAutoFilletCoupling", "1");
  // Debug mode may already be on in this process, and then this half cannot be checked.
  if (!QORVUXDebugAvailable()) {
    QORAUTOOPDEBUG::Init();
    EXPECT_FALSE(QORAUTOOPDEBUG::IsCldMatchingDebugEnabled());
  }
  QORVUXActivateDebug("test");
  EXPECT_FALSE(QORAUTOOPDEBUG::IsCldMatchingDebugEnabled()) << "read by Init only";
  QORAUTOOPDEBUG::Init();
  EXPECT_TRUE(QORAUTOOPDEBUG::IsCldMatchingDebugEnabled());
  EXPECT_TRUE(QORAUTOOPDEBUG::IsNoCleanNewerUnusedEnabled());
  EXPECT_FALSE(QORAUTOOPDEBUG::IsNoCleanDebugEnabled());
  EXPECT_FALSE(QORAUTOOPDEBUG::IsBuildOnlyMinimalZonesActivated());
}

TEST(Debug, CountsCallsInsideCalls) {
  const Variable performance("QORAutoBasePerfo", "1");
  QORVUXActivateDebug("test");
  // Declared after the variable and so destroyed before it: the former output is back when Init
  // runs for the last time.
  const Catcher caught;
  QORAUTOOPDEBUG::Init();
  // An end without a start must do no harm to the counts that follow.
  QORAUTOOPDEBUG::EndCallOperator("nothing is open");
  QORAUTOOPDEBUG::CallOperator("outer");
  for (int i = 0; i < 2; i++) {
    QORAUTOOPDEBUG::CallOperator("inner");
    // Being volatile, the sum keeps the compiler from dropping the loop, which has to use
    // measurable CPU time.
    volatile double sum = 0;
    for (int k = 0; k < 10000000; k++) sum = sum + k;
    QORAUTOOPDEBUG::EndCallOperator("inner");
  }
  QORAUTOOPDEBUG::EndCallOperator("outer");
  QORAUTOOPDEBUG::Clean();
  const std::string text = caught.text.Get();
  EXPECT_NE(text.find("outer : number of calls = 1, cumulated CPU time = "), std::string::npos) << text;
  const size_t inner = text.find("inner : number of calls = 2, cumulated CPU time = ");
  ASSERT_NE(inner, std::string::npos) << text;
  // Reads the number behind the first "time = " from the given place on; 7 is the length of that
  // label.
  auto timeAt = [&](size_t at) { return std::stod(text.substr(text.find("time = ", at) + 7)); };
  // Outer encloses both inner calls, so this holds only if their time is not charged to it as
  // well.
  EXPECT_GT(timeAt(inner), 5 * timeAt(text.find("outer"))) << "the inner calls did all the work";
}

TEST(Debug, OutputComesBackAfterNestedCalls) {
  const Variable noSpam("QORAutoFilletNoSpam", "1");
  QORVUXActivateDebug("test");
  const Catcher caught;
  QORAUTOOPDEBUG::Init();
  QORVUXOutput& out = QORVUXOutput::GetOut();
  QORAUTOOPDEBUG::CallOperator("outer");
  QORAUTOOPDEBUG::CallOperator("inner");
  out << "a";
  QORAUTOOPDEBUG::EndCallOperator("inner");
  // Still silent, because outer is open: the end of an inner call must not bring the output back.
  // Only "c", written with no call open, and "d", in a call opened with 1, arrive.
  out << "b";
  QORAUTOOPDEBUG::EndCallOperator("outer");
  out << "c";
  QORAUTOOPDEBUG::CallOperator("loud", 1);
  out << "d";
  QORAUTOOPDEBUG::EndCallOperator("loud");
  EXPECT_STREQ(caught.text.Get(), "cd");
}
