#pragma once
// What a run prints while a variable asks for it:
//
//   const Ledger ledger("QORAutoDraftLedger", *draft);  // runs it
//   EXPECT_EQ(ledger.Count(": inclined\n"), 4) << ledger.told;
#include <cstdlib>
#include <initializer_list>
#include <string>
#include <utility>
#include <vector>

#include "Base/Error.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Topology/Operator.h"

/// How often some words come in a text.
inline int CountWords(const std::string& iText, const std::string& iWords) {
  int times = 0;
  for (size_t at = iText.find(iWords); at != std::string::npos; at = iText.find(iWords, at + 1)) times++;
  return times;
}

/// Variables for developers that are set while this lasts, and debug mode with them:
/// const Wishes wishes{{"QORVUXDebug", "2"}};
class Wishes {
 public:
  Wishes(std::initializer_list<std::pair<const char*, const char*>> iValues) : _values(iValues) {
    _output = QORVUXOutput::SetCurrent(nullptr);
    QORVUXOutput::SetCurrent(_output);
    QORVUXActivateDebug(nullptr);  // else they mean nothing
    for (const auto& [name, value] : _values) setenv(name, value, 1);
  }
  ~Wishes() {
    for (const auto& [name, value] : _values) unsetenv(name);
    if (_wasOn) return;
    QORVUXDeactivateDebug();  // what runs later in this process must not see it
    QORVUXOutput::SetCurrent(_output);
  }
  Wishes(const Wishes&) = delete;

 private:
  const std::vector<std::pair<const char*, const char*>> _values;
  const bool _wasOn = QORVUXDebugAvailable();
  QORVUXOutput* _output;  // where text went before
};

class Ledger {
 public:
  /// Nothing is told where the run fails.
  Ledger(const char* iVariable, QORTopOperator& ioOperator) {
    const Wishes wish{{iVariable, "1"}};
    QORVUXOutput output("", 3);
    QORVUXOutput* const before = QORVUXOutput::SetCurrent(&output);
    const auto error = QORTry([&] { ioOperator.Run(); });
    QORVUXOutput::SetCurrent(before);
    if (!error) told = output.Get();
  }
  int Count(const std::string& iWords) const { return CountWords(told, iWords); }
  std::string told;
};
