// Records cases anew: halvo-record-cases folder [names, preset: all]. Cases that other programs recorded stay as they
// are.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>

#include "Base/Error.h"
#include "Geometry/Factory.h"
#include "Harness/Record.h"
#include "Support/RecordedCase.h"

// Returns 2 for a wrong call and 1 as soon as a case fails; the cases after that one are then not
// recorded.
int main(int count, char** arguments) {
  if (count < 2 || *arguments[1] == '-') {  // what is overwritten must be named
    std::fprintf(stderr, "usage: halvo-record-cases folder [names of cases; all of them else]\n");
    return 2;
  }
  const std::string folder = arguments[1];
  for (const RecordedCase* one : RecordedCase::All()) {
    // Names must match exactly. Without names no case is passed over.
    if (count > 2 &&
        !std::count_if(arguments + 2, arguments + count, [&](char* name) { return !std::strcmp(name, one->name); }))
      continue;
    QORGeoFactory factory;
    QORVUXJournalList journal;
    // Declared after the factory and the journal it works with, so that it is destroyed before
    // them.
    std::unique_ptr<QORTopOperator> operation;
    QORError* const error = VUXTkCompatCtx::Run([&] {
      // Building the operator can raise an error too, so it happens inside the guarded call.
      operation.reset(one->make(&factory, QORTopData(nullptr, &journal)));
      QORVUXReplayRecord::Run(*operation, (folder + "/" + one->name + ".case").c_str());
    });
    if (error) {
      std::fprintf(stderr, "%s: %s\n", one->name, error->GetMessageText().CastToCharPtr());
      error->Flush();
      return 1;
    }
  }
}
