#include "AutoBase/Extract.h"

#include <algorithm>

#include "AutoBase/PolyLine.h"
#include "AutoBase/PolyPoint.h"
#include "Geometry/Factory.h"

QORVUXImplementMetaClass(QORAutoBasePolyLineExtract, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBasePolyLineExtractContainer, QOROracleObject);

using Extract = QORAutoBasePolyLineExtract;
using Container = QORAutoBasePolyLineExtractContainer;
using Point = QORAutoBasePolyPoint;

int Extract::Rank(int iSide) {
  if (iSide != 1 && iSide != -1) QORVUXnull("a side is +1 or -1");
  return iSide < 0;
}
int Extract::Turned(int iSide) const { return QORVUXCheck(_container)->IsReversed() ? -iSide : iSide; }

QORAutoBasePolyLine* Extract::GetPolyLine() const { return QORVUXCheck(_container)->GetPolyLine(); }
QORAutoBasePolyLineSupport* Extract::GetSupport() const { return GetPolyLine()->GetSupport(); }

void Extract::AddPoint(int iIndex, int iSide) {
  if (_stretch)
    _stretch->Extend(iIndex, iSide);
  else
    _stretch.reset(GetPolyLine()->CreateSubInterval(iIndex));
}
void Extract::SetSubInterval(const QORAutoBaseSubInterval& iStretch) {
  if (_stretch) AutoFilletInternalError();
  _stretch.reset(iStretch.Clone());
}

// ------------------------------------------------------------------ points

Point* Extract::GetPolyPoint(int iRank) const {
  if (iRank < 1 || iRank > GetNumberOfPoints() + IsClosed()) AutoFilletInternalError();
  return GetPolyLine()->GetPolyPoint(GetSubInterval().GetPoint(iRank));
}
void Extract::GetPolyPoints(QORListPtrQORAutoBasePolyPoint& ioPoints) const {
  QORRawCollint indexes;
  GetSubInterval().GetPointIndexes(indexes);
  for (int index : indexes) ioPoints.Append(GetPolyLine()->GetPolyPoint(index));
}

Point* Extract::GetExtremity(int iSide, Point** oBeyond) const {
  const int side = Turned(iSide);
  Rank(side);
  const QORAutoBaseSubInterval& stretch = GetSubInterval();
  Point* const point = GetPolyLine()->GetPolyPoint(side > 0 ? stretch.GetEnd() : stretch.GetStart());
  if (oBeyond) *oBeyond = stretch.IsFull() ? nullptr : GetPolyLine()->GetNeighbour(point, side);
  return point;
}

double Extract::GetLength() const {
  double length = 0;
  for (int i = 2; i <= GetNumberOfPoints(); i++)
    length += (GetPolyPoint(i)->GetMathPoint() - GetPolyPoint(i - 1)->GetMathPoint()).Norm();
  return length;
}

// ------------------------------------------------------------------ points before another one

int Extract::CountPointsFromEnd(QORAutoBaseThreadContext* iContext, const QORMathPoint& iPoint, int iSide) const {
  const double resolution = QORVUXCheck(iContext->GetFactory())->GetResolution();
  QORRawCollint indexes;
  GetSubInterval().GetPointIndexes(indexes);
  const int points = indexes.Size();
  const auto at = [&](int iRank) {  // from that end
    return GetPolyLine()->GetPolyPoint(indexes[iSide < 0 ? iRank : points - iRank + 1]);
  };
  const QORMathPoint end = at(1)->GetMathPoint();
  int count = 1;
  for (int i = 2; i < points; i++, count++) {
    const Point* const point = at(i);
    if (!point->HasData() || (iPoint - point->GetMathPoint()).Norm() <= resolution) continue;
    if ((iPoint - point->GetMathPoint()) * (end - point->GetMathPoint()) > 0) break;
  }
  return count;
}

void Extract::GetPolyPointsBetween(QORAutoBaseThreadContext* iContext, QORListPtrQORAutoBasePolyPoint& ioPoints,
                                   const QORMathPoint* iStart, const QORMathPoint* iEnd) const {
  QORListPtrQORAutoBasePolyPoint all;
  GetPolyPoints(all);
  int first = 1, last = all.Size();
  if (iStart) first = CountPointsFromEnd(iContext, *iStart, -1) + 1;
  if (iEnd) last -= CountPointsFromEnd(iContext, *iEnd, 1);
  if (!iEnd) first = std::min(first, all.Size());
  if (!iStart) last = std::max(last, 1);
  for (int i = first; i <= last; i++) ioPoints.Append(all[i]);
}

void Extract::DeleteInnerPointData() {
  QORRawCollint indexes;
  GetSubInterval().GetPointIndexes(indexes);
  for (int i = 3; i <= indexes.Size() - 2; i++) GetPolyLine()->GetPolyPoint(indexes[i])->DeleteData();
}

// ------------------------------------------------------------------ neighbours

void Extract::SetNeighbourExtract(int iSide, Extract* iExtract) {
  if (iExtract && !iExtract->_couple) AutoFilletInternalError();
  _neighbours[Rank(iSide)] = iExtract;
}
Extract* Extract::GetGapExtract(int iSide) const { return _gaps[Rank(Turned(iSide))]; }
void Extract::SetGapExtract(int iSide, Extract* iGap) {
  _gaps[Rank(iSide)] = iGap;
  if (!iGap) return;
  if (!_couple) AutoFilletInternalError();
  iGap->_neighbours[Rank(-iSide)] = this;
}

// ------------------------------------------------------------------ the container

Container::~QORAutoBasePolyLineExtractContainer() {
  for (Extract* extract : _extracts) delete extract;
}

void Container::InitFull() {
  if (_domain) AutoFilletInternalError();
  _domain.reset(GetPolyLine()->CreateSubInterval(1));
  _domain->SetFull();
}

bool Container::AddExtract(Extract* iExtract) {
  QORVUXCheck(iExtract);
  for (const Extract* extract : _extracts)
    if (iExtract->Intersects(extract)) {
      Trace("QORAutoBasePolyLineExtractContainer::AddExtract FAILED !!!");
      return false;
    }
  _extracts.Append(iExtract);
  return true;
}

void Container::SortExtracts() {
  // They overlap in their ends at most, so their starts tell the order.
  _extracts.StableSort([](const Extract* iFirst, const Extract* iSecond) {
    const QORAutoBaseSubInterval &first = iFirst->GetSubInterval(), &second = iSecond->GetSubInterval();
    return first.GetStart() < second.GetStart() ||
           (first.GetStart() == second.GetStart() && first.GetLength() < second.GetLength());
  });
}

Extract* Container::CreateGapExtract(int iFrom, int iTo) {
  auto gap = std::make_unique<Extract>(GetOracle(), this);
  gap->AddPoint(iFrom, 1);
  const int points = GetPolyLine()->GetNumberOfPoints();
  for (int index = iFrom; index != iTo;) gap->AddPoint(index = index % points + 1, 1);
  return gap.release();
}

void Container::CompleteWithGaps() {
  const QORAutoBaseSubInterval& domain = *QORVUXCheck(_domain.get());
  if (!_extracts.Size()) {
    auto* const all = new Extract(GetOracle(), this);
    all->SetSubInterval(domain);
    _extracts.Append(all);
    return;
  }
  const QORListPtrQORAutoBasePolyLineExtract coupled = _extracts;
  // A gap shares its end points with its neighbours. Where two extracts meet in a point, it is that point.
  const auto between = [&](Extract* iBefore, Extract* iAfter, int iFrom, int iTo) {
    Extract* const gap = CreateGapExtract(iFrom, iTo);
    _extracts.Append(gap);
    if (iBefore) iBefore->SetGapExtract(1, gap);
    if (iAfter) iAfter->SetGapExtract(-1, gap);
  };
  const int count = coupled.Size();
  if (!domain.IsFull()) between(nullptr, coupled[1], domain.GetStart(), coupled[1]->GetSubInterval().GetStart());
  for (int i = 1; i <= (domain.IsFull() ? count : count - 1); i++) {
    Extract *before = coupled[i], *after = coupled[i % count + 1];
    if (before->IsClosed()) continue;
    before->SetNeighbourExtract(1, after), after->SetNeighbourExtract(-1, before);
    between(before, after, before->GetSubInterval().GetEnd(), after->GetSubInterval().GetStart());
  }
  if (!domain.IsFull()) between(coupled[count], nullptr, coupled[count]->GetSubInterval().GetEnd(), domain.GetEnd());
}
