#include "Zones/ZoneCreators.h"

#include <algorithm>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Debug.h"
#include "AutoBase/Extract.h"
#include "AutoBase/ExtractTrack.h"
#include "AutoBase/Generator.h"
#include "AutoBase/Levels.h"
#include "AutoBase/Skeleton.h"
#include "QORAutoConstantFilletTool.h"
#include "Zones/BlendZones.h"
#include "Zones/WallConstructors.h"

QORVUXImplementMetaClass(QORAutoFilletHardZoneCreator, QORAutoBaseHardZoneCreator);
QORVUXImplementMetaClass(QORAutoFilletTritangentZoneCreator, QORAutoFilletHardZoneCreator);
QORVUXImplementMetaClass(QORAutoFilletMultiConvexCornerZoneCreator, QORAutoFilletHardZoneCreator);
QORVUXImplementMetaClass(QORAutoFilletMitreZoneCreator, QORAutoFilletHardZoneCreator);
QORVUXImplementMetaClass(QORAutoFilletTurningBackZoneCreator, QORAutoFilletHardZoneCreator);
QORVUXImplementMetaClass(QORAutoFilletPointedHardZoneCreator, QORAutoFilletHardZoneCreator);
QORVUXImplementMetaClass(QORAutoFilletTwistedHardZoneCreator, QORAutoFilletHardZoneCreator);
QORVUXImplementMetaClass(QORAutoFilletBitangentLinearZoneCreator, QORAutoBaseLinearZoneCreator);
QORVUXImplementMetaClass(QORAutoFilletTrimRibbonZoneCreator, QORAutoBaseLinearZoneCreator);
QORVUXImplementMetaClass(QORAutoFilletZoneCreatorRegistry, QORAutoBaseMultiZoneCreator);

using Element = QORAutoBaseSkeletonElement;
using Bone = QORAutoBaseSkeletonBone;
using Joint = QORAutoBaseSkeletonJoint;
using Cartilage = QORAutoBaseSkeletonCartilage;
using HardZoneCreator = QORAutoFilletHardZoneCreator;
using Objects = QORListPtrQORAutoBaseBuildableObject;
using BitangentZone = QORAutoFilletBitangentLinearZone;

static BitangentZone* BitangentZoneOf(const Cartilage* iCartilage) {
  QORAutoBaseZone* const zone = iCartilage->GetBone() ? iCartilage->GetBone()->GetAssociatedObject() : nullptr;
  QORAutoBaseLinearZone* const linear = zone ? zone->GetAsLinearZone() : nullptr;
  return linear ? linear->GetAsBitangentLinearZone() : nullptr;
}

// ------------------------------------------------------------------ any corner

/// Where both sides of a ribbon lie on one skin, two of its ends make no corner.
bool HardZoneCreator::IsApplicable(Element* iElement) {
  const Joint* const joint = QORVUXCheck(iElement)->GetAsJoint();
  if (!joint) return false;
  const QORListPtrQORAutoBaseSkeletonCartilage& ring = joint->GetCartilages();
  return ring.Size() != 2 || !QORAutoBaseIsSharpEdgeInSmoothSkinActive(GetOracle()) ||
         std::ranges::none_of(ring, [](const Cartilage* one) {
           return BitangentZoneOf(one) && one->GetBone()->GetCouple()->IsOnSingleSupport();
         });
}

QORAutoBaseHardZoneInit* HardZoneCreator::NewInit(QORAutoFilletHardZone* iZone) {
  return QORVUXCheck(GetOwner())->CreateHardZoneInit(iZone);
}

void HardZoneCreator::CreateZone(Element* iElement, QORListPtrQORAutoBaseZone& ioZones,
                                 QORListPtrQORAutoBaseTrack& ioTracks, Objects& ioObjects) {
  QORListPtrQORAutoBaseTrack tracks;
  QORRawCollint orientations;
  CreateTracksForElement(iElement, tracks, orientations);
  ioTracks.Append(tracks);
  QORAutoFilletHardZone* const zone = QORVUXCheck(NewHardZone(iElement));
  ioZones.Append(zone);
  zone->AddTracks(tracks, orientations);

  QORAutoBaseHardZoneInit* const init = QORVUXCheck(NewInit(zone));
  ioObjects.Append(init);
  QORListPtrQORAutoBaseSkeletonElement joints;
  if (Bone* const bone = iElement->GetAsBone()) {
    for (const int end : {1, -1}) joints.Append(bone->GetCartilage(end)->GetJoint());
    bone->SetAssociatedObject(zone);
    bone->SetHandled(true);
  } else {
    joints.Append(iElement);
  }
  for (Element* joint : joints) {
    FillHardZoneInit(joint->GetAsJoint(), init, nullptr);
    joint->GetAsJoint()->SetAssociatedObject(zone);
    joint->SetHandled(true);
  }
  init->CreateConstructor();
  zone->CreateConstructor();
  OnZoneCreated(iElement, zone, ioObjects);
}

// ------------------------------------------------------------------ three ribbons

bool QORAutoFilletTritangentZoneCreator::IsApplicable(Element* iElement) {
  if (!QORVUXCheck(iElement)->GetAsJoint()) return false;
  const Corner corner = AnalyseCornerElement(iElement);
  return corner.count == 3 && corner.allLinked && corner.oneOrientation;
}
QORAutoBaseHardZoneInit* QORAutoFilletTritangentZoneCreator::NewInit(QORAutoFilletHardZone* iZone) {
  return new QORAutoFilletTritangentZoneInit(GetOracle(), static_cast<QORAutoFilletTritangentZone*>(iZone));
}
void QORAutoFilletTritangentZoneCreator::OnZoneCreated(Element* iElement, QORAutoFilletHardZone* iZone, Objects&) {
  for (const Cartilage* cartilage : iElement->GetAsJoint()->GetCartilages())
    if (const BitangentZone* const ribbon = BitangentZoneOf(cartilage))
      QORVUXCheck(ribbon->GetInit(cartilage->GetSide()))
          ->GetAsBitangentLinearZoneInit()
          ->CreateConstructorFrom3X(static_cast<QORAutoFilletTritangentZone*>(iZone)->GetTritangentZoneInit());
}

bool QORAutoFilletMultiConvexCornerZoneCreator::IsApplicable(Element* iElement) {
  const Corner corner = CollectCornerTracks(iElement);
  return corner.count == 3 && corner.allLinked && !corner.oneOrientation;
}
static const Cartilage* FindOdd(const QORListPtrQORAutoBaseSkeletonCartilage& iConvex,
                                const QORListPtrQORAutoBaseSkeletonCartilage& iConcave) {
  return iConcave.Size() == 1 ? iConcave[1] : iConvex[1];
}
QORAutoFilletHardZone* QORAutoFilletMultiConvexCornerZoneCreator::NewHardZone(Element* iElement) {
  if (QORAUTOOPDEBUG::AreSweepZoneEnabled()) return HardZoneCreator::NewHardZone(iElement);  // as any corner
  const Corner corner = CollectCornerTracks(iElement);
  return new QORAutoFilletMultiConvexityCornerZone(GetOracle(),
                                                   BitangentZoneOf(FindOdd(corner.convex, corner.concave)));
}
void QORAutoFilletMultiConvexCornerZoneCreator::OnZoneCreated(Element* iElement, QORAutoFilletHardZone* iZone,
                                                              Objects& ioObjects) {
  if (!iZone->GetAsMultiConvexityCornerZone()) return;
  const Corner corner = CollectCornerTracks(iElement);
  const Cartilage* const odd = FindOdd(corner.convex, corner.concave);
  auto& zone = static_cast<QORAutoFilletMultiConvexityCornerZone&>(*iZone);
  QORAutoBaseLinearZoneInit* const end = QORVUXCheck(zone.GetOddZone()->GetInit(odd->GetSide()));
  auto* const cut = new QORAutoFilletMultiConvexityCornerCuttingElement(&zone, end->GetAsBitangentLinearZoneInit());
  cut->CreateConstructor();
  zone.SetCuttingElement(cut);
  ioObjects.Append(cut);
}

// ------------------------------------------------------------------ special corners

bool QORAutoFilletMitreZoneCreator::IsApplicable(Element* iElement) {
  return HardZoneCreator::IsApplicable(iElement) &&
         std::ranges::any_of(iElement->GetAsJoint()->GetCartilages(),
                             [](const Cartilage* one) { return RunsAlongSharpEdges(*one); });
}
QORAutoFilletHardZone* QORAutoFilletMitreZoneCreator::NewHardZone(Element* iElement) {
  QORAutoFilletHardZone* const zone = HardZoneCreator::NewHardZone(iElement);
  zone->SetBesideSharpEdges();
  return zone;
}

bool QORAutoFilletTurningBackZoneCreator::IsTurningBackJoint(const Joint& iJoint) const {
  const QORListPtrQORAutoBaseSkeletonCartilage& ring = iJoint.GetCartilages();
  if (ring.Size() != 4) return false;
  const int first = ring[1]->GetBone() ? 1 : 2;
  const Cartilage *const one = ring[first], *const other = ring[first + 2];
  if (!BitangentZoneOf(one) || !BitangentZoneOf(other) || ring[3 - first]->GetBone() || ring[5 - first]->GetBone() ||
      !ring[3 - first]->GetExtract() || !ring[5 - first]->GetExtract())
    return false;
  if (one->GetBone()->GetCouple()->GetOrientation() == other->GetBone()->GetCouple()->GetOrientation()) return false;
  // Two that fade out need nothing between them.
  return !QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_AutoFillet_PointedShapeFillet) ||
         !BitangentZoneOf(one)->IsPointedEnd(one->GetSide()) || !BitangentZoneOf(other)->IsPointedEnd(other->GetSide());
}
bool QORAutoFilletTurningBackZoneCreator::IsApplicable(Element* iElement) {
  const Joint* const joint = QORVUXCheck(iElement)->GetAsJoint();
  return joint && IsTurningBackJoint(*joint);
}
QORAutoFilletHardZone* QORAutoFilletTurningBackZoneCreator::NewHardZone(Element* iElement) {
  auto* const zone = new QORAutoFilletTurningBackZone(GetOracle());
  for (const Cartilage* cartilage : iElement->GetAsJoint()->GetCartilages())
    if (BitangentZone* const ribbon = BitangentZoneOf(cartilage)) {
      const int orientation = cartilage->GetBone()->GetCouple()->GetOrientation();
      zone->SetLinearZone(ribbon, orientation);
      zone->SetMeetingEnd(cartilage->GetSide(), orientation);
    }
  return zone;
}

bool QORAutoFilletPointedHardZoneCreator::IsApplicable(Element* iElement) {
  const Joint* const joint = QORVUXCheck(iElement)->GetAsJoint();
  return joint && joint->GetCartilages().Size() >= 3 &&
         std::ranges::all_of(joint->GetCartilages(), [](const Cartilage* one) {
           BitangentZone* const ribbon = BitangentZoneOf(one);
           return !one->GetBone() || (ribbon && ribbon->IsPointedEnd(one->GetSide()));
         });
}
QORAutoFilletHardZone* QORAutoFilletPointedHardZoneCreator::NewHardZone(Element* iElement) {
  QORAutoFilletHardZone* const zone = HardZoneCreator::NewHardZone(iElement);
  zone->SetPointed(true);
  return zone;
}

bool QORAutoFilletTwistedHardZoneCreator::IsApplicable(Element* iElement) {
  const Joint* const joint = QORVUXCheck(iElement)->GetAsJoint();
  if (!joint) return false;
  std::vector<const Bone*> open;
  for (const Cartilage* cartilage : joint->GetCartilages()) {
    const Bone* const bone = cartilage->GetBone();
    const Cartilage* const far = bone ? bone->GetOtherCartilage(cartilage) : nullptr;
    if (!far || far->GetJoint() != joint) continue;
    const auto known = std::ranges::find(open, bone);
    if (known == open.end()) {
      open.push_back(bone);
    } else if (known + 1 == open.end()) {
      open.pop_back();
    } else {
      Trace("* Twisted zone detected", nullptr, 1);
      return true;
    }
  }
  return false;
}

QORAutoFilletHardZone* QORAutoFilletTwistedHardZoneCreator::NewHardZone(Element* iElement) {
  QORAutoFilletHardZone* const zone = HardZoneCreator::NewHardZone(iElement);
  zone->SetFilled(true);
  return zone;
}

// ------------------------------------------------------------------ ribbons

bool QORAutoFilletBitangentLinearZoneCreator::IsApplicable(Element* iElement) {
  const Bone* const bone = QORVUXCheck(iElement)->GetAsBone();
  return bone && bone->GetCouple()->GetType() == 1;
}

/// There the ribbon meets two others of one kind, both of which lie between a side of the wall and one third support.
bool QORAutoFilletTrimRibbonZoneCreator::IsTrimmableEnd(const Bone& iBone, int iEnd,
                                                        QORAutoBasePolyLineSupport*& oThird) const {
  const Cartilage* const own = iBone.GetCartilage(iEnd);
  const Joint* const joint = own ? own->GetJoint() : nullptr;
  if (!joint || joint->GetCartilages().Size() != 6) return false;
  const auto isSide = [&](const QORAutoBasePolyLineSupport* support) {
    return support == iBone.GetCouple()->GetExtract(1)->GetSupport() ||
           support == iBone.GetCouple()->GetExtract(-1)->GetSupport();
  };
  int others = 0, kind = 0;
  for (const Cartilage* cartilage : joint->GetCartilages()) {
    if (!cartilage->GetBone() && !cartilage->GetExtract()) return false;
    if (!cartilage->GetBone() || cartilage->GetBone() == &iBone) continue;
    const QORAutoBasePolyLineExtractCouple& couple = *cartilage->GetBone()->GetCouple();
    QORAutoBasePolyLineSupport *const plus = couple.GetExtract(1)->GetSupport(), *const minus = couple.GetExtract(-1)
                                                                                                    ->GetSupport();
    QORAutoBasePolyLineSupport* const third = isSide(plus) ? minus : plus;
    if (couple.GetType() != 1 || isSide(plus) == isSide(minus)) return false;
    if (others++ && (couple.GetOrientation() != kind || third != oThird)) return false;
    kind = couple.GetOrientation(), oThird = third;
  }
  return others == 2;
}

void QORAutoFilletTrimRibbonZoneCreator::GetTrimmableEnds(const Bone& iBone, bool& oAtPlus, bool& oAtMinus) const {
  QORAutoBasePolyLineSupport* thirds[2] = {};
  oAtPlus = IsTrimmableEnd(iBone, 1, thirds[0]), oAtMinus = IsTrimmableEnd(iBone, -1, thirds[1]);
  QORListPtrQORAutoBasePolyLineSupport tops;
  if (oAtPlus || oAtMinus) iBone.GetCouple()->GetAuxiliaryObject(tops);
  oAtPlus = oAtPlus && tops.Size() == 1 && thirds[0] == tops[1];
  oAtMinus = oAtMinus && tops.Size() == 1 && thirds[1] == tops[1];
}

bool QORAutoFilletTrimRibbonZoneCreator::IsApplicable(Element* iElement) {
  const Bone* const bone = QORVUXCheck(iElement)->GetAsBone();
  if (!bone || bone->GetCouple()->GetType() != 3) return false;
  if (!_trims) {
    QORAutoBasePolyLineSupport* thirds[2] = {};
    return IsTrimmableEnd(*bone, 1, thirds[0]) && IsTrimmableEnd(*bone, -1, thirds[1]) && thirds[0] == thirds[1];
  }
  bool atPlus = false, atMinus = false;
  GetTrimmableEnds(*bone, atPlus, atMinus);
  const double shortest = _tool->GetQuarterMinRadius();
  return (atPlus || atMinus) && bone->GetCouple()->GetExtract(1)->GetLength() >= shortest &&
         bone->GetCouple()->GetExtract(-1)->GetLength() >= shortest;
}

void QORAutoFilletTrimRibbonZoneCreator::CreateZone(Element* iElement, QORListPtrQORAutoBaseZone& ioZones,
                                                    QORListPtrQORAutoBaseTrack& ioTracks, Objects& ioObjects) {
  QORAutoBaseLinearZoneCreator::CreateZone(iElement, ioZones, ioTracks, ioObjects);
  QORAutoBaseLinearZone* const zone = ioZones[ioZones.Size()]->GetAsLinearZone();
  bool atPlus = false, atMinus = false;
  GetTrimmableEnds(*iElement->GetAsBone(), atPlus, atMinus);
  zone->SetEndFlag(1, atPlus), zone->SetEndFlag(-1, atMinus);
}
void QORAutoFilletTrimRibbonZoneCreator::CreateZoneConstructor(QORAutoBaseLinearZone* ioZone) {
  ioZone->CreateTritangentConstructor(GetContext(), false);
}

// ------------------------------------------------------------------ all of them

QORAutoFilletZoneCreatorRegistry::QORAutoFilletZoneCreatorRegistry(
    QORTopOracle* iOracle, QORAutoBaseBuildableObjectsInstanciator* iInstanciator, QORAutoConstantFilletTool* iTool,
    QORPersistentBody* iPart)
    : QORAutoBaseMultiZoneCreator(iOracle, iInstanciator),
      _part(iPart),
      _bitangent(new QORAutoFilletBitangentLinearZoneCreator(iOracle, iInstanciator)),
      _linear(new QORAutoBaseLinearZoneCreator(iOracle, iInstanciator)),
      _trimRibbon(new QORAutoFilletTrimRibbonZoneCreator(iOracle, iInstanciator, iTool)),
      _fill(new QORAutoFilletFillZoneCreator(iOracle, iInstanciator)) {
  // The first one that applies to an element takes it.
  AddCreator(_bitangent);
  AddCreator(_trimRibbon);
  AddCreator(new QORAutoFilletMitreZoneCreator(iOracle, iInstanciator));  // three beside sharp edges are no corner
  AddCreator(new QORAutoFilletMultiConvexCornerZoneCreator(iOracle, iInstanciator));
  AddCreator(_linear);
  AddCreator(new QORAutoFilletTwistedHardZoneCreator(iOracle, iInstanciator));  // it needs its ribbons
  AddCreator(new QORAutoFilletTritangentZoneCreator(iOracle, iInstanciator));
  AddCreator(new QORAutoFilletTurningBackZoneCreator(iOracle, iInstanciator));
  if (QORAutoBaseReaches(iOracle, QORVUXVersionLevel_AutoFillet_PointedShapeFillet))
    AddCreator(new QORAutoFilletPointedHardZoneCreator(iOracle, iInstanciator));
  AddCreator(new QORAutoFilletHardZoneCreator(iOracle, iInstanciator));
  AddCreator(_fill);
  for (const auto& creator : GetCreators()) creator->SetContext(this);
  SetUseBlendForLinearZones(false);
}

void QORAutoFilletZoneCreatorRegistry::SetUseBlendForLinearZones(bool iOn) {
  for (const auto& creator : GetCreators())
    if (creator.get() != _linear) creator->SetEnabled((creator.get() == _fill) == iOn);
}

void QORAutoFilletZoneCreatorRegistry::SetTrackOption(bool iOn) {
  _bitangent->SetTrackOption(iOn);
  _linear->SetTrackOption(iOn);
}

QORAutoBaseLinearZoneConstructor* QORAutoFilletZoneCreatorRegistry::CreateTritangentConstructor(QORTopOracle* iOracle,
                                                                                                bool iNewer) {
  auto* const constructor = iNewer ? new QORAutoFilletTritangentFilletLinearZoneConstructor3(iOracle, _part)
                                   : new QORAutoFilletTritangentFilletLinearZoneConstructor(iOracle, _part);
  constructor->SetSupportConnexion(_links);
  return constructor;
}
