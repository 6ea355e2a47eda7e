/*
 * Tells the replay of streams which operators this library offers and where they are found,
 * through a factory class that is entered in the dictionary.
 */
#include "StreamFactory.h"

QORMetaClass* QORUnFoldedAeroStreamFactory::MetaObject() {
  // The slot outlives the call, so that later calls refer to the same class object.
  static QORMetaClass* slot = nullptr;
  return QORMetaClass::GetOrCreate(slot, ClassName(), QORMetaClass::Class, QORExtVUXReplay::MetaObject(), "QORNull",
                                   "Halvo", sizeof(QORUnFoldedAeroStreamFactory));
}

long QORUnFoldedAeroStreamFactory::GetSharedlibOfOperator(const char*, char*& oLibrary) {
  oLibrary = QORNewText("QORHalvo");
  return S_OK;
}

long QORUnFoldedAeroStreamFactory::GetAvailableOperators(QORListValQORString& ioOperators) {
  for (const char* id : {"UnFoldedAeroOperator", "CompensationOperator", "ProjectionWireWire"}) ioOperators.Append(id);
  return S_OK;
}

// The initialiser runs while the library is being loaded, so the factory is registered without
// anyone calling it. Nothing reads the variable, hence the attribute.
[[maybe_unused]] static const bool isKnown = [] {
  static QORMetaClass* slot = nullptr;
  QORMetaClass* const interface =
      QORMetaClass::GetOrCreate(slot, "QORIVUXStreamFactory", QORMetaClass::Class, QORBaseUnknown::MetaObject(),
                                "QORNull", "Halvo", sizeof(QORExtVUXReplay));
  QORFillDictionary::Register(QORUnFoldedAeroStreamFactory::MetaObject(), interface,
                              []() -> QORBaseUnknown* { return new QORUnFoldedAeroStreamFactory; });
  return QORUnFoldedAeroStreamFactoryCreate::Register();
}();
