#pragma once
#include <atomic>

#include "Base/Export.h"
#include "Base/VersionLevels.h"

/// The version whose behaviour a caller wants. Older levels rebuild old data the way it was made.
class QORExport QORSoftwareConfiguration {
 public:
  explicit QORSoftwareConfiguration(short iLevel = QORVUXVersionLevel_Newest) : _level(iLevel) {}
  virtual ~QORSoftwareConfiguration() = default;
  unsigned AddRef() { return ++_count; }
  unsigned Release();
  short GetLevel() const { return _level; }

 private:
  std::atomic<unsigned> _count{1};
  const short _level;
};

// New configurations, released by the caller.
QORExport QORSoftwareConfiguration* GetVUXSoftwareConfiguration(short iLevel);
QORExport QORSoftwareConfiguration* QORCreateSoftwareConfiguration(int = 0);  // a newest one

/// Level of a configuration, 0 without one. The call site, which may be "", is for traces.
QORExport short GetVUXLevel(const QORSoftwareConfiguration* iConfiguration, const char* iCallSite);
inline short GetKTZVUXLevel() { return QORVUXVersionLevel_Newest; }
/// Whether a flag is on: if (QORTopCheckRibVersion(QORVUXVersionLevel_X, configuration)) …
QORExport bool QORTopCheckRibVersion(short iFlag, const QORSoftwareConfiguration* iConfiguration, const char* = 0);

// Switches of single projects. Each has a default; tests set another one.

/// On when the mode is not 0, unless somebody has set it.
QORExport bool GetWeekVersioning(const char* iOwner, int iWeek, const char* iName, int iMode);
QORExport void SetWeekVersioning(const char* iOwner, const char* iName, int iOn);  // -1 = back to the mode

struct QORkyvProjectPilot {
  enum ProjectName {
    QualityChecks = 24,
    TrimHandling = 59,  // below 3 no skin offset is relimited
    AreaGrouping = 74   // 3 keeps areas with offset jumps apart
  };
};
QORExport int GetKYVProjectLevel(int iNumber);
QORExport void SetKYVProjectLevel(int iNumber, int iLevel);
QORExport int GetKYVOnlyForTestLevel(const char* iName);
QORExport int GetKYVOnlyForTestStatus(const char* iName);  // 1 when the level is not 0
QORExport void SetKYVOnlyForTestLevel(const char* iName, int iLevel);
