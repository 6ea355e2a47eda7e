#pragma once
// A zone where ribbons meet or stop. By default its opening is filled by one smooth surface.
#include <vector>

#include "AutoBase/Track.h"
#include "AutoBase/Zone.h"

class QORAutoDraftHardZone;
class QORAutoFilletHardZone;

class QORExport QORAutoBaseHardZone : public QORAutoBaseZone {
  QORVUXDeclareMetaClass(QORAutoBaseHardZone);

 public:
  explicit QORAutoBaseHardZone(QORTopOracle* iOracle, QORAutoBaseHardZoneInit* iInit = 0);
  double GetBuildCostEstimation() override;
  void OnFailure() override;
  const char* GetZoneTypeName() override { return "HardZone"; }
  void GetFaces(QORListPtrQORPersistentFace& oFaces) override;
  void UpdateTrack(QORAutoBaseTrack* ioTrack, QORAutoBaseTrack* iPrevious, QORAutoBaseTrack* iNext,
                   QORListPtrQORAutoBaseBuildableObject& ioObjects) override;
  QORAutoBaseHardZone* GetAsHardZone() override { return this; }

  virtual void CreateConstructor();
  virtual QORAutoDraftHardZone* GetAsDraftHardZone() { return nullptr; }
  virtual QORAutoFilletHardZone* GetAsFilletHardZone() { return nullptr; }

  QORAutoBaseHardZoneInit* GetHardZoneInit() const { return _init; }  // not its own
  void SetHardZoneInit(QORAutoBaseHardZoneInit* iInit) { _init = iInit; }

 private:
  QORAutoBaseHardZoneInit* _init;
};

/// Prepares a corner before it is built: the ends of ribbons that meet there, and its points.
class QORExport QORAutoBaseHardZoneInit : public QORAutoBaseVertexBuilder {
  QORVUXDeclareMetaClass(QORAutoBaseHardZoneInit);

 public:
  QORAutoBaseHardZoneInit(QORTopOracle* iOracle, QORAutoBaseHardZone* iZone);  // the zone learns of it
  virtual void CreateConstructor();

  struct Pair {
    QORAutoBaseLinearZoneInit *first, *second;
    QORAutoBaseTrack* between;
  };
  void AddInitPair(QORAutoBaseLinearZoneInit* iFirst, QORAutoBaseLinearZoneInit* iSecond, QORAutoBaseTrack* iBetween);
  bool HasInitPair(const QORAutoBaseLinearZoneInit* iFirst, const QORAutoBaseLinearZoneInit* iSecond) const;
  const std::vector<Pair>& GetInitPairs() const { return _pairs; }
  QORAutoBaseHardZone* GetHardZone() const { return _zone; }
  void SetCompletionFlag(bool iOn) { _complete = iOn; }
  bool IsComplete() const { return _complete; }  // all its points were found

 private:
  std::vector<Pair> _pairs;
  QORAutoBaseHardZone* _zone;
  bool _complete = false;
};

/// Base of those that build zones. It waits for the tracks of the zone.
class QORExport QORAutoBaseHardZoneConstructor : public QORAutoBaseConstructor {
  QORVUXDeclareMetaClass(QORAutoBaseHardZoneConstructor);

 public:
  explicit QORAutoBaseHardZoneConstructor(QORTopOracle* iOracle) : QORAutoBaseConstructor(iOracle) {}
  void SetHardZone(QORAutoBaseHardZone* iZone) { SetBuildableObject(iZone), _zone = iZone; }
  void DeclareExpectations() override;
  virtual void VisitPolyLineExtractTrack(QORAutoBasePolyLineExtractTrack*) {}

 protected:
  QORAutoBaseHardZone* GetHardZone() const { return QORVUXCheck(_zone); }
  /// Names a body that was made; inverted, it is replaced by its inverse.
  QORPersistentBody* CreatePersistentBody(QORPersistentCellFactory* iNames, QORBody*& ioBody, bool iInvert,
                                          QORVUXJournalList* ioJournal) const;

 private:
  QORAutoBaseHardZone* _zone = nullptr;
};

/// Base of the operators' constructors of inits.
class QORExport QORAutoBaseHardZoneInitConstructor : public QORAutoBaseConstructor {
  QORVUXDeclareMetaClass(QORAutoBaseHardZoneInitConstructor);

 public:
  explicit QORAutoBaseHardZoneInitConstructor(QORTopOracle* iOracle) : QORAutoBaseConstructor(iOracle) {}
  void SetHardZoneInit(QORAutoBaseHardZoneInit* iInit) { SetBuildableObject(iInit), _init = iInit; }
  void DeclareExpectations() override { QORVUXCheck(_init); }

 protected:
  QORAutoBaseHardZoneInit* GetInit() const { return QORVUXCheck(_init); }
  static const QORAutoBaseUVContext* GetFirstContext(const QORAutoBasePolyPoint* iPoint);  // or null

 private:
  QORAutoBaseHardZoneInit* _init = nullptr;
};

/// Fills the opening between the tracks of a zone, smoothly where they ask for it.
class QORExport QORAutoBaseFillZoneConstructor : public QORAutoBaseHardZoneConstructor {
  QORVUXDeclareMetaClass(QORAutoBaseFillZoneConstructor);

 public:
  explicit QORAutoBaseFillZoneConstructor(QORTopOracle* iOracle) : QORAutoBaseHardZoneConstructor(iOracle) {}
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                QORPersistentCellsJournal* ioJournal) override;
  const char* GetClassDesc() override { return "PowerFill"; }
  void VisitPolyLineExtractTrack(QORAutoBasePolyLineExtractTrack* iTrack) override;

 protected:
  /// The borders of a fill, as copies.
  struct Inputs {
    QORListPtrQORBody wires, supports;  // supports may be null
    QORRawCollint continuities;
    QOREdge* firstEdge = nullptr;
    int sign = 0;  // how the fill will lie in the zone
    QORListPtrQORAutoBaseTrack tracks;
    QORListPtrQORAutoBaseGeoTrack geoTracks;
  };
  bool PrepareFillInputs(QORAutoBaseThreadContext* iContext, QORVUXJournalList* ioJournal,
                         const QORListPtrQORAutoBaseTrack& iTracks, Inputs& oInputs, bool iRequirePieces);
  bool CheckNormalOfCreatedSurface(QORBody* iFill, QORVUXJournalList* iJournal, QOREdge* iFirstEdge,
                                   QORBody* iFirstSupport, int iSign, QORAutoBaseThreadContext* iContext) const;
  QORPersistentBody* CreateResultBody(QORAutoBaseConstructionContext* iContext, QORPersistentCellFactory* iNames,
                                      QORBody* iFill, const Inputs& iInputs, QORVUXJournalList* ioJournal);
};
