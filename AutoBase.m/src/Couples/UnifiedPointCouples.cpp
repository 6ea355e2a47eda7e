/*
 * Turns couples of points between the same two polylines into couples of stretches of point
 * indexes, and these into couples of extracts. All point couples must be added before conflicts
 * are solved, first within the set and then against other sets, and extracts are created last. The
 * two containers taken from the model fix which polyline is side 1 and which is side 2 throughout.
 * Solving works in passes: conflicts are listed, stretches are changed in place, and those used up
 * are removed only at the end of a pass, because the list points into the set.
 */
#include "Couples/UnifiedPointCouples.h"

#include <algorithm>

#include "AutoBase/Extract.h"
#include "AutoBase/ExtractCouple.h"
#include "AutoBase/Levels.h"
#include "AutoBase/PolyLine.h"
#include "AutoBase/Segmentation.h"
#include "AutoBase/Tool.h"

QORVUXImplementMetaClass(QORAutoBaseUnifiedPointCouples, QOROracleObject);

using Unified = QORAutoBaseUnifiedPointCouples;
using Stretch = QORAutoBaseSubInterval;
using StretchCouple = QORAutoBaseSubIntervalCouple;

/// Couples that enclose each other's ends on a loop become one that covers it.
static constexpr short QORVUXVersionLevel_Fillet_R17SP4 = 3000;

Unified::QORAutoBaseUnifiedPointCouples(QORAutoBasePolyPointCouple* iModel)
    : QOROracleObject(iModel->GetOracle()),
      _model(iModel),
      _containers{iModel->GetSegmentation(1), iModel->GetSegmentation(2)} {
  const QORAutoBasePolyLine *first = _containers[0]->GetPolyLine(), *second = _containers[1]->GetPolyLine();
  const int sizes[2] = {first->GetNumberOfPoints(), second->GetNumberOfPoints()};
  const bool closed[2] = {first->IsClosed(), second->IsClosed()};
  _couples = std::make_unique<QORAutoBaseSubIntervalCoupleSet>(GetOracle(), sizes, closed);
}

bool Unified::AddPointCouple(QORAutoBasePolyPointCouple* iCouple) {
  const auto *first = iCouple->GetSegmentation(1), *second = iCouple->GetSegmentation(2);
  const int a = iCouple->GetPolyPoint(1)->GetIndex(), b = iCouple->GetPolyPoint(2)->GetIndex();
  // Indexes are stored in the order of the containers. With containers P and Q, a couple with
  // point 4 on Q and point 7 on P is added as (7, 4).
  if (first == _containers[0] && second == _containers[1])
    _couples->AddPointCouple(a, b);
  else if (first == _containers[1] && second == _containers[0])
    _couples->AddPointCouple(b, a);
  else
    return false;
  return true;
}

// ------------------------------------------------------------------ within the set

std::vector<QORAutoBaseSubIntervalCoupleConflict> Unified::ComputeConflicts(Unified& iOther,
                                                                            const QORAutoBaseSideMatches& iMatches,
                                                                            bool iIntersectionsOnly) {
  // Each couple of this set is compared with each of the other. When both are the same set, a pair
  // turns up twice, as (k, j) and (j, k); SolveConflicts skips what it has already dealt with.
  std::vector<QORAutoBaseSubIntervalCoupleConflict> conflicts;
  bool matched[2];
  for (int k = 1; k <= _couples->GetNumberOfCouples(); k++)
    for (int j = 1; j <= iOther._couples->GetNumberOfCouples(); j++) {
      StretchCouple &mine = _couples->GetCouple(k), &other = iOther._couples->GetCouple(j);
      // A couple can be in conflict with itself: when only one segment is missing from the loop,
      // its own ends touch.
      if (&mine == &other) {
        if (mine.IsLoopButOneSegment()) conflicts.push_back({&mine, &mine, false});
      } else if (mine.Intersects(other, iMatches, matched)) {
        conflicts.push_back({&mine, &other, true});
      } else if (!iIntersectionsOnly && mine.IsContiguousTo(other, iMatches, matched)) {
        conflicts.push_back({&mine, &other, false});
      }
    }
  return conflicts;
}

bool Unified::IsCoupledOnlyWithin(const Stretch& iStretch, int iSide) const {
  QORRawCollint indexes;
  iStretch.GetPointIndexes(indexes);
  // Each coupled point must belong to couples of the model's type between these two containers.
  // Points without couples pass, and so does an empty stretch.
  for (int index : indexes)
    for (const QORAutoBasePolyPointCouple* couple :
         _containers[iSide - 1]->GetPolyLine()->GetPolyPoint(index)->GetAllCouples()) {
      const auto *a = couple->GetSegmentation(1), *b = couple->GetSegmentation(2);
      if (!couple->IsOfType(_model->GetType()) ||
          !((a == _containers[0] && b == _containers[1]) || (a == _containers[1] && b == _containers[0])))
        return false;
    }
  return true;
}

/// The side on which less lies between them, and nothing that is coupled otherwise; 0: neither.
int Unified::ChooseSideToJoin(const Stretch& iFirst, const Stretch& iSecond, int iSide) const {
  int chosen = 0, least = 0;
  for (int side : {-1, 1}) {
    Stretch gap(iFirst);
    if (!iFirst.GetGap(iSecond, side, gap) || !IsCoupledOnlyWithin(gap, iSide)) continue;
    // With 5 points between them on side -1 and 2 on side +1, side +1 is chosen. On a tie side -1
    // stays, as it is tried first.
    if (!chosen || gap.GetNbPoints() < least) chosen = side, least = gap.GetNbPoints();
  }
  return chosen;
}

void Unified::SolveConflicts() {
  QORAutoBaseSideMatches straight;
  straight.SetStraight();
  const bool closesLoops = QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_Fillet_R17SP4);
  bool changed = true;
  // Joining can create new conflicts, so passes go on until one changes nothing. Three couples
  // allow 2 * 3 + 50 = 56 passes; after that it is an error rather than an endless loop.
  for (int budget = 2 * _couples->GetNumberOfCouples() + 50; changed; budget--) {
    if (!budget) QORVUXnull("couples that never come apart");
    changed = false;
    std::vector<const StretchCouple*> locked, consumed;
    const auto isIn = [](const auto& iList, const StretchCouple* iOne) {
      return std::find(iList.begin(), iList.end(), iOne) != iList.end();
    };
    for (const QORAutoBaseSubIntervalCoupleConflict& conflict : ComputeConflicts(*this, straight, false)) {
      StretchCouple &first = *conflict.first, &second = *conflict.second;
      // The list dates from before this pass. A consumed couple is gone, and two locked ones have
      // both been handled; a locked one may still take in a couple that is not locked.
      if ((isIn(locked, &first) && isIn(locked, &second)) || isIn(consumed, &first) || isIn(consumed, &second))
        continue;
      int sides[2] = {};
      bool blocked = false, encloses = false;
      for (int rank = 1; rank <= 2; rank++) {
        const Stretch &mine = first.GetSubInterval(rank), &other = second.GetSubInterval(rank);
        if (&first == &second && mine.IsFull()) continue;  // the other one is to be closed
        // Stretches that already overlap have no gap to bridge, so their side stays 0 and does not
        // block.
        if (&first != &second && mine.Intersects(other)) {
          encloses |= mine.EnclosesEndsOf(other);
        } else {
          sides[rank - 1] = ChooseSideToJoin(mine, other, rank);
          // One polyline without a usable side is enough to rule out joining.
          blocked |= !sides[rank - 1];
        }
      }
      locked.push_back(&first);
      if (blocked) {
        locked.push_back(&second);
        // A couple that cannot be closed on itself stays open. It does not count as a change, or
        // the passes would never end.
        if (&first == &second) continue;
        bool firstGoes, secondGoes;
        // Couples that cannot be joined are settled against each other instead, and either or both
        // may have to go.
        changed |= first.SolveInclusion(second, straight, firstGoes, secondGoes);
        if (firstGoes) consumed.push_back(&first);
        if (secondGoes) consumed.push_back(&second);
        continue;
      }
      changed = true;
      // A couple in conflict with itself becomes a full loop. So do two that enclose each other's
      // ends, from the version level on; all others are joined over the chosen sides.
      if (&first == &second || (encloses && closesLoops))
        first.SetFull();
      else
        first.Join(second, sides[0], sides[1]);
      // The first couple now covers both, so the second must go.
      if (&first != &second) consumed.push_back(&second);
    }
    _couples->RemoveCouples(consumed);
  }
}

// ------------------------------------------------------------------ with another set

void Unified::SolveConflictsWith(Unified& ioOther) {
  if (!_couples->GetNumberOfCouples()) return;
  QORAutoBaseSideMatches matches;
  const auto shared = [&](int iMine, int iOthers) {
    return _containers[iMine - 1] == ioOther._containers[iOthers - 1];
  };
  // Finds which sides lie on a common polyline. Sets on (P, Q) and (Q, R) match my side 2 with the
  // other's side 1 and nothing else; (P, Q) and (Q, P) give two crossed matches. Two sets without
  // a common polyline have nothing to solve.
  for (const auto& [mine, other] : {std::pair{1, 1}, {2, 2}, {2, 1}, {1, 2}}) {
    if (!shared(mine, other)) continue;
    const bool both = shared(3 - mine, 3 - other);
    matches.SetCount(both ? 2 : 1);
    matches.SetMatch(1, mine, other);
    if (both) matches.SetMatch(2, 3 - mine, 3 - other);
    break;
  }
  if (!matches.GetCount()) return;

  for (int budget = 2 * (_couples->GetNumberOfCouples() + ioOther._couples->GetNumberOfCouples()) + 50;; budget--) {
    // Stretches of different sets may touch, so only overlaps count here.
    const std::vector<QORAutoBaseSubIntervalCoupleConflict> conflicts = ComputeConflicts(ioOther, matches, true);
    if (conflicts.empty()) return;
    if (!budget) QORVUXnull("couples that never come apart");
    std::vector<const StretchCouple*> seen, mineGo, othersGo;
    const auto isSeen = [&](const StretchCouple* iOne) {
      return std::find(seen.begin(), seen.end(), iOne) != seen.end();
    };
    for (const QORAutoBaseSubIntervalCoupleConflict& conflict : conflicts) {
      // Solving a conflict can change both couples, which makes further entries for them out of
      // date. Each couple is therefore treated at most once a pass, and the list is computed
      // afresh for the next.
      if (!isSeen(conflict.first) && !isSeen(conflict.second)) {
        bool mineGoes, otherGoes;
        conflict.first->SolveInclusion(*conflict.second, matches, mineGoes, otherGoes);
        if (mineGoes) mineGo.push_back(conflict.first);
        if (otherGoes) othersGo.push_back(conflict.second);
      }
      // Skipped conflicts mark their couples too, so these wait for the next pass.
      seen.push_back(conflict.first), seen.push_back(conflict.second);
    }
    _couples->RemoveCouples(mineGo);
    ioOther._couples->RemoveCouples(othersGo);
  }
}

// ------------------------------------------------------------------ couples of extracts

void Unified::CreateExtractCouples(QORAutoTool* iTool, QORListPtrQORAutoBasePolyLineExtractCouple& ioCouples) {
  for (int k = 1; k <= _couples->GetNumberOfCouples(); k++) {
    StretchCouple& stretches = _couples->GetCouple(k);
    if (stretches.HasSinglePoint()) continue;
    std::unique_ptr<QORAutoBasePolyLineExtractCouple> couple(
        QORVUXCheck(QORVUXCheck(iTool)->CreatePolyLineExtractCouple(_model)));
    if (stretches.IsFull()) {
      int starts[2];
      for (int side = 1; side <= 2; side++) {
        // The points of the model stand on the containers in either order.
        const bool crossed = _model->GetSegmentation(1) != _containers[0];
        starts[side - 1] = _model->GetPolyPoint(crossed ? 3 - side : side)->GetIndex();
      }
      // A full loop has no ends of its own. The two points of the model, which are coupled, give
      // both loops a starting point.
      stretches.SetLoopStarts(starts[0], starts[1]);
    } else if (QORAutoBaseIsSharpEdgeInSmoothSkinActive(GetOracle())) {
      for (int full = 1; full <= 2; full++) {
        const Stretch& partial = stretches.GetSubInterval(3 - full);
        // Only the case of one full and one partial stretch is handled. With full = 1, the partial
        // one is rank 2, on container 1, and the full one lies on container 0.
        if (!stretches.GetSubInterval(full).IsFull() || partial.IsFull()) continue;
        const QORAutoBasePolyLineSegmentation *own = _containers[2 - full], *other = _containers[full - 1];
        const QORAutoBasePolyPoint* ends[2] = {
            own->GetPolyLine()->FindFacingPointFromEnd(partial, 1, own, other, _model->GetType()),
            own->GetPolyLine()->FindFacingPointFromEnd(partial, -1, own, other, _model->GetType())};
        // The loop is cut down to the arc between the points that face the ends of the partial
        // stretch. If either is not found, it stays full.
        if (ends[0] && ends[1]) stretches.GetSubInterval(full).SetLongerArc(ends[0]->GetIndex(), ends[1]->GetIndex());
      }
    }

    std::unique_ptr<QORAutoBasePolyLineExtract> extracts[2];
    bool fits = true;
    for (int side = 1; side <= 2; side++) {
      QORAutoBasePolyLineExtractContainer* const container =
          _containers[side - 1]->GetPolyLine()->GetExtractContainer();
      auto& extract = extracts[side - 1] = std::make_unique<QORAutoBasePolyLineExtract>(GetOracle(), container);
      extract->SetSubInterval(stretches.GetSubInterval(side));
      const auto overlaps = [&](const QORAutoBasePolyLineExtract* iOther) { return extract->Intersects(iOther); };
      const auto& others = container->GetExtracts();
      // The container also holds extracts created earlier by this or other sets. The earlier one
      // stays and the new couple is left out.
      fits &= std::none_of(others.begin(), others.end(), overlaps);
    }
    // On a common polyline the two new extracts could overlap each other. The test above cannot
    // see that, since neither is in the container yet.
    fits &=
        _containers[0]->GetPolyLine() != _containers[1]->GetPolyLine() || !extracts[0]->Intersects(extracts[1].get());
    if (!fits) {
      Trace("#t : a couple overlaps another one and is left out");
      // Nothing has been added to a container so far, so the couple and its extracts are simply
      // freed.
      continue;
    }
    for (int side = 1; side <= 2; side++) {
      // The couple gets the plain pointer before the container takes the extract over; after the
      // release the smart pointer is empty.
      couple->SetExtract(side, extracts[side - 1].get());
      _containers[side - 1]->GetPolyLine()->GetExtractContainer()->AddExtract(extracts[side - 1].release());
    }
    couple->OnExtractsSet();
    ioCouples.Append(couple.release());
  }
}
