#pragma once
#include "AutoBase/Objects.h"

/// What is known of the place where a ribbon ends.
class QORExport QORAutoBaseCuttingElement : public QORAutoBaseBuildableObject {
  QORVUXDeclareMetaClass(QORAutoBaseCuttingElement);

 public:
  explicit QORAutoBaseCuttingElement(QORTopOracle* iOracle) : QORAutoBaseBuildableObject(iOracle) {}
};

/// The strip of a linear zone: what the operator asks of the kernel for it.
class QORExport QORAutoBaseRibbon : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseRibbon);

 public:
  explicit QORAutoBaseRibbon(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  /// Finds out what the strip takes the place of; false: of nothing.
  virtual bool IsValid(QORAutoBaseThreadContext* iContext, QORPersistentCellsJournal* ioJournal) = 0;
  bool CheckValidity(QORAutoBaseThreadContext* iContext, QORPersistentCellsJournal* ioJournal);  // asks once

 private:
  bool _computed = false, _valid = false;
};
