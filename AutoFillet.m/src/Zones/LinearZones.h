#pragma once
// Ribbons of fillets: along an edge (bitangent), over a low step, over the top of a thin wall. Each is made from a
// couple of frontiers of its kind.
#include <memory>

#include "AutoBase/CutEngine.h"
#include "AutoBase/ExtractCouple.h"
#include "AutoBase/LinearZone.h"
#include "Zones/FilletRequest.h"

class QORAutoFilletSuperEdge;
class QORAutoFilletTritangentZoneInit;

// ------------------------------------------------------------------ couples

/// The ball of one radius touches both frontiers.
class QORAutoFilletBitangentPolyLineExtractCouple : public QORAutoBasePolyLineExtractCouple {
  QORVUXDeclareMetaClass(QORAutoFilletBitangentPolyLineExtractCouple);

 public:
  explicit QORAutoFilletBitangentPolyLineExtractCouple(QORTopOracle* iOracle)
      : QORAutoBasePolyLineExtractCouple(iOracle, 1) {}
  QORAutoBaseLinearZone* CreateLinearZone() override;
  bool IsSpecialCouple() override { return true; }
  bool IsStandardCouple() override { return false; }
  bool GetExtremityObject(int, double& oRadius) override { return oRadius = _radius, true; }
  double GetRadius() const { return _radius; }
  void SetRadius(double iRadius) { _radius = iRadius; }

 private:
  double _radius = 0;
};

/// Over a step too low for the fillets of its ridge and its notch.
class QORAutoFilletStepPolyLineExtractCouple : public QORAutoBasePolyLineExtractCouple {
  QORVUXDeclareMetaClass(QORAutoFilletStepPolyLineExtractCouple);

 public:
  QORAutoFilletStepPolyLineExtractCouple(QORTopOracle* iOracle, double iConvex, double iConcave)
      : QORAutoBasePolyLineExtractCouple(iOracle, 2), _radii{iConvex, iConcave} {}
  QORAutoBaseLinearZone* CreateLinearZone() override;
  /// The radius of the frontier on that side; false where it was left by no ball.
  bool GetExtremityObject(int iSide, double& oRadius) override;
  double GetRadius(bool iConvex) const { return _radii[!iConvex]; }

 private:
  double _radii[2];
};

/// Over the top of a wall without room for two fillets.
class QORAutoFilletWallPolyLineExtractCouple : public QORAutoBasePolyLineExtractCouple {
  QORVUXDeclareMetaClass(QORAutoFilletWallPolyLineExtractCouple);

 public:
  QORAutoFilletWallPolyLineExtractCouple(QORTopOracle* iOracle, double iRadius)
      : QORAutoBasePolyLineExtractCouple(iOracle, 3), _radius(iRadius) {}
  QORAutoBaseLinearZone* CreateLinearZone() override;
  bool GetExtremityObject(int, double& oRadius) override { return oRadius = _radius, true; }
  void GetAuxiliaryObject(QORListPtrQORAutoBasePolyLineSupport& ioSupports) override { GetSupports(ioSupports); }
  /// The tops: the supports that its points lie on, each once.
  void GetSupports(QORListPtrQORAutoBasePolyLineSupport& ioSupports);
  double GetRadius() const { return _radius; }

 private:
  double _radius;
  std::unique_ptr<QORListPtrQORAutoBasePolyLineSupport> _supports;
};

// ------------------------------------------------------------------ ribbons

/// The edges that the ball of a zone rolls along, as the part shows them.
class QORAutoFilletRibbon : public QORAutoBaseRibbon {
  QORVUXDeclareMetaClass(QORAutoFilletRibbon);

 public:
  QORAutoFilletRibbon(QORTopOracle* iOracle, class QORAutoFilletLinearZone* iZone)
      : QORAutoBaseRibbon(iOracle), _zone(iZone) {}
  QORAutoFilletRibbon* GetAsFilletRibbon() override { return this; }
  QORAutoBaseLinearZone* GetLinearZone() override;
  /// Finds them. False: there is none.
  bool IsValid(QORAutoBaseThreadContext* iContext, QORPersistentCellsJournal* ioJournal) override;
  const std::vector<FilletRequest::Edge>& GetEdges() const { return _edges; }

 private:
  QORAutoFilletLinearZone* _zone;
  std::vector<FilletRequest::Edge> _edges;
};

// ------------------------------------------------------------------ zones

/// What all ribbons of fillets have in common.
class QORAutoFilletLinearZone : public QORAutoBaseLinearZone, public QORAutoFilletRequester {
  QORVUXDeclareMetaClass(QORAutoFilletLinearZone);

 public:
  explicit QORAutoFilletLinearZone(QORTopOracle* iOracle);
  ~QORAutoFilletLinearZone() override;
  void CreateConstructor() override;
  QORAutoFilletRibbon& GetRibbon() { return _ribbon; }
  const QORAutoFilletSuperEdge& GetSuperEdge();  // the sharp edges under it

 private:
  QORAutoFilletRibbon _ribbon;
  std::unique_ptr<QORAutoFilletSuperEdge> _superEdge;
};

class QORAutoFilletBitangentLinearZone : public QORAutoFilletLinearZone {
  QORVUXDeclareMetaClass(QORAutoFilletBitangentLinearZone);

 public:
  explicit QORAutoFilletBitangentLinearZone(QORTopOracle* iOracle) : QORAutoFilletLinearZone(iOracle) {}
  const char* GetZoneTypeName() override { return "BitangentZone"; }
  QORAutoFilletBitangentLinearZone* GetAsBitangentLinearZone() override { return this; }
  QORAutoBaseLinearZoneInit* CreateInit(int iSide) override;
  double GetSetbackFactor(int) override { return 0.8; }
  void SetTracks(QORAutoBaseTrack* iSidePlus, QORAutoBaseTrack* iSideMinus, QORAutoBaseLinkTrack* iEndPlus,
                 QORAutoBaseLinkTrack* iEndMinus) override;
  double GetRadius() const;

  /// The frontiers meet there: the faces beside the edge go on smoothly in each other.
  bool IsPointedEnd(int iEnd) const { return _pointed[iEnd > 0]; }

 private:
  void DetectPointedEnds();
  bool _pointed[2] = {};
};

class QORAutoFilletStepLinearZone : public QORAutoFilletLinearZone {
  QORVUXDeclareMetaClass(QORAutoFilletStepLinearZone);

 public:
  using QORAutoFilletLinearZone::QORAutoFilletLinearZone;
  double GetBuildCostEstimation() override { return 3125; }
  double GetSetbackFactor(int iSide) override;
};

class QORAutoFilletWallLinearZone : public QORAutoFilletLinearZone {
  QORVUXDeclareMetaClass(QORAutoFilletWallLinearZone);

 public:
  using QORAutoFilletLinearZone::QORAutoFilletLinearZone;
  double GetBuildCostEstimation() override { return 3125; }
  void CreateConstructor() override;
};

// ------------------------------------------------------------------ ends

/// Whether a ribbon reaches its corner: its last ball touches both faces there.
class QORAutoFilletBitangentLinearZoneInit : public QORAutoBaseLinearZoneInit {
  QORVUXDeclareMetaClass(QORAutoFilletBitangentLinearZoneInit);

 public:
  QORAutoFilletBitangentLinearZoneInit(QORAutoFilletBitangentLinearZone* iZone, int iSide)
      : QORAutoBaseLinearZoneInit(QORVUXCheck(iZone)->GetOracle(), iZone, iSide), _zone(iZone) {}
  double GetBuildCostEstimation() override { return 0; }
  void CreateConstructor() override;
  QORAutoFilletBitangentLinearZoneInit* GetAsBitangentLinearZoneInit() override { return this; }
  /// At a corner that one ball closes.
  void CreateConstructorFrom3X(QORAutoFilletTritangentZoneInit* iCorner);

  QORAutoFilletBitangentLinearZone* GetBitangentZone() const { return _zone; }
  void GetRadiusAndOrientation(double& oRadius, int& oOrientation) const;
  bool ReachesCorner() const { return _reaches; }
  void SetReachesCorner(bool iOn) { _reaches = iOn; }

 private:
  QORAutoFilletBitangentLinearZone* _zone;
  bool _reaches = false;
};

// ------------------------------------------------------------------ constructors

/// Prepares a ribbon: which edges, and with what radius.
class QORAutoFilletRibbonLinearZoneConstructor : public QORAutoBaseLinearZoneConstructor2 {
  QORVUXDeclareMetaClass(QORAutoFilletRibbonLinearZoneConstructor);

 public:
  explicit QORAutoFilletRibbonLinearZoneConstructor(QORTopOracle* iOracle)
      : QORAutoBaseLinearZoneConstructor2(iOracle) {}
  void SetZone(QORAutoFilletLinearZone* iZone) { SetLinearZone(iZone), _zone = iZone; }
  bool PrepareRibbon(QORAutoBaseThreadContext* iContext, QORPersistentCellsJournal* ioJournal) override;
  int GetShellDisplayIndex() override { return 3; }
  void GetShellColour(QORAutoBaseColor& oColour) override { oColour = QORAutoBaseColor(15, 15, 15); }

 private:
  QORAutoFilletLinearZone* _zone = nullptr;
};

class QORAutoFilletBitangentLinearZoneInitConstructor : public QORAutoBaseLinearZoneInitConstructor {
  QORVUXDeclareMetaClass(QORAutoFilletBitangentLinearZoneInitConstructor);

 public:
  explicit QORAutoFilletBitangentLinearZoneInitConstructor(QORTopOracle* iOracle)
      : QORAutoBaseLinearZoneInitConstructor(iOracle) {}
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                QORPersistentCellsJournal* ioJournal) override;

 protected:
  QORAutoFilletBitangentLinearZoneInit* GetBitangentInit() const { return GetInit()->GetAsBitangentLinearZoneInit(); }
};

/// At a corner that one ball closes, it is reached.
class QORAutoFilletLinearZoneInitFrom3XConstructor : public QORAutoFilletBitangentLinearZoneInitConstructor {
  QORVUXDeclareMetaClass(QORAutoFilletLinearZoneInitFrom3XConstructor);

 public:
  QORAutoFilletLinearZoneInitFrom3XConstructor(QORTopOracle* iOracle, QORAutoFilletTritangentZoneInit* iCorner)
      : QORAutoFilletBitangentLinearZoneInitConstructor(iOracle), _corner(iCorner) {}
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                QORPersistentCellsJournal* ioJournal) override;
  QORAutoBaseConstructor* CreateUnleashedConstructor(QORListPtrQORAutoBaseConstructor& ioFurther) override;

 private:
  QORAutoFilletTritangentZoneInit* _corner;
};
