#pragma once
#include "Persistence/Oracle.h"

/// Small constructions on cells, with the oracle and in the factory of one thread.
class QORExport QORAutoBaseUtilities : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseUtilities);

 public:
  QORAutoBaseUtilities(QORTopOracle* iOracle, QORAutoBaseThreadContext* iContext)
      : QOROracleObject(iOracle), _context(iContext) {}
  /// A new body of these very cells, one domain for each connected set of them; without orientations they are made to
  /// agree. Null when there are no cells, or when they make no domains. The domains are appended.
  QORBody* CreateBodyFromCellPack(const QORListPtrQORCell& iCells, const QORRawCollint* iOrientations = 0,
                                  QORListPtrQORDomain* ioDomains = 0);

 private:
  QORAutoBaseThreadContext* _context;
};
