#include "AutoBase/Operation.h"

#include "AutoBase/Tool.h"
#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseOperation, QOROracleObject);
QORAutoBaseOperation::QORAutoBaseOperation(QORTopOracle* iOracle) : QOROracleObject(iOracle) { QORAutoBaseNotBuilt(); }
QORAutoBaseOperation::~QORAutoBaseOperation() { /* QORAutoBaseNotBuilt */
}
void QORAutoBaseOperation::CreateWorkBody(QORListPtrQORAutoBaseAtomicOperation& ioOperations) { QORAutoBaseNotBuilt(); }
void QORAutoBaseOperation::SetInputBody(QORPersistentBody* iInput, QORListPtrQORAutoBaseAtomicOperation& ioOperations,
                                        QORPersistentBody* iSource, QORVUXJournalList* iJournal) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseOperation::AddAtomicOperations(const QORListPtrQORAutoBaseAtomicOperation& iOperations) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseOperation::RunAtomicOperations(bool iOnFreeEdges, QORListPtrQORAutoBasePolyPoint* ioPreview) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseOperation::GenerateBuildableObjects() { QORAutoBaseNotBuilt(); }
void QORAutoBaseOperation::BuildObjects(QORPersistentCellsJournal* ioJournal) { QORAutoBaseNotBuilt(); }
void QORAutoBaseOperation::SetResultBody(QORPersistentBody* iBody) { QORAutoBaseNotBuilt(); }
void QORAutoBaseOperation::ReleaseConstructionBody() { QORAutoBaseNotBuilt(); }
void QORAutoBaseOperation::HealZoneEdges() { QORAutoBaseNotBuilt(); }
void QORAutoBaseOperation::TreatSharpEdges(QORPersistentCellsJournal* ioJournal) { QORAutoBaseNotBuilt(); }
void QORAutoBaseOperation::RemoveFatVertices() { QORAutoBaseNotBuilt(); }
void QORAutoBaseOperation::Simplify(QORPersistentCellsJournal* iJournal, bool iWholeBody) { QORAutoBaseNotBuilt(); }
void QORAutoBaseOperation::DumpZones(QORVUXOutput& ioOut) { QORAutoBaseNotBuilt(); }
void QORAutoBaseOperation::CommitHighlight() { QORAutoBaseNotBuilt(); }
QORBody* QORAutoBaseOperation::CreateBodyFromCreatedCells(QORPersistentCellsJournal* iJournal) {
  QORAutoBaseNotBuilt();
}
QORPersistentBody* QORAutoBaseOperation::GetInputBody(bool iAllowNull) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseOperation::BuildInOneThread(QORAutoOpConstructionContext& ioContext,
                                            QORPersistentCellsJournal* ioJournal) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseOperation::BuildInThreads(QORAutoOpConstructionContext& ioContext,
                                          QORPersistentCellsJournal* ioJournal) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseOperation::Sew(QORPersistentCellsJournal* ioJournal) { QORAutoBaseNotBuilt(); }
void QORAutoBaseOperation::CollectSewingGroups(QORAutoBaseDressmaker& ioDressmaker) { QORAutoBaseNotBuilt(); }
