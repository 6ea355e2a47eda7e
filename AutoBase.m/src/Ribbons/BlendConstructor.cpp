#include "AutoBase/LinearZone.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseBlendLinearZoneConstructor, QORAutoBaseLinearZoneConstructor);
void QORAutoBaseBlendLinearZoneConstructor::DeclareExpectations() { QORAutoBaseNotBuilt(); }
void QORAutoBaseBlendLinearZoneConstructor::CreateRibbonBody(QORAutoBaseConstructionContext* iContext,
                                                             QORPersistentCellsJournal* ioJournal, Ribbon& oRibbon) {
  QORAutoBaseNotBuilt();
}
