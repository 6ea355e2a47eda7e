#include "Base/Stream.h"
#include "Topology/FilletRecognition.h"
#include "Topology/JournalTools.h"

// Marks on faces that an operator has rounded.

QORVUXImplementMetaClass(QORFilletAttribute, QORVUXStreamAttribute);
QORImplementAttribute(QORFilletAttribute, QORVUXStreamAttribute);

void QORFilletAttribute::Stream(QORVUXStream& ioStream) const { ioStream.WriteDouble(_radius, "Radius"); }
void QORFilletAttribute::UnStream(QORVUXStream& ioStream) { ioStream.ReadDouble(_radius, "Radius"); }

QORVUXJournalCellFollower::QORVUXJournalCellFollower(QORSoftwareConfiguration* iConfiguration, QORGeoFactory*,
                                                     QORTopJournalSpy* iSpy)
    : _spy(iSpy ? iSpy : new QORTopJournalSpy(iConfiguration)) {}
QORVUXJournalCellFollower::~QORVUXJournalCellFollower() = default;

// A fillet is new where an edge was: pieces of the faces beside it are replaced, not created.
void QORVUXJournalCellFollower::GetCreatedFaces(QORBody* iResult, QORVUXJournalList* iJournal,
                                                QORListPtrQORFace& ioFaces) const {
  QORListPtrQORCell cells;
  _spy->GetCreatedCells(iJournal, 2, cells);
  for (QORCell* cell : cells)
    if (iResult->Contains(cell)) ioFaces.AppendUnique(cell->CastToFace());
}

// The journal may tell of earlier runs as well, whose faces have their marks.
void QORFilletManifoldCreator::Mark(QORBody* iResult, QORVUXJournalList* iJournal) {
  if (!iResult || !iJournal) return;
  if (!_follower) _follower = std::make_unique<QORVUXJournalCellFollower>(nullptr, nullptr, nullptr);
  QORListPtrQORFace faces;
  _follower->GetCreatedFaces(iResult, iJournal, faces);
  for (QORFace* face : faces)
    if (!face->GetAttribute(&QORFilletAttribute::_UAID)) face->PutAttribute(new QORFilletAttribute(_radius));
}

QORCellManifoldsManager::~QORCellManifoldsManager() {
  for (QORDeclarativeManifoldAgent* agent : _agents) delete agent;
}

void QORCellManifoldsManager::Mark(QORBody* iResult, QORVUXJournalList* iJournal) {
  for (QORDeclarativeManifoldAgent* agent : _agents)
    if (agent) agent->Mark(iResult, iJournal);
}
