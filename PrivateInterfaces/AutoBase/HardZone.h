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
  bool EstimateMiddle(QORMathPoint& oPoint) override;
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
  ~QORAutoBaseHardZoneInit() override;
  virtual void CreateConstructor();

  struct Pair {
    QORAutoBaseLinearZoneInit *first, *second;
    QORAutoBaseTrack* between;
  };
  void AddInitPair(QORAutoBaseLinearZoneInit* iFirst, QORAutoBaseLinearZoneInit* iSecond, QORAutoBaseTrack* iBetween);
  bool HasInitPair(const QORAutoBaseLinearZoneInit* iFirst, const QORAutoBaseLinearZoneInit* iSecond) const;
  const std::vector<Pair>& GetInitPairs() const { return _pairs; }
  QORAutoBaseHardZone* GetHardZone() const { return _zone; }
  void SetBody(QORPersistentBody* iBody) { _body = iBody; }  // taken over
  QORPersistentBody* GetBody() const { return _body; }
  void SetCompletionFlag(bool iOn) { _complete = iOn; }
  bool IsComplete() const { return _complete; }  // all its points were found
  void SetDegenerated(bool iOn) { _degenerated = iOn; }
  bool IsDegenerated() const { return _degenerated; }

 private:
  QORPersistentBody* _body = nullptr;
  std::vector<Pair> _pairs;
  QORAutoBaseHardZone* _zone;
  bool _complete = false, _degenerated = false;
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
  /// The ends of the tracks are the vertices that the container shows there. False when one was not found.
  bool BindTrackEndVertices(QORAutoBaseThreadContext* iContext, QORPersistentBody* iContainer,
                            const QORListPtrQORAutoBaseTrack& iTracks, const QORRawCollint& iOrientations,
                            const QORListPtrQORAutoBaseLinearZoneInit& iInits) const;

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
  /// Vertices of a corner, each with the position of the place that it belongs to.
  struct Extremities {
    QORListPtrQORAutoBaseGeoVertex vertices;
    std::vector<QORAutoBaseUVContext*> places;
    QORRawCollint positions;
  };
  QORAutoBaseHardZoneInit* GetInit() const { return QORVUXCheck(_init); }
  static const QORAutoBaseUVContext* GetFirstContext(const QORAutoBasePolyPoint* iPoint);  // or null
  static void CollectExtremities(QORAutoBaseLinearZoneInit* iFirst, QORAutoBaseLinearZoneInit* iSecond,
                                 QORAutoBaseUVContext* iBefore, QORAutoBaseUVContext* iAfter,
                                 QORAutoBaseUVContext* iBetween, Extremities& ioExtremities);
  static void CollectOuterExtremities(QORAutoBaseLinearZoneInit* iFirst, QORAutoBaseLinearZoneInit* iSecond,
                                      QORAutoBaseUVContext* iBefore, QORAutoBaseUVContext* iAfter,
                                      Extremities& ioExtremities);
  /// Drops places that lie too far along the ribbons or away from the track between them; the dropped ones are
  /// appended.
  long FilterCornerContexts(const QORMathPoint& iPoint, QORAutoBaseLinearZoneInit* iFirst,
                            QORAutoBaseLinearZoneInit* iSecond, QORAutoBasePolyLineExtractTrack* iTrack,
                            QORAutoBaseUVContext*& ioBefore, QORAutoBaseUVContext*& ioAfter,
                            QORAutoBaseUVContext*& ioBetween, std::vector<QORAutoBaseUVContext*>& ioDropped) const;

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
