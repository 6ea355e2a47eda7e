// What tracks know of the zones on either side of them.
#include "AutoBase/ExtractTrack.h"
#include "AutoBase/HardZone.h"
#include "AutoBase/LinearZone.h"
#include "AutoBase/LinkTrack.h"

using Track = QORAutoBaseTrack;
using ExtractTrack = QORAutoBasePolyLineExtractTrack;

// ------------------------------------------------------------------ any track

void Track::UpdateFromZone(QORAutoBaseHardZone* iZone, Track* iPrevious, Track* iNext,
                           QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  // The cast picks the overload for any zone; without it the call would resolve to this same
  // function and never end.
  UpdateFromZone(static_cast<QORAutoBaseZone*>(iZone), iPrevious, iNext, ioObjects);
}
void Track::UpdateFromZone(QORAutoBaseLinearZone* iZone, Track* iPrevious, Track* iNext,
                           QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  // Goes one step down, from linear to hard, and from there to the overload for any zone.
  UpdateFromZone(static_cast<QORAutoBaseHardZone*>(iZone), iPrevious, iNext, ioObjects);
}

// The side counts along the track, not along the ring. A track with orientation -1 asked for side
// 1 gets the zone's neighbour at -1. The relative orientation is 1 if both run the same way in the
// ring, else -1.
Track* Track::GetNeighbourTrack(int iSide, int* oRelativeOrientation) const {
  if (!iSide) QORVUXnull("a side is +1 or -1");
  Track* const neighbour = QORVUXCheck(QORVUXCheck(_zone)->GetNeighbourTrack(this, _orientation * iSide));
  if (oRelativeOrientation) *oRelativeOrientation = neighbour->_orientation * _orientation;
  return neighbour;
}

void QORAutoBaseFromBuiltZoneTrackConstructor::DeclareExpectations() {
  SetExpecting(QORVUXCheck(QORVUXCheck(_track)->GetZone()));
}

// ------------------------------------------------------------------ where ribbons go on in each other

bool QORAutoBaseLinkTrack::IsToSew(QORAutoBasePolyLineSupport*& oSupport) {
  // A link never names a support, so callers must expect null even when the answer is true.
  oSupport = nullptr;
  const QORAutoBaseZone* const beyond = _partner ? _partner->GetZone() : nullptr;
  return (GetZone() && GetZone()->IsSewn()) || (beyond && beyond->IsSewn());
}

// ------------------------------------------------------------------ along polylines

void ExtractTrack::Accept(QORAutoBaseHardZoneConstructor* iVisitor) {
  if (iVisitor) iVisitor->VisitPolyLineExtractTrack(this);
}
// Looks at the next track only, so of two neighbours the earlier one in the ring gets the flag, at
// its end 1 if it runs with the ring and at -1 if against it.
void ExtractTrack::UpdateFromZone(QORAutoBaseZone* iZone, QORAutoBaseTrack*, QORAutoBaseTrack* iNext,
                           QORListPtrQORAutoBaseBuildableObject&) {
  // Only one of two that meet may wait for the other.
  if (iNext && iNext->GetAsPolyLineExtractTrack()) SetEndFlag(GetOrientationInZone(iZone));
}
void ExtractTrack::UpdateFromZone(QORAutoBaseHardZone* iZone, QORAutoBaseTrack* iPrevious, QORAutoBaseTrack* iNext,
                           QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  // A track between two ribbon ends of the init takes both its ends from that init, and the rule
  // for any zone is then skipped.
  if (QORAutoBaseHardZoneInit* const init = iZone->GetHardZoneInit())
    for (const QORAutoBaseHardZoneInit::Pair& pair : init->GetInitPairs())
      if (pair.between == this) {
        SetEndObject(-1, init), SetEndObject(1, init);
        return;
      }
  UpdateFromZone(static_cast<QORAutoBaseZone*>(iZone), iPrevious, iNext, ioObjects);
}
void ExtractTrack::UpdateFromZone(QORAutoBaseLinearZone* iZone, QORAutoBaseTrack*, QORAutoBaseTrack*,
                           QORListPtrQORAutoBaseBuildableObject&) {
  GetOrientationInZone(iZone);
  // Any track other than side track 1 counts as side -1.
  const int side = this == iZone->GetSideTrack(1) ? 1 : -1;
  for (const int end : {-1, 1}) {
    // The side track -1 runs against the zone, so its end 1 lies at the zone's init -1.
    QORAutoBaseLinearZoneInit* const init = iZone->GetInit(side * end);
    if (init && init->GetHardZoneInit()) SetEndObject(end, init->GetHardZoneInit());
    SetEndFlag(end);
  }
}
