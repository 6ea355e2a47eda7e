#include "Lines/CouplingEngine.h"

#include <cmath>

#include "AutoBase/FaceCoupleSet.h"
#include "AutoBase/PolyPoint.h"
#include "AutoBase/Segmentation.h"
#include "Lines/PolyPointData.h"

QORVUXImplementMetaClass(QORAutoFilletCouplingEngine, QORAutoBaseCouplingEngine);

using Criteria = QORAutoFilletCollisionCriteria;
using Engine = QORAutoFilletCouplingEngine;
using Point = QORAutoBasePolyPoint;

static const FilletContact& ContactOf(const Point* iPoint) {
  return QORAutoFilletPolyPointData::Of(iPoint).GetContact();
}
static QORListPtrQORFace FacesOf(const Point* iPoint) {
  QORListPtrQORFace faces;
  QORVUXCheck(iPoint->GetContextSet())->GetFaces(faces);
  return faces;
}

// ------------------------------------------------------------------ what faces a contact

QOREdge* Criteria::Reconvergence3X(const FilletContact& iContact) {
  return iContact.at.status == QORBallContact::OnFace && !iContact.isInCorner ? iContact.edge : nullptr;
}
QOREdge* Criteria::DifferentSupports(const FilletContact& iContact) {
  const FilletContact::Neighbour& behind = iContact.behind;
  return behind.room < 1 && behind.convexity != iContact.convexity ? behind.edge : nullptr;
}
QOREdge* Criteria::SameSupport(const FilletContact& iContact) {
  const FilletContact::Neighbour& behind = iContact.behind;
  return behind.room < 1 && behind.convexity == iContact.convexity ? behind.edge : nullptr;
}
QOREdge* Criteria::OffsetCentres(const FilletContact& iContact) {
  constexpr double kPlay = 0.1;  // of both radii; the sides of the wall tell exactly
  const FilletContact::Neighbour& behind = iContact.behind;
  return std::abs(behind.room - 1) < kPlay && behind.convexity == iContact.convexity ? behind.edge : nullptr;
}
QOREdge* Criteria::TouchingFillets(const FilletContact& iContact) {
  const FilletContact::Neighbour& behind = iContact.behind;
  return behind.room == 1 && behind.convexity == iContact.convexity ? behind.edge : nullptr;
}

// ------------------------------------------------------------------ the engine

void Engine::SetLines(const QORListPtrQORAutoBasePolyLineSegmentation& iLines) {
  SetSegmentations(iLines);
  _points.clear();
  for (const QORAutoBasePolyLineSegmentation* line : iLines)
    for (int i = 1; i <= line->GetNumberOfPoints(); i++) {
      Point* const point = line->GetPolyPoint(i);
      _points[ContactOf(point).edge].push_back(point);
    }
}

bool Engine::IsCoupled(const Point* iPoint) const {
  QORListPtrQORAutoBasePolyPointCouple own, others;
  iPoint->GetCouples(GetMode(), own, others);
  return own.Size() > 0;
}

void Engine::TryCouple(Point* iPoint, Point* iOther, QORAutoBaseGrade& ioBest) const {
  if (!QORAutoFilletPolyPointData::Of(iPoint).IsCompatibleWith(iOther, _criterion)) return;
  const FilletContact &own = ContactOf(iPoint), &other = ContactOf(iOther);
  const double distance =
      own.edge == other.edge ? std::abs(other.share - own.share) : other.onEdge.DistanceTo(own.onEdge);
  if (!(distance < (ioBest.GetObject() ? ioBest.GetGrade() : QORMathInfinite))) return;
  if (GetFaceCoupleSet() && !GetFaceCoupleSet()->AreCoupled(FacesOf(iPoint), FacesOf(iOther))) return;
  ioBest.Set(iOther, distance);
}

/// The nearest one alone.
void Engine::GetFacingPoints(Point* iPoint, QORListPtrQORAutoBasePolyPoint& oPoints) {
  QOREdge* const edge = _criterion(ContactOf(iPoint));
  const auto points = _points.find(edge);
  if (!edge || points == _points.end() || IsCoupled(iPoint)) return;
  QORAutoBaseGrade best;
  for (Point* const point : points->second) TryCouple(iPoint, point, best);
  if (best.GetObject()) oPoints.Append(static_cast<Point*>(best.GetObject()));
}

QORAutoBasePolyPointCouple* Engine::CreateCouple(Point* iFirst, Point* iSecond) {
  auto* const couple = new QORAutoBasePolyPointCouple(GetOracle(), GetMode());
  const FilletContact contacts[] = {ContactOf(iFirst), ContactOf(iSecond)};
  if (contacts[0].convexity == contacts[1].convexity) couple->SetOrientation(contacts[0].convexity);
  for (const FilletContact& one : contacts)
    one.convexity > 0 ? couple->SetFirstRadius(one.radius) : couple->SetSecondRadius(one.radius);
  couple->SetPolyPoint(1, iFirst, iFirst->GetId()->GetSegmentation());
  couple->SetPolyPoint(2, iSecond, iSecond->GetId()->GetSegmentation());
  iFirst->AddCouple(couple);
  iSecond->AddCouple(couple);
  return couple;
}
