#pragma once
// What a run prints while a variable asks for it:
//
//   const Ledger ledger("QORAutoDraftLedger", *draft);  // runs it
//   EXPECT_EQ(ledger.Count(": inclined\n"), 4) << ledger.told;
#include <cstdlib>
#include <string>

#include "Base/Error.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Topology/Operator.h"

class Ledger {
 public:
  /// Nothing is told where the run fails.
  Ledger(const char* iVariable, QORTopOperator& ioOperator) {
    QORVUXActivateDebug(nullptr);  // else the variable means nothing
    setenv(iVariable, "1", 1);
    QORVUXOutput output("", 3);
    QORVUXOutput* const before = QORVUXOutput::SetCurrent(&output);
    const auto error = QORTry([&] { ioOperator.Run(); });
    QORVUXOutput::SetCurrent(before);
    unsetenv(iVariable);
    if (!error) told = output.Get();
  }
  /// How often some words come.
  int Count(const std::string& iWords) const {
    int times = 0;
    for (size_t at = told.find(iWords); at != std::string::npos; at = told.find(iWords, at + 1)) times++;
    return times;
  }
  std::string told;
};
