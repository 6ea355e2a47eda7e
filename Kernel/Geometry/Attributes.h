#pragma once
#include <atomic>

#include "Base/Export.h"
#include "Base/ObjectModel.h"

class QORGeometry;
using QORIVUXObject = QORGeometry;
class QORVUXAttribute;
class QORVUXOutput;
class QORVUXStream;

/// What is known of a kind of attribute: who made it and how to make an empty one.
class QORExport QORVUXAttributeDef {
 public:
  const char* GetClassName() const { return _class; }
  const char* GetApplication() const { return _application; }
  int GetVersion() const { return _version; }
  QORVUXAttribute* Create() const { return _create ? _create() : nullptr; }
  /// The kind registered under these names, or null.
  static QORVUXAttributeDef* Find(const char* iClassName, const char* iApplication);

 private:
  friend class QORVUXAttrId;
  const char *_class, *_application;
  int _version;
  QORVUXAttribute* (*_create)();
};

/// Identifier of a kind of attribute; each class has one, as its static member _UAID. An attribute is found by its own
/// identifier and by those of its parents.
class QORExport QORVUXAttrId {
 public:
  constexpr explicit QORVUXAttrId(QORVUXAttrId* iParent = nullptr) : _parent(iParent) {}
  QORVUXAttrId(const QORVUXAttrId&) = delete;
  /// Registers a kind of attribute, the first time; later calls give the same answer. The identifier is the one that an
  /// attribute made by iCreate names as its own.
  static QORVUXAttributeDef* SecureInit(const char* iClassName, const char* iApplication, QORVUXAttrId& iParent,
                                        int iVersion, QORVUXAttribute* (*iCreate)(), int = 0,
                                        QORVUXAttributeDef** oDef = 0);
  const QORVUXAttrId* GetParent() const { return _parent; }
  QORVUXAttributeDef* GetDef() const { return _def; }

 private:
  QORVUXAttrId* _parent;
  QORVUXAttributeDef* _def = nullptr;
};

/// Data that hangs on points, curves, surfaces, cells or bodies, on several of them if need be. It lives as long as one
/// of them holds it.
class QORExport QORVUXAttribute : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORVUXAttribute);

 public:
  QORVUXAttribute() = default;
  ~QORVUXAttribute() override;
  virtual int IsPersistent() const { return 0; }
  virtual QORVUXAttrId* GetVUXAttrId() const { return &_UAID; }
  virtual int Compare(const QORVUXAttribute* iOther) const { return this == iOther; }
  virtual int IsClonableAttribute() const { return 0; }  // 1: copies of the object take it along
  virtual int TellsOfPlaces() const { return 0; }        // 1: a body cut from the object, in its place, takes it along
  virtual void ReportClonableAttributes(QORGeometry* iFrom, QORGeometry* ioTo);
  virtual void Dump(QORVUXOutput& ioOut) const;
  virtual int IsDirty() const { return 0; }
  virtual QORVUXAttributeDef* GetAttributeDef() const { return GetVUXAttrId()->GetDef(); }
  virtual unsigned AddRef() { return ++_references; }
  virtual unsigned Release();              // the last one deletes it
  virtual void PutObject(QORGeometry*) {}  // told each object that it is hung on
  virtual void InvalidateExtendedCachesOnTopology() {}

  bool IsATypeOf(const QORVUXAttrId* iId) const;

  static QORVUXAttrId _UAID;
  static short QORVUXAttrIdSecureInit();
  static QORVUXAttribute* CreateAttribute(const QORVUXAttrId& iId);  // an empty one, null when not registered

 private:
  std::atomic<unsigned> _references{0};
};

/// An attribute that is saved and loaded with its object. It is made by its creator, then filled by UnStream.
class QORExport QORVUXStreamAttribute : public QORVUXAttribute {
  QORVUXDeclareMetaClass(QORVUXStreamAttribute);

 public:
  int IsPersistent() const override { return 1; }
  QORVUXAttrId* GetVUXAttrId() const override { return &_UAID; }
  int IsClonableAttribute() const override { return 1; }
  virtual void Stream(QORVUXStream& ioStream) const;
  virtual void UnStream(QORVUXStream& ioStream);
  virtual bool IsStreamable(int* oFlag = 0) const;  // false: left out when saving
  virtual void AddLink(QORIVUXObject* iObject);     // an object it names, found again after loading

  static QORVUXAttrId _UAID;
  static short QORVUXAttrIdSecureInit();
};

/// What each kind of attribute declares, beside its meta class; its source says
/// QORImplementAttribute(QORRibAttribute, QORVUXStreamAttribute).
#define QORDeclareAttribute()                                    \
 public:                                                         \
  QORVUXAttrId* GetVUXAttrId() const override { return &_UAID; } \
  static QORVUXAttrId _UAID;                                     \
  static short QORVUXAttrIdSecureInit()

/// Makes the class known while its library is loaded.
#define QORImplementAttribute(Class, Parent)                                                    \
  constinit QORVUXAttrId Class::_UAID(&Parent::_UAID);                                          \
  short Class::QORVUXAttrIdSecureInit() {                                                       \
    return QORVUXAttrId::SecureInit(#Class, "Halvo", Parent::_UAID, 1,                          \
                                    []() -> QORVUXAttribute* { return new Class; }) != nullptr; \
  }                                                                                             \
  [[maybe_unused]] static const short registered##Class = Class::QORVUXAttrIdSecureInit()
