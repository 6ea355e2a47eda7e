/*
 * Reads the debug switches, measures the CPU time of operators and mutes their traces. Init
 * refreshes the switches, which all threads share, and resets the measurements, which each thread
 * keeps for itself. CallOperator and EndCallOperator then work as brackets that may nest, with a
 * stack for the open calls and another for the muted outputs. Clean writes the totals when
 * performance is measured, so it belongs at the end of the run, on the thread that called Init.
 */
#include "AutoBase/Debug.h"

#include <atomic>
#include <string>
#include <vector>

#include "Base/System.h"
#include "Base/Trace.h"

namespace {

// Without a trace description the switch is read as an environment variable; with one, its value
// is the level of the trace.
struct SwitchName {
  const char* variable;
  const char* trace = nullptr;  // description, of those that are traces of the kernel
};

// In the order of QORAUTOOPDEBUG::Switch.
constexpr SwitchName kNames[] = {
    {"QORAutoFilletCoupling"},
    {"QORAutoFilletNoClean"},
    {"QORAutoFilletConstructionBody"},
    {"QORAutoBaseFrontier"},
    {"QORAutoFilletDumpZones"},
    {"QORAutoFilletReconvergence"},
    {"QORAutoFilletJournal"},
    {"QORAutoFilletGroupSurfaces"},
    {"QORAutoFilletNoCleanNewerUnused"},
    {"QORAutoFilletInputBody"},
    {"QORAutoFilletEnableSweep"},
    {"QORAutoFilletEnableTurningBackEdge"},
    {"QORAutoFilletRelimitFreeFilletByInputBody"},
    {"QORAutoFilletDisableFillet"},
    {"QORAutoFilletDisableBlend"},
    {"QORAutoFilletDisablePowerFill"},
    {"QORAutoFilletDisableSphere"},
    {"QORAutoFilletDisableMultiCv"},
    {"QORAutoFilletNoRadiusLimit"},
    {"QORAutoFilletShow"},
    {"QORAutoFilletNoSewing"},
    {"QORAutoFilletDumpPreview"},
    {"QORAutoFilletDisableKeepFaceLimitation"},
    {"QORAutoFilletG1ByG1Extrapolation"},
    {"QORAutoFilletGeomFe"},
    {"QORAutoFilletBreakTracks"},
    {"QORAutoFilletExtractCouple"},
    {"QORWallThicknessWithTritangency"},
    {"QORAutoFilletNoSpam"},
    {"QORAutoBasePerfo"},
    {"QORAutoFilletUltimateBackup"},
    {"QORAutoFilletNoTightWall"},
    {"QORAutoFilletMultiThread"},
    {"QORAutoFilletHighCurvatureFailure"},
    {"QORFilletAssistantGenerateHTML"},
    {"QORAutoFilletRemoveInternalLoops"},
    {"QORAutoFilletOnlyOneAutoFillet"},
    {"QORAutoFilletShowEdgesBetweenTwoSmoothSkins"},
    {"QORAutoMidSurfaceBuildOnlyMinimalZones"},
    {"QORPOLYFRTR", "Autofillet polyline frontier"},
    {"QORAFCOUPLING", "View autofillet coupling"},
    {"QORAFSHOW", "Show autofillet zones"},
    {"QORAFCTRBODY", "View autofillet construction body"},
    {"QORAFSURFCREAT", "Autofillet surface creation debug"},
    {"QORAFNOSEW", "Autofillet surface creation debug"},
    {"QORADSHRFPOL", "Autodraft ref polyhedron debug"},
    {"QORAMSBUILDONLYMZ", "Build only minimal zones"},
};

// Runs on several threads read and refresh them.
std::atomic<int> values[std::size(kNames)];
thread_local bool firstFilletThrows = false;  // for this thread's run alone

struct Account {
  std::string name;
  double cpu = 0;  // milliseconds
  int calls = 0;
};

/// What a thread has measured since its last Init.
struct Accounts {
  std::vector<Account> operators;    // in the order of their first calls
  // Holds positions in operators and not pointers, which would dangle when that vector grows.
  std::vector<size_t> open;          // calls under way, the innermost last
  std::vector<QORVUXOutput*> muted;  // where traces went before each muting
  QORTimer call, total;

  /// Adds what has passed since the last change to the innermost call.
  void Settle() {
    call.Stop();
    if (!open.empty()) operators[open.back()].cpu += call.GetCPU();
    call.Reset();
    call.Start();
  }
};
thread_local Accounts accounts;

}  // namespace

bool QORAUTOOPDEBUG::IsOn(Switch iSwitch) {
  // Checks the number of names only; their order against the enumeration has to be kept by hand.
  static_assert(std::size(kNames) == NbSwitches);
  // Relaxed order is enough because a switch is a value by itself and announces no other data.
  return values[iSwitch].load(std::memory_order_relaxed) != 0;
}

bool QORAUTOOPDEBUG::IsFilletFirstFilletThrowEnabled() { return firstFilletThrows; }
void QORAUTOOPDEBUG::SetFilletFirstFilletThrow(bool iOn) { firstFilletThrows = iOn; }

void QORAUTOOPDEBUG::Init() {
  for (size_t i = 0; i < std::size(kNames); i++) {
    const SwitchName& name = kNames[i];
    values[i] = name.trace ? CreateTrace(name.variable, name.trace, 0, "STDERR", 1024)->GetLevel()
                           : QORMathDebug::integerGetEnv(name.variable);
  }
  while (!accounts.muted.empty()) RestoreVuxout();  // of a run that an error has ended
  // Must follow the loop above: clearing the accounts first would lose the outputs still to be
  // restored.
  accounts = Accounts();
  if (IsPerfoEnabled()) accounts.total.Start();
}

void QORAUTOOPDEBUG::Clean() {
  if (IsPerfoEnabled()) DisplayOperatorsCumulatedCPU(QORVUXOutput::GetOut());
}

// ------------------------------------------------------------------ times

void QORAUTOOPDEBUG::CallOperator(const char* iName, int iKeepOutput) {
  // Done whether or not times are measured, since EndCallOperator restores the output in both
  // cases.
  DisableVuxout(iKeepOutput);
  if (!IsPerfoEnabled()) return;
  // The time so far belongs to the caller, so it is settled before the new call is opened.
  accounts.Settle();
  size_t rank = 0;
  while (rank < accounts.operators.size() && accounts.operators[rank].name != iName) rank++;
  // Names are compared by content, and repeated calls of one operator share an account.
  if (rank == accounts.operators.size()) accounts.operators.push_back({iName});
  accounts.open.push_back(rank);
}

// Ignores the name and closes the innermost call, so each call must be ended in reverse order of
// opening.
void QORAUTOOPDEBUG::EndCallOperator(const char*) {
  if (IsPerfoEnabled() && !accounts.open.empty()) {
    // Must come before the call leaves the stack, or its last stretch would be charged to the
    // caller.
    accounts.Settle();
    accounts.operators[accounts.open.back()].calls++;
    accounts.open.pop_back();
  }
  RestoreVuxout();
}

void QORAUTOOPDEBUG::DisplayOperatorsCumulatedCPU(QORVUXOutput& ioOut) {
  if (!IsPerfoEnabled()) return;
  accounts.total.Stop();
  const double total = accounts.total.GetCPU();
  // A total of zero gives 0 % for each operator and leaves the general code at 100 %.
  auto percentOf = [total](double cpu) { return total > 0 ? cpu * 100 / total : 0; };
  ioOut << "\nTOTAL TIME : " << total << " ms\nNB OF CALLS, CUMULATED CPU TIME / OPERATOR\n";
  double rest = 100;
  for (const Account& account : accounts.operators) {
    // What remains after the operators is the time outside them: 50 ms of 200 ms in operators
    // leave 75 %.
    rest -= percentOf(account.cpu);
    ioOut << account.name << " : number of calls = " << account.calls << ", cumulated CPU time = " << account.cpu
          << " ms (" << percentOf(account.cpu) << " %)\n";
  }
  ioOut << "CPU TIME SPENT IN GENERAL CODE : " << rest << " %\n";
}

// ------------------------------------------------------------------ output

void QORAUTOOPDEBUG::DisableVuxout(int iKeepOutput) {
  if (!IsNoSpamEnabled()) return;
  // Setting null is also the way to learn the present output, which is put back below if it is to
  // be kept.
  QORVUXOutput* const target = QORVUXOutput::SetCurrent(nullptr);
  // Pushed even when the output is kept, so that each call has an entry for its RestoreVuxout to
  // take off.
  accounts.muted.push_back(target);
  if (iKeepOutput) QORVUXOutput::SetCurrent(target);
}

void QORAUTOOPDEBUG::RestoreVuxout() {
  // Asks the stack and not the switch, so an output muted earlier comes back even if the switch
  // has changed since.
  if (accounts.muted.empty()) return;
  QORVUXOutput::SetCurrent(accounts.muted.back());
  accounts.muted.pop_back();
}

// ------------------------------------------------------------------ objects that alone are built

void QORAUTOOPDEBUG::GetBuildOnlyObjectTags(QORRawCollint& oTags) {
  // The variable is read at the first call, and later changes to it have no effect. Zero or less
  // means no restriction.
  static const int tag = QORMathDebug::integerGetEnv("QORAutoFilletBuildOnly");  // for the whole process
  oTags.RemoveAll();
  if (tag > 0) oTags.Append(tag);
}

bool QORAUTOOPDEBUG::IsInBuildOnlyMode() {
  QORRawCollint tags;
  GetBuildOnlyObjectTags(tags);
  return tags.Size() > 0;
}
