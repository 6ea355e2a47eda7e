/*
 * Gives objects a run-time class description, ids computed from names, reference counting and
 * creation by name. Class descriptions are chained through their bases, and both IsAKindOf and
 * QueryInterface walk that chain upwards. Creators enter a process-wide dictionary through
 * Register, and Create picks one by the names of interface, late type and implementation. A tie
 * puts an interface of its own in front of an existing object and passes other questions on to it.
 * Descriptions and dictionary have separate locks.
 */
#include <dlfcn.h>

#include <algorithm>
#include <cstring>
#include <mutex>
#include <string>
#include <vector>

#include "Base/ObjectModel.h"

static std::mutex metaMutex;

// The base is an argument, so a nested MetaObject() call for it has finished before the lock is
// taken. Calling MetaObject() while holding this lock would block, since the mutex is not
// recursive.
QORMetaClass* QORMetaClass::GetOrCreate(QORMetaClass*& ioSlot, const char* iName, int iKind, QORMetaClass* iBase,
                                        const char* iLateType, const char* iModule, size_t iSize) {
  std::lock_guard lock(metaMutex);
  // The slot is tested under the lock, so threads that ask at the same time get one description. A
  // null late type becomes "QORNull", which lets Create compare it without a null test.
  if (!ioSlot) ioSlot = new QORMetaClass(iName, iKind, iBase, iLateType ? iLateType : "QORNull", iModule, iSize);
  return ioSlot;
}

bool QORMetaClass::IsAKindOf(const char* iName) const {
  for (const auto* meta = this; iName && meta; meta = meta->_base)
    if (!std::strcmp(meta->_name, iName)) return true;
  return false;
}

// The id depends on the name alone, so separately built libraries agree on it without a registry.
// Renaming a class changes its id. A null name gives the same id as an empty one.
GUID QORGuidOf(const char* iName) {
  // FNV-1a twice, from two starting values.
  uint64_t halves[] = {0xcbf29ce484222325ull, 0x84222325cbf29ce4ull};
  for (const char* c = iName; c && *c; c++)
    for (uint64_t& half : halves) half = (half ^ uint8_t(*c)) * 0x100000001b3ull;
  GUID id;
  std::memcpy(&id, halves, sizeof id);
  return id;
}

// Root of interfaces.

const GUID& QORBaseUnknown::ClassId() {
  static const GUID id = QORGuidOf(ClassName());
  return id;
}

QORMetaClass* QORBaseUnknown::MetaObject() {
  static QORMetaClass* slot = nullptr;
  return QORMetaClass::GetOrCreate(slot, ClassName(), QORMetaClass::Class, nullptr, "QORNull", "Halvo",
                                   sizeof(QORBaseUnknown));
}

QORBaseUnknown::~QORBaseUnknown() = default;
QORMetaClass* QORBaseUnknown::GetMetaObject() const { return MetaObject(); }
unsigned QORBaseUnknown::AddRef() { return ++_count; }

unsigned QORBaseUnknown::Release() {
  // The count is kept in a local because the member is gone after the delete.
  const unsigned left = --_count;
  if (!left) delete this;
  return left;
}

HRESULT QORBaseUnknown::QueryInterface(const GUID& iId, void** oInterface) {
  if (!oInterface) return E_POINTER;
  *oInterface = nullptr;
  // Starts at the class of the actual object, so the id of any base class also succeeds. The
  // result carries a new reference that the caller must release.
  for (const QORMetaClass* meta = GetMetaObject(); meta; meta = meta->GetBase())
    if (QORGuidOf(meta->GetName()) == iId) {
      AddRef();
      *oInterface = this;
      return S_OK;
    }
  return E_FAIL;
}

QORBaseUnknown* QORBaseUnknown::QueryInterface(const char* iInterfaceName) {
  void* found = nullptr;
  // The cast back from void* is valid only if overrides store the address of the QORBaseUnknown
  // part.
  return SUCCEEDED(QueryInterface(QORGuidOf(iInterfaceName), &found)) ? static_cast<QORBaseUnknown*>(found) : nullptr;
}

// Registrations.

void QOROMModule::Load() {
  for (const auto* entry = _info._first; entry != _info._pastLast; entry++)
    if (*entry) (*entry)();
}

namespace {
struct Registration {
  QORMetaClass* implementation;
  QORMetaClass* interface;
  QORFillDictionary::Creator create;
};
std::mutex dictionaryMutex;
// Allocated once and never destroyed, so static objects may register in any order and lookups
// still work while the process ends.
std::vector<Registration>& Dictionary() {
  static auto* const dictionary = new std::vector<Registration>;
  return *dictionary;
}

// Names that count as "no condition" in Create.
bool IsNone(const char* iName) { return !iName || !*iName || !std::strcmp(iName, "QORNull"); }
}  // namespace

void QORFillDictionary::Register(QORMetaClass* iImplementation, QORMetaClass* iInterface, Creator iCreate, void*, int) {
  if (!iImplementation || !iInterface || !iCreate) return;
  std::lock_guard lock(dictionaryMutex);
  auto& dictionary = Dictionary();
  // A pair of implementation and interface is entered once; a repeated call keeps the first
  // creator, even if it brings another one.
  const bool known = std::any_of(dictionary.begin(), dictionary.end(), [&](const Registration& entry) {
    return entry.implementation == iImplementation && entry.interface == iInterface;
  });
  if (!known) dictionary.push_back({iImplementation, iInterface, iCreate});
}

QORBaseUnknown* QORFillDictionary::Create(const char* iInterface, const char* iLateType, const char* iImplementation) {
  if (!iInterface) return nullptr;
  Creator create = nullptr;
  {
    std::lock_guard lock(dictionaryMutex);
    // The first match in order of registration wins. For the late type "QORHalvoOpStreamFactory"
    // without an implementation name, it is the first entry of that interface whose description
    // carries this late type.
    for (const Registration& entry : Dictionary()) {
      if (std::strcmp(entry.interface->GetName(), iInterface)) continue;
      if (!IsNone(iImplementation) && std::strcmp(entry.implementation->GetName(), iImplementation)) continue;
      if (!IsNone(iLateType) && std::strcmp(entry.implementation->GetLateType(), iLateType)) continue;
      create = entry.create;
      break;
    }
  }
  // Called after the lock is released, so that a constructor may itself register or create by
  // name.
  return create ? create() : nullptr;
}

// Ties.

namespace {
class Tie : public QORBaseUnknown {
 public:
  Tie(const GUID& iId, const char* iName, QORMetaClass* iImplementation, QORBaseUnknown* iObject)
      : _id(iId), _name(iName), _implementation(iImplementation), _object(iObject) {
    _object->AddRef();
  }
  HRESULT QueryInterface(const GUID& iId, void** oInterface) override {
    if (!oInterface || !(iId == _id)) return _object->QueryInterface(iId, oInterface);
    AddRef();
    *oInterface = this;
    return S_OK;
  }
  // Each reference to the tie is one to the object; the tie goes with its own last one.
  unsigned AddRef() override {
    _references++;
    return _object->AddRef();
  }
  // The object is remembered first because the tie may delete itself. With an object at count 1, a
  // new tie makes it 2 and AddRef 3; two releases of the tie bring it back to 1 and delete the
  // tie. The value returned is the count of the object, not of the tie.
  unsigned Release() override {
    QORBaseUnknown* const object = _object;
    if (!--_references) delete this;
    return object->Release();
  }
  QORBaseUnknown* QueryInterface(const char* iName) override {
    if (iName && _name == iName) {
      AddRef();
      return this;
    }
    return _object->QueryInterface(iName);
  }
  QORMetaClass* GetMetaObject() const override { return _implementation ? _implementation : _object->GetMetaObject(); }
  int IsAKindOf(const char* iName) const override {
    return (iName && _name == iName) || QORBaseUnknown::IsAKindOf(iName) || _object->IsAKindOf(iName);
  }
  QORBaseUnknown* GetImpl() const override { return _object->GetImpl(); }

 private:
  const GUID _id;
  const std::string _name;
  QORMetaClass* const _implementation;
  QORBaseUnknown* const _object;
  std::atomic<unsigned> _references{1};
};
}  // namespace

// The caller owns the one reference that the tie starts with; its own reference to the object
// stays separate.
QORBaseUnknown* QOROMCreateTie(const GUID& iId, const char* iInterfaceName, QORMetaClass*,
                               QORMetaClass* iImplementation, int, QORBaseUnknown* iObject) {
  return iObject ? new Tie(iId, iInterfaceName ? iInterfaceName : "", iImplementation, iObject) : nullptr;
}

void* QORGetFunctionAddress(const char* iLibrary, const char* iFunction) {
  if (!iFunction) return nullptr;
  // Without a library name, the search covers what the process has loaded globally. Otherwise the
  // name is tried as given and then as a file name: "Halvo" becomes "libHalvo.so".
  if (!iLibrary || !*iLibrary) return dlsym(RTLD_DEFAULT, iFunction);
  void* library = dlopen(iLibrary, RTLD_LAZY);
  if (!library) library = dlopen(("lib" + std::string(iLibrary) + ".so").c_str(), RTLD_LAZY);
  return library ? dlsym(library, iFunction) : nullptr;  // the library stays loaded for the function's sake
}
