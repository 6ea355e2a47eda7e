#include "AutoBase/SharpEdges.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseSharpEdgeTreatment, QOROracleObject);
void QORAutoBaseSharpEdgeTreatment::Run() { QORAutoBaseNotBuilt(); }
QORPersistentBody* QORAutoBaseSharpEdgeTreatment::TreatFacePair(QORPersistentBody* iBody, QORPersistentFace* iFirst,
                                                                QORPersistentFace* iSecond) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseSharpEdgeTreatment::CreateRibbonWires(QORBody* iBody, QOREdge* iEdge, QORFace* iFirst, QORFace* iSecond,
                                                      QORBody* oWires[2]) const {
  QORAutoBaseNotBuilt();
}
QORBody* QORAutoBaseSharpEdgeTreatment::CreateProjectedCurve(const QORMathPoint iPoints[3], QORBody* iBody,
                                                             double iMostDistance) const {
  QORAutoBaseNotBuilt();
}
QORBody* QORAutoBaseSharpEdgeTreatment::CreateBlend(QORBody* const iWires[2], QORBody* iSupport,
                                                    const int iOrientations[2], QORVUXJournalList* ioJournal) const {
  QORAutoBaseNotBuilt();
}
QORBody* QORAutoBaseSharpEdgeTreatment::SewSkin(QORBody* iSkin, QORBody* iBody, QORVUXJournalList* ioJournal) const {
  QORAutoBaseNotBuilt();
}
