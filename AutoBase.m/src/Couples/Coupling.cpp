/*
 * Finds points of different polylines that face each other and turns each such pair into one
 * couple. A run first attaches a fresh data object to each point, then fills the candidate lists
 * of both points of a pair, then walks the points again and makes couples from those lists. The
 * lists are the only thing the search hands on to the creation, so the three steps must keep this
 * order.
 */
#include "AutoBase/Coupling.h"

#include "AutoBase/Debug.h"
#include "AutoBase/FaceCoupleSet.h"
#include "AutoBase/PolyLine.h"
#include "AutoBase/Segmentation.h"
#include "AutoBase/Support.h"
#include "Base/AtEnd.h"

QORVUXImplementMetaClass(QORAutoBaseCouplingEngine, QOROracleObject);

using Data = QORAutoBaseCouplingDynamicData;
using Engine = QORAutoBaseCouplingEngine;
using Point = QORAutoBasePolyPoint;
using Segmentation = QORAutoBasePolyLineSegmentation;

// ------------------------------------------------------------------ data of a point

Point* Data::GetCandidate(int iRank) const {
  // Ranks start at 1; any other rank outside the list gives null rather than an access out of
  // range.
  return iRank > 0 && iRank <= _candidates.Size() ? _candidates[iRank] : nullptr;
}

// ------------------------------------------------------------------ the engine

template <class Visit>
static void ForEachPoint(const QORListPtrQORAutoBasePolyLineSegmentation& iSegmentations, Visit iVisit) {
  for (Segmentation* segmentation : iSegmentations)
    for (int i = 1; i <= QORVUXCheck(segmentation)->GetNumberOfPoints(); i++)
      iVisit(segmentation, segmentation->GetPolyPoint(i));
}
static Data& DataOf(const Point* iPoint) { return *QORVUXCheck(iPoint->GetId()); }

void Engine::SearchCandidatesOf(Point* iPoint) {
  // The filter looks only at the faces of the point that is searched from. A facing point outside
  // the chosen faces is still accepted.
  if (_faces) {
    QORListPtrQORFace faces;
    QORVUXCheck(iPoint->GetContextSet())->GetFaces(faces);
    if (!_faces->ContainsAnyFace(faces)) return;
  }
  QORListPtrQORAutoBasePolyPoint points;
  GetFacingPoints(iPoint, points);
  for (Point* facing : points) {
    // A point without data belongs to no segmentation of this run and is passed over.
    if (!QORVUXCheck(facing)->GetId()) continue;
    // Both points note each other, even when the search finds the pair from one end only.
    // CreateCouples relies on this symmetry.
    DataOf(iPoint).AddCandidate(facing);
    DataOf(facing).AddCandidate(iPoint);
  }
}

void Engine::SearchCandidates() {
  int searched = 0;
  for (Segmentation* segmentation : _segmentations) {
    if (!_faces || _faces->ContainsAnyPersistentCell(segmentation->GetPolyLine()->GetSupport()->GetFaces()))
      for (int rank = 1; rank <= segmentation->GetNumberOfPoints(); rank++) {
        SearchCandidatesOf(segmentation->GetPolyPoint(rank));
        // The count runs on across segmentations, so many short ones do not put the check off.
        if (++searched % 100 == 0) GetOracle()->CheckForInterruption();
      }
    GetOracle()->CheckForInterruption();
  }
}

void Engine::CreateCouples(QORListPtrQORAutoBasePolyPointCouple& ioCouples) {
  ForEachPoint(_segmentations, [&](Segmentation*, Point* iPoint) {
    const Data& data = DataOf(iPoint);
    // Each pair once: the other point forgets this one.
    for (int i = 1; i <= data.GetNbCandidates(); i++) {
      Point* const candidate = data.GetCandidate(i);
      Data* const other = candidate ? candidate->GetId() : nullptr;
      if (!other) continue;
      // If A and B list each other, the visit to A strikes A from B's list, and the later visit to
      // B makes no second couple.
      other->RemoveCandidate(iPoint);
      ioCouples.Append(QORVUXCheck(CreateCouple(iPoint, candidate)));
    }
  });
}

void Engine::Run(QORListPtrQORAutoBasePolyPointCouple& ioCouples) {
  QORAUTOOPDEBUG::CallOperator("Coupling");
  const QORAtEnd end([] { QORAUTOOPDEBUG::EndCallOperator("Coupling"); });
  // All points need their data before the search begins: a point of a later segmentation would
  // otherwise be skipped as a facing point.
  ForEachPoint(_segmentations,
               [](Segmentation* iSegmentation, Point* iPoint) { iPoint->SetAttachedObject(new Data(iSegmentation)); });
  SearchCandidates();
  CreateCouples(ioCouples);
}
