#pragma once
// The track across which two zones meet, or at which a ribbon ends alone.
#include "AutoBase/Track.h"

class QORExport QORAutoBaseLinkTrack : public QORAutoBaseTrack {
  QORVUXDeclareMetaClass(QORAutoBaseLinkTrack);

 public:
  explicit QORAutoBaseLinkTrack(QORTopOracle* iOracle) : QORAutoBaseTrack(iOracle) {}
  QORAutoBaseTrack* GetMainTrack() override { return _secondary ? QORVUXCheck(_partner) : this; }
  QORAutoBaseLinkTrack* GetAsLinkTrack() override { return this; }
  bool IsToSew(QORAutoBasePolyLineSupport*& oSupport) override;  // when one of both zones is sewn
  void CreateConstructor() override;
  void GetFreeEndVertices(QORListPtrQORPersistentVertex& oVertices) override;

  // Its partner in the neighbouring zone.
  QORAutoBaseLinkTrack* CreatePartner(bool iSetBack);  // new and secondary
  void SetPartner(QORAutoBaseLinkTrack* iPartner) { _partner = iPartner; }
  QORAutoBaseLinkTrack* GetPartnerLinkTrack() const { return _partner; }
  void SetSecondary() { _secondary = true; }
  QORAutoBaseZone* GetOtherZone(const QORAutoBaseZone* iZone) const;  // null: nobody is there
  void SetFreeEnd(bool iOn) { _freeEnd = iOn; }

  /// On which its ribbon ends, and which this cuts.
  void SetFacesBeyond(const QORListPtrQORPersistentCell& iFaces) { _facesBeyond = iFaces; }
  const QORListPtrQORPersistentCell& GetFacesBeyond() const { return _facesBeyond; }

 private:
  QORListPtrQORPersistentCell _facesBeyond;
  QORAutoBaseLinkTrack* _partner = nullptr;
  bool _secondary = false, _freeEnd = false;
};

/// A border of a hard zone where there is neither a ribbon nor a frontier: a smooth curve between its neighbours.
class QORExport QORAutoBaseGhostTrack : public QORAutoBaseTrack {
  QORVUXDeclareMetaClass(QORAutoBaseGhostTrack);

 public:
  explicit QORAutoBaseGhostTrack(QORTopOracle* iOracle) : QORAutoBaseTrack(iOracle) {}
  void CreateBasicConstructor();
  using QORAutoBaseTrack::UpdateFromZone;
  void UpdateFromZone(QORAutoBaseZone* iZone, QORAutoBaseTrack* iPrevious, QORAutoBaseTrack* iNext,
                      QORListPtrQORAutoBaseBuildableObject& ioObjects) override;
};
