#pragma once
// What each kind of corner asks of the call that lays its ribbons.
#include <array>
#include <vector>

#include "AutoBase/PointPlaces.h"
#include "Zones/CornerZones.h"

// ------------------------------------------------------------------ corners

/// Any corner: by balls where all are of one kind and size and those of neighbours meet, else by a patch.
class QORAutoFilletCornerConstructor : public QORAutoBaseConstructor {
  QORVUXDeclareMetaClass(QORAutoFilletCornerConstructor);

 public:
  explicit QORAutoFilletCornerConstructor(QORAutoFilletHardZone* iZone)
      : QORAutoBaseConstructor(QORVUXCheck(iZone)->GetOracle()), _zone(iZone) {
    SetBuildableObject(iZone);
  }
  void DeclareExpectations() override;
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                QORPersistentCellsJournal* ioJournal) override;
  /// As any corner; null when it was one.
  QORAutoBaseConstructor* CreateUnleashedConstructor(QORListPtrQORAutoBaseConstructor& ioFurther) override;

 protected:
  /// False when it is no corner of this kind after all.
  virtual bool Prepare(FilletRequest& ioRequest);
  virtual const char* GetDegradeText() const { return nullptr; }
  QORAutoFilletHardZone* GetZone() const { return _zone; }

 private:
  QORPersistentVertex* FindCommonVertex() const;

  QORAutoFilletHardZone* _zone;
};

/// Closed by a piece of a ball.
class QORAutoFilletSphericalZoneConstructor : public QORAutoFilletCornerConstructor {
  QORVUXDeclareMetaClass(QORAutoFilletSphericalZoneConstructor);

 public:
  using QORAutoFilletCornerConstructor::QORAutoFilletCornerConstructor;
  const char* GetClassDesc() override { return "Sphere"; }

 protected:
  bool Prepare(FilletRequest& ioRequest) override;
  const char* GetDegradeText() const override { return "[!!] Degrade sphere in fill"; }
};

/// The odd ribbon runs out on the face across, so that both others can go on smoothly over it.
class QORAutoFilletMultiConvexityCornerZoneConstructor : public QORAutoFilletCornerConstructor {
  QORVUXDeclareMetaClass(QORAutoFilletMultiConvexityCornerZoneConstructor);

 public:
  using QORAutoFilletCornerConstructor::QORAutoFilletCornerConstructor;
  const char* GetClassDesc() override { return "MultiConvexityCorner"; }
  QORAutoBaseConstructor* CreateUnleashedConstructor(QORListPtrQORAutoBaseConstructor& ioFurther) override;

 protected:
  bool Prepare(FilletRequest& ioRequest) override;
};

/// Both ribbons meet in one point only: the notch goes first, since it adds the matter that the ridge ends on.
class QORAutoFilletTurningBackZoneConstructor : public QORAutoFilletCornerConstructor {
  QORVUXDeclareMetaClass(QORAutoFilletTurningBackZoneConstructor);

 public:
  using QORAutoFilletCornerConstructor::QORAutoFilletCornerConstructor;

 protected:
  bool Prepare(FilletRequest& ioRequest) override;
  const char* GetDegradeText() const override { return "[!!] Degrade turning back zone in fill"; }
};

/// All ribbons have faded out before they meet: there is nothing to close.
class QORAutoFilletPointedHardZoneConstructor : public QORAutoFilletCornerConstructor {
  QORVUXDeclareMetaClass(QORAutoFilletPointedHardZoneConstructor);

 public:
  using QORAutoFilletCornerConstructor::QORAutoFilletCornerConstructor;
  const char* GetClassDesc() override { return "PointedHardZone"; }

 protected:
  bool Prepare(FilletRequest& ioRequest) override;
  const char* GetDegradeText() const override { return "[!!] Degrade pointed hard zone in fill"; }
};

/// Edges stay sharp between the ribbons: where two of these lead to one vertex, they end in a mitre. At the end of a
/// wall whose top has a fillet of its own there is none, for the ribbons along the wall have met in that fillet.
class QORAutoBaseDegeneratedHardZoneConstructor : public QORAutoFilletCornerConstructor {
  QORVUXDeclareMetaClass(QORAutoBaseDegeneratedHardZoneConstructor);

 public:
  using QORAutoFilletCornerConstructor::QORAutoFilletCornerConstructor;

 protected:
  bool Prepare(FilletRequest& ioRequest) override;
  const char* GetDegradeText() const override { return "[!!] Degrade Degenerated HardZone fillet in FillZone"; }
};

// ------------------------------------------------------------------ their points

/// Finds the ball of a tritangent corner; failing that, the corner is looked at as any other.
class QORAutoFillet3XReconvergerConstructor : public QORAutoBaseConstructor {
  QORVUXDeclareMetaClass(QORAutoFillet3XReconvergerConstructor);

 public:
  explicit QORAutoFillet3XReconvergerConstructor(QORAutoFilletTritangentZoneInit* iInit)
      : QORAutoBaseConstructor(QORVUXCheck(iInit)->GetOracle()), _init(iInit) {
    SetBuildableObject(iInit);
  }
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext, QORPersistentCellsJournal*) override;
  QORAutoBaseConstructor* CreateUnleashedConstructor(QORListPtrQORAutoBaseConstructor& ioFurther) override;

 private:
  /// Where to look from: the middle of what two ribbons have between them, on each face of it.
  std::vector<QORAutoBaseUVContext> CollectCandidateContexts(const QORAutoBaseHardZoneInit::Pair& iPair) const;
  /// The ball against three faces, by the places where it touches them. Empty: there is none.
  std::vector<QORAutoBaseUVContext> ReconvergeSphere(const std::array<const QORAutoBaseUVContext*, 3>& iStarts,
                                                     int iOrientation, double iRadius);
  std::vector<QORAutoBaseUVContext> ComputeContacts();

  QORAutoFilletTritangentZoneInit* _init;
};

/// Where neighbouring ribbons meet on the face that they share: all of them, or it fails.
class QORAutoFilletIntersectionInitConstructor : public QORAutoBaseHardZoneInitConstructor {
  QORVUXDeclareMetaClass(QORAutoFilletIntersectionInitConstructor);

 public:
  explicit QORAutoFilletIntersectionInitConstructor(QORAutoFilletHardZoneInit* iInit)
      : QORAutoBaseHardZoneInitConstructor(QORVUXCheck(iInit)->GetOracle()), _fillet(iInit) {
    SetHardZoneInit(iInit);
  }
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext, QORPersistentCellsJournal*) override;
  QORAutoBaseConstructor* CreateUnleashedConstructor(QORListPtrQORAutoBaseConstructor& ioFurther) override;

 private:
  QORAutoFilletHardZoneInit* _fillet;
};

/// For ribbons of any radii and kinds: whether the balls of neighbours touch their common face in one point.
class QORAutoFilletGeneralized3XInitConstructor : public QORAutoBaseHardZoneInitConstructor {
  QORVUXDeclareMetaClass(QORAutoFilletGeneralized3XInitConstructor);

 public:
  explicit QORAutoFilletGeneralized3XInitConstructor(QORAutoFilletHardZoneInit* iInit)
      : QORAutoBaseHardZoneInitConstructor(QORVUXCheck(iInit)->GetOracle()), _fillet(iInit) {
    SetHardZoneInit(iInit);
  }
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext, QORPersistentCellsJournal*) override;

 private:
  bool ReconvergeTwoFillets(const QORAutoFilletBitangentLinearZoneInit& iOne,
                            const QORAutoFilletBitangentLinearZoneInit& iOther, QORAutoBaseTrack* iBetween) const;

  QORAutoFilletHardZoneInit* _fillet;
};

// ------------------------------------------------------------------ the odd ribbon

/// It goes first, so that the others can run over it.
class QORAutoFilletMultiCvCuttingElementConstructor : public QORAutoBaseConstructor {
  QORVUXDeclareMetaClass(QORAutoFilletMultiCvCuttingElementConstructor);

 public:
  explicit QORAutoFilletMultiCvCuttingElementConstructor(QORAutoFilletMultiConvexityCornerCuttingElement* iCut)
      : QORAutoBaseConstructor(QORVUXCheck(iCut)->GetOracle()), _cut(iCut) {
    SetBuildableObject(iCut);
  }
  void DeclareExpectations() override { SetExpecting(_cut->GetZone()); }
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext, QORPersistentCellsJournal*) override;
  QORAutoBaseConstructor* CreateUnleashedConstructor(QORListPtrQORAutoBaseConstructor& ioFurther) override;

 private:
  QORAutoFilletMultiConvexityCornerCuttingElement* _cut;
};

/// It meets the others as at any corner.
class QORAutoFilletMultiCvFailureCuttingElementConstructor : public QORAutoBaseConstructor {
  QORVUXDeclareMetaClass(QORAutoFilletMultiCvFailureCuttingElementConstructor);

 public:
  explicit QORAutoFilletMultiCvFailureCuttingElementConstructor(QORAutoFilletMultiConvexityCornerCuttingElement* iCut)
      : QORAutoBaseConstructor(QORVUXCheck(iCut)->GetOracle()), _cut(iCut) {
    SetBuildableObject(iCut);
  }
  void DeclareExpectations() override { SetExpecting(_cut->GetOddInit()); }
  void ConstructBuildableObject(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*) override { SetBuilt(); }

 private:
  QORAutoFilletMultiConvexityCornerCuttingElement* _cut;
};
