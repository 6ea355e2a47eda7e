/*
 * Turns the elements of a skeleton into zones bounded by tracks: bones become ribbons, joints
 * become hard zones, and one hard zone may also replace a bone with both its joints. Creators are
 * tried in the order they were added, and each leaves what it cannot use to the next. The
 * cartilages, where bones and gaps meet a joint, carry the tracks from one creator to another, so
 * a ribbon and a hard zone find each other's link whichever comes first. Once all zones exist,
 * their tracks get their vertices and are then updated from their neighbours.
 */
#include "AutoBase/ZoneCreators.h"

#include <string>

#include "AutoBase/Extract.h"
#include "AutoBase/ExtractCouple.h"
#include "AutoBase/ExtractTrack.h"
#include "AutoBase/Levels.h"
#include "AutoBase/LinearZone.h"
#include "AutoBase/LinkTrack.h"
#include "AutoBase/Skeleton.h"

QORVUXImplementMetaClass(QORAutoBaseSingleZoneCreator, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseHardZoneCreator, QORAutoBaseSingleZoneCreator);
QORVUXImplementMetaClass(QORAutoBaseLinearZoneCreator, QORAutoBaseHardZoneCreator);
QORVUXImplementMetaClass(QORAutoBaseMultiZoneCreator, QOROracleObject);

using HardZoneCreator = QORAutoBaseHardZoneCreator;
using LinearZoneCreator = QORAutoBaseLinearZoneCreator;
using MultiZoneCreator = QORAutoBaseMultiZoneCreator;
using ExtractTrack = QORAutoBasePolyLineExtractTrack;
using LinkTrack = QORAutoBaseLinkTrack;
using Element = QORAutoBaseSkeletonElement;
using Bone = QORAutoBaseSkeletonBone;
using Cartilage = QORAutoBaseSkeletonCartilage;
using Joint = QORAutoBaseSkeletonJoint;

/// The ribbon that was made for a bone, or null.
static QORAutoBaseLinearZone* LinearZoneOf(const Bone* iBone) {
  // Null also for a bone whose ribbon is not made yet, as CreateZone of the linear creator sets
  // the associated object, and for a bone that belongs to another kind of zone.
  QORAutoBaseZone* const zone = iBone ? iBone->GetAssociatedObject() : nullptr;
  return zone ? zone->GetAsLinearZone() : nullptr;
}

QORPersistentSkin* QORAutoBaseSingleZoneCreator::GetSkin(int iRank) const {
  // Ranks start at 1, so rank 1 already raises an error if no skin was set.
  if (iRank < 1 || iRank > int(_skins.size())) QORRaiseBadPosition(__LINE__);
  return _skins[size_t(iRank) - 1];
}

// ------------------------------------------------------------------ tracks of hard zones

bool HardZoneCreator::IsApplicable(Element* iElement) { return QORVUXCheck(iElement)->GetAsJoint(); }

// The kind of track follows from what lies at the cartilage: a link where a bone arrives, a track
// along the polyline where there is an extract, and a ghost track where there is neither. A bone
// takes precedence over an extract.
void HardZoneCreator::CreateTrackForCartilage(Cartilage* iCartilage, QORListPtrQORAutoBaseTrack& ioTracks,
                                              QORRawCollint& ioOrientations) {
  const Bone* const bone = QORVUXCheck(iCartilage)->GetBone();
  QORAutoBaseTrack* track = nullptr;
  if (bone) {
    const QORAutoBaseLinearZone* const zone = LinearZoneOf(bone);
    // If the ribbon exists, its end link at this side gets a partner. If not, a lone link is left
    // on the cartilage, and CreateTracks of the linear creator pairs it later.
    track = zone ? QORVUXCheck(zone->GetEndLinkTrack(iCartilage->GetSide()))->CreatePartner(true)
                 : new LinkTrack(GetOracle());  // the ribbon will join it
  } else if (iCartilage->GetExtract()) {
    auto* const along = new ExtractTrack(GetOracle());
    along->SetSkin(GetSkin(1));
    along->SetPolyLineExtract(iCartilage->GetExtract());
    track = along;
  } else {
    auto* const across = new QORAutoBaseGhostTrack(GetOracle());
    across->CreateBasicConstructor();
    track = across;
  }
  // Later steps find the track through the cartilage: the ribbon its waiting link,
  // FillHardZoneInit the gaps, and CreateTracksAroundBone the places already covered.
  iCartilage->SetTrack(track);
  // Links enter the ring with orientation -1, tracks along gaps and ghosts with 1.
  ioTracks.Append(track), ioOrientations.Append(bone ? -1 : 1);
}
void HardZoneCreator::CreateTracksForCouples(Joint* iJoint, QORListPtrQORAutoBaseTrack& ioTracks,
                                             QORRawCollint& ioOrientations) {
  // The order of the cartilages becomes the order of the ring, on which the zone's neighbour
  // lookup depends.
  for (Cartilage* cartilage : QORVUXCheck(iJoint)->GetCartilages())
    CreateTrackForCartilage(cartilage, ioTracks, ioOrientations);
}
void HardZoneCreator::CreateTracksForElement(Element* iElement, QORListPtrQORAutoBaseTrack& ioTracks,
                                             QORRawCollint& ioOrientations) {
  // Elements that are neither joint nor bone get no tracks.
  if (Joint* const joint = QORVUXCheck(iElement)->GetAsJoint())
    CreateTracksForCouples(joint, ioTracks, ioOrientations);
  else if (Bone* const bone = iElement->GetAsBone())
    CreateTracksAroundBone(bone, ioTracks, ioOrientations);
}

void HardZoneCreator::CreateTracksAroundBone(Bone* iBone, QORListPtrQORAutoBaseTrack& ioTracks,
                                             QORRawCollint& ioOrientations) {
  // One zone in place of a bone and both joints. [0] is end or side +1, [1] the other.
  std::vector<Cartilage*> rings[2];  // of the joint at each end, from behind the bone round to it
  // Each ring holds the joint's cartilages except the bone's own. With own, a, b, c around the
  // joint it becomes a, b, c. The walk ends because the neighbours close in a circle.
  for (const int end : {-1, 1}) {
    Cartilage* const own = QORVUXCheck(QORVUXCheck(iBone)->GetCartilage(end));
    const Joint* const joint = QORVUXCheck(own->GetJoint());
    for (Cartilage* next = joint->GetNeighbourCartilage(own, 1); next != own;
         next = joint->GetNeighbourCartilage(next, 1))
      rings[end < 0].push_back(next);
  }
  ExtractTrack* sides[2] = {};
  for (const int side : {-1, 1}) {
    QORAutoBasePolyLineExtract* const own = iBone->GetCouple()->GetExtract(side);
    // The index is 0 for side 1 and 1 for side -1, as for the rings.
    auto* const track = sides[side < 0] = new ExtractTrack(GetOracle());
    track->SetSkin(GetSkin(1));
    // The frontier beside the bone goes on along the gaps of both joints.
    QORListPtrQORAutoBasePolyLineExtract extracts;
    const auto append = [&](const std::vector<Cartilage*>& iRing) {
      for (Cartilage* cartilage : iRing) {
        QORAutoBasePolyLineExtract* const gap = cartilage->GetExtract();
        // Only gaps on the same polyline as this side continue its frontier. The others keep no
        // track for now and get their own below.
        if (!gap || gap->GetPolyLine() != own->GetPolyLine()) continue;
        extracts.Append(gap);
        cartilage->SetTrack(track);
      }
    };
    // Side 1 runs from the joint at end -1 along the bone to the joint at end 1, and side -1 runs
    // back. The extracts must be appended in that order to follow each other along the track.
    append(rings[side > 0]);
    extracts.Append(own);
    append(rings[side < 0]);
    track->SetPolyLineExtracts(extracts);
  }
  // Closes the ring: side -1, the rest of the joint at end -1, side 1, the rest of the joint at
  // end 1. Each side track ends at the joint whose remaining cartilages follow it.
  for (const int side : {-1, 1}) {
    ioTracks.Append(sides[side < 0]), ioOrientations.Append(1);
    // Cartilages taken into a side track above are passed over. This relies on the cartilages
    // having no track when the method starts.
    for (Cartilage* cartilage : rings[side < 0])
      if (!cartilage->GetTrack()) CreateTrackForCartilage(cartilage, ioTracks, ioOrientations);
  }
}

// ------------------------------------------------------------------ ribbons that meet

HardZoneCreator::Corner HardZoneCreator::CollectCornerTracks(Element* iElement) {
  // For a bone the list must hold both joints and the bone itself: the joints supply the ribbons,
  // and the bone is listed so that the analysis leaves it out.
  QORListPtrQORAutoBaseSkeletonElement elements;
  if (Bone* const bone = QORVUXCheck(iElement)->GetAsBone()) {
    for (const int end : {1, -1}) {
      const Cartilage* const cartilage = bone->GetCartilage(end);
      if (cartilage && cartilage->GetJoint()) elements.Append(cartilage->GetJoint());
    }
    elements.Append(bone);
    // With a joint missing at either end, the bone cannot be replaced together with its joints, so
    // there is no corner.
    if (elements.Size() < 3) elements.RemoveAll();
  } else if (iElement->GetAsJoint()) {
    elements.Append(iElement);
  }
  if (elements.Size()) return AnalyseCornerElements(elements);
  Corner none;
  // Both flags are cleared by hand, since an empty corner must not pass for a fully linked one. By
  // the rule in AnalyseCornerElements, two empty lists would count as one orientation.
  none.allLinked = none.oneOrientation = false;
  return none;
}
HardZoneCreator::Corner HardZoneCreator::AnalyseCornerElement(Element* iElement) {
  QORListPtrQORAutoBaseSkeletonElement one;
  one.Append(iElement);
  return AnalyseCornerElements(one);
}
// Sorts the ribbons that arrive at the joints by the orientation of their couples. It sees only
// ribbons that are already made, so the linear zones have to come first. Orientations 1, 1 and -1
// put two cartilages into convex and one into concave, add 3 to the count, and leave
// oneOrientation false.
HardZoneCreator::Corner HardZoneCreator::AnalyseCornerElements(const QORListPtrQORAutoBaseSkeletonElement& iElements) {
  Corner corner;
  for (Element* element : iElements) {
    const Joint* const joint = QORVUXCheck(element)->GetAsJoint();
    if (!joint) continue;
    for (Cartilage* cartilage : joint->GetCartilages()) {
      Bone* const bone = cartilage->GetBone();
      // A place with neither ribbon nor polyline is open, so the corner is not linked all round. A
      // gap with an extract does no harm.
      if (!bone && !cartilage->GetExtract()) corner.allLinked = false;
      // A bone from the list lies inside the corner, so it is no ribbon arriving from outside.
      if (!bone || iElements.Locate(bone)) continue;
      QORAutoBaseLinearZone* const zone = LinearZoneOf(bone);
      // A bone without a ribbon, or with one that is not bitangent, counts as unlinked and enters
      // neither list.
      if (!zone || !zone->GetAsBitangentLinearZone()) {
        corner.allLinked = false;
        continue;
      }
      corner.count++;
      const int orientation = bone->GetCouple()->GetOrientation();
      // Zero would otherwise fall in with the concave ones.
      if (!orientation) bone->AutoFilletInternalError();
      (orientation > 0 ? corner.convex : corner.concave).Append(cartilage);
    }
  }
  corner.oneOrientation = !corner.convex.Size() || !corner.concave.Size();
  return corner;
}

/// The end of the ribbon that arrives at a joint beside a gap, on its side in a direction. Where a corner zone takes
/// the place of a whole bone, it is the end of the ribbon behind that bone.
static QORAutoBaseLinearZoneInit* FindInitBeside(const Joint& iJoint, const Cartilage* iGap, int iDirection) {
  const Cartilage* const next = QORVUXCheck(iJoint.GetNeighbourCartilage(iGap, iDirection));
  const Bone* const bone = next->GetBone();
  // Two gaps side by side have no ribbon end between them.
  if (!bone) return nullptr;
  // The cartilage's side tells which end of the ribbon lies at this joint.
  if (const QORAutoBaseLinearZone* const zone = LinearZoneOf(bone)) return zone->GetInit(next->GetSide());
  const Cartilage* const far = bone->GetOtherCartilage(next);
  const Joint* const joint = far ? far->GetJoint() : nullptr;
  if (!joint) return nullptr;
  // Two steps in the same direction: from the bone's far end first to the gap on the same side of
  // the bone, then to the bone behind that gap. If the second step meets another gap, or comes
  // back to the far end itself, no ribbon is found and the result is null.
  const Cartilage* const behind =
      joint->GetNeighbourCartilage(joint->GetNeighbourCartilage(far, iDirection), iDirection);
  QORAutoBaseLinearZone* const zone = LinearZoneOf(behind->GetBone());
  return zone && zone->GetAsBitangentLinearZone() ? zone->GetInit(behind->GetSide()) : nullptr;
}

// Pairs the ribbon ends on both sides of each gap that has a track along a polyline. It needs the
// tracks on the cartilages and the ribbons with their inits, so both must exist before the call.
// Gaps covered by the excluded track are left out.
void HardZoneCreator::FillHardZoneInit(Joint* iJoint, QORAutoBaseHardZoneInit* ioInit, QORAutoBaseTrack* iExcluded) {
  for (const Cartilage* cartilage : QORVUXCheck(iJoint)->GetCartilages()) {
    QORAutoBaseTrack* const track = cartilage->GetTrack();
    if (!track || track == iExcluded || !track->GetAsPolyLineExtractTrack()) continue;
    QORAutoBaseLinearZoneInit *const before = FindInitBeside(*iJoint, cartilage, -1), *const after = FindInitBeside(
                                                                                          *iJoint, cartilage, 1);
    // A gap with a ribbon on one side only gives no pair, and a pair that is already known is not
    // added again for a second gap.
    if (!before || !after || QORVUXCheck(ioInit)->HasInitPair(before, after)) continue;
    // A ribbon may meet itself there since one smooth skin may have sharp edges.
    if (before->GetLinearZone() != after->GetLinearZone() || QORAutoBaseIsSharpEdgeInSmoothSkinActive(GetOracle()))
      ioInit->AddInitPair(before, after, track);
  }
}

// ------------------------------------------------------------------ linear zones

bool LinearZoneCreator::IsApplicable(Element* iElement) {
  // A bone without a couple has no two extracts for a ribbon to run along.
  const Bone* const bone = QORVUXCheck(iElement)->GetAsBone();
  return bone && bone->GetCouple();
}

void LinearZoneCreator::CreateZone(Element* iElement, QORListPtrQORAutoBaseZone& ioZones,
                                   QORListPtrQORAutoBaseTrack& ioTracks,
                                   QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  Bone* const bone = QORVUXCheck(QORVUXCheck(iElement)->GetAsBone());
  QORAutoBaseLinearZone* const zone = CreateTracks(bone, ioTracks, ioObjects);
  ioZones.Append(zone);
  // An end without a cartilage is open. The flags are passed for end 1 first, then for end -1,
  // before any constructor is made.
  if (!bone->GetCartilage(1) || !bone->GetCartilage(-1))
    OnOpenEnds(GetOracle()->GetThreadContext(), zone, !bone->GetCartilage(1), !bone->GetCartilage(-1));
  CreateZoneConstructor(zone);
  for (const int end : {-1, 1}) {
    QORAutoBaseLinearZoneInit* const init = QORVUXCheck(zone->CreateInit(end));
    ioObjects.Append(init);
    const Cartilage* const cartilage = bone->GetCartilage(end);
    // A cartilage without a joint is treated as a free end too. The qualified call there bypasses
    // any override, so the init gets the basic constructor.
    if (cartilage && cartilage->GetJoint())
      init->CreateConstructor();
    else
      init->QORAutoBaseLinearZoneInit::CreateConstructor();  // nothing of the operator's kind cuts a free end
  }
  // From here on LinearZoneOf finds the ribbon, so hard zones made later create partners for its
  // links and leave none waiting.
  bone->SetAssociatedObject(zone);
  bone->SetHandled(true);
}

void LinearZoneCreator::CreateZoneConstructor(QORAutoBaseLinearZone* ioZone) {
  QORAutoBasePolyLineExtractCouple* const couple = QORVUXCheck(ioZone)->GetPolyLineExtractCouple();
  QORListPtrQORAutoBasePolyLineSupport further;
  // Auxiliary objects are asked for only with the switch on and couple type 3. Otherwise the list
  // stays empty and the ordinary constructor is used, as it is with two or more of them.
  if (GetOracle()->IsOracleSwitchActivated() && couple->GetType() == 3) couple->GetAuxiliaryObject(further);
  if (further.Size() == 1)
    ioZone->CreateTritangentConstructor(GetContext(), false);
  else
    ioZone->CreateConstructor();
}

QORAutoBaseLinearZone* LinearZoneCreator::CreateTracks(Bone* iBone, QORListPtrQORAutoBaseTrack& ioTracks,
                                                       QORListPtrQORAutoBaseBuildableObject&) {
  QORAutoBasePolyLineExtractCouple* const couple = iBone->GetCouple();
  ExtractTrack* sides[2] = {};
  LinkTrack* ends[2] = {};
  // One loop serves both pairs: the value is a side for the track along the polyline and an end
  // for the link across. Index 0 stands for 1 and index 1 for -1.
  for (const int side : {1, -1}) {
    auto* const along = sides[side < 0] = new ExtractTrack(GetOracle());
    ioTracks.Append(along);
    // A ribbon's track gets all skins, whereas a hard zone's track gets only the first.
    along->SetSkins(GetSkins());
    along->SetPolyLineExtract(couple->GetExtract(side));
    couple->GetExtract(side)->SetTracked(true);

    auto* const across = ends[side < 0] = new LinkTrack(GetOracle());
    ioTracks.Append(across);
    across->SetFreeEnd(!_linkEnds);
    // A hard zone that was made before waits there.
    const Cartilage* const cartilage = iBone->GetCartilage(side);
    if (LinkTrack* const waiting =
            cartilage && cartilage->GetTrack() ? cartilage->GetTrack()->GetAsLinkTrack() : nullptr) {
      // Partners must know each other both ways, as each link asks its own partner for the zone
      // beyond.
      across->SetPartner(waiting), waiting->SetPartner(across);
      waiting->SetSecondary();
    }
  }
  // The couple makes the zone and so decides its class, on which the tests for bitangent ribbons
  // depend later.
  QORAutoBaseLinearZone* const zone = QORVUXCheck(couple->CreateLinearZone());
  // The order counts: side 1, side -1, then the links at end 1 and end -1.
  zone->SetTracks(sides[0], sides[1], ends[0], ends[1]);
  return zone;
}

// ------------------------------------------------------------------ all zones

MultiZoneCreator::QORAutoBaseMultiZoneCreator(QORTopOracle* iOracle, QORAutoBaseBuildableObjectsInstanciator* iOwner)
    : QOROracleObject(iOracle), _owner(iOwner) {}
MultiZoneCreator::~QORAutoBaseMultiZoneCreator() = default;
void MultiZoneCreator::AddCreator(QORAutoBaseSingleZoneCreator* iCreator) {
  // The place in the list is the priority: an earlier creator gets the first choice of elements.
  _creators.emplace_back(QORVUXCheck(iCreator));
}
void MultiZoneCreator::SetSkins(const std::vector<QORPersistentSkin*>& iSkins) {
  // Reaches only creators that were added before this call.
  for (auto& creator : _creators) creator->SetSkins(iSkins);
}

void MultiZoneCreator::CreateZonesFromSkeleton(QORAutoBaseSkeleton& iSkeleton, QORListPtrQORAutoBaseZone& ioZones,
                                               QORListPtrQORAutoBaseTrack& ioTracks,
                                               QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  Trace("Creating zones from skeleton... ", nullptr, 1);
  QORListPtrQORAutoBaseSkeletonElement elements;
  iSkeleton.GetElements(elements);
  // Clears marks from an earlier run. Elements to skip keep theirs, as they take no part.
  for (Element* element : elements)
    if (!IsElementToSkip(element)) element->SetHandled(false);

  for (auto& creator : _creators) {
    if (!creator->IsEnabled() || !elements.Size()) continue;
    // Collects what this creator could not use; it becomes the whole input of the next one.
    // Whatever is still left after the last creator gets no zone.
    QORListPtrQORAutoBaseSkeletonElement left;
    for (Element* element : elements) {
      // An element may have been handled as part of another element's zone, so the mark is checked
      // again just before use.
      if (element->IsHandled() || IsElementToSkip(element)) continue;
      if (creator->IsApplicable(element))
        creator->CreateZone(element, ioZones, ioTracks, ioObjects);
      else
        left.Append(element);
    }
    if (const int taken = elements.Size() - left.Size())
      Trace(
          ("  " + std::string(creator->GetClassName()) + " created " + std::to_string(taken) + " instance(s)").c_str(),
          nullptr, 1);
    elements = left;
  }

  // Done for all zones before the first update, because an update looks at neighbouring tracks and
  // must not find some with vertices and some without.
  for (QORAutoBaseZone* zone : ioZones) zone->CreateGeoVerticesOfTracks();
  // Objects that arise from the updates are gathered apart and follow those made along with the
  // zones.
  QORListPtrQORAutoBaseBuildableObject further;
  for (QORAutoBaseZone* zone : ioZones) zone->UpdateTracks(further);
  ioObjects.Append(further);
  Trace("done.", nullptr, 1);
}
