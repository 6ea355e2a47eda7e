#include "AutoBase/LinearZone.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseLinearZoneConstructor, QORAutoBaseHardZoneConstructor);
void QORAutoBaseLinearZoneConstructor::DeclareExpectations() { QORAutoBaseNotBuilt(); }
void QORAutoBaseLinearZoneConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                                                QORPersistentCellsJournal* ioJournal) {
  QORAutoBaseNotBuilt();
}
double QORAutoBaseLinearZoneConstructor::ComputeCapLength(QORBody* iEndEdges) { QORAutoBaseNotBuilt(); }
void QORAutoBaseLinearZoneConstructor::BuildEnd(int iEnd, const Ribbon& iRibbon, QORAutoBaseThreadContext* iContext) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseLinearZoneConstructor::ReportFreeEnds(QORPersistentCellsJournal* ioJournal) { QORAutoBaseNotBuilt(); }

QORVUXImplementMetaClass(QORAutoBaseLinearZoneConstructor2, QORAutoBaseLinearZoneConstructor);
double QORAutoBaseLinearZoneConstructor2::ComputeCapLength(QORBody* iEndEdges) { QORAutoBaseNotBuilt(); }
