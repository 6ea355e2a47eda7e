#pragma once
// Zones of a run whose ribbons are blends: the engine makes their surfaces itself, between the tracks on which the
// balls would touch, fills the corners, and sews all of it into the part.
#include "AutoBase/ExtractCouple.h"
#include "AutoBase/ZoneCreators.h"

class QORAutoFilletBlendPolyLineExtractCouple : public QORAutoBasePolyLineExtractCouple {
  QORVUXDeclareMetaClass(QORAutoFilletBlendPolyLineExtractCouple);

 public:
  using QORAutoBasePolyLineExtractCouple::QORAutoBasePolyLineExtractCouple;
  QORAutoBaseLinearZone* CreateLinearZone() override;
};

/// One fill for all ribbons that end at a joint.
class QORAutoFilletFillZoneCreator : public QORAutoBaseHardZoneCreator {
  QORVUXDeclareMetaClass(QORAutoFilletFillZoneCreator);

 public:
  using QORAutoBaseHardZoneCreator::QORAutoBaseHardZoneCreator;
  bool IsApplicable(QORAutoBaseSkeletonElement* iElement) override;
  void CreateZone(QORAutoBaseSkeletonElement* iElement, QORListPtrQORAutoBaseZone& ioZones,
                  QORListPtrQORAutoBaseTrack& ioTracks, QORListPtrQORAutoBaseBuildableObject& ioObjects) override;
};

/// Whether a line goes on from the end of a fillet along edges that stay sharp.
bool RunsAlongSharpEdges(const QORAutoBaseSkeletonCartilage& iGap);

/// All zones that its links lead to, near and far, itself first: these are sewn as a whole or not at all.
QORListPtrQORAutoBaseZone FindGroupOf(QORAutoBaseZone& iZone);
