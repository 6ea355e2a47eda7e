#pragma once
// Who can replay which operators. An operator that can be recorded answers with such a factory; programs find them by
// name:
//
//   const QORVar<QORICreateInstance> creator = …  // QORFillDictionary::Create("QORICreateInstance",
//                                                 //                           "QORHalvoOpStreamFactory")
//   creator->CreateInstance(&factory);
#include "Base/Replay.h"

/// For the operators of this library.
class QORExport QORHalvoOpStreamFactory : public QORExtVUXReplay {
 public:
  static const char* ClassName() { return "QORHalvoOpStreamFactory"; }
  static const char* CreatorName() { return "QORHalvoOpStreamFactoryCreate"; }
  static QORMetaClass* MetaObject();
  QORMetaClass* GetMetaObject() const override { return MetaObject(); }
  long GetSharedlibOfOperator(const char* iOperator, char*& oLibrary) override;
  long GetAvailableOperators(QORListValQORString& ioOperators) override;  // appends 16, loaded or not
};

/// Makes factories for those who know only their name.
template <class Factory>
class QORStreamFactoryCreate : public QORICreateInstance {
 public:
  QORStreamFactoryCreate() = default;
  HRESULT CreateInstance(void** oObject) override {
    if (!oObject) return E_POINTER;
    *oObject = new Factory;
    return *oObject ? S_OK : E_OUTOFMEMORY;
  }
  static QORBaseUnknown* CreateItself() { return new QORStreamFactoryCreate; }
  static bool Register();  // in the dictionary; true, for static objects
  static QORMetaClass* MetaObject() {
    static QORMetaClass* slot = nullptr;
    return QORMetaClass::GetOrCreate(slot, Factory::CreatorName(), QORMetaClass::Creator, QORBaseUnknown::MetaObject(),
                                     Factory::ClassName(), "Halvo", sizeof(QORStreamFactoryCreate));
  }
  QORMetaClass* GetMetaObject() const override { return MetaObject(); }
};
using QORHalvoOpStreamFactoryCreate = QORStreamFactoryCreate<QORHalvoOpStreamFactory>;

/// The interface under which creators are found.
QORExport QORMetaClass* QORCreateInstanceMetaObject();
/// A new copy of a text, for callers that delete[] it.
QORExport char* QORNewText(const char* iText);

template <class Factory>
bool QORStreamFactoryCreate<Factory>::Register() {
  QORFillDictionary::Register(MetaObject(), QORCreateInstanceMetaObject(), &CreateItself);
  return true;
}
