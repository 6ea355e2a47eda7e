/*
 * Cutting runs in stages that can be chained. A ribbon computes an uncut body with its geo tracks,
 * a first engine owns that ribbon and cuts it, and a recursive engine starts from what another
 * engine has produced. The engines hold only inputs and results. The constructor classes do the
 * cutting through one shared routine and store the outcome in the engine they were given, so an
 * engine's results mean something only after its constructor has run. Ends are told apart by the
 * sign of a side throughout.
 */
#pragma once
// Ribbons cut at their ends: what stays, what falls off, and the tracks round both.
#include <memory>

#include "AutoBase/CuttingElement.h"
#include "AutoBase/GeoTrack.h"
#include "AutoBase/Objects.h"

// Names suffice here, because these types appear below only behind pointers and references. The
// first three are defined further down, but the engine's base class already mentions two of them
// in its downcasts.
class QORAutoBaseCutRibbon;
class QORAutoBaseRecursiveCutEngine;
class QORAutoBaseRibbon;
class QORAutoBaseSplitFaceSet;
class QORAutoDraftRibbon;
class QORAutoFilletRibbon;
class QORListPtrQORAutoBaseSplitFaceSet;

// Keeps the inputs and results of one cut. Tracks of the piece that stayed are held apart from
// those of the pieces that fell off, so a lookup by key through GetGeoTrack never returns an
// outside track.
class QORExport QORAutoBaseCutEngine : public QORAutoBaseBuildableObject {
  QORVUXDeclareMetaClass(QORAutoBaseCutEngine);

 public:
  explicit QORAutoBaseCutEngine(QORTopOracle* iOracle) : QORAutoBaseBuildableObject(iOracle), _geoTracks(iOracle) {}
  ~QORAutoBaseCutEngine() override;

  // What fell off at an end; null when nothing did.
  virtual QORPersistentBody* GetOutsideBody(int /*iSide*/) { return _outsideBody; }
  // The comparison serves as the array index: side 1 gives slot 0, side -1 gives slot 1, and side
  // 0 counts as plus. The plus and minus track getters use the same slots, so shell and tracks of
  // an end stay together.
  virtual QORPersistentShell* GetOutsideShell(int iSide) { return _outsideShells[iSide < 0]; }
  virtual QORAutoBaseGeoTrackBag* GetPlusOutsideGeoTracks() { return _outsideTracks[0].get(); }
  virtual QORAutoBaseGeoTrackBag* GetMinusOutsideGeoTracks() { return _outsideTracks[1].get(); }
  // The track as it was before this engine's cut, whereas GetGeoTrack gives the one after it. For
  // a ribbon R cut by A and again by B, B's track to cut is A's result, and A's track to cut is
  // R's own.
  virtual QORAutoBaseGeoTrack* GetGeoTrackToCut(int iKey) = 0;
  virtual void CreateConstructor() = 0;
  // A downcast without a cast: null here, and the one class concerned overrides it to return
  // itself. Callers have to test the result.
  virtual QORAutoBaseCutRibbon* GetAsCutRibbon() { return nullptr; }
  virtual QORAutoBaseRecursiveCutEngine* GetAsRecursiveCutEngine() { return nullptr; }
  virtual bool HasSameNeighbourAtBothEnds() = 0;

  void SetLinearZoneInit(int iSide, QORAutoBaseCuttingElement* iInit);     // only the sign of the side counts
  QORAutoBaseCuttingElement* GetLinearZoneInit(int iSide) const;           // or null
  QORPersistentBody* GetBody() const { return _body; }                     // what stayed
  void SetBody(QORPersistentBody* iBody);                                  // taken over
  void SetOutsideBody(QORPersistentBody* iBody) { _outsideBody = iBody; }  // taken over
  // The tracks are moved in and belong to the engine from then on; the getters lend out plain
  // pointers that must not be deleted.
  void SetOutside(int iSide, QORPersistentShell* iShell, std::unique_ptr<QORAutoBaseGeoTrackBag> iTracks);
  // The argument is the source and this engine's bag the target. Tracks already there are added
  // to, not replaced.
  void AddGeoTracksOf(const QORAutoBaseGeoTrackBag& iBag) { iBag.AppendTo(_geoTracks); }
  QORAutoBaseGeoTrack* GetGeoTrack(int iKey) const { return _geoTracks.GetGeoTrack(iKey); }
  QORAutoBaseGeoTrack* GetBorderGeoTrack(int iSide) const { return _geoTracks.GetBorderGeoTrack(iSide); }
  QORAutoBaseGeoTrack* GetEndGeoTrack(int iSide) const { return _geoTracks.GetEndGeoTrack(iSide); }

 private:
  QORAutoBaseCuttingElement* _inits[2] = {};
  QORPersistentBody *_body = nullptr, *_outsideBody = nullptr;
  QORPersistentShell* _outsideShells[2] = {};
  QORAutoBaseGeoTrackBag _geoTracks;
  // In the order of the shells: plus first, then minus. An empty slot makes the getter return
  // null.
  std::unique_ptr<QORAutoBaseGeoTrackBag> _outsideTracks[2];
};

/// The strip of a linear zone before it is cut. Fillet and draft compute theirs.
class QORExport QORAutoBaseRibbon : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseRibbon);

 public:
  explicit QORAutoBaseRibbon(QORTopOracle* iOracle) : QOROracleObject(iOracle), _geoTracks(iOracle) {}
  ~QORAutoBaseRibbon() override { Reset(); }
  virtual QORAutoFilletRibbon* GetAsFilletRibbon() { return nullptr; }
  virtual QORAutoDraftRibbon* GetAsDraftRibbon() { return nullptr; }
  virtual QORAutoBaseLinearZone* GetLinearZone() = 0;
  /// Computes the body and its geo tracks; false when that fails.
  virtual bool IsValid(QORAutoBaseThreadContext* iContext, QORPersistentCellsJournal* ioJournal) = 0;

  // The entry for callers. IsValid is the hook that does the work, and calling it directly would
  // bypass the remembered result.
  bool CheckValidity(QORAutoBaseThreadContext* iContext, QORPersistentCellsJournal* ioJournal);  // computes once
  void Reset();
  void AddGeoTrack(QORAutoBaseGeoTrack* iTrack, int iKey) { _geoTracks.AddGeoTrack(iTrack, iKey); }
  QORAutoBaseGeoTrack* GetGeoTrack(int iKey) const { return _geoTracks.GetGeoTrack(iKey); }
  const QORAutoBaseGeoTrackBag& GetGeoTracks() const { return _geoTracks; }
  /// Ends that it is to reach by itself, as it could not be cut there.
  void SetEndInit(int iSide, QORAutoBaseCuttingElement* iInit) { _inits[iSide < 0] = iInit; }
  QORAutoBaseCuttingElement* GetEndInit(int iSide) const { return _inits[iSide < 0]; }
  void SetBody(QORPersistentBody* iBody) { _body = iBody; }  // taken over
  QORPersistentBody* GetBody() const { return _body; }
  // Leaves null behind, so the ribbon no longer holds the body and a second call returns null.
  QORPersistentBody* TakeBody() { return std::exchange(_body, nullptr); }  // the caller's

 private:
  QORAutoBaseCuttingElement* _inits[2] = {};
  // Two flags, because a single one could not tell a computation that failed from one not yet
  // made.
  bool _computed = false, _valid = false;
  QORPersistentBody* _body = nullptr;
  QORAutoBaseGeoTrackBag _geoTracks;
};

// The first cut in a chain. It owns its ribbon, so the uncut tracks stay available for as long as
// the engine lives.
class QORExport QORAutoBaseCutRibbon : public QORAutoBaseCutEngine {
  QORVUXDeclareMetaClass(QORAutoBaseCutRibbon);

 public:
  QORAutoBaseCutRibbon(QORTopOracle* iOracle, QORAutoBaseRibbon* iRibbon);  // taken over
  // A constant, whatever the size of the ribbon.
  double GetBuildCostEstimation() override { return 4687.5; }
  QORAutoBaseGeoTrack* GetGeoTrackToCut(int iKey) override { return GetRibbon()->GetGeoTrack(iKey); }
  void CreateConstructor() override;
  QORAutoBaseCutRibbon* GetAsCutRibbon() override { return this; }
  bool HasSameNeighbourAtBothEnds() override;
  QORAutoBaseRibbon* GetRibbon() const { return QORVUXCheck(_ribbon.get()); }

 private:
  std::unique_ptr<QORAutoBaseRibbon> _ribbon;
};

/// Cuts again what another engine has cut. Where it has nothing of its own, it answers what that one does.
class QORExport QORAutoBaseRecursiveCutEngine : public QORAutoBaseCutEngine {
  QORVUXDeclareMetaClass(QORAutoBaseRecursiveCutEngine);

 public:
  // The parent is only borrowed: it must outlive this engine, which keeps asking it for tracks and
  // neighbours.
  QORAutoBaseRecursiveCutEngine(QORTopOracle* iOracle, QORAutoBaseCutEngine* iParent)
      : QORAutoBaseCutEngine(iOracle), _parent(iParent) {}
  QORPersistentBody* GetOutsideBody(int iSide) override;
  QORPersistentShell* GetOutsideShell(int iSide) override;
  QORAutoBaseGeoTrackBag* GetPlusOutsideGeoTracks() override;
  QORAutoBaseGeoTrackBag* GetMinusOutsideGeoTracks() override;
  QORAutoBaseGeoTrack* GetGeoTrackToCut(int iKey) override { return GetParent()->GetGeoTrack(iKey); }
  void CreateConstructor() override;
  QORAutoBaseRecursiveCutEngine* GetAsRecursiveCutEngine() override { return this; }
  bool HasSameNeighbourAtBothEnds() override { return GetParent()->HasSameNeighbourAtBothEnds(); }
  QORAutoBaseCutEngine* GetParent() const { return QORVUXCheck(_parent); }

 private:
  bool HasOwn(int iSide) const;
  // Not owned, unlike the ribbon of a cut ribbon.
  QORAutoBaseCutEngine* _parent;
};

class QORExport QORAutoBaseCutEngineConstructor : public QORAutoBaseConstructor {
  QORVUXDeclareMetaClass(QORAutoBaseCutEngineConstructor);

 public:
  explicit QORAutoBaseCutEngineConstructor(QORTopOracle* iOracle) : QORAutoBaseConstructor(iOracle) {}
  // The same engine is registered twice: with the base class as the object to build, and here
  // under its own type so that Cut can reach it without a cast.
  void SetCutEngine(QORAutoBaseCutEngine* iEngine) { SetBuildableObject(iEngine), _engine = iEngine; }
  void DeclareExpectations() override;

 protected:
  QORAutoBaseCutEngine* GetCutEngine() const { return QORVUXCheck(_engine); }
  /// Cuts the body by those of both inits; the engine gets the results. False: not exactly one piece stays, or its
  /// borders are not all found.
  bool Cut(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody, QORPersistentCellsJournal* ioJournal);

 private:
  bool CreateCutGeoTracks(QORAutoBaseThreadContext* iContext, const QORAutoBaseSplitFaceSet& iSet,
                          QORVUXJournalList* iJournal, QORAutoBaseGeoTrackBag& ioBag, QORPersistentBody* iCut,
                          QORPersistentBody* iSource, QORBody* iEndPlus, QORBody* iEndMinus, bool iReversed);
  QORPersistentBody* CreateOutsideBody(QORAutoBaseThreadContext* iContext,
                                       const QORListPtrQORAutoBaseSplitFaceSet& iSets, QORPersistentBody* iSource,
                                       QORVUXJournalList* iCutJournal, QORPersistentCellsJournal* ioJournal,
                                       QORBody* iEndPlus, QORBody* iEndMinus);
  QORPersistentBody* CreateBodyFromFaceSets(QORAutoBaseThreadContext* iContext,
                                            const QORListPtrQORAutoBaseSplitFaceSet& iSets, QORListPtrQORCell& oFaces);

  QORAutoBaseCutEngine* _engine = nullptr;
};

/// When the cut fails, the ribbon is asked to reach its ends by itself.
class QORExport QORAutoBaseCutRibbonConstructor : public QORAutoBaseCutEngineConstructor {
  QORVUXDeclareMetaClass(QORAutoBaseCutRibbonConstructor);

 public:
  using QORAutoBaseCutEngineConstructor::QORAutoBaseCutEngineConstructor;
  // Use this rather than SetCutEngine, which would set the base's pointer but leave the one to the
  // ribbon unchanged.
  void SetCutRibbon(QORAutoBaseCutRibbon* iRibbon) { SetCutEngine(iRibbon), _cutRibbon = iRibbon; }
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                QORPersistentCellsJournal* ioJournal) override;

 private:
  QORAutoBaseCutRibbon* _cutRibbon = nullptr;
};

// Builds an engine whose input is another engine's output. The parent therefore has to be built
// first, as its body and tracks do not exist before.
class QORExport QORAutoBaseRecursiveCutEngineConstructor : public QORAutoBaseCutEngineConstructor {
  QORVUXDeclareMetaClass(QORAutoBaseRecursiveCutEngineConstructor);

 public:
  using QORAutoBaseCutEngineConstructor::QORAutoBaseCutEngineConstructor;
  // Sets both pointers to one object; setting the engine through the base alone would leave this
  // class without its parent link.
  void SetRecursiveCutEngine(QORAutoBaseRecursiveCutEngine* iEngine) { SetCutEngine(iEngine), _recursive = iEngine; }
  void DeclareExpectations() override;
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                QORPersistentCellsJournal* ioJournal) override;

 private:
  QORAutoBaseRecursiveCutEngine* _recursive = nullptr;
};
