#pragma once
#include "Base/StreamFactory.h"

/// For transfers between folded and flat sheets.
class QORUnFoldedAeroStreamFactory : public QORExtVUXReplay {
 public:
  static const char* ClassName() { return "QORUnFoldedAeroStreamFactory"; }
  static const char* CreatorName() { return "QORUnFoldedAeroStreamFactoryCreate"; }
  static QORMetaClass* MetaObject();
  QORMetaClass* GetMetaObject() const override { return MetaObject(); }
  long GetSharedlibOfOperator(const char* iOperator, char*& oLibrary) override;
  long GetAvailableOperators(QORListValQORString& ioOperators) override;
};
using QORUnFoldedAeroStreamFactoryCreate = QORStreamFactoryCreate<QORUnFoldedAeroStreamFactory>;
