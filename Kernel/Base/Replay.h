#pragma once
// From a recorded run back to an operator, found by its identifier. QORImplementRecord (Topology/RecordFields.h) enters
// it into a list when its library is loaded; else the library may export one function:
//
//   extern "C" QORExport QORVUXOperator* QORLoadTopHollow(QORVUXStream& ioStream, short iLevel, short iVersion);
//
// It gives a ready operator that has not run, the caller's. Null or a raised error: the record is refused.
#include <vector>

#include "Base/ObjectModel.h"
#include "Base/Text.h"

class QORVUXOperator;
class QORVUXStream;

/// What one replay owns besides its operator, and base of the factories that know where loaders lie.
class QORExport QORExtVUXReplay : public QORBaseUnknown {
 public:
  ~QORExtVUXReplay() override;
  QORMetaClass* GetMetaObject() const override { return MetaObject(); }
  static QORMetaClass* MetaObject();
  /// The library that exports the loader of this operator; E_FAIL when it is none of its own.
  virtual long GetSharedlibOfOperator(const char* iOperator, char*& oLibrary);  // the caller's: delete[]
  virtual long GetAvailableOperators(QORListValQORString& ioOperators);         // appends; here all that are loaded

  void AddToolsToDelete(QORVUXVirtual* iTool);  // deleted when the replay ends
  /// Null when nobody loads this operator.
  QORVUXOperator* MakeOperator(QORVUXStream& ioStream, const char* iOperator, short iLevel, short iVersion);

 private:
  std::vector<QORVUXVirtual*> _tools;
};

/// Makes the loader of an operator known under its identifier. It stands beside the loader, as a static object.
class QORExport QORReplayLoader {
 public:
  using Function = QORVUXOperator* (*)(QORVUXStream& ioStream, short iLevel, short iVersion);
  QORReplayLoader(const char* iOperator, Function iFunction);
  static Function Find(const char* iOperator);                 // or null
  static void GetOperators(QORListValQORString& ioOperators);  // appends all, sorted
};

/// Letters, digits and underscores, at most 128.
QORExport bool QORIsOperatorId(const char* iOperator);
