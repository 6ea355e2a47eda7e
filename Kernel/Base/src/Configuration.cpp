/*
 * Answers which behaviour is switched on, from two sources. A configuration carries a level that
 * is compared with the level of a change, while week, project and test switches sit in one
 * process-wide table under a lock. The setters write to that table, and the getters fall back to a
 * default for a name that was never set.
 */
#include "Base/Configuration.h"

#include <map>
#include <mutex>
#include <string>

unsigned QORSoftwareConfiguration::Release() {
  const unsigned left = --_count;
  if (!left) delete this;
  return left;
}

QORSoftwareConfiguration* GetVUXSoftwareConfiguration(short iLevel) { return new QORSoftwareConfiguration(iLevel); }
QORSoftwareConfiguration* QORCreateSoftwareConfiguration(int) { return new QORSoftwareConfiguration; }

// Without a configuration the level is 0, so every change with a positive level is off.
short GetVUXLevel(const QORSoftwareConfiguration* iConfiguration, const char*) {
  return iConfiguration ? iConfiguration->GetLevel() : 0;
}

bool QORTopCheckRibVersion(short iFlag, const QORSoftwareConfiguration* iConfiguration, const char* iCallSite) {
  // The level itself is included: for 19007, a configuration at 19007 has the change and one at
  // 19006 does not.
  return GetVUXLevel(iConfiguration, iCallSite) >= iFlag;
}

// Switches that somebody has set, by the name of their project.

namespace {
std::mutex mutex;
auto& Switches() {
  static auto* const switches = new std::map<std::string, int>;
  return *switches;
}
int GetSwitch(const std::string& iName, int iDefault) {
  std::lock_guard lock(mutex);
  const auto found = Switches().find(iName);
  return found == Switches().end() ? iDefault : found->second;
}
void SetSwitch(const std::string& iName, int iLevel) {
  std::lock_guard lock(mutex);
  Switches()[iName] = iLevel;
}
// The prefixes keep the kinds apart in the shared table: project 7 is "project/7" and test "7" is
// "test/7".
std::string WeekName(const char* iOwner, const char* iName) {
  return std::string("week/") + (iOwner ? iOwner : "") + "/" + (iName ? iName : "");
}
std::string ProjectName(int iNumber) { return "project/" + std::to_string(iNumber); }
std::string TestName(const char* iName) { return std::string("test/") + (iName ? iName : ""); }
}  // namespace

bool GetWeekVersioning(const char* iOwner, int, const char* iName, int iMode) {
  // Here -1 means not set, so the caller's mode decides. A stored 0 turns the switch off even if
  // the mode is on; a stored negative level hands the decision back to the mode.
  const int level = GetSwitch(WeekName(iOwner, iName), -1);
  return level < 0 ? iMode : level;
}
void SetWeekVersioning(const char* iOwner, const char* iName, int iOn) { SetSwitch(WeekName(iOwner, iName), iOn); }

int GetKYVProjectLevel(int iNumber) {
  // These two projects start at 3 instead of 0. A stored level replaces this, including 0.
  const bool isOffset = iNumber == QORkyvProjectPilot::TrimHandling || iNumber == QORkyvProjectPilot::AreaGrouping;
  return GetSwitch(ProjectName(iNumber), isOffset ? 3 : 0);
}
void SetKYVProjectLevel(int iNumber, int iLevel) { SetSwitch(ProjectName(iNumber), iLevel); }

int GetKYVOnlyForTestLevel(const char* iName) { return GetSwitch(TestName(iName), 0); }
int GetKYVOnlyForTestStatus(const char* iName) { return GetKYVOnlyForTestLevel(iName) != 0; }
void SetKYVOnlyForTestLevel(const char* iName, int iLevel) { SetSwitch(TestName(iName), iLevel); }
