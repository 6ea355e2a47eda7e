#include "AutoBase/Coupling.h"

#include <algorithm>
#include <cmath>

#include "AutoBase/Debug.h"
#include "AutoBase/FaceCoupleSet.h"
#include "AutoBase/PolyLine.h"
#include "AutoBase/Segmentation.h"
#include "AutoBase/Support.h"
#include "Base/AtEnd.h"
#include "Maths/LinePlaneFrame.h"

QORVUXImplementMetaClass(QORAutoBaseCouplingEngine, QOROracleObject);

using Data = QORAutoBaseCouplingDynamicData;
using Engine = QORAutoBaseCouplingEngine;
using Point = QORAutoBasePolyPoint;
using Segmentation = QORAutoBasePolyLineSegmentation;

// ------------------------------------------------------------------ data of a point

Point* Data::GetCandidate(int iRank) const {
  return iRank > 0 && iRank <= _candidates.Size() ? _candidates[iRank] : nullptr;
}
void Data::SetAttachedObject(QORAutoBaseCouplingTarget* iTarget) {
  if (iTarget != _target.get()) _target.reset(iTarget);
}

// ------------------------------------------------------------------ points in space

QORPolyVoxelTree::QORPolyVoxelTree(const QORMathBox& iBox, const int iCounts[3]) : _origin(iBox.GetLow()) {
  size_t cells = 1;
  for (int axis = 0; axis < 3; axis++) {
    _counts[axis] = iCounts[axis];
    _steps[axis] = (iBox.GetHigh()[axis] - iBox.GetLow()[axis]) / _counts[axis];
    cells *= size_t(_counts[axis]);
  }
  _cells.resize(cells);
}
int QORPolyVoxelTree::CellOf(double iValue, int iAxis) const {
  if (!(_steps[iAxis] > 0)) return 0;
  return int(std::clamp(std::floor((iValue - _origin[iAxis]) / _steps[iAxis]), 0., double(_counts[iAxis] - 1)));
}
void QORPolyVoxelTree::Insert(const QORMathPoint& iPosition, Point* iPoint) {
  const size_t rank =
      (size_t(CellOf(iPosition[0], 0)) * size_t(_counts[1]) + size_t(CellOf(iPosition[1], 1))) * size_t(_counts[2]) +
      size_t(CellOf(iPosition[2], 2));
  _cells[rank].push_back(iPoint);
}
void QORPolyVoxelTree::GetPoints(const QORMathBox& iBox, QORListPtrQORAutoBasePolyPoint& ioPoints) const {
  int low[3], high[3];
  for (int axis = 0; axis < 3; axis++)
    low[axis] = CellOf(iBox.GetLow()[axis], axis), high[axis] = CellOf(iBox.GetHigh()[axis], axis);
  for (int i = low[0]; i <= high[0]; i++)
    for (int j = low[1]; j <= high[1]; j++)
      for (int k = low[2]; k <= high[2]; k++)
        for (Point* point : _cells[(size_t(i) * size_t(_counts[1]) + size_t(j)) * size_t(_counts[2]) + size_t(k)])
          ioPoints.Append(point);
}

// ------------------------------------------------------------------ the engine

Engine::QORAutoBaseCouplingEngine(QORTopOracle* iOracle, int iMode) : QOROracleObject(iOracle), _mode(iMode) {}
Engine::~QORAutoBaseCouplingEngine() = default;

void Engine::ComputeVoxelSteps(double*) { AutoFilletInternalError(); }
void Engine::CollectNearbySegmentations(Point*, QORListPtrQORAutoBasePolyLineSegmentation&) {
  AutoFilletInternalError();
}
Point* Engine::SelectCandidate(Point*, const QORListPtrQORAutoBasePolyPoint&, const QORListPtrQORAutoBasePolyPoint&) {
  AutoFilletInternalError();
}

QORMathPoint Engine::PositionOf(const Point* iPoint) const {
  return _transformation ? *_transformation * iPoint->GetMathPoint() : iPoint->GetMathPoint();
}

template <class Visit>
static void ForEachPoint(const QORListPtrQORAutoBasePolyLineSegmentation& iSegmentations, Visit iVisit) {
  for (Segmentation* segmentation : iSegmentations)
    for (int i = 1; i <= QORVUXCheck(segmentation)->GetNumberOfPoints(); i++)
      iVisit(segmentation, segmentation->GetPolyPoint(i), i);
}
static Data& DataOf(const Point* iPoint) { return *QORVUXCheck(iPoint->GetId()); }

void Engine::PreparePoints() {
  _box = QORMathBox();
  ForEachPoint(_segmentations, [&](Segmentation* iSegmentation, Point* iPoint, int iRank) {
    auto data = std::make_unique<Data>(iSegmentation);
    data->excluded = _extremityCount > 0 && !iSegmentation->IsClosed() &&
                     (iRank <= _extremityCount || iRank > iSegmentation->GetNumberOfPoints() - _extremityCount);
    iPoint->SetAttachedObject(data.release());
    _box.AddPoint(PositionOf(iPoint));
  });
}

void Engine::BuildVoxelTree() {
  double steps[3] = {};
  ComputeVoxelSteps(steps);
  // As fine as asked for, but with no more cells than the points can fill: a plate needs few of them.
  int points = 0;
  for (const Segmentation* segmentation : _segmentations) points += segmentation->GetNumberOfPoints();
  double counts[3], cells = 1;
  for (int axis = 0; axis < 3; axis++) {
    const double extent = _box.GetHigh()[axis] - _box.GetLow()[axis];
    counts[axis] =
        steps[axis] > GetOracle()->Tolerance().GetResolution() ? std::max(std::floor(extent / steps[axis]), 1.) : 1;
    cells *= counts[axis];
  }
  const double shrink = std::max(1., std::cbrt(cells / (64. + 8. * points)));
  int whole[3];
  for (int axis = 0; axis < 3; axis++) whole[axis] = int(std::clamp(counts[axis] / shrink, 1., 1000.));
  _tree = std::make_unique<QORPolyVoxelTree>(_box, whole);
  ForEachPoint(_segmentations, [&](Segmentation*, Point* iPoint, int) { _tree->Insert(PositionOf(iPoint), iPoint); });
}

void Engine::SearchCandidatesOf(Point* iPoint) {
  if (_faces) {
    QORListPtrQORFace faces;
    QORVUXCheck(iPoint->GetContextSet())->GetFaces(faces);
    if (!_faces->ContainsAnyFace(faces)) return;
  }
  const auto add = [&](Point* iFacing) {
    if (!iFacing || !iFacing->GetId()) return;
    DataOf(iPoint).AddCandidate(iFacing);
    DataOf(iFacing).AddCandidate(iPoint);
  };
  if (KnowsFacingPoints()) {
    QORListPtrQORAutoBasePolyPoint facing;
    GetFacingPoints(iPoint, facing);
    for (Point* one : facing) add(one);
    return;
  }
  const double resolution = GetOracle()->Tolerance().GetResolution();
  QORListPtrQORAutoBasePolyLineSegmentation nearby;
  CollectNearbySegmentations(iPoint, nearby);
  for (Segmentation* segmentation : nearby) {
    QORListPtrQORAutoBasePolyPoint from, to;
    const auto test = [&](Point* iFrom, Point* iTo) {
      const QORAutoBaseCouplingTarget *a = DataOf(iFrom).GetAttachedObject(), *b = DataOf(iTo).GetAttachedObject();
      if (!a || !b || a->facing != iPoint || b->facing != iPoint) return;
      if (std::abs(a->value) > resolution && std::abs(b->value) > resolution && a->value * b->value > 0) return;
      from.Append(iFrom), to.Append(iTo);
    };
    const int points = segmentation->GetNumberOfPoints();
    for (int j = 2; j <= points; j++) test(segmentation->GetPolyPoint(j - 1), segmentation->GetPolyPoint(j));
    if (segmentation->IsClosed()) test(segmentation->GetPolyPoint(points), segmentation->GetPolyPoint(1));
    add(SelectCandidate(iPoint, from, to));
  }
}

void Engine::SearchCandidates() {
  const int count = _segmentations.Size();
  if (_bar) _bar->StartStep(_step, count);
  for (int i = 1, searched = 0; i <= count; i++) {
    Segmentation* const segmentation = _segmentations[i];
    if (!segmentation->IsSkipped() &&
        (!_faces || _faces->ContainsAnyPersistentCell(segmentation->GetPolyLine()->GetSupport()->GetFaces())))
      for (int rank = 1; rank <= segmentation->GetNumberOfPoints(); rank++) {
        SearchCandidatesOf(segmentation->GetPolyPoint(rank));
        if (++searched % 100 == 0) GetOracle()->CheckForInterruption();
      }
    if (_bar) _bar->SetSubstep(i);
    GetOracle()->CheckForInterruption();
  }
}

void Engine::CreateCouples(QORListPtrQORAutoBasePolyPointCouple& ioCouples) {
  ForEachPoint(_segmentations, [](Segmentation*, Point* iPoint, int) { DataOf(iPoint).done = false; });
  ForEachPoint(_segmentations, [&](Segmentation*, Point* iPoint, int) {
    Data& data = DataOf(iPoint);
    if (data.done) return;
    // Each pair once: the other point forgets this one.
    for (int i = 1; i <= data.GetNbCandidates(); i++) {
      Point* const candidate = data.GetCandidate(i);
      Data* const other = candidate ? candidate->GetId() : nullptr;
      if (!other || data.excluded || other->excluded) continue;
      other->RemoveCandidate(iPoint);
      ioCouples.Append(QORVUXCheck(CreateCouple(iPoint, candidate)));
    }
  });
}

void Engine::Run(QORListPtrQORAutoBasePolyPointCouple& ioCouples) {
  QORAUTOOPDEBUG::CallOperator("Coupling");
  const QORAtEnd end([&] {
    _tree.reset();
    QORAUTOOPDEBUG::EndCallOperator("Coupling");
  });
  PreparePoints();
  if (!_segmentations.Size()) return;
  if (!KnowsFacingPoints()) BuildVoxelTree();
  SearchCandidates();
  CreateCouples(ioCouples);
}
