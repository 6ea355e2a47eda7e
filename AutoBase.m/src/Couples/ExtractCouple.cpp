/*
 * Gathers couples of points into couples of polyline extracts, and lets a caller step from one
 * such couple to the next along the polylines. The builder sorts the point couples into sets by
 * their pair of segmentations and their type, settles conflicts inside each set, then between sets
 * that share a segmentation, and only then creates extracts. In a finished couple the two extracts
 * run against each other, so the start of one lies opposite the end of the other.
 */
#include "AutoBase/ExtractCouple.h"

#include <algorithm>
#include <map>

#include "AutoBase/Extract.h"
#include "AutoBase/PolyPoint.h"
#include "AutoBase/Segmentation.h"
#include "Couples/UnifiedPointCouples.h"
#include "Geometry/Surfaces.h"
#include "Operators/Intersect.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORAutoBasePolyLineExtractCouple, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseExtractCoupleBuilder, QOROracleObject);

using Couple = QORAutoBasePolyLineExtractCouple;

static void CheckSide(int iSide) {
  if (iSide != 1 && iSide != -1) QORVUXnull("a side is +1 or -1");
}

// ------------------------------------------------------------------ a couple

void Couple::SetExtract(int iRank, QORAutoBasePolyLineExtract* iExtract) {
  if (iRank != 1 && iRank != 2) QORVUXnull("a rank is 1 or 2");
  _extracts[iRank - 1] = QORVUXCheck(iExtract);
  iExtract->SetCouple(this);
}
QORAutoBasePolyLineExtract* Couple::GetExtract(int iSide) const {
  CheckSide(iSide);
  // Side +1 reads slot 0, which is rank 1, and side -1 reads slot 1, which is rank 2.
  return QORVUXCheck(_extracts[iSide < 0]);
}
QORAutoBasePolyPoint* Couple::GetExtremity(int iSide, int iEnd) const { return GetExtract(iSide)->GetExtremity(iEnd); }
bool Couple::IsClosed() const { return GetExtract(1)->IsClosed() || GetExtract(-1)->IsClosed(); }
bool Couple::IsOnSingleSupport() const { return GetExtract(1)->GetSupport() == GetExtract(-1)->GetSupport(); }

Couple* Couple::GetNeighbourCouple(int iEnd, int iDirection, int& oEnd) const {
  CheckSide(iEnd), CheckSide(iDirection);
  // End +1 of a couple is the end of extract +1 and the start of extract -1. The product picks the
  // extract that leaves the couple at this end in the given direction: end +1 with direction -1
  // takes side -1.
  QORAutoBasePolyLineExtract* const next = GetExtract(iEnd * iDirection)->GetNeighbourExtract(iDirection);
  if (!next) return nullptr;
  Couple* const couple = QORVUXCheck(next->GetCouple());
  // Moving in direction +1, the next extract is entered at its start. That is end -1 of its couple
  // if it is extract +1, and end +1 if it is the other, which runs backwards.
  oEnd = next == couple->GetExtract(1) ? -iDirection : iDirection;
  return couple;
}

bool Couple::GetExtremityDistance(int iSide, double& oDistance) const {
  const QORAutoBasePolyPoint *here = GetExtremity(iSide, 1), *there = GetExtremity(-iSide, -1);
  // When either point has no data, the distance is left as the caller had it.
  if (!here->HasData() || !there->HasData()) return false;
  oDistance = (there->GetMathPoint() - here->GetMathPoint()).Norm();
  return true;
}

// ------------------------------------------------------------------ from couples of points

void QORAutoBaseExtractCoupleBuilder::Run(QORListPtrQORAutoBasePolyLineExtractCouple& oExtractCouples) {
  oExtractCouples.RemoveAll();
  // These numbers are the keys of both maps below, so they must be set before the couples are
  // sorted.
  for (int i = 1; i <= _segmentations.Size(); i++) _segmentations[i]->SetNumber(i);

  using Unified = QORAutoBaseUnifiedPointCouples;
  std::vector<std::unique_ptr<Unified>> all;
  std::map<std::pair<int, int>, std::vector<Unified*>> byPair;  // of the numbers of their segmentations

  const auto faceSame = [](QORAutoBasePolyPointCouple* iOne, QORAutoBasePolyPointCouple* iModel) {
    // Both couples join the same two segmentations but may hold them in opposite order; side 1 of
    // one is then compared with side 2 of the other.
    const bool crossed = iOne->GetSegmentation(1) != iModel->GetSegmentation(1);
    for (int side = 1; side <= 2; side++) {
      QORListPtrQORAutoBasePolyLineSegmentation ones, models;
      iOne->GetPolyPoint(side)->GetFacingSegmentations(ones);
      iModel->GetPolyPoint(crossed ? 3 - side : side)->GetFacingSegmentations(models);
      if (!AreSameLists(ones, models)) return false;
    }
    return true;
  };

  for (QORAutoBasePolyPointCouple* couple : _couples) {
    const bool mayTurn = couple->IsOfType(1) || couple->IsOfType(6) || couple->IsOfType(7);
    // Only types 1, 6 and 7 may turn sharply. Couples within a single segmentation are dropped
    // whatever their type.
    if ((!mayTurn && couple->HasSharpTurn()) || couple->GetSegmentation(1) == couple->GetSegmentation(2)) continue;
    const int first = couple->GetSegmentationOnSide(1)->GetNumber(),
              second = couple->GetSegmentationOnSide(2)->GetNumber();
    // Ordering the two numbers makes (5, 2) and (2, 5) share one entry.
    std::vector<Unified*>& candidates = byPair[std::minmax(first, second)];
    const bool taken = std::any_of(candidates.begin(), candidates.end(), [&](Unified* iOne) {
      QORAutoBasePolyPointCouple* const model = iOne->GetModel();
      // Adding comes last in the chain because it changes the set; the tests before it must all
      // have passed. The first set that accepts the couple keeps it.
      return model->IsOfType(couple->GetType()) &&
             (!_sameOrientation || model->GetOrientation() == couple->GetOrientation()) &&
             (!_sameFacing || faceSame(couple, model)) && iOne->AddPointCouple(couple);
    });
    if (taken) continue;
    all.push_back(std::make_unique<Unified>(couple));
    // A new set does not contain its model yet, so the model is added like any other couple.
    all.back()->AddPointCouple(couple);
    candidates.push_back(all.back().get());
  }

  for (auto& unified : all) unified->SolveConflicts();
  // Those that share a segmentation must not overlap on it.
  std::map<int, std::vector<Unified*>> bySegmentation;
  for (auto& [pair, list] : byPair)
    for (const int number : {pair.first, pair.second}) {
      // Each set is listed under both of its segmentations, so it meets every set that shares
      // either one.
      std::vector<Unified*>& around = bySegmentation[number];
      around.insert(around.end(), list.begin(), list.end());
    }
  for (auto& [number, around] : bySegmentation)
    for (size_t a = 0; a < around.size(); a++)
      for (size_t b = a + 1; b < around.size(); b++) {
        const int types[2] = {around[a]->GetModel()->GetType(), around[b]->GetModel()->GetType()};
        // Types 6 and 9 may overlap each other and are left as they are.
        if (std::min(types[0], types[1]) == 6 && std::max(types[0], types[1]) == 9) continue;
        around[a]->SolveConflictsWith(*around[b]);
      }
  // The order of the sets matters here: a couple whose extract overlaps one created earlier is
  // left out.
  for (auto& unified : all) unified->CreateExtractCouples(_tool, oExtractCouples);
}
