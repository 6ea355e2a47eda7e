#pragma once
// Roots of the kernel's classes, their meta classes, pools and handles, and the registry of replaceable components.
//
//   class QORExport QORRib : public QORGeometry {
//     QORVUXDeclareMetaClass(QORRib);   // in the source: QORVUXImplementMetaClass(QORRib, QORGeometry)
//     QORVUXDeclarePool(QORRib);        // new QORRib gives null when memory is exhausted
#include <atomic>
#include <cstddef>
#include <type_traits>
#include <utility>

#include "Base/Export.h"
#include "Base/Result.h"

/// Name and ancestry of a class.
class QORExport QORVUXVirtualMetaClass {
 public:
  QORVUXVirtualMetaClass(const char* iName, QORVUXVirtualMetaClass* iParent) : _name(iName), _parent(iParent) {}
  const char* GetName() const { return _name; }
  QORVUXVirtualMetaClass* GetParent() const { return _parent; }
  bool IsAKindOf(const char* iName) const;  // itself or an ancestor has this name

 private:
  const char* _name;
  QORVUXVirtualMetaClass* _parent;
};

/// Root of kernel objects.
class QORExport QORVUXVirtual {
 public:
  virtual QORVUXVirtualMetaClass* GetMetaClass() const;
  virtual ~QORVUXVirtual() {
    if (_shown.load(std::memory_order_relaxed)) ForgetDisplay();
  }
  virtual size_t GetDynamicMemoryBytes() const { return 0; }  // in blocks of its own
  virtual size_t GetStaticMemoryBytes() const { return sizeof(*this); }

  static QORVUXVirtualMetaClass* StaticMetaClass();

 protected:
  QORVUXVirtual() = default;
  QORVUXVirtual(const QORVUXVirtual&) {}  // colours are not copied
  QORVUXVirtual& operator=(const QORVUXVirtual&) { return *this; }

 private:
  friend class QORVUXDebug;
  void ForgetDisplay();
  static std::atomic<int> _shown;  // objects with a colour or hidden
};

/// First line of a class below QORVUXVirtual; behind it members are private.
#define QORVUXDeclareMetaClass(X)                                         \
 public:                                                                  \
  [[maybe_unused]] static QORVUXVirtualMetaClass* StaticMetaClass();      \
  [[maybe_unused]] static QORVUXVirtualMetaClass* X##_MetaClass();        \
  [[maybe_unused]] QORVUXVirtualMetaClass* GetMetaClass() const override; \
  size_t GetStaticMemoryBytes() const override { return sizeof(X); }      \
                                                                          \
 private:                                                                 \
  static_assert(true)

/// One object for each class, made on first call by whichever thread comes first, never freed.
#define QORVUXImplementMetaClass(X, Parent)                                                           \
  QORVUXVirtualMetaClass* X::StaticMetaClass() {                                                      \
    static auto* const meta = new QORVUXVirtualMetaClass(#X, Parent::StaticMetaClass());              \
    return meta;                                                                                      \
  }                                                                                                   \
  QORVUXVirtualMetaClass* X::X##_MetaClass() { return StaticMetaClass(); }                            \
  QORVUXVirtualMetaClass* X::GetMetaClass() const { return StaticMetaClass(); }                       \
  [[maybe_unused]] QORExport QORVUXVirtualMetaClass* X##_MetaClass() { return X::StaticMetaClass(); } \
  static_assert(true)

/// The object itself when its class, or one of its ancestors, has this name; else null.
QORExport void* QORSysDynamicCast(QORVUXVirtual* iObject, const char* iTypeName);

// Class pools.

enum qorvuxPoolKind { qorvuxPoolTEMP = 0, qorvuxPoolKEEP = 1 };
struct qorvuxPool;
QORExport qorvuxPool* qorvuxinit(size_t iSize, int iAlign, int iChunk, const char* iClassName,
                                 int iKind = qorvuxPoolTEMP);
QORExport void* qorvuxnew(qorvuxPool* iPool, size_t iSize = 0) noexcept;  // zeroed; null when memory is exhausted
QORExport void qorvuxdel(void* iMemory, qorvuxPool* iPool) noexcept;
/// For tests: the next allocation of this class gives null.
QORExport void qorvuxFailNext(const char* iClassName);

/// Gives a class memory that is zeroed before its constructor runs, and null instead of an exception when there is
/// none.
#define QORVUXDeclarePool(X)                                                                \
 public:                                                                                    \
  static qorvuxPool* X##_Pool() {                                                           \
    static qorvuxPool* const pool = qorvuxinit(sizeof(X), alignof(X), 0, #X);               \
    return pool;                                                                            \
  }                                                                                         \
  static void* operator new(size_t iSize) noexcept { return qorvuxnew(X##_Pool(), iSize); } \
  static void operator delete(void* iMemory) noexcept { qorvuxdel(iMemory, X##_Pool()); }   \
  static void* operator new(size_t, void* iPlace) noexcept { return iPlace; }               \
  static void operator delete(void*, void*) noexcept {}                                     \
                                                                                            \
 private:                                                                                   \
  static_assert(true)

// Counted objects.

/// Counted base; starts at 1.
class QORExport QORPolyRefCounted {
 public:
  QORPolyRefCounted() = default;
  QORPolyRefCounted(const QORPolyRefCounted&) {}  // a copy has a count of its own
  QORPolyRefCounted& operator=(const QORPolyRefCounted&) { return *this; }
  virtual ~QORPolyRefCounted() = default;
  unsigned AddRef() { return ++_count; }
  unsigned Release() {
    const unsigned left = --_count;
    if (!left) delete this;
    return left;
  }

 private:
  std::atomic<uint32_t> _count{1};
};

[[noreturn]] QORExport void QORRaiseNullReference();

/// Handle that keeps a reference to a counted object. Converts to a base by itself; QORVar<Derived>(handle) is null
/// when the object is of another class.
template <class T>
class QORVar {
 public:
  QORVar(T* iObject = nullptr) : _object(iObject) { Keep(); }
  QORVar(const QORVar& iOther) : _object(iOther._object) { Keep(); }
  QORVar(QORVar&& ioOther) noexcept : _object(std::exchange(ioOther._object, nullptr)) {}
  template <class Other>
  requires std::is_convertible_v<Other*, T*> QORVar(const QORVar<Other>& iOther)
      : QORVar(static_cast<T*>(static_cast<Other*>(iOther))) {}
  template <class Other>
  requires(!std::is_convertible_v<Other*, T*>) explicit QORVar(const QORVar<Other>& iOther)
      : QORVar(dynamic_cast<T*>(static_cast<Other*>(iOther))) {}
  template <class Other>
  requires(!std::is_convertible_v<Other*, T*> && std::is_base_of_v<Other, T>) explicit QORVar(Other* iObject)
      : QORVar(dynamic_cast<T*>(iObject)) {}
  QORVar& operator=(QORVar iOther) noexcept { return std::swap(_object, iOther._object), *this; }
  ~QORVar() {
    if (_object) _object->Release();
  }

  operator T*() const { return _object; }
  T* operator->() const {
    if (!_object) QORRaiseNullReference();
    return _object;
  }

 private:
  void Keep() {
    if (_object) _object->AddRef();
  }
  T* _object;
};

using QORGeoFactory_var = QORVar<class QORGeoFactory>;
using QORBody_var = QORVar<class QORBody>;
using QORCell_var = QORVar<class QORCell>;
using QOREdge_var = QORVar<class QOREdge>;
using QORWire_var = QORVar<class QORWire>;
using QORCurve_var = QORVar<class QORCurve>;
using QORPoint_var = QORVar<class QORPoint>;
using QORGeometry_var = QORVar<class QORGeometry>;
using QOREdgeCurve_var = QORVar<class QOREdgeCurve>;
using QORMacroPoint_var = QORVar<class QORMacroPoint>;

// Components that are found by the name of their interface.

/// Description of a component class.
class QORExport QORMetaClass {
 public:
  enum Kind { Class = 1, Creator = 3, Extension = 4, Tie = 6 };
  /// Fills the slot once, under one lock, and gives what it holds.
  static QORMetaClass* GetOrCreate(QORMetaClass*& ioSlot, const char* iName, int iKind, QORMetaClass* iBase,
                                   const char* iLateType, const char* iModule, size_t iSize);
  const char* GetName() const { return _name; }
  int GetKind() const { return _kind; }
  QORMetaClass* GetBase() const { return _base; }
  const char* GetLateType() const { return _lateType; }  // "QORNull" = none
  const char* GetModule() const { return _module; }
  size_t GetSize() const { return _size; }
  bool IsAKindOf(const char* iName) const;

 private:
  QORMetaClass(const char* iName, int iKind, QORMetaClass* iBase, const char* iLateType, const char* iModule,
               size_t iSize)
      : _name(iName), _kind(iKind), _base(iBase), _lateType(iLateType), _module(iModule), _size(iSize) {}
  const char* _name;
  int _kind;
  QORMetaClass* _base;
  const char* _lateType;
  const char* _module;
  size_t _size;
};

/// Counted root of interfaces; starts at 1. An interface's own operations follow these.
class QORExport QORBaseUnknown {
 public:
  virtual HRESULT QueryInterface(const GUID& iId, void** oInterface);  // E_FAIL and null when there is none
  virtual unsigned AddRef();
  virtual unsigned Release();
  virtual HRESULT GetTypeInfoCount(unsigned*) { return E_NOTIMPL; }
  virtual HRESULT GetTypeInfo(unsigned, unsigned, void**) { return E_NOTIMPL; }
  virtual HRESULT GetIDsOfNames(const GUID&, void*, unsigned, unsigned, long*) { return E_NOTIMPL; }
  virtual HRESULT Invoke(long, const GUID&, unsigned, unsigned short, void*, void*, void*, unsigned*) {
    return E_NOTIMPL;
  }
  virtual QORBaseUnknown* QueryInterface(const char* iInterfaceName);  // a reference for the caller, or null
  virtual ~QORBaseUnknown();
  virtual QORMetaClass* GetMetaObject() const;
  virtual const char* IsA() const { return GetMetaObject()->GetName(); }
  virtual int IsAKindOf(const char* iName) const { return GetMetaObject()->IsAKindOf(iName); }
  virtual QORBaseUnknown* GetImpl() const { return const_cast<QORBaseUnknown*>(this); }
  virtual int IsNull() const { return 0; }
  virtual int IsEqual(const QORBaseUnknown* iOther) const { return iOther && iOther->GetImpl() == GetImpl(); }
  virtual HRESULT ChangeComponentState(int, int) { return S_OK; }

  static const char* ClassName() { return "QORBaseUnknown"; }
  static const GUID& ClassId();
  static QORMetaClass* MetaObject();

  QORBaseUnknown() = default;
  QORBaseUnknown(const QORBaseUnknown&) {}
  QORBaseUnknown& operator=(const QORBaseUnknown&) { return *this; }
  QORVUXDeclarePool(QORBaseUnknown);

 private:
  std::atomic<unsigned> _count{1};
};

/// Identifier made from the name of an interface or class.
QORExport GUID QORGuidOf(const char* iName);

/// The registrations of a library: functions between a null first and a null last entry.
class QOROMModule;
class QORExport QOROMModuleInfo {
 public:
  using Entry = QOROMModule* (*)();
  QOROMModuleInfo(const Entry* iFirst, const Entry* iPastLast) : _first(iFirst), _pastLast(iPastLast) {}

 private:
  friend class QOROMModule;
  const Entry* _first;
  const Entry* _pastLast;
};
class QORExport QOROMModule {
 public:
  explicit QOROMModule(const QOROMModuleInfo& iInfo) : _info(iInfo) {}
  void Load();  // calls them in order

 private:
  QOROMModuleInfo _info;
};

/// Which classes implement which interfaces.
class QORExport QORFillDictionary {
 public:
  using Creator = QORBaseUnknown* (*)();
  static void Register(QORMetaClass* iImplementation, QORMetaClass* iInterface, Creator iCreate, void* = 0, int = 1);
  /// A new object, or null. Class name or late type choose among several implementations, else the first one answers.
  static QORBaseUnknown* Create(const char* iInterface, const char* iLateType, const char* iImplementation = 0);
};

/// Interface objects that stand for another object: they pass QueryInterface, AddRef and Release on to it.
QORExport QORBaseUnknown* QOROMCreateTie(const GUID& iId, const char* iInterfaceName, QORMetaClass* iInterface,
                                         QORMetaClass* iImplementation, int iKind, QORBaseUnknown* iObject);

class QORExport QORICreateInstance : public QORBaseUnknown {
 public:
  virtual HRESULT CreateInstance(void** oObject) = 0;  // S_OK, also with null when memory is exhausted
};

/// An exported function of a library that is on the system's search path, or null. Without a library: of the program.
QORExport void* QORGetFunctionAddress(const char* iLibrary, const char* iFunction);
/// Calls the function once at the end of the process, before the pools go.
QORExport void QORAtExit(int (*iFunction)());
