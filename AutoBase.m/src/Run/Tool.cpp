/*
 * Registers two classes derived from QOROracleObject, the automatic tool and the work body
 * creator.
 */
#include "AutoBase/Tool.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoTool, QOROracleObject);
QORAutoOpConstructionContext* QORAutoTool::CreateConstructionContext(QORAutoBaseThreadContext* iContext) {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoWorkBodyCreator, QOROracleObject);
