/*
 * Treats a ribbon as a zone with four tracks: two sides, and two link tracks that close its ends.
 * SetTracks puts them round the zone and has to come before the queries for sides, ends and
 * neighbours. The zone across an end is found through the link's partner. An init can be made for
 * an end: it finds the extreme points of both sides there, looks after a cutting body, and waits
 * for a hard zone init once it has been paired.
 */
#include "AutoBase/LinearZone.h"

#include "AutoBase/CheckData.h"
#include "AutoBase/Extract.h"
#include "AutoBase/ExtractCouple.h"
#include "AutoBase/ExtractTrack.h"
#include "AutoBase/Levels.h"
#include "AutoBase/LinkTrack.h"
#include "AutoBase/PolyPoint.h"
#include "AutoBase/ZoneCreators.h"
#include "Geometry/Factory.h"
#include "Maths/Constants.h"
#include "Persistence/PersistentBody.h"

QORVUXImplementMetaClass(QORAutoBaseCuttingElement, QORAutoBaseBuildableObject);
QORVUXImplementMetaClass(QORAutoBaseLinearZone, QORAutoBaseHardZone);
QORVUXImplementMetaClass(QORAutoBaseLinearZoneInit, QORAutoBaseCuttingElement);
QORVUXImplementMetaClass(QORAutoBaseLinearZoneInitConstructor, QORAutoBaseConstructor);

using LinearZone = QORAutoBaseLinearZone;
using Init = QORAutoBaseLinearZoneInit;
using LinkTrack = QORAutoBaseLinkTrack;

static int RankOfSide(int iSide) {
  if (iSide != 1 && iSide != -1) QORVUXnull("a side is +1 or -1");
  return iSide < 0;
}

// ------------------------------------------------------------------ the zone

LinearZone::QORAutoBaseLinearZone(QORTopOracle* iOracle) : QORAutoBaseHardZone(iOracle) {
  if (auto* const data = QORQWTAutoBaseCheckData::Of(GetOracle())) {
    data->AddCreatedLinearZone();
    data->RemoveCreatedHardZone();  // as which it was counted before
  }
}
// The couple belongs to the zone and goes with it.
LinearZone::~QORAutoBaseLinearZone() { delete _couple; }
void LinearZone::OnFailure() {
  if (auto* const data = QORQWTAutoBaseCheckData::Of(GetOracle())) data->AddFailedLinearZone();
}

void LinearZone::SetTracks(QORAutoBaseTrack* iSidePlus, QORAutoBaseTrack* iSideMinus, LinkTrack* iEndPlus,
                           LinkTrack* iEndMinus) {
  _sideTracks[0] = QORVUXCheck(iSidePlus), _sideTracks[1] = QORVUXCheck(iSideMinus);
  _endTracks[0] = QORVUXCheck(iEndPlus), _endTracks[1] = QORVUXCheck(iEndMinus);
  // This comes before the partners are set. With them in place, the second call would make the
  // plus end wait for the minus end, though on a closed ribbon each has a geometry of its own.
  for (LinkTrack* end : _endTracks) end->CreateConstructor();
  if (GetPolyLineExtractCouple()->IsClosed()) iEndPlus->SetPartner(iEndMinus), iEndMinus->SetPartner(iEndPlus);
  // The sides run against each other, so the way round is side plus, end plus, side minus, end
  // minus, each starting where the one before stops. The vertices of the sides are read here and
  // must have been made by then.
  iEndPlus->SetGeoVertices(iSidePlus->GetEndVertex(), iSideMinus->GetStartVertex());
  iEndMinus->SetGeoVertices(iSideMinus->GetEndVertex(), iSidePlus->GetStartVertex());
  for (QORAutoBaseTrack* track :
       {iSidePlus, static_cast<QORAutoBaseTrack*>(iEndPlus), iSideMinus, static_cast<QORAutoBaseTrack*>(iEndMinus)})
    AddTrack(track, 1);
}
void LinearZone::UpdateTrack(QORAutoBaseTrack* ioTrack, QORAutoBaseTrack* iPrevious, QORAutoBaseTrack* iNext,
                             QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  ioTrack->UpdateFromZone(this, iPrevious, iNext, ioObjects);
}

QORAutoBaseLinearZone* QORAutoBasePolyLineExtractCouple::CreateLinearZone() {
  auto* const zone = new QORAutoBaseLinearZone(GetOracle());
  zone->SetPolyLineExtractCouple(this);
  return zone;
}

// ------------------------------------------------------------------ its sides and ends

QORAutoBaseTrack* LinearZone::GetSideTrack(int iSide) const { return QORVUXCheck(_sideTracks[RankOfSide(iSide)]); }
LinkTrack* LinearZone::GetEndLinkTrack(int iEnd) const { return _endTracks[RankOfSide(iEnd)]; }
QORAutoBaseZone* LinearZone::GetNeighbourZone(int iEnd) const {
  // Null at an end whose link has no partner.
  return QORVUXCheck(GetEndLinkTrack(iEnd))->GetOtherZone(this);
}

// ------------------------------------------------------------------ how it is built

void LinearZone::CreateConstructor() {
  // A couple of type 5 gets no blend: the zone is given a constructor that fails.
  if (GetPolyLineExtractCouple()->GetType() == 5) return UseFailureConstructor();
  auto* const constructor = new QORAutoBaseBlendLinearZoneConstructor(GetOracle());
  constructor->SetLinearZone(this);
  SetConstructor(constructor);
}
void LinearZone::CreateTritangentConstructor(QORAutoBaseZoneCreatorContext* iContext, bool iForced) {
  QORAutoBaseLinearZoneConstructor* const constructor = QORVUXCheck(QORVUXCheck(iContext)->CreateTritangentConstructor(
      GetOracle(), iForced || GetOracle()->IsOracleSwitchActivated()));
  constructor->SetLinearZone(this);
  SetConstructor(constructor);
}
Init* LinearZone::CreateInit(int iSide) { return _inits[iSide < 0] = new Init(GetOracle(), this, iSide); }

void LinearZone::GetSetbackLaws(QORAutoBaseThreadContext* iContext, QORListPtrQORLaw& oLaws, int iSide) {
  oLaws.RemoveAll();
  // A single constant law on the range 0 to 1: the setback does not vary along the ribbon.
  oLaws.Append(QORVUXCheck(iContext->GetFactory())->CreateConstantLaw(GetSetbackFactor(iSide), 0, 1));
}
void LinearZone::GetAuxiliaryLaws(QORAutoBaseThreadContext*, QORListPtrQORLaw& oLaws) {
  oLaws.RemoveAll();
  // One null entry and not an empty list, so that it is as long as the list of GetSetbackLaws.
  oLaws.Append(nullptr);
}
double LinearZone::GetSetbackFactor(int /*iSide*/) {
  // About 1.414 from that level on and 1 below it, on either side.
  return QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_AutoFillet_AutomaticSetback) ? QORSQRT2 : 1;
}

// ------------------------------------------------------------------ its ends, for hard zones

void Init::CreateConstructor() {
  auto* const constructor = new QORAutoBaseLinearZoneInitConstructor(GetOracle());
  constructor->SetLinearZoneInit(this);
  SetConstructor(constructor);
}
Init::~QORAutoBaseLinearZoneInit() { SetCuttingBody(nullptr); }
void Init::SetCuttingBody(QORPersistentBody* iBody) {
  // The old body is removed from the factory it belongs to. Setting the same body again must not
  // remove it.
  if (_body && _body != iBody) QORVUXCheck(_body->GetPersistentCellFactory())->RemoveBody(_body);
  _body = iBody;
}
// With _side 1 these are the start, -1, of side -1 and the end, 1, of side 1, as the two run
// against each other. Both are set even when E_FAIL comes back for want of data.
long Init::GetExtremityPolyPoints(QORAutoBasePolyPoint*& oOnMinus, QORAutoBasePolyPoint*& oOnPlus) const {
  const QORAutoBasePolyLineExtractCouple* const couple = GetLinearZone()->GetPolyLineExtractCouple();
  oOnMinus = QORVUXCheck(couple->GetExtremity(-1, -_side)), oOnPlus = QORVUXCheck(couple->GetExtremity(1, _side));
  return oOnMinus->HasData() && oOnPlus->HasData() ? S_OK : E_FAIL;
}
void QORAutoBaseLinearZoneInitConstructor::DeclareExpectations() {
  // AddInitPair sets this, so an init that was never paired has nothing to wait for.
  if (GetInit()->GetHardZoneInit()) SetExpecting(GetInit()->GetHardZoneInit());
}
