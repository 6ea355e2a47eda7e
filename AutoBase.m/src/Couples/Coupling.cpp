#include "AutoBase/Coupling.h"

#include "NotBuilt.h"

QORAutoBasePolyPoint* QORAutoBaseCouplingDynamicData::GetCandidate(int iRank) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseCouplingDynamicData::SetAttachedObject(QORAutoBaseCouplingTarget* iTarget) { QORAutoBaseNotBuilt(); }

QORPolyVoxelTree::QORPolyVoxelTree(const QORMathBox& iBox, const int iCounts[3]) { QORAutoBaseNotBuilt(); }
void QORPolyVoxelTree::Insert(const QORMathPoint& iPosition, QORAutoBasePolyPoint* iPoint) { QORAutoBaseNotBuilt(); }
void QORPolyVoxelTree::GetPoints(const QORMathBox& iBox, QORListPtrQORAutoBasePolyPoint& ioPoints) const {
  QORAutoBaseNotBuilt();
}
int QORPolyVoxelTree::CellOf(double iValue, int iAxis) const { QORAutoBaseNotBuilt(); }

QORVUXImplementMetaClass(QORAutoBaseCouplingEngine, QOROracleObject);
QORAutoBaseCouplingEngine::QORAutoBaseCouplingEngine(QORTopOracle* iOracle, int iMode)
    : QOROracleObject(iOracle), _mode(iMode) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseCouplingEngine::~QORAutoBaseCouplingEngine() { /* QORAutoBaseNotBuilt */
}
void QORAutoBaseCouplingEngine::Run(QORListPtrQORAutoBasePolyPointCouple& ioCouples) { QORAutoBaseNotBuilt(); }
void QORAutoBaseCouplingEngine::PreparePoints() { QORAutoBaseNotBuilt(); }
void QORAutoBaseCouplingEngine::BuildVoxelTree() { QORAutoBaseNotBuilt(); }
void QORAutoBaseCouplingEngine::SearchCandidates() { QORAutoBaseNotBuilt(); }
void QORAutoBaseCouplingEngine::SearchCandidatesOf(QORAutoBasePolyPoint* iPoint) { QORAutoBaseNotBuilt(); }
void QORAutoBaseCouplingEngine::CreateCouples(QORListPtrQORAutoBasePolyPointCouple& ioCouples) {
  QORAutoBaseNotBuilt();
}
QORMathPoint QORAutoBaseCouplingEngine::PositionOf(const QORAutoBasePolyPoint* iPoint) const { QORAutoBaseNotBuilt(); }
