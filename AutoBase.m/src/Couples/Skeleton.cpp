#include "AutoBase/Skeleton.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseSkeletonElement, QOROracleObject);

QORVUXImplementMetaClass(QORAutoBaseSkeletonBone, QORAutoBaseSkeletonElement);
QORAutoBaseSkeletonBone::QORAutoBaseSkeletonBone(QORTopOracle* iOracle, QORAutoBasePolyLineExtractCouple* iCouple)
    : QORAutoBaseSkeletonElement(iOracle), _couple(iCouple) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseSkeletonCartilage* QORAutoBaseSkeletonBone::GetOtherCartilage(
    const QORAutoBaseSkeletonCartilage* iCartilage) const {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseSkeletonCartilage, QORAutoBaseSkeletonElement);

QORVUXImplementMetaClass(QORAutoBaseSkeletonJoint, QORAutoBaseSkeletonElement);
QORAutoBaseSkeletonJoint::QORAutoBaseSkeletonJoint(QORTopOracle* iOracle,
                                                   const QORListPtrQORAutoBaseSkeletonCartilage& iRing)
    : QORAutoBaseSkeletonElement(iOracle), _ring(iRing) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseSkeletonJoint::~QORAutoBaseSkeletonJoint() { /* QORAutoBaseNotBuilt */
}
QORAutoBaseSkeletonCartilage* QORAutoBaseSkeletonJoint::GetNeighbourCartilage(
    const QORAutoBaseSkeletonCartilage* iCartilage, int iDirection) const {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseSkeleton, QOROracleObject);
QORAutoBaseSkeleton::~QORAutoBaseSkeleton() { /* QORAutoBaseNotBuilt */
}
void QORAutoBaseSkeleton::GetElements(QORListPtrQORAutoBaseSkeletonElement& oElements) const { QORAutoBaseNotBuilt(); }

QORVUXImplementMetaClass(QORAutoBaseSkeletonCreator, QOROracleObject);
void QORAutoBaseSkeletonCreator::CreateSkeleton(const QORListPtrQORAutoBasePolyLineExtractContainer& iContainers,
                                                const QORListPtrQORAutoBasePolyLineExtractCouple& iCouples,
                                                QORAutoBaseSkeleton& ioSkeleton) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseSkeletonCreator::CreateJoint(QORAutoBasePolyLineExtractCouple* iStart,
                                             QORAutoBaseSkeleton& ioSkeleton) {
  QORAutoBaseNotBuilt();
}
