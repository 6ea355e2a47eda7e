#pragma once
#include <atomic>
#include <memory>
#include <vector>

#include "Base/Collection.h"
#include "Base/Export.h"
#include "Base/ObjectModel.h"

class QORGeoFactory;
class QORVUXAttribute;
class QORVUXAttrId;

/// Type and inheritance of a class of objects: IsATypeOf answers for its own identifier and those of its parents.
#define QORDeclareGeometryType(Class, Parent, Identifier)      \
 public:                                                       \
  unsigned int GetType() const override { return Identifier; } \
  int IsATypeOf(unsigned int iType) const override { return iType == unsigned(Identifier) || Parent::IsATypeOf(iType); }

/// Root of all objects of a factory: points, curves, surfaces, laws, cells, domains, bodies. The factory owns them
/// until they are removed. A removed object is an empty shell that answers "gone": no factory, nothing to evaluate.
class QORExport QORGeometry : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORGeometry);

 public:
  virtual unsigned int GetType() const { return 0; }
  virtual int IsATypeOf(unsigned int iType) const { return iType == GetType(); }
  bool IsSameTypeAs(const QORGeometry* iOther) const { return iOther && iOther->GetType() == GetType(); }
  unsigned int GetPersistentTag() const { return _tag; }  // never 0, never used again in the factory
  QORGeoFactory* GetFactory() const { return _factory; }  // null when it was removed

  // Counted handles keep the memory alive, nothing more: a referenced object may be removed. Without one the memory of
  // a removed object goes with the second operator that ends after it.
  unsigned AddRef() const { return ++_references; }
  unsigned Release() const;
  bool IsReferenced() const { return _references > _watchers + 1; }  // by somebody besides the factory and QORWatched
  // A locked object is not removed.
  void Lock() const { ++_locks; }
  void Unlock() const { --_locks; }
  bool IsLocked() const { return _locks > 0; }
  void SetMode(int iMode) { _mode = iMode; }  // 7 working object, 8 result or display
  int GetMode() const { return _mode; }

  // One attribute of each kind. The identifier of a parent kind finds its children.
  QORVUXAttribute* GetAttribute(const QORVUXAttrId* iId) const;
  int PutAttribute(QORVUXAttribute* iAttribute);  // 1; replaces the former one
  int RemoveAttribute(const QORVUXAttrId* iId);
  int RemoveAllAttributes(const QORVUXAttrId* iId);  // null = every one
  const std::vector<QORVUXAttribute*>& GetAttributes() const;
  void CopyAttributesTo(QORGeometry* ioCopy) const;  // those that copies take along

  // Which objects use this one: what is used is not removed.
  int GetNumberOfUsers() const { return _users; }

 protected:
  /// Enters the factory and gets a tag.
  explicit QORGeometry(QORGeoFactory* iFactory);
  ~QORGeometry() override;

  // An object holds what it is built on, so that it cannot be removed under its feet. Null is allowed.
  static void Hold(const QORGeometry* iPart);
  static void Drop(const QORGeometry* iPart);
  /// The object is being removed: let go of all content, Drop the parts and name them.
  virtual void Vanish(std::vector<QORGeometry*>& ioParts);

 private:
  friend class QORGeoFactory;
  friend class QOROcctGeometry;
  template <class T>
  friend class QORWatched;
  QORGeoFactory* _factory;
  std::unique_ptr<std::vector<QORVUXAttribute*>> _attributes;
  unsigned int _tag = 0;
  mutable std::atomic<unsigned> _references{1};  // the first one is the factory's
  mutable std::atomic<unsigned> _watchers{0};    // so many of them are only watching
  mutable std::atomic<int> _users{0};
  mutable std::atomic<short> _locks{0};
  short _mode = 7;
  unsigned _run = 0;  // of the operator that made it, 0: none
};

/// For those who remember an object by its address, like journals and names: no other object gets the address as long
/// as this lives. It may be removed, and what it holds too.
template <class T>
class QORWatched {
 public:
  QORWatched(T* iObject = nullptr) : _object(iObject) {
    if (_object) ++_object->_references, ++_object->_watchers;
  }
  QORWatched(const QORWatched& iOther) : QORWatched(iOther._object) {}
  QORWatched(QORWatched&& ioOther) noexcept : _object(ioOther._object) { ioOther._object = nullptr; }
  QORWatched& operator=(QORWatched iOther) noexcept {
    std::swap(_object, iOther._object);
    return *this;
  }
  ~QORWatched() {
    if (_object) --_object->_watchers, _object->Release();
  }
  operator T*() const { return _object; }
  T* operator->() const { return _object; }

 private:
  T* _object;
};

using QORIVUXObject = QORGeometry;
