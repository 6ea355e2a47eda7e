/*
 * Holds what a zone needs however its surface is made: its faces, its statistics, and the steps
 * that its constructors share. The zone's constructor waits for the main tracks round it, and
 * CreatePersistentBody puts a finished body under persistent names. The init is a separate object
 * that gathers pairs of linear zone inits. Those inits are told about it, and their own
 * constructors then wait for it.
 */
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
// Linear in the number of tracks: four give about 45287 and three about -24101, so small zones
// come out below zero.
double HardZone::GetBuildCostEstimation() { return (GetTracks().Size() * 693.8815554 - 2322.655074) * 100; }
void HardZone::OnFailure() {
  if (auto* const data = QORQWTAutoBaseCheckData::Of(GetOracle())) data->AddFailedHardZone();
}
void HardZone::GetFaces(QORListPtrQORPersistentFace& oFaces) {
  // Emptied first, so that a zone without a built shell gives no faces instead of the caller's old
  // ones.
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
// The list is empty: the init itself waits for nothing.
void Init::CreateConstructor() { UseWaitConstructor(QORListPtrQORAutoBaseBuildableObject()); }
void Init::AddInitPair(LinearInit* iFirst, LinearInit* iSecond, QORAutoBaseTrack* iBetween) {
  // From here on the constructors of both inits expect this object. A pair added after they
  // declared their expectations comes too late for that.
  QORVUXCheck(iFirst)->SetHardZoneInit(this);
  QORVUXCheck(iSecond)->SetHardZoneInit(this);
  _pairs.push_back({iFirst, iSecond, iBetween});
}
// The order counts: after AddInitPair(A, B, t) the pair (A, B) is found, but (B, A) is not unless
// it was added too.
bool Init::HasInitPair(const LinearInit* iFirst, const LinearInit* iSecond) const {
  return std::any_of(_pairs.begin(), _pairs.end(),
                     [=](const Pair& iPair) { return iPair.first == iFirst && iPair.second == iSecond; });
}

// ------------------------------------------------------------------ steps of its constructors

void QORAutoBaseHardZoneConstructor::DeclareExpectations() {
  QORListPtrQORAutoBaseBuildableObject tracks;
  for (QORAutoBaseTrack* track : GetHardZone()->GetTracks()) {
    // The main track stands in for its partner, as it is the one that holds the geometry.
    QORAutoBaseTrack* const main = QORVUXCheck(track->GetMainTrack());
    main->Accept(this);
    tracks.Append(main);
  }
  SetExpecting(tracks);
}

// With iInvert, ioBody is changed to the inverted body, so that the caller goes on with the one
// that belongs to the returned persistent body.
QORPersistentBody* QORAutoBaseHardZoneConstructor::CreatePersistentBody(QORPersistentCellFactory* iNames,
                                                                        QORBody*& ioBody, bool iInvert,
                                                                        QORVUXJournalList* ioJournal) const {
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORVUXCheck(ioBody)->Freeze();
  QORPersistentBody* body = QORVUXCheck(iNames)->CreatePersistentBody(context, ioBody);
  body->CreateCellsFromQORBody(context, true, false, false);
  if (!iInvert) return body;
  QORPersistentBody* const inverse = QORVUXCheck(body->Invert(context, ioJournal));
  // Invert may hand back the same body, which must then stay in the factory.
  if (inverse != body) iNames->RemoveBody(body);
  ioBody = QORVUXCheck(inverse->GetBody(context));
  ioBody->Freeze();
  return inverse;
}

// ------------------------------------------------------------------ steps of the constructors of inits

const Place* QORAutoBaseHardZoneInitConstructor::GetFirstContext(const QORAutoBasePolyPoint* iPoint) {
  const QORAutoBaseUVWContextSet& places = *QORVUXCheck(QORVUXCheck(iPoint)->GetContextSet());
  // Contexts count from 1. The pointer leads into the point's own set and must not outlive it.
  return places.GetNbUVContexts() ? &places.GetUVContext(1) : nullptr;
}
