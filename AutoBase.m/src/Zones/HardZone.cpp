#include "AutoBase/HardZone.h"

#include <algorithm>

#include "AutoBase/CheckData.h"
#include "AutoBase/Extract.h"
#include "AutoBase/ExtractTrack.h"
#include "AutoBase/LinearZone.h"
#include "AutoBase/LinkTrack.h"
#include "AutoBase/PolyPoint.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORAutoBaseHardZone, QORAutoBaseZone);
QORVUXImplementMetaClass(QORAutoBaseHardZoneInit, QORAutoBaseVertexBuilder);
QORVUXImplementMetaClass(QORAutoBaseHardZoneConstructor, QORAutoBaseConstructor);
QORVUXImplementMetaClass(QORAutoBaseHardZoneInitConstructor, QORAutoBaseConstructor);

using HardZone = QORAutoBaseHardZone;
using Init = QORAutoBaseHardZoneInit;
using LinearInit = QORAutoBaseLinearZoneInit;
using ExtractTrack = QORAutoBasePolyLineExtractTrack;
using Place = QORAutoBaseUVContext;

// ------------------------------------------------------------------ the zone

HardZone::QORAutoBaseHardZone(QORTopOracle* iOracle, Init* iInit) : QORAutoBaseZone(iOracle), _init(iInit) {
  if (auto* const data = QORQWTAutoBaseCheckData::Of(GetOracle())) data->AddCreatedHardZone();
}
double HardZone::GetBuildCostEstimation() { return (GetTracks().Size() * 693.8815554 - 2322.655074) * 100; }
void HardZone::OnFailure() {
  if (auto* const data = QORQWTAutoBaseCheckData::Of(GetOracle())) data->AddFailedHardZone();
}
bool HardZone::EstimateMiddle(QORMathPoint& oPoint) {
  const QORMathPoint origin(0, 0, 0);
  QORMathVector sum(0, 0, 0);
  int count = 0;
  for (QORAutoBaseTrack* track : GetTracks()) {
    QORMathPoint middle = origin;
    if (track->EstimateMiddle(middle)) sum = sum + (middle - origin), count++;
  }
  if (count) oPoint = origin + sum * (1. / count);
  return count > 0;
}
void HardZone::GetFaces(QORListPtrQORPersistentFace& oFaces) {
  oFaces.RemoveAll();
  if (GetBuiltShell()) GetBuiltShell()->GetPersistentFaces(oFaces);
}
void HardZone::UpdateTrack(QORAutoBaseTrack* ioTrack, QORAutoBaseTrack* iPrevious, QORAutoBaseTrack* iNext,
                           QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  ioTrack->UpdateFromZone(this, iPrevious, iNext, ioObjects);
}
void HardZone::CreateConstructor() {
  auto* const constructor = new QORAutoBaseFillZoneConstructor(GetOracle());
  constructor->SetHardZone(this);
  SetConstructor(constructor);
}

// ------------------------------------------------------------------ what prepares it

Init::QORAutoBaseHardZoneInit(QORTopOracle* iOracle, HardZone* iZone)
    : QORAutoBaseVertexBuilder(iOracle), _zone(iZone) {
  if (iZone) iZone->SetHardZoneInit(this);
}
Init::~QORAutoBaseHardZoneInit() {
  if (_body) QORVUXCheck(_body->GetPersistentCellFactory())->RemoveBody(_body);
}
void Init::CreateConstructor() { UseWaitConstructor(QORListPtrQORAutoBaseBuildableObject()); }
void Init::AddInitPair(LinearInit* iFirst, LinearInit* iSecond, QORAutoBaseTrack* iBetween) {
  QORVUXCheck(iFirst)->SetHardZoneInit(this);
  QORVUXCheck(iSecond)->SetHardZoneInit(this);
  _pairs.push_back({iFirst, iSecond, iBetween});
}
bool Init::HasInitPair(const LinearInit* iFirst, const LinearInit* iSecond) const {
  return std::any_of(_pairs.begin(), _pairs.end(),
                     [=](const Pair& iPair) { return iPair.first == iFirst && iPair.second == iSecond; });
}

// ------------------------------------------------------------------ steps of its constructors

void QORAutoBaseHardZoneConstructor::DeclareExpectations() {
  QORListPtrQORAutoBaseBuildableObject tracks;
  for (QORAutoBaseTrack* track : GetHardZone()->GetTracks()) {
    QORAutoBaseTrack* const main = QORVUXCheck(track->GetMainTrack());
    main->Accept(this);
    tracks.Append(main);
  }
  SetExpecting(tracks);
}

QORPersistentBody* QORAutoBaseHardZoneConstructor::CreatePersistentBody(QORPersistentCellFactory* iNames,
                                                                        QORBody*& ioBody, bool iInvert,
                                                                        QORVUXJournalList* ioJournal) const {
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORVUXCheck(ioBody)->Freeze();
  QORPersistentBody* body = QORVUXCheck(iNames)->CreatePersistentBody(context, ioBody);
  body->CreateCellsFromQORBody(context, true, false, false);
  if (!iInvert) return body;
  QORPersistentBody* const inverse = QORVUXCheck(body->Invert(context, ioJournal));
  if (inverse != body) iNames->RemoveBody(body);
  ioBody = QORVUXCheck(inverse->GetBody(context));
  ioBody->Freeze();
  return inverse;
}

bool QORAutoBaseHardZoneConstructor::BindTrackEndVertices(QORAutoBaseThreadContext* iContext,
                                                          QORPersistentBody* iContainer,
                                                          const QORListPtrQORAutoBaseTrack& iTracks,
                                                          const QORRawCollint& iOrientations,
                                                          const QORListPtrQORAutoBaseLinearZoneInit& iInits) const {
  bool complete = true;
  for (int i = 1; i <= iTracks.Size(); i++) {
    QORVertex* ends[2] = {};
    if (!QORVUXCheck(iTracks[i]->GetGeoTrack())->GetExtremityVertices(iContext, iContainer, ends[1], ends[0])) {
      complete = false;
      continue;
    }
    if (!ends[0] || !ends[1]) continue;  // a closed track
    QORAutoBaseGeoVertex* const vertex = QORVUXCheck(iTracks[i]->GetGeoVertex(iOrientations[i]));
    QORPersistentVertex* name = nullptr;
    if (iInits.Size() == iTracks.Size() && iInits[i]) name = iInits[i]->GetPersistentVertex(vertex);
    if (!name) name = vertex->ProvidePersistentVertex(GetOracle()->PersistentCellFactory());
    name->SetRepresentationInContainer(iContext, iContainer, ends[iOrientations[i] < 0], 1);
    vertex->SetPersistentVertex(name, iContainer);
  }
  return complete;
}

// ------------------------------------------------------------------ steps of the constructors of inits

const Place* QORAutoBaseHardZoneInitConstructor::GetFirstContext(const QORAutoBasePolyPoint* iPoint) {
  const QORAutoBaseUVWContextSet& places = *QORVUXCheck(QORVUXCheck(iPoint)->GetContextSet());
  return places.GetNbUVContexts() ? &places.GetUVContext(1) : nullptr;
}

void QORAutoBaseHardZoneInitConstructor::CollectExtremities(LinearInit* iFirst, LinearInit* iSecond, Place* iBefore,
                                                            Place* iAfter, Place* iBetween,
                                                            Extremities& ioExtremities) {
  QORAutoBaseGeoVertex *first[2], *second[2];
  iFirst->GetEndGeoVertices(first[0], first[1]);
  iSecond->GetEndGeoVertices(second[0], second[1]);
  // The vertex at the latest place; what is known of an outer one stays.
  const auto put = [&](QORAutoBaseGeoVertex* iVertex, bool iReplace) {
    const int at = ioExtremities.vertices.Locate(iVertex), place = int(ioExtremities.places.size());
    if (!at)
      ioExtremities.vertices.Append(iVertex), ioExtremities.positions.Append(place);
    else if (iReplace)
      ioExtremities.positions[at] = place;
  };
  if (iBefore) ioExtremities.places.push_back(iBefore), put(first[0], false);
  ioExtremities.places.push_back(QORVUXCheck(iBetween));
  put(first[1], true), put(second[0], true);
  if (iAfter) ioExtremities.places.push_back(iAfter), put(second[1], false);
}

void QORAutoBaseHardZoneInitConstructor::CollectOuterExtremities(LinearInit* iFirst, LinearInit* iSecond,
                                                                 Place* iBefore, Place* iAfter,
                                                                 Extremities& ioExtremities) {
  QORAutoBaseGeoVertex *first[2], *second[2];
  iFirst->GetEndGeoVertices(first[0], first[1]);
  iSecond->GetEndGeoVertices(second[0], second[1]);
  const auto put = [&](Place* iPlace, QORAutoBaseGeoVertex* iVertex) {
    if (!iPlace || ioExtremities.vertices.Locate(iVertex)) return;
    ioExtremities.places.push_back(iPlace);
    ioExtremities.vertices.Append(iVertex);
    ioExtremities.positions.Append(int(ioExtremities.places.size()));
  };
  put(iBefore, first[1]), put(iAfter, second[0]);
}

long QORAutoBaseHardZoneInitConstructor::FilterCornerContexts(const QORMathPoint& iPoint, LinearInit* iFirst,
                                                              LinearInit* iSecond, ExtractTrack* iTrack,
                                                              Place*& ioBefore, Place*& ioAfter, Place*& ioBetween,
                                                              std::vector<Place*>& ioDropped) const {
  const HardZone* const zone = QORVUXCheck(GetInit()->GetHardZone());
  QORVUXCheck(ioBetween);
  if (GetInit()->IsDegenerated()) return S_OK;
  const auto drop = [&](Place*& ioPlace) {
    if (ioPlace) ioDropped.push_back(std::exchange(ioPlace, nullptr));
  };
  const auto isClose = [](const Place& iPlace, const ExtractTrack& iTo) {
    QORMathPoint point;
    if (iPlace.GetMathPoint(point) != S_OK) return false;
    const double distance = iTo.GetMinSquareDistance(point), step = iTo.GetMeanSquareStep();
    return distance >= 0 && step > 0 && distance <= step;
  };

  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  const int before = iFirst->CountPointsBefore(context, iPoint, 1),
            after = iSecond->CountPointsBefore(context, iPoint, -1);
  if (before > iFirst->GetNbSamplesOnOwnExtract() || after > iSecond->GetNbSamplesOnOppositeExtract() ||
      (!before && !after && !isClose(*ioBetween, *QORVUXCheck(iTrack))))
    drop(ioBefore), drop(ioAfter), drop(ioBetween);

  // The outer places must lie by the frontiers on the far sides of both ribbons.
  const std::pair<LinearInit*, Place**> outer[] = {{iFirst, &ioBefore}, {iSecond, &ioAfter}};
  for (const auto& [init, place] : outer) {
    if (!*place) continue;
    const QORAutoBaseLinkTrack* const end = QORVUXCheck(QORVUXCheck(init->GetEndLinkTrack())->GetPartnerLinkTrack());
    QORAutoBaseTrack* neighbour = zone->GetNeighbourTrack(end, -1);
    if (neighbour == iTrack) neighbour = zone->GetNeighbourTrack(end, 1);
    const ExtractTrack* const beside = neighbour->GetAsPolyLineExtractTrack();
    if (!beside || !isClose(**place, *beside)) drop(*place);
  }
  return ioBetween ? S_OK : E_FAIL;
}
