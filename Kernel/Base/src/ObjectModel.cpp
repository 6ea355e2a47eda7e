/*
 * Gives objects a type that can be asked for at run time, memory by class, and functions to call
 * at exit. A cast asks the object for its meta class and climbs the parents by name. A pool is
 * only a record of name, size and alignment, while the memory itself comes zeroed from the C
 * library. The lists are made on first use and not deleted, so they can still be used while the
 * program ends.
 */
#include "Base/ObjectModel.h"

#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>
#include <vector>

#include "Base/Error.h"

bool QORVUXVirtualMetaClass::IsAKindOf(const char* iName) const {
  for (const auto* meta = this; iName && meta; meta = meta->_parent)
    if (!std::strcmp(meta->_name, iName)) return true;
  return false;
}

QORVUXVirtualMetaClass* QORVUXVirtual::StaticMetaClass() {
  static auto* const meta = new QORVUXVirtualMetaClass("QORVUXVirtual", nullptr);
  return meta;
}

QORVUXVirtualMetaClass* QORVUXVirtual::GetMetaClass() const { return StaticMetaClass(); }

// The address comes back unadjusted, as that of the QORVUXVirtual part. A null object or a null
// name gives null.
void* QORSysDynamicCast(QORVUXVirtual* iObject, const char* iTypeName) {
  return iObject && iObject->GetMetaClass()->IsAKindOf(iTypeName) ? iObject : nullptr;
}

void QORRaiseNullReference() { QORVUXnull("Null reference", "ObjectModel", 0); }

// Pools. The memory comes from the system; a pool knows its class.

struct qorvuxPool {
  // Only the pointer is kept, so the string has to outlive the pool.
  const char* className;
  size_t size;
  size_t align;
};

namespace {
std::mutex failMutex;
std::atomic<int> failing{0};  // classes whose next allocation shall give null

std::vector<std::string>& FailingClasses() {
  static auto* const classes = new std::vector<std::string>;
  return *classes;
}

bool MustFail(const char* iClassName) {
  std::lock_guard lock(failMutex);
  auto& classes = FailingClasses();
  const auto found = std::find(classes.begin(), classes.end(), iClassName);
  if (found == classes.end()) return false;
  // One entry goes per failure: a class entered twice fails twice.
  classes.erase(found);
  failing--;
  return true;
}
}  // namespace

void qorvuxFailNext(const char* iClassName) {
  std::lock_guard lock(failMutex);
  FailingClasses().push_back(iClassName);
  failing++;
}

qorvuxPool* qorvuxinit(size_t iSize, int iAlign, int, const char* iClassName, int) {
  return new qorvuxPool{iClassName, iSize, size_t(std::max(iAlign, 1))};
}

void* qorvuxnew(qorvuxPool* iPool, size_t iSize) noexcept {
  // The counter is read without the lock, so an ordinary allocation pays for one atomic load only.
  if (failing.load(std::memory_order_relaxed) && MustFail(iPool->className)) return nullptr;
  const size_t size = iSize ? iSize : iPool->size;  // a subclass may be larger
  if (iPool->align <= alignof(std::max_align_t)) return std::calloc(1, size);
  // The size is rounded up to a multiple of the alignment: 100 bytes at 64 become 163 / 64 * 64 =
  // 128. Unlike calloc, this call does not clear the memory.
  void* memory = std::aligned_alloc(iPool->align, (size + iPool->align - 1) / iPool->align * iPool->align);
  if (memory) std::memset(memory, 0, size);
  return memory;
}

void qorvuxdel(void* iMemory, qorvuxPool*) noexcept { std::free(iMemory); }

namespace {
std::mutex exitMutex;
std::vector<int (*)()>& ExitFunctions() {
  static auto* const functions = new std::vector<int (*)()>;
  return *functions;
}
void CallExitFunctions() {
  for (;;) {
    int (*function)() = nullptr;
    {
      // The lock ends before the function is called, so that one may register another through
      // QORAtExit; the loop then calls that too.
      std::lock_guard lock(exitMutex);
      if (ExitFunctions().empty()) return;
      function = ExitFunctions().back();
      ExitFunctions().pop_back();
    }
    function();
  }
}
}  // namespace

void QORAtExit(int (*iFunction)()) {
  static const int registered = std::atexit(CallExitFunctions);
  (void)registered;
  std::lock_guard lock(exitMutex);
  auto& functions = ExitFunctions();
  // A function is entered once however often it is given, and the latest one is called first.
  if (std::find(functions.begin(), functions.end(), iFunction) == functions.end()) functions.push_back(iFunction);
}
