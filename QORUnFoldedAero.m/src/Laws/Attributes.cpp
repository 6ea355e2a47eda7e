#include "Base/Stream.h"
#include "QORUnFoldedAeroAttributes.h"

namespace {

/// Named as in stored models.
#define ImplementNamedAttribute(Class, Name, Application)                                       \
  constinit QORVUXAttrId Class::_UAID(&QORVUXStreamAttribute::_UAID);                           \
  short Class::QORVUXAttrIdSecureInit() {                                                       \
    return QORVUXAttrId::SecureInit(Name, Application, QORVUXStreamAttribute::_UAID, 1,         \
                                    []() -> QORVUXAttribute* { return new Class; }) != nullptr; \
  }                                                                                             \
  [[maybe_unused]] static const short registered##Class = Class::QORVUXAttrIdSecureInit()

}  // namespace

class QORKeltArray : public QORVUXStreamAttribute {
  QORVUXDeclareMetaClass(QORKeltArray);
  QORDeclareAttribute();

 public:
  QORMathSetOfPointsND points{3, 20};

  void Stream(QORVUXStream& ioStream) const override {
    ioStream.WriteShort(_kind);
    ioStream.WriteLong(points.GetNumberOfPoints());
    ioStream.WriteDouble(points.GetCoordinates(), 3 * points.GetNumberOfPoints());
  }
  void UnStream(QORVUXStream& ioStream) override {
    ioStream.ReadShort(_kind);
    int count = 0;
    ioStream.ReadCount(count);
    points.Resize(count);
    for (int i = 0; i < 3 * count; i++) ioStream.ReadDouble(points.GetCoordinates()[i]);
  }

 private:
  short _kind = 0;
};
QORVUXImplementMetaClass(QORKeltArray, QORVUXStreamAttribute);
ImplementNamedAttribute(QORKeltArray, "QORKelt_ArrayAttribute", "QORKeltArray");

QORMetaClass* QORIVUXDomainBinder::MetaObject() {
  static QORMetaClass* slot = nullptr;
  return QORMetaClass::GetOrCreate(slot, "QORIVUXDomainBinder", QORMetaClass::Class, QORBaseUnknown::MetaObject(),
                                   "QORNull", "Halvo", sizeof(QORIVUXDomainBinder));
}

class QORKeltArrayExt : public QORIVUXDomainBinder {
 public:
  static QORMetaClass* MetaObject() {
    static QORMetaClass* slot = nullptr;
    return QORMetaClass::GetOrCreate(slot, "QORKeltArrayExt", QORMetaClass::Extension,
                                     QORIVUXDomainBinder::MetaObject(), "QORKeltArray", "Halvo",
                                     sizeof(QORKeltArrayExt));
  }
  QORMetaClass* GetMetaObject() const override { return MetaObject(); }
};

[[maybe_unused]] static const bool registeredQORKeltArrayExt =
    (QORFillDictionary::Register(QORKeltArrayExt::MetaObject(), QORIVUXDomainBinder::MetaObject(),
                                 []() -> QORBaseUnknown* { return new QORKeltArrayExt; }),
     true);

class QORUnFoldedAeroTwistedZoneAttr : public QORVUXStreamAttribute {
  QORVUXDeclareMetaClass(QORUnFoldedAeroTwistedZoneAttr);
  QORDeclareAttribute();

 public:
  std::vector<QORWatched<QORIVUXObject>> objects;

  void Stream(QORVUXStream& ioStream) const override {
    ioStream.WriteShort(_kind);
    ioStream.WriteLong(int(objects.size()));
    for (QORIVUXObject* object : objects) ioStream.WriteObject(object);
  }
  void UnStream(QORVUXStream& ioStream) override {
    ioStream.ReadShort(_kind);
    int count = 0;
    ioStream.ReadCount(count);
    objects.clear();
    for (int i = 0; i < count; i++) {
      QORIVUXObject* object = nullptr;
      ioStream.ReadObject(object);
      if (object) objects.emplace_back(object);  // one that was not saved is left out
    }
  }

 private:
  short _kind = 0;
};
QORVUXImplementMetaClass(QORUnFoldedAeroTwistedZoneAttr, QORVUXStreamAttribute);
ImplementNamedAttribute(QORUnFoldedAeroTwistedZoneAttr, "QORUnFoldedAeroTwistedZoneAttr", "QORUnFoldedAeroTwistedZone");

namespace {

template <class Attribute>
Attribute* Find(const QORGeometry* iObject) {
  return iObject ? dynamic_cast<Attribute*>(iObject->GetAttribute(&Attribute::_UAID)) : nullptr;
}

}  // namespace

long QORUnFoldedAeroArrayUtilities::CreateArrayAttribute(QORGeometry* iObject, const QORMathSetOfPointsND& iPoints) {
  if (!iObject) return E_FAIL;
  auto* const attribute = new QORKeltArray;
  attribute->points.AddSet(iPoints);
  iObject->PutAttribute(attribute);
  return S_OK;
}

long QORUnFoldedAeroArrayUtilities::GetArrayAttribute(const QORGeometry* iObject, QORMathSetOfPointsND& oPoints) {
  oPoints.Reset();
  const QORKeltArray* const attribute = Find<QORKeltArray>(iObject);
  if (!attribute) return E_FAIL;
  oPoints.AddSet(attribute->points);
  return S_OK;
}

long QORUnFoldedAeroTwistedZoneAttrUtilities::CreateTwistedZoneAttribute(QORGeometry* iObject,
                                                                         const QORListPtrQORIVUXObject& iZone) {
  if (!iObject) return E_FAIL;
  auto* const attribute = new QORUnFoldedAeroTwistedZoneAttr;
  for (QORIVUXObject* object : iZone) attribute->objects.emplace_back(object);
  iObject->PutAttribute(attribute);
  return S_OK;
}

long QORUnFoldedAeroTwistedZoneAttrUtilities::GetTwistedZoneAttribute(const QORGeometry* iObject,
                                                                      QORListPtrQORIVUXObject& oZone) {
  oZone.RemoveAll();
  const QORUnFoldedAeroTwistedZoneAttr* const attribute = Find<QORUnFoldedAeroTwistedZoneAttr>(iObject);
  if (!attribute) return E_FAIL;
  for (QORIVUXObject* object : attribute->objects) oZone.Append(object);
  return S_OK;
}
