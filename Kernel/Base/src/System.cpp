/*
 * Wraps what the program asks of the system: environment variables, the debug switch, files,
 * folders, memory estimates and timers. Debug variables are read through the switch, so they count
 * as unset while it is off. Failures come back as result codes, null or 0. Traces and numbered
 * timers live in maps that are never destroyed, each behind its own mutex.
 */
#include "Base/System.h"

#include <sys/resource.h>
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <mutex>

#include "Base/Result.h"
#include "Base/Trace.h"

const char* QORGetEnv(const char* iName) { return iName ? std::getenv(iName) : nullptr; }

// The text is a copy from strdup, which the caller releases with free. An unset variable gives
// null and E_FAIL.
long QORGetEnvValue(const char* iName, char*& oText) {
  const char* const value = QORGetEnv(iName);
  oText = value ? strdup(value) : nullptr;
  return oText ? S_OK : E_FAIL;
}

static std::atomic<bool>& Debug() {
  // The variable is read once, at the first call; later changes go through the two functions that
  // switch debugging.
  static std::atomic<bool> debug{QORGetEnv("QORVUXDebug") && std::atoi(QORGetEnv("QORVUXDebug"))};
  return debug;
}
bool QORVUXDebugAvailable() { return Debug(); }
void QORVUXActivateDebug(const char*) {
  Debug() = true;
  // Output goes to the standard stream just where there was no target: SetCurrent returns the
  // former one, which is put back if there was any.
  if (QORVUXOutput* const former = QORVUXOutput::SetCurrent(&QORVUXOutput::GetOut())) QORVUXOutput::SetCurrent(former);
}
void QORVUXDeactivateDebug() { Debug() = false; }

const char* QORMathDebug::stringGetEnv(const char* iName) {
  return QORVUXDebugAvailable() ? QORGetEnv(iName) : nullptr;
}
int QORMathDebug::integerGetEnv(const char* iName) {
  const char* const text = stringGetEnv(iName);
  return text ? std::atoi(text) : 0;
}
double QORMathDebug::doubleGetEnv(const char* iName) {
  const char* const text = stringGetEnv(iName);
  return text ? std::strtod(text, nullptr) : 0;
}

QORTrace* CreateTrace(const char* iName, const char*, int iLevel, const char*, int) {
  static std::mutex mutex;
  // Callers keep pointers into this map, and a std::map does not move its entries as it grows.
  static auto* const traces = new std::map<std::string, QORTrace>;
  std::lock_guard lock(mutex);
  const char* const level = QORGetEnv(iName);
  // The first call for a name settles its level, with the environment going before iLevel; later
  // calls get the same trace whatever level they pass.
  return &traces->try_emplace(iName ? iName : "", level ? std::atoi(level) : iLevel).first->second;
}

char* GetKYVTmpAddressForDebug() {
  if (!QORVUXDebugAvailable()) return nullptr;
  // The first variable that is set and not empty wins. The pointer belongs to the environment and
  // must not be released.
  for (const char* name : {"VRK_QWT_TMP", "VRK_IMAGE_DOS_DIR", "QORTemp"})
    if (char* const folder = std::getenv(name); folder && *folder) return folder;
  return nullptr;
}

// Files.

struct QORFile {
  FILE* file;
};

static std::string Path(const QORUnicodeString& iPath) {
  QORUnicodeString path = iPath;
  // Paths may come with backslashes, which are ordinary characters of a name on Linux.
  path.ReplaceAll("\\", "/");
  return path.CastToCharPtr();
}

long QORFOpen(const QORUnicodeString& iPath, const char* iMode, QORFile*& oFile) {
  oFile = nullptr;
  std::error_code none;
  if (std::filesystem::is_directory(Path(iPath), none)) return E_FAIL;  // fopen takes a folder for an empty file
  FILE* const file = std::fopen(Path(iPath).c_str(), iMode ? iMode : "r");
  if (!file) return errno == EACCES ? E_ACCESSDENIED : E_FAIL;
  oFile = new QORFile{file};
  return S_OK;
}

long QORFSize(QORFile* iFile, size_t& oBytes) {
  struct stat status;
  if (!iFile || fstat(fileno(iFile->file), &status)) return E_FAIL;
  oBytes = size_t(status.st_size);
  return S_OK;
}

// Gives 1 while a byte is left and 0 at the end or for null. The end shows only when a read fails,
// so one byte is read and put back.
int QORFEof(QORFile* iFile) {
  if (!iFile) return 0;
  const int next = std::fgetc(iFile->file);
  if (next == EOF) return 0;
  std::ungetc(next, iFile->file);
  return 1;
}

long QORFRead(QORFile* iFile, void* oBytes, size_t iRoom, size_t& oCount) {
  oCount = 0;
  if (!iFile || !oBytes) return E_FAIL;
  oCount = std::fread(oBytes, 1, iRoom, iFile->file);
  // A short count at the end of the file is a success; an error still reports the bytes that were
  // read before it.
  return std::ferror(iFile->file) ? E_FAIL : S_OK;
}

long QORFClose(QORFile* iFile) {
  if (!iFile) return E_FAIL;
  const int status = std::fclose(iFile->file);
  // The handle is gone even when closing fails, so it must not be used or closed again.
  delete iFile;
  return status ? E_FAIL : S_OK;
}

int _QORFileAccess(const QORUnicodeString& iPath, int iMode, int) { return access(Path(iPath).c_str(), iMode); }

long QORCreateDirectory(const QORUnicodeString& iPath) {
  std::error_code error;
  std::filesystem::create_directories(Path(iPath), error);
  // A folder that exists already is a success; a plain file of that name is not.
  return !error && std::filesystem::is_directory(Path(iPath), error) ? S_OK : E_FAIL;
}

// Memory.

uint64_t QORSysEstimateAllocatableArea() {
  // Free pages are the fallback for a system whose meminfo has no MemAvailable line.
  uint64_t available = uint64_t(sysconf(_SC_AVPHYS_PAGES)) * uint64_t(sysconf(_SC_PAGESIZE));
  std::ifstream info("/proc/meminfo");  // knows the caches that the system gives back on demand
  for (std::string name, rest; info >> name; std::getline(info, rest))
    if (name == "MemAvailable:") {
      info >> available;
      // The file counts in units of 1024 bytes.
      available *= 1024;
      break;
    }
  // A limit on the address space may be tighter than the memory of the machine: with a limit of 4
  // GB and 1 GB in use, at most 3 GB are reported.
  rlimit limit;
  if (getrlimit(RLIMIT_AS, &limit) || limit.rlim_cur == RLIM_INFINITY) return available;
  uint64_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  const uint64_t used = pages * uint64_t(sysconf(_SC_PAGESIZE));
  // Use above the limit gives 0; the unsigned difference would wrap to a huge number.
  return std::min<uint64_t>(available, limit.rlim_cur > used ? limit.rlim_cur - used : 0);
}

// The one estimate stands for all three figures; no blocks are measured.
void QORSysFragmentationControl(uint64_t& oLargestBlock, uint64_t* oFree, uint64_t* oTotal) {
  oLargestBlock = QORSysEstimateAllocatableArea();
  if (oFree) *oFree = oLargestBlock;
  if (oTotal) *oTotal = oLargestBlock;
}

// Time.

static double Milliseconds(clockid_t iClock) {
  timespec time;
  clock_gettime(iClock, &time);
  return 1e3 * double(time.tv_sec) + 1e-6 * double(time.tv_nsec);
}

void QORTimer::Reset() { *this = QORTimer(); }
void QORTimer::Start() {
  // A start time of 0 or more means running. A second Start is ignored, so the time since the
  // first is not lost.
  if (_startElapsed >= 0) return;
  // This clock does not jump when the date is set. The other one sums the processor time of all
  // threads of the process.
  _startElapsed = Milliseconds(CLOCK_MONOTONIC);
  _startCpu = Milliseconds(CLOCK_PROCESS_CPUTIME_ID);
}
void QORTimer::Stop() {
  // Both sums are taken while the start time still marks the timer as running; clearing it earlier
  // would lose the last stretch.
  _elapsed = GetElapsed();
  _cpu = GetCPU();
  _startElapsed = -1;
}
double QORTimer::GetElapsed() const {
  return _startElapsed < 0 ? _elapsed : _elapsed + Milliseconds(CLOCK_MONOTONIC) - _startElapsed;
}
double QORTimer::GetCPU() const {
  return _startElapsed < 0 ? _cpu : _cpu + Milliseconds(CLOCK_PROCESS_CPUTIME_ID) - _startCpu;
}

static std::mutex timesMutex;
static auto& Times() {
  static auto* const times = new std::map<int, QORTimer>;
  return *times;
}

int QORResetTimes(int iHandle) {
  std::lock_guard lock(timesMutex);
  auto& times = Times();
  // A negative handle asks for a new one, one above the highest in use: 1, 2 and 5 lead to 6, an
  // empty map to 1.
  if (iHandle < 0) iHandle = times.empty() ? 1 : times.rbegin()->first + 1;
  // Must come before Start, which does nothing on a timer that runs already.
  times[iHandle].Reset();
  times[iHandle].Start();
  return iHandle;
}

void QORGetTimes(int iHandle, unsigned& oCpu, unsigned& oElapsed) {
  std::lock_guard lock(timesMutex);
  const auto found = Times().find(iHandle);
  // Works on a copy, so the timer runs on. An unknown handle gives zeros and adds no entry.
  const QORTimer timer = found == Times().end() ? QORTimer() : found->second;
  oCpu = unsigned(timer.GetCPU());
  oElapsed = unsigned(timer.GetElapsed());
}

void QORReleaseTimes(int iHandle) {
  std::lock_guard lock(timesMutex);
  Times().erase(iHandle);
}
