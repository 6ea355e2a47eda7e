#pragma once
#include <cstddef>
#include <cstdint>

#include "Base/Export.h"
#include "Base/Text.h"

// Environment.

QORExport const char* QORGetEnv(const char* iName);              // text or null, asked at each call
QORExport long QORGetEnvValue(const char* iName, char*& oText);  // S_OK and a copy to free, or E_FAIL

/// On when the variable "QORVUXDebug" is not 0 at load, or after QORVUXActivateDebug until QORVUXDeactivateDebug.
QORExport bool QORVUXDebugAvailable();
QORExport void QORVUXActivateDebug(const char* iCheckpoint);
QORExport void QORVUXDeactivateDebug();

/// A switch of the trace of one subject.
class QORExport QORTrace {
 public:
  explicit QORTrace(int iLevel) : _level(iLevel) {}
  int GetLevel() const { return _level; }  // active when not 0

 private:
  int _level;
};

/// Debug switches: the number that a variable starts with, or its text. 0 and null when unset or when debug is off.
class QORExport QORMathDebug {
 public:
  static int integerGetEnv(const char* iName);
  static double doubleGetEnv(const char* iName);
  static const char* stringGetEnv(const char* iName);
};
/// Kept for the life of the process; a variable of this name sets another level.
QORExport QORTrace* CreateTrace(const char* iName, const char* iDescription, int iLevel, const char* = "STDERR",
                                int = 1024);

QORExport char* GetKYVTmpAddressForDebug();  // folder or null
inline bool FMA3_enable() { return false; }

// Files. "\\" in a path reads as "/".

struct QORFile;
QORExport long QORFOpen(const QORUnicodeString& iPath, const char* iMode, QORFile*& oFile);
QORExport long QORFSize(QORFile* iFile, size_t& oBytes);
QORExport int QORFEof(QORFile* iFile);  // 1 while there is more
QORExport long QORFRead(QORFile* iFile, void* oBytes, size_t iRoom, size_t& oCount);
QORExport long QORFClose(QORFile* iFile);
QORExport int _QORFileAccess(const QORUnicodeString& iPath, int iMode, int = 0);  // negative: no
QORExport long QORCreateDirectory(const QORUnicodeString& iPath);

// Memory that a next allocation may count on.
QORExport uint64_t QORSysEstimateAllocatableArea();
QORExport void QORSysFragmentationControl(uint64_t& oLargestBlock, uint64_t* oFree = 0, uint64_t* oTotal = 0);

/// Stop watch, in milliseconds.
class QORExport QORTimer {
 public:
  void Reset();
  void Start();
  void Stop();
  double GetElapsed() const;
  double GetCPU() const;  // of the process

 private:
  double _elapsed = 0, _cpu = 0;
  double _startElapsed = -1, _startCpu = 0;  // negative: it stands
};

// The same by handles; a handle starts at once.
inline void QORStartLibServices() {}
QORExport int QORResetTimes(int iHandle = -1);
QORExport void QORGetTimes(int iHandle, unsigned& oCpu, unsigned& oElapsed);
QORExport void QORReleaseTimes(int iHandle);
