#pragma once
#include <memory>
#include <typeindex>

#include "Base/Export.h"

/// From here on this thread works for a run of an operator: for the one that it is in, or a new one. Answers the former
/// run, for QOREndRun.
QORExport unsigned QORBeginRun();
QORExport void QOREndRun(unsigned iFormer);

/// What this thread has found out and will need again in the same run. It goes when the run ends: programs that work
/// for days have more to do with their memory.
QORExport std::shared_ptr<void>& QORKeptForRun(std::type_index iKind);
template <class Kept>
Kept& QORKeptForRun() {
  std::shared_ptr<void>& kept = QORKeptForRun(typeid(Kept));
  if (!kept) kept = std::make_shared<Kept>();
  return *static_cast<Kept*>(kept.get());
}

/// What all threads of a run know.
QORExport void* QORSharedInRun(std::type_index iKind, std::shared_ptr<void> (*iMake)());
template <class Shared>
Shared& QORSharedInRun() {
  const auto make = []() -> std::shared_ptr<void> { return std::make_shared<Shared>(); };
  return *static_cast<Shared*>(QORSharedInRun(typeid(Shared), make));
}
