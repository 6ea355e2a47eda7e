#pragma once
// A ribbon between two stretches of polylines. Its tracks are, in this order: along side +1, across end +1, along side
// -1, across end -1.
#include "AutoBase/CuttingElement.h"
#include "AutoBase/HardZone.h"
#include "Geometry/Laws.h"

class QORAutoDraftLinearZone;
class QORAutoDraftLinearZoneInit;
class QORAutoFilletBitangentLinearZone;
class QORAutoFilletBitangentLinearZoneInit;
class QORAutoBaseZoneCreatorContext;

class QORExport QORAutoBaseLinearZone : public QORAutoBaseHardZone {
  QORVUXDeclareMetaClass(QORAutoBaseLinearZone);

 public:
  explicit QORAutoBaseLinearZone(QORTopOracle* iOracle);
  ~QORAutoBaseLinearZone() override;  // with its couple
  void OnFailure() override;
  bool IsLinear() override { return true; }
  void GetFaces(QORListPtrQORPersistentFace& oFaces) override { oFaces = _faces; }
  void UpdateTrack(QORAutoBaseTrack* ioTrack, QORAutoBaseTrack* iPrevious, QORAutoBaseTrack* iNext,
                   QORListPtrQORAutoBaseBuildableObject& ioObjects) override;
  QORAutoBaseLinearZone* GetAsLinearZone() override { return this; }
  void CreateConstructor() override;

  virtual void SetTracks(QORAutoBaseTrack* iSidePlus, QORAutoBaseTrack* iSideMinus, QORAutoBaseLinkTrack* iEndPlus,
                         QORAutoBaseLinkTrack* iEndMinus);
  virtual void SetPolyLineExtractCouple(QORAutoBasePolyLineExtractCouple* iCouple) { _couple = iCouple; }  // taken over
  virtual QORAutoFilletBitangentLinearZone* GetAsBitangentLinearZone() { return nullptr; }
  virtual QORAutoDraftLinearZone* GetAsDraftLinearZone() { return nullptr; }
  virtual QORAutoBaseLinearZoneInit* CreateInit(int iSide);  // the caller's
  // Laws of a blend, one for each way in which it is tried; nulls are allowed. They belong to the factory.
  virtual void GetSetbackLaws(QORAutoBaseThreadContext* iContext, QORListPtrQORLaw& oLaws, int iSide);
  virtual void GetAuxiliaryLaws(QORAutoBaseThreadContext* iContext, QORListPtrQORLaw& oLaws);
  virtual bool UseBlendDefaults() { return true; }
  virtual double GetSetbackFactor(int iSide);

  QORAutoBasePolyLineExtractCouple* GetPolyLineExtractCouple() const { return QORVUXCheck(_couple); }
  QORAutoBaseTrack* GetSideTrack(int iSide) const;
  QORAutoBaseLinkTrack* GetEndLinkTrack(int iEnd) const;                           // or null
  QORAutoBaseZone* GetNeighbourZone(int iEnd) const;                               // or null
  QORAutoBaseLinearZoneInit* GetInit(int iEnd) const { return _inits[iEnd < 0]; }  // or null
  void SetFaces(const QORListPtrQORPersistentFace& iFaces) { _faces = iFaces; }
  // For the operators.
  void SetEndFlag(int iEnd, bool iOn) { _endFlags[iEnd < 0] = iOn; }
  bool IsEndFlagSet(int iEnd) const { return _endFlags[iEnd < 0]; }

  /// A surface that touches a third support, too.
  void CreateTritangentConstructor(QORAutoBaseZoneCreatorContext* iContext, bool iForced);

 protected:
  /// For zones whose ends are of another kind.
  QORAutoBaseLinearZoneInit* SetInit(int iSide, QORAutoBaseLinearZoneInit* iInit) { return _inits[iSide < 0] = iInit; }

 private:
  QORAutoBaseTrack* _sideTracks[2] = {};
  QORAutoBaseLinkTrack* _endTracks[2] = {};
  QORAutoBaseLinearZoneInit* _inits[2] = {};
  QORAutoBasePolyLineExtractCouple* _couple = nullptr;
  QORListPtrQORPersistentFace _faces;
  bool _endFlags[2] = {};
};

/// An end of a linear zone: what cuts it there, and what the hard zone beyond must know of it.
class QORExport QORAutoBaseLinearZoneInit : public QORAutoBaseCuttingElement {
  QORVUXDeclareMetaClass(QORAutoBaseLinearZoneInit);

 public:
  QORAutoBaseLinearZoneInit(QORTopOracle* iOracle, QORAutoBaseLinearZone* iZone, int iSide)
      : QORAutoBaseCuttingElement(iOracle), _zone(iZone), _side(iSide) {}
  ~QORAutoBaseLinearZoneInit() override;
  void GetCuttingBody(QORPersistentBody*& oBody, QORPersistentCell*& oSecond) override {
    oBody = _body, oSecond = nullptr;
  }
  void SetCuttingBody(QORPersistentBody* iBody);  // taken over
  virtual void CreateConstructor();
  virtual QORAutoFilletBitangentLinearZoneInit* GetAsBitangentLinearZoneInit() { return nullptr; }
  virtual QORAutoDraftLinearZoneInit* GetAsDraftLinearZoneInit() { return nullptr; }

  QORAutoBaseLinearZone* GetLinearZone() const { return QORVUXCheck(_zone); }
  int GetSide() const { return _side; }
  QORAutoBaseHardZoneInit* GetHardZoneInit() const { return _hardZoneInit; }  // or null
  void SetHardZoneInit(QORAutoBaseHardZoneInit* iInit) { _hardZoneInit = iInit; }

  long GetExtremityPolyPoints(QORAutoBasePolyPoint*& oOnMinus, QORAutoBasePolyPoint*& oOnPlus) const;

 private:
  QORAutoBaseLinearZone* _zone;
  QORAutoBaseHardZoneInit* _hardZoneInit = nullptr;
  int _side;
  QORPersistentBody* _body = nullptr;
};

class QORExport QORAutoBaseLinearZoneInitConstructor : public QORAutoBaseConstructor {
  QORVUXDeclareMetaClass(QORAutoBaseLinearZoneInitConstructor);

 public:
  explicit QORAutoBaseLinearZoneInitConstructor(QORTopOracle* iOracle) : QORAutoBaseConstructor(iOracle) {}
  void SetLinearZoneInit(QORAutoBaseLinearZoneInit* iInit) { SetBuildableObject(iInit), _init = iInit; }
  void DeclareExpectations() override;
  void ConstructBuildableObject(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*) override { SetBuilt(); }

 protected:
  QORAutoBaseLinearZoneInit* GetInit() const { return QORVUXCheck(_init); }

 private:
  QORAutoBaseLinearZoneInit* _init = nullptr;
};

/// Builds a ribbon from the surface that a derived class makes: its shell, its ends with what may close them, its place
/// in the construction body and in the journal.
class QORExport QORAutoBaseLinearZoneConstructor : public QORAutoBaseHardZoneConstructor {
  QORVUXDeclareMetaClass(QORAutoBaseLinearZoneConstructor);

 public:
  /// The surface, and what goes with it. Ends: [0] is end +1, [1] end -1.
  struct Ribbon {
    QORPersistentBody* body = nullptr;  // null: it could not be made
    int shellIndex = 1;
    QORListPtrQORPersistentEdge endEdges[2];
    int endOrientations[2] = {1, 1};
  };

  explicit QORAutoBaseLinearZoneConstructor(QORTopOracle* iOracle) : QORAutoBaseHardZoneConstructor(iOracle) {}
  void SetLinearZone(QORAutoBaseLinearZone* iZone) { SetHardZone(iZone), _linearZone = iZone; }
  void DeclareExpectations() override;
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                QORPersistentCellsJournal* ioJournal) override;
  virtual void OnBuilt() {}
  virtual void CreateRibbonBody(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*, Ribbon&) {}
  virtual int GetShellDisplayIndex() = 0;
  virtual void GetShellColour(QORAutoBaseColor& oColour) = 0;
  virtual bool KeepShellFaces() { return true; }

 protected:
  QORAutoBaseLinearZone* GetLinearZone() const { return QORVUXCheck(_linearZone); }

 private:
  bool EndOnFacesBeyond(int iEnd, QORAutoBaseThreadContext* iContext, Ribbon& ioRibbon);
  void BuildEnd(int iEnd, const Ribbon& iRibbon, QORAutoBaseThreadContext* iContext);
  void ReportFreeEnds(QORPersistentCellsJournal* ioJournal);

  QORAutoBaseLinearZone* _linearZone = nullptr;
};

/// For ribbons that others lay, all at once: it only prepares them, and their ends get their geometry there.
class QORExport QORAutoBaseLinearZoneConstructor2 : public QORAutoBaseLinearZoneConstructor {
  QORVUXDeclareMetaClass(QORAutoBaseLinearZoneConstructor2);

 public:
  using QORAutoBaseLinearZoneConstructor::QORAutoBaseLinearZoneConstructor;
  void DeclareExpectations() override {}
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                QORPersistentCellsJournal* ioJournal) override;
  /// False: no such ribbon can be laid here.
  virtual bool PrepareRibbon(QORAutoBaseThreadContext* iContext, QORPersistentCellsJournal* ioJournal) = 0;
};

/// A blend between both side tracks.
class QORExport QORAutoBaseBlendLinearZoneConstructor : public QORAutoBaseLinearZoneConstructor {
  QORVUXDeclareMetaClass(QORAutoBaseBlendLinearZoneConstructor);

 public:
  using QORAutoBaseLinearZoneConstructor::QORAutoBaseLinearZoneConstructor;
  void DeclareExpectations() override;
  const char* GetClassDesc() override { return "Blend"; }
  void CreateRibbonBody(QORAutoBaseConstructionContext* iContext, QORPersistentCellsJournal* ioJournal,
                        Ribbon& oRibbon) override;
  int GetShellDisplayIndex() override { return 3; }
  void GetShellColour(QORAutoBaseColor& oColour) override { oColour = QORAutoBaseColor(7, 7, 7); }
};
