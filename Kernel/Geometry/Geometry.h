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

  // Counted handles keep the memory alive, nothing more: a referenced object may be removed.
  unsigned AddRef() const { return ++_references; }
  unsigned Release() const;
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
  QORGeoFactory* _factory;
  std::unique_ptr<std::vector<QORVUXAttribute*>> _attributes;
  unsigned int _tag = 0;
  mutable std::atomic<unsigned> _references{1};  // the first one is the factory's
  mutable std::atomic<int> _users{0};
  mutable std::atomic<short> _locks{0};
  short _mode = 7;
};

using QORIVUXObject = QORGeometry;
