/*
 * Remembers the first answer of IsValid, so that later checks return it without working it out
 * again.
 */
#include "AutoBase/Ribbon.h"

QORVUXImplementMetaClass(QORAutoBaseCuttingElement, QORAutoBaseBuildableObject);
QORVUXImplementMetaClass(QORAutoBaseRibbon, QOROracleObject);

bool QORAutoBaseRibbon::CheckValidity(QORAutoBaseThreadContext* iContext, QORPersistentCellsJournal* ioJournal) {
  if (!_computed) _valid = IsValid(iContext, ioJournal);
  _computed = true;
  return _valid;
}
