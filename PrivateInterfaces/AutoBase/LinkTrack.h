#pragma once
// The track across which two zones meet. Where nobody is on the other side, it can close the end of its ribbon by a
// cap.
#include "AutoBase/Track.h"

class QORExport QORAutoBaseLinkTrack : public QORAutoBaseTrack {
  QORVUXDeclareMetaClass(QORAutoBaseLinkTrack);

 public:
  explicit QORAutoBaseLinkTrack(QORTopOracle* iOracle) : QORAutoBaseTrack(iOracle) {}
  QORPersistentShell* GetCapSurface(QORPersistentBody* ioConstructionBody, QORPersistentCellsJournal* ioJournal,
                                    bool& oFailed, QORListPtrQORPersistentCell& oCells, bool iNewerKind,
                                    QORPersistentBody* iVolume) override;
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

  // The cap, kept on the main track and built when first asked for, once.
  /// Stands on the shell, along its normal (side +1) or against it (-1), and is that long.
  void SetEndParameters(QORPersistentShell* iSupport, double iSide, double iLength);
  bool HasCapSurface();  // it is wanted or there
  /// On which its ribbon ends, and which this cuts.
  void SetFacesBeyond(const QORListPtrQORPersistentCell& iFaces) { _capCells = iFaces; }

 private:
  QORPersistentShell* NewCapSurface(QORPersistentBody* ioConstructionBody, QORPersistentCellsJournal* ioJournal,
                                    bool& oFailed, QORListPtrQORPersistentCell& oCells, bool iNewerKind,
                                    QORPersistentBody* iVolume);
  QORBody* SweepCap(QORVUXJournalList* ioJournal, QORBody* iEdges, QORPersistentBody* iConstructionBody);
  QORBody* CutCapBySolid(QORVUXJournalList* ioJournal, QORBody* iWall, QORBody* iEdges, QORPersistentBody* iVolume,
                         QORListPtrQORPersistentCell& oCells);
  QORAutoBaseLinkTrack* MainLinkTrack() { return GetMainTrack()->GetAsLinkTrack(); }

  QORPersistentShell* _cap = nullptr;
  QORListPtrQORPersistentCell _capCells;
  bool _capWanted = false, _capDecided = false, _capAttempted = false;
  QORPersistentShell* _capSupport = nullptr;
  double _capSide = 0, _capLength = 0;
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
