#include "AutoBase/PolyPoint.h"

#include <algorithm>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Frontiers.h"
#include "AutoBase/Levels.h"
#include "AutoBase/PolyLine.h"
#include "AutoBase/Segmentation.h"
#include "AutoBase/Utilities.h"
#include "Geometry/Surfaces.h"
#include "Operators/Intersect.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORAutoBaseGrade, QORVUXVirtual);
QORVUXImplementMetaClass(QORAutoBasePolyPointCouple, QOROracleObject);

using Data = QORAutoBasePolyPointData;
using Point = QORAutoBasePolyPoint;
using Couple = QORAutoBasePolyPointCouple;

/// A turn counts as sharp only where the point itself turns away from both its neighbours.
static constexpr short QORVUXVersionLevel_Fillet_R20SP6 = 6000;

std::atomic<unsigned> Point::_last{0};

// ------------------------------------------------------------------ data

Data::~QORAutoBasePolyPointData() = default;

void Data::Init(QORAutoBaseFrontierNode* ioNode, QORAutoBasePolyLine* iPolyLine) {
  QORVUXCheck(ioNode);
  Set(ioNode->GetPosition(), ioNode->GetDirection(), ioNode->ReleaseContextSet(), QORVUXCheck(iPolyLine));
}

void Data::Set(const QORMathPoint& iPosition, const QORMathVector& iDirection, QORAutoBaseUVWContextSet* iContexts,
               QORAutoBasePolyLine* iPolyLine) {
  _position = iPosition, _direction = iDirection;
  _contexts.reset(iContexts);
  _polyLine = iPolyLine;
}

void Point::CreateData(QORAutoBaseFrontierNode* ioNode, QORAutoBasePolyLine* iPolyLine) {
  _data.reset(QORVUXCheck(QORVUXCheck(ioNode)->CreatePointData()));
  _data->Init(ioNode, iPolyLine);
}

// ------------------------------------------------------------------ its place

void Point::GetTangent(QORMathVector& oTangent) const {
  const QORAutoBasePolyPoint *before = GetNeighbour(-1), *after = GetNeighbour(1);
  oTangent = (after ? after : this)->GetMathPoint() - (before ? before : this)->GetMathPoint();
  oTangent.Normalize();
}

// ------------------------------------------------------------------ on its polyline

int Point::GetIndex() const {
  if (!GetData()._index) QORVUXnull("the point has no place on its polyline yet");
  return GetData()._index;
}
QORAutoBasePolyLineSupport* Point::GetSupport() const { return GetPolyLine()->GetSupport(); }
Point* Point::GetNeighbour(int iSide) const { return GetPolyLine()->GetNeighbour(this, iSide < 1 ? -1 : 1); }

// ------------------------------------------------------------------ its couples

void Point::AddCouple(Couple* iCouple) {
  if (!QORVUXCheck(iCouple)->GetSide(this)) QORVUXnull("the couple has other points");
  GetData()._couples.Append(iCouple);
}
void Point::RemoveCouple(Couple* iCouple) {
  if (_data) _data->_couples.RemoveValue(iCouple);
}
bool Point::HasCoupleOfType(int iType) const {
  const auto& couples = GetData()._couples;
  return std::any_of(couples.begin(), couples.end(), [&](const Couple* iOne) { return iOne->IsOfType(iType); });
}
void Point::GetCouples(int iType, QORListPtrQORAutoBasePolyPointCouple& oOfType,
                       QORListPtrQORAutoBasePolyPointCouple& oOthers) const {
  oOfType.RemoveAll(), oOthers.RemoveAll();
  for (Couple* couple : GetData()._couples) (couple->IsOfType(iType) ? oOfType : oOthers).Append(couple);
}
void Point::GetFacingSegmentations(QORListPtrQORAutoBasePolyLineSegmentation& oSegmentations) const {
  oSegmentations.RemoveAll();
  for (const Couple* couple : GetData()._couples)
    oSegmentations.AppendUnique(couple->GetSegmentation(3 - couple->GetSide(this)));
}

void Point::SetAttachedObject(QORAutoBaseDynamicData* iObject) {
  if (iObject != GetData()._attached.get()) GetData()._attached.reset(iObject);
}
QORAutoBaseCouplingDynamicData* Point::GetId() const {
  return GetData()._attached ? GetData()._attached->GetCouplingData() : nullptr;
}

// ------------------------------------------------------------------ two points

Couple::~QORAutoBasePolyPointCouple() {
  for (const End& end : _ends)
    if (end.point) end.point->RemoveCouple(this);
}

const Couple::End& Couple::Side(int iSide) const {
  if (iSide != 1 && iSide != 2) QORVUXnull("a side is 1 or 2");
  return _ends[iSide - 1];
}

void Couple::SetPolyPoint(int iSide, Point* iPoint, QORAutoBasePolyLineSegmentation* iSegmentation) {
  const_cast<End&>(Side(iSide)) = {iPoint, iSegmentation};
  const Point *first = _ends[0].point, *second = _ends[1].point;
  if (first && second && !first->IsDraftPoint() && !second->IsDraftPoint() &&
      first->GetSupport() == second->GetSupport() && !QORAutoBaseIsSharpEdgeInSmoothSkinActive(GetOracle()))
    AutoFilletInternalError();
}

int Couple::GetSide(const Point* iPoint) const {
  return !iPoint ? 0 : iPoint == _ends[0].point ? 1 : iPoint == _ends[1].point ? 2 : 0;
}
Point* Couple::GetOtherPolyPoint(const Point* iPoint) const {
  const int side = GetSide(iPoint);
  if (!side) QORVUXnull("the couple has other points");
  return GetPolyPoint(3 - side);
}
QORAutoBasePolyLineSegmentation* Couple::GetSegmentation(int iSide) const { return GetSegmentationOnSide(iSide); }

bool Couple::HasSharpTurn() const {
  for (int side = 1; side <= 2; side++) {
    const Point *point = GetPolyPoint(side), *before = point->GetNeighbour(-1), *after = point->GetNeighbour(1);
    if (!before || !after || !before->HasCoupleOfType(_type) || !after->HasCoupleOfType(_type)) continue;
    QORMathVector intoIt, outOfIt, here;
    before->GetTangent(intoIt), after->GetTangent(outOfIt);
    const double turn = intoIt * outOfIt;
    if (turn < 0) return true;
    if (turn >= QORSQRT2 / 2) continue;
    if (!QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_Fillet_R20SP6)) return true;
    point->GetTangent(here);
    if (here * intoIt < .99 && here * outOfIt < .99) return true;
  }
  return false;
}
