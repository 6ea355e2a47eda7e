#pragma once
// Interfaces through which applications use operators and records without knowing their classes. An interface counts
// its references; several of them may stand for one object, which ends with the last one if it was handed over to them.
//
//   void* other = nullptr;
//   if (SUCCEEDED(fillet->QueryInterface(QORIPGMTopOperator::Id(), &other)))
//     static_cast<QORIPGMTopOperator*>(other)->Release();
#include <atomic>

#include "Base/ObjectModel.h"

class QORVUXItfInternalData;
class QORVUXItfMetaClass;

class QORExport QORVUXVirtualItf {
  QORVUXDeclarePool(QORVUXVirtualItf);

 public:
  /// A reference for the caller; E_FAIL and null when the object does not offer this interface.
  virtual HRESULT QueryInterface(const GUID& iId, void** oInterface) = 0;
  virtual unsigned long AddRef() = 0;
  virtual unsigned long Release() = 0;
  virtual const QORVUXItfMetaClass* GetItfMetaClass() const = 0;
  virtual ~QORVUXVirtualItf() = default;
  virtual QORVUXItfInternalData& GetInternalData() = 0;
};

/// Whose the object is.
enum QORVUXItfDestrBehavior {
  QORVUXItfObjectStays = 0,        // of who produced it
  QORVUXItfObjectIsHandedOver = 1  // of its interfaces: it ends with the last one
};

/// What an interface knows of its object.
class QORExport QORVUXItfInternalData {
 public:
  void Initialize(QORVUXVirtualItf& iInterface, QORVUXVirtual& iObject, QORVUXItfDestrBehavior iBehavior);
  void Initialize(QORVUXVirtualItf& iInterface, QORVUXVirtualItf& iOther);  // the same object, which is whose it was
  long OwnerQueryInterface(QORVUXVirtualItf& iInterface, const GUID& iId, void** oInterface) const;
  void Remove(QORVUXVirtualItf& iInterface, QORVUXVirtual*& oObjectToDelete);
  QORVUXVirtual* GetHandledObject() const { return _object; }

 private:
  QORVUXVirtual* _object = nullptr;
};

/// How objects of a class get an interface.
class QORExport QORVUXItfMetaClass {
 public:
  using FromObject = QORVUXVirtualItf* (*)(QORVUXVirtual& iObject, QORVUXItfDestrBehavior iBehavior);
  using FromItf = QORVUXVirtualItf* (*)(QORVUXVirtualItf& iOther);
  QORVUXItfMetaClass(const GUID& iId, const QORVUXItfMetaClass* iParent, QORVUXVirtualMetaClass* iClass,
                     FromObject iFromObject, FromItf iFromItf);
  QORVUXItfMetaClass(const QORVUXItfMetaClass&) = delete;
  ~QORVUXItfMetaClass();
  const GUID& GetId() const { return _id; }
  const QORVUXItfMetaClass* GetParent() const { return _parent; }  // of the interface that this one extends, or null
  QORVUXVirtualMetaClass* GetClass() const { return _class; }
  QORVUXVirtualItf* CreateFromObject(QORVUXVirtual& iObject, QORVUXItfDestrBehavior iBehavior) const {
    return _fromObject(iObject, iBehavior);
  }
  QORVUXVirtualItf* CreateFromItf(QORVUXVirtualItf& iOther) const { return _fromItf(iOther); }
  /// The one that was made for the class, or for the nearest of its ancestors; null when there is none.
  static const QORVUXItfMetaClass* Find(const GUID& iId, const QORVUXVirtualMetaClass* iClass);

 private:
  const GUID _id;
  const QORVUXItfMetaClass* _parent;
  QORVUXVirtualMetaClass* _class;
  FromObject _fromObject;
  FromItf _fromItf;
};

class QORExport QORVUXItfProtectedServices {
 public:
  /// A new interface, the caller's. Null for null, and for an object that does not offer it.
  static QORVUXVirtualItf* QueryInterface(QORVUXVirtual* iObject, const GUID& iId, QORVUXItfDestrBehavior iBehavior);
  static QORVUXVirtual* GetHandledObject(const QORVUXVirtualItf* iInterface);  // null for null
};
/// The same with its type.
template <class Interface>
Interface* QORInterfaceOf(QORVUXVirtual* iObject, QORVUXItfDestrBehavior iBehavior = QORVUXItfObjectIsHandedOver) {
  return static_cast<Interface*>(QORVUXItfProtectedServices::QueryInterface(iObject, Interface::Id(), iBehavior));
}

/// First line of an interface X.
#define QORVUXDeclareItf(X)               \
 public:                                  \
  static const GUID& Id() {               \
    static const GUID id = QORGuidOf(#X); \
    return id;                            \
  }                                       \
  static_assert(true)

// ------------------------------------------------------------------ for who makes interfaces

/// What all implementations of interfaces have: a count, the object, and its operations under Handled().
///
///   class QORIPGMRibImpl : public QORVirtualItf<QORIPGMRib, QORRib> {
///     QORVUXDeclareItfImpl(QORIPGMRib, QORIPGMVirtual);  // in the source: QORVUXImplementItf(QORIPGMRib)
///    public:
///     double GetHeight() const override { return Handled().GetHeight(); }
///   };
template <class Interface, class Object>
class QORVirtualItf : public Interface {
 public:
  using Wrapped = Object;
  using Frame = QORVirtualItf;  // for those who inherit its constructors
  QORVirtualItf(QORVUXVirtual& iObject, QORVUXItfDestrBehavior iBehavior) {
    _data.Initialize(*this, iObject, iBehavior);
  }
  explicit QORVirtualItf(QORVUXVirtualItf& iOther) { _data.Initialize(*this, iOther); }
  QORVirtualItf(const QORVirtualItf&) = delete;
  ~QORVirtualItf() override {
    QORVUXVirtual* last = nullptr;
    _data.Remove(*this, last);
    delete last;
  }
  HRESULT QueryInterface(const GUID& iId, void** oInterface) override {
    return _data.OwnerQueryInterface(*this, iId, oInterface);
  }
  unsigned long AddRef() override { return ++_count; }
  unsigned long Release() override {
    const unsigned left = --_count;
    if (!left) delete this;
    return left;
  }
  QORVUXItfInternalData& GetInternalData() override { return _data; }

 protected:
  Object& Handled() const { return static_cast<Object&>(*_data.GetHandledObject()); }

 private:
  QORVUXItfInternalData _data;
  std::atomic<unsigned> _count{1};
};

#define QORVUXDeclareItfImpl(X, ParentItf)                                                                 \
 public:                                                                                                   \
  using Frame::Frame;                                                                                      \
  static const QORVUXItfMetaClass& X##_MetaClass() {                                                       \
    static const QORVUXItfMetaClass record(X::Id(), &ParentItf##Impl::ParentItf##_MetaClass(),             \
                                           Wrapped::StaticMetaClass(), &CreateFromObject, &CreateFromItf); \
    return record;                                                                                         \
  }                                                                                                        \
  const QORVUXItfMetaClass* GetItfMetaClass() const override { return &X##_MetaClass(); }                  \
  static QORVUXVirtualItf* CreateFromObject(QORVUXVirtual& iObject, QORVUXItfDestrBehavior iBehavior) {    \
    return new X##Impl(iObject, iBehavior);                                                                \
  }                                                                                                        \
  static QORVUXVirtualItf* CreateFromItf(QORVUXVirtualItf& iOther) { return new X##Impl(iOther); }         \
                                                                                                           \
 private:                                                                                                  \
  static_assert(true)

/// In a source: makes the interface known as soon as the library is loaded.
#define QORVUXImplementItf(X) [[maybe_unused]] static const QORVUXItfMetaClass& X##Record = X##Impl::X##_MetaClass()

// What every object offers.

class QORExport QORIPGMVirtual : public QORVUXVirtualItf {
  QORVUXDeclareItf(QORIPGMVirtual);
};

class QORExport QORIPGMVirtualImpl : public QORVirtualItf<QORIPGMVirtual, QORVUXVirtual> {
 public:
  using Frame::Frame;
  static const QORVUXItfMetaClass& QORIPGMVirtual_MetaClass();
  const QORVUXItfMetaClass* GetItfMetaClass() const override { return &QORIPGMVirtual_MetaClass(); }
};
