/*
 * Creates the construction context of a tool from its own oracle and the thread context it is
 * given.
 */
#include "AutoBase/Tool.h"

#include "AutoBase/Context.h"

QORVUXImplementMetaClass(QORAutoTool, QOROracleObject);
QORVUXImplementMetaClass(QORAutoWorkBodyCreator, QOROracleObject);

QORAutoOpConstructionContext* QORAutoTool::CreateConstructionContext(QORAutoBaseThreadContext* iContext) {
  return new QORAutoOpConstructionContext(GetOracle(), iContext);
}
