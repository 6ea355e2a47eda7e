#pragma once
// A patch of the result: a ribbon, or a corner between ribbons. Its border is a ring of tracks. It is built as a
// surface of its own, then sewn with others into the body.
#include "AutoBase/Objects.h"

class QORAutoFilletMultiConvexityCornerZone;

class QORExport QORAutoBaseZone : public QORAutoBaseBuildableObject {
  QORVUXDeclareMetaClass(QORAutoBaseZone);

 public:
  explicit QORAutoBaseZone(QORTopOracle* iOracle) : QORAutoBaseBuildableObject(iOracle) {}
  ~QORAutoBaseZone() override;  // its result body goes, too; the tracks stay
  void FreeUselessDataAfterConstruction() override;
  bool IsNeededForSewing() override { return true; }

  virtual bool IsLinear() { return false; }
  virtual const char* GetZoneTypeName() = 0;
  virtual void GetFaces(QORListPtrQORPersistentFace&) {}
  virtual void UpdateTracks(QORListPtrQORAutoBaseBuildableObject& ioObjects);  // once all zones exist
  virtual void UpdateTrack(QORAutoBaseTrack* ioTrack, QORAutoBaseTrack* iPrevious, QORAutoBaseTrack* iNext,
                           QORListPtrQORAutoBaseBuildableObject& ioObjects);
  virtual void GetFreeEndVertices(QORListPtrQORPersistentVertex& oVertices);
  virtual QORAutoBaseLinearZone* GetAsLinearZone() { return nullptr; }
  virtual QORAutoBaseHardZone* GetAsHardZone() { return nullptr; }
  virtual QORAutoFilletMultiConvexityCornerZone* GetAsMultiConvexityCornerZone() { return nullptr; }

  // Its ring of tracks, not its own.
  void AddTrack(QORAutoBaseTrack* iTrack, int iOrientation);
  void AddTracks(const QORListPtrQORAutoBaseTrack& iTracks, const QORRawCollint& iOrientations);
  const QORListPtrQORAutoBaseTrack& GetTracks() const { return _tracks; }
  QORAutoBaseTrack* GetNeighbourTrack(const QORAutoBaseTrack* iTrack, int iSide) const;
  void CreateGeoVerticesOfTracks();

  // Neighbours across links.
  void GetNeighbourZones(QORListPtrQORAutoBaseZone& ioZones, bool iSkipVisited, bool iMarkVisited);
  void CollectConnectedZones(QORListPtrQORAutoBaseZone& oZones);  // itself first; they stay marked
  bool IsVisited() const { return _visited; }
  void SetVisited(bool iOn) { _visited = iOn; }

  // What its constructor made.
  QORPersistentShell* GetBuiltShell() const { return GetStatus() == Built ? _shell : nullptr; }
  void SetShell(QORPersistentShell* iShell, int iDisplayIndex);
  int GetShellIndex() const { return _shellIndex; }  // how it is oriented when it is sewn
  void SetShellIndex(int iIndex) { _shellIndex = iIndex; }
  void SetResultBody(QORPersistentBody* iBody, const QORListPtrQORPersistentCell* iCells = 0);  // taken over
  QORPersistentBody* GetResultBody() const { return _resultBody; }
  const QORListPtrQORPersistentCell* GetResultCells() const { return _resultCells.Size() ? &_resultCells : nullptr; }
  void ForgetResultBody();
  /// Its faces as created from what the journal of the construction tells, and from the faces beside its tracks.
  void ReportCreationInJournal(QORAutoBaseThreadContext* iContext, QORPersistentCellsJournal* ioJournal,
                               QORVUXJournalList* iConstruction, QORPersistentBody* iBody, bool iWithSides);

  // Sewing.
  bool IsSewable() const;
  void SetIgnored(bool iOn) { _ignored = iOn; }
  void SetSewn(bool iOn) { _sewn = iOn; }
  bool IsSewn() const { return _sewn; }
  void SetInSewingBatch(bool iOn) { _inBatch = iOn; }
  void SetSewWithoutShell(bool iOn) { _sewWithoutShell = iOn; }
  bool IsSewWithoutShell() const { return _sewWithoutShell; }
  void CollectTracksToSew(QORListPtrQORAutoBaseTrack& oTracks, QORListPtrQORAutoBasePolyLineSupport& ioSupports) const;
  void GetLaidDownGeoTracks(QORListPtrQORAutoBaseGeoTrack& ioGeoTracks, QORRawCollint& ioOrientations,
                            QORListPtrQORAutoBasePolyLineSupport& ioSupports);
  /// Those on which its ribbon ends alone.
  void GetFacesBeyond(QORListPtrQORPersistentCell& ioFaces) const;
  /// When this zone and the first one are sewn together, the second one must be with them.
  void AddIncompatibility(QORAutoBaseZone* iFirst, QORAutoBaseZone* iSecond);
  const std::vector<std::pair<QORAutoBaseZone*, QORAutoBaseZone*>>& GetIncompatibilities() const { return _pairs; }

  void Dump(QORPersistentBody* iBody, QORVUXOutput& ioOut);
  using QORAutoBaseBuildableObject::Dump;

 private:
  QORListPtrQORAutoBaseTrack _tracks;
  QORRawCollint _orientations;
  QORPersistentShell* _shell = nullptr;
  int _shellIndex = 0;
  QORPersistentBody* _resultBody = nullptr;
  QORListPtrQORPersistentCell _resultCells;
  std::vector<std::pair<QORAutoBaseZone*, QORAutoBaseZone*>> _pairs;
  bool _visited = false, _ignored = false, _inBatch = false, _sewn = false, _sewWithoutShell = false;
};
