/*
 * Builds a skeleton from couples of extracts: one bone for each couple, and joints as rings of
 * cartilages where the ends of bones meet. The creator first prepares the gaps on the polylines,
 * then makes all bones, then walks round from free ends to find the joints. A mark on each visited
 * end of a couple keeps later walks from using it again. The skeleton deletes its bones and
 * joints, and each joint deletes its cartilages.
 */
#include "AutoBase/Skeleton.h"

#include <algorithm>

#include "AutoBase/Extract.h"
#include "AutoBase/ExtractCouple.h"
#include "AutoBase/Levels.h"

QORVUXImplementMetaClass(QORAutoBaseSkeletonElement, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseSkeletonBone, QORAutoBaseSkeletonElement);
QORVUXImplementMetaClass(QORAutoBaseSkeletonCartilage, QORAutoBaseSkeletonElement);
QORVUXImplementMetaClass(QORAutoBaseSkeletonJoint, QORAutoBaseSkeletonElement);
QORVUXImplementMetaClass(QORAutoBaseSkeleton, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseSkeletonCreator, QOROracleObject);

using Bone = QORAutoBaseSkeletonBone;
using Cartilage = QORAutoBaseSkeletonCartilage;
using Couple = QORAutoBasePolyLineExtractCouple;

/// An open joint starts and ends in a gap that is long enough for a track.
static constexpr short QORVUXVersionLevel_Fillet_R17SP6 = 3002;

// ------------------------------------------------------------------ elements

Bone::QORAutoBaseSkeletonBone(QORTopOracle* iOracle, Couple* iCouple)
    : QORAutoBaseSkeletonElement(iOracle), _couple(QORVUXCheck(iCouple)) {
  // The couple must know its bone, since the walk round a joint gets from couples to bones.
  iCouple->SetBone(this);
}
Cartilage* Bone::GetOtherCartilage(const Cartilage* iCartilage) const {
  if (!iCartilage) return nullptr;
  return iCartilage == _cartilages[0] ? _cartilages[1] : iCartilage == _cartilages[1] ? _cartilages[0] : nullptr;
}

QORAutoBaseSkeletonJoint::QORAutoBaseSkeletonJoint(QORTopOracle* iOracle,
                                                   const QORListPtrQORAutoBaseSkeletonCartilage& iRing)
    : QORAutoBaseSkeletonElement(iOracle), _ring(iRing) {
  for (Cartilage* cartilage : _ring) {
    cartilage->SetJoint(this);
    // Cartilages for gaps, and the one that closes an open ring, have no bone and are tied to the
    // joint only.
    if (cartilage->GetBone()) cartilage->GetBone()->SetCartilage(cartilage->GetSide(), cartilage);
  }
}
QORAutoBaseSkeletonJoint::~QORAutoBaseSkeletonJoint() {
  for (Cartilage* cartilage : _ring) delete cartilage;
}
Cartilage* QORAutoBaseSkeletonJoint::GetNeighbourCartilage(const Cartilage* iCartilage, int iDirection) const {
  const int position = _ring.Locate(iCartilage), count = _ring.Size();
  // Positions start at 1 and wrap round. In a ring of 4, going forward from 4 gives (3 + 1) % 4 +
  // 1 = 1, and going back from 1 gives (0 + 3) % 4 + 1 = 4. A cartilage outside the ring gives
  // null.
  return position ? _ring[(position - 1 + (iDirection > 0 ? 1 : count - 1)) % count + 1] : nullptr;
}

QORAutoBaseSkeleton::~QORAutoBaseSkeleton() {
  for (Bone* bone : _bones) delete bone;
  for (QORAutoBaseSkeletonJoint* joint : _joints) delete joint;
}
void QORAutoBaseSkeleton::GetElements(QORListPtrQORAutoBaseSkeletonElement& oElements) const {
  oElements.RemoveAll(QORCollec::ReleaseMemory);
  oElements.Append(_bones), oElements.Append(_joints);
}

// ------------------------------------------------------------------ from couples

void QORAutoBaseSkeletonCreator::CreateSkeleton(const QORListPtrQORAutoBasePolyLineExtractContainer& iContainers,
                                                const QORListPtrQORAutoBasePolyLineExtractCouple& iCouples,
                                                QORAutoBaseSkeleton& ioSkeleton) {
  Trace("Creating skeleton from polylines... ", nullptr, 1);
  for (QORAutoBasePolyLineExtractContainer* container : iContainers) QORVUXCheck(container)->SortExtracts();
  // The gaps must exist before joints are made, because the walk turns them into cartilages. The
  // null check in the loop above covers this one too.
  for (QORAutoBasePolyLineExtractContainer* container : iContainers) container->CompleteWithGaps();
  // All bones come before the first joint, as a walk also asks neighbouring couples for theirs.
  for (Couple* couple : iCouples) ioSkeleton._bones.Append(new Bone(GetOracle(), couple));
  CreateJoints(iCouples, ioSkeleton);
  Trace("done.", nullptr, 1);
}

void QORAutoBaseSkeletonCreator::CreateJoints(const QORListPtrQORAutoBasePolyLineExtractCouple& iCouples,
                                              QORAutoBaseSkeleton& ioSkeleton) {
  for (Couple* couple : iCouples)
    if (!couple->IsClosed() && !(couple->IsSideMarked(1) && couple->IsSideMarked(-1))) CreateJoint(couple, ioSkeleton);
}

void QORAutoBaseSkeletonCreator::CreateJoint(Couple* iStart, QORAutoBaseSkeleton& ioSkeleton) {
  std::vector<std::unique_ptr<Cartilage>> ways[2];  // from the first bone onwards, and back
  // The caller makes sure that at least one end is unmarked; end +1 is preferred.
  const int start = iStart->IsSideMarked(1) ? -1 : 1;

  // Round the joint from bone to bone, with the gaps between them: true when that comes back to the start, false at the
  // end of an open polyline. Nothing when it meets an end that belongs to another joint.
  enum Outcome { Open, Closed, Taken };
  const auto walk = [&](int iDirection) {
    auto& way = ways[iDirection < 0];
    Couple* couple = iStart;
    for (int end = start;;) {
      // The walk back begins at the same couple again. Its bone is already in the first way and
      // must not enter the ring twice.
      if (iDirection > 0 || couple != iStart)
        way.push_back(std::make_unique<Cartilage>(GetOracle(), QORVUXCheck(couple->GetBone()), end));
      // Marks stay even when the joint is given up later, so no other walk can build on these
      // ends.
      couple->MarkSide(end);
      QORAutoBasePolyLineExtract* const extract = couple->GetExtract(end * iDirection);
      if (QORAutoBasePolyLineExtract* const gap = extract->GetGapExtract(iDirection))
        way.push_back(std::make_unique<Cartilage>(GetOracle(), gap));
      int next = 0;
      couple = couple->GetNeighbourCouple(end, iDirection, next);
      if (!couple) return Open;
      end = next;
      // Meeting a marked end stops the walk. Only the very end it started from means a full
      // circle; any other was visited before.
      if (couple->IsSideMarked(end)) return couple == iStart && end == start ? Closed : Taken;
    }
  };
  Outcome outcome = walk(1);
  if (outcome == Open) outcome = walk(-1);
  // The cartilages gathered so far are freed with the two ways.
  if (outcome == Taken) return;

  std::vector<std::unique_ptr<Cartilage>> ring;
  // The way back was collected outwards from the start, so it is reversed: start, a, b becomes b,
  // a in front of the start, and the whole ring runs in one direction.
  std::move(ways[1].rbegin(), ways[1].rend(), std::back_inserter(ring));
  std::move(ways[0].begin(), ways[0].end(), std::back_inserter(ring));
  if (outcome == Open) {
    const auto isLongGap = [](const Cartilage& iOne) {
      return iOne.GetExtract() && iOne.GetExtract()->GetNumberOfPoints() >= 3;
    };
    // An open joint with fewer than four cartilages is dropped. From the version level on, it must
    // also begin and end with a gap of at least three points.
    if (ring.size() < 4) return;
    if (QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_Fillet_R17SP6) &&
        !(isLongGap(*ring.front()) && isLongGap(*ring.back())))
      return;
    // A cartilage with neither bone nor extract stands for the opening, between the last and the
    // first of the ring.
    ring.push_back(std::make_unique<Cartilage>(GetOracle(), nullptr, 0));
  }
  QORListPtrQORAutoBaseSkeletonCartilage cartilages;
  // Ownership passes from the smart pointers to the joint, whose destructor deletes the
  // cartilages.
  for (auto& cartilage : ring) cartilages.Append(cartilage.release());
  ioSkeleton._joints.Append(new QORAutoBaseSkeletonJoint(GetOracle(), cartilages));
}
