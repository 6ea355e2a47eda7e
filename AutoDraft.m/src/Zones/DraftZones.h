#pragma once
// Walls between the line that they hang from and the one that they stand on are linear zones; where these meet sharply
// lies a hard zone (HardZones.h). The kernel inclines the walls: zones tell which of them it gets in one call, and how.
#include <optional>

#include "AutoBase/CutEngine.h"
#include "AutoBase/ExtractCouple.h"
#include "AutoBase/LinearZone.h"
#include "AutoBase/ZoneCreators.h"
#include "Walls/WallLedger.h"
#include "Zones/WallLines.h"

// ------------------------------------------------------------------ between two lines

class QORAutoDraftPolyLineExtractCouple : public QORAutoBasePolyLineExtractCouple {
  QORVUXDeclareMetaClass(QORAutoDraftPolyLineExtractCouple);

 public:
  /// Of the walls some end at several heights: each of their borders stays.
  QORAutoDraftPolyLineExtractCouple(QORTopOracle* iOracle, int iType, const QORListPtrQORFace& iUneven)
      : QORAutoBasePolyLineExtractCouple(iOracle, iType), _uneven(iUneven) {}
  QORAutoDraftPolyLineExtractCouple* GetAsAutoDraftExtractCouple() override { return this; }
  QORListPtrQORFace GetWalls() const;
  bool IsUneven(QORFace* iWall) const { return _uneven.Locate(iWall) > 0; }

 private:
  const QORListPtrQORFace& _uneven;
};

/// From a sharp edge.
class QORAutoDraftNeutralPolyLineExtractCouple : public QORAutoDraftPolyLineExtractCouple {
 public:
  using QORAutoDraftPolyLineExtractCouple::QORAutoDraftPolyLineExtractCouple;
  QORAutoBaseLinearZone* CreateLinearZone() override;
};

/// From a round.
class QORAutoDraftReflectPolyLineExtractCouple : public QORAutoDraftPolyLineExtractCouple {
 public:
  using QORAutoDraftPolyLineExtractCouple::QORAutoDraftPolyLineExtractCouple;
  QORAutoBaseLinearZone* CreateLinearZone() override;
};

/// From a lower border: the lower half of the mold shapes the wall, which goes with the others all the same.
class QORAutoDraftSlaveNeutralPolyLineExtractCouple : public QORAutoDraftPolyLineExtractCouple {
 public:
  using QORAutoDraftPolyLineExtractCouple::QORAutoDraftPolyLineExtractCouple;
  QORAutoBaseLinearZone* CreateLinearZone() override;
};

/// What of the part an inclined surface takes the place of.
class QORAutoDraftRibbon : public QORAutoBaseRibbon {
  QORVUXDeclareMetaClass(QORAutoDraftRibbon);

 public:
  explicit QORAutoDraftRibbon(class QORAutoDraftLinearZone* iZone);
  QORAutoDraftRibbon* GetAsDraftRibbon() override { return this; }
  QORAutoBaseLinearZone* GetLinearZone() override;
  /// Finds the walls. False: there are none.
  bool IsValid(QORAutoBaseThreadContext* iContext, QORPersistentCellsJournal* ioJournal) override;
  const QORListPtrQORFace& GetWalls() const { return _walls; }
  virtual bool IsReflect() const { return false; }
  virtual const char* GetLineName() const = 0;  // of the one that it hangs from
  virtual WallLedger::Maker GetMaker() const = 0;

 protected:
  const QORAutoDraftPolyLineExtractCouple& GetCouple() const;

 private:
  QORAutoDraftLinearZone* _zone;
  QORListPtrQORFace _walls;
};

/// Its walls turn about their edge, unless that lies at several heights: then new surfaces hang from each piece of it.
class QORAutoDraftNeutralRibbon : public QORAutoDraftRibbon {
 public:
  using QORAutoDraftRibbon::QORAutoDraftRibbon;
  const char* GetLineName() const override { return "a sharp line"; }
  WallLedger::Maker GetMaker() const override;
};

/// The round goes with its walls when they turn.
class QORAutoDraftReflectRibbon : public QORAutoDraftRibbon {
 public:
  using QORAutoDraftRibbon::QORAutoDraftRibbon;
  bool IsReflect() const override { return true; }
  const char* GetLineName() const override { return "a round"; }
  WallLedger::Maker GetMaker() const override { return WallLedger::Turning; }
};

/// Where its walls cannot turn with the others they wait for the other half of the mold.
class QORAutoDraftSlaveNeutralRibbon : public QORAutoDraftRibbon {
 public:
  using QORAutoDraftRibbon::QORAutoDraftRibbon;
  const char* GetLineName() const override { return "its lower border, as the lower half of the mold shapes it"; }
  WallLedger::Maker GetMaker() const override { return WallLedger::Turning; }
};

class QORAutoDraftLinearZone : public QORAutoBaseLinearZone {
  QORVUXDeclareMetaClass(QORAutoDraftLinearZone);

 public:
  explicit QORAutoDraftLinearZone(QORTopOracle* iOracle) : QORAutoBaseLinearZone(iOracle) { SetSewWithoutShell(true); }
  const char* GetZoneTypeName() override { return "DraftLinearZone"; }
  QORAutoDraftLinearZone* GetAsDraftLinearZone() override { return this; }
  void CreateConstructor() override;
  QORAutoBaseLinearZoneInit* CreateInit(int iSide) override;
  void SetRibbon(std::unique_ptr<QORAutoDraftRibbon> iRibbon) { _ribbon = std::move(iRibbon); }
  QORAutoDraftRibbon& GetRibbon() const { return *QORVUXCheck(_ribbon.get()); }

 private:
  std::unique_ptr<QORAutoDraftRibbon> _ribbon;
};

class QORAutoDraftLinearZoneConstructor : public QORAutoBaseConstructor {
  QORVUXDeclareMetaClass(QORAutoDraftLinearZoneConstructor);

 public:
  explicit QORAutoDraftLinearZoneConstructor(QORAutoDraftLinearZone* iZone)
      : QORAutoBaseConstructor(QORVUXCheck(iZone)->GetOracle()), _zone(iZone) {
    SetBuildableObject(iZone);
  }
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                QORPersistentCellsJournal* ioJournal) override;

 private:
  QORAutoDraftLinearZone* _zone;
};

/// The end of a zone at a corner.
class QORAutoDraftLinearZoneInit : public QORAutoBaseLinearZoneInit {
  QORVUXDeclareMetaClass(QORAutoDraftLinearZoneInit);

 public:
  using QORAutoBaseLinearZoneInit::QORAutoBaseLinearZoneInit;
  QORAutoDraftLinearZoneInit* GetAsDraftLinearZoneInit() override { return this; }
  void CreateConstructor() override;
  /// The last one of the line from which the zone hangs, with the wall that reaches there. Null until it is built.
  const WallPlace* GetPlace() const { return _place ? &*_place : nullptr; }
  void SetPlace(const WallPlace& iPlace) { _place = iPlace; }

 private:
  std::optional<WallPlace> _place;
};

/// Finds that place.
class QORAutoDraftLinearZoneInitConstructor : public QORAutoBaseLinearZoneInitConstructor {
  QORVUXDeclareMetaClass(QORAutoDraftLinearZoneInitConstructor);

 public:
  using QORAutoBaseLinearZoneInitConstructor::QORAutoBaseLinearZoneInitConstructor;
  void ConstructBuildableObject(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*) override;
};

// ------------------------------------------------------------------ which zones there are

class QORAutoDraftLinearZoneCreator : public QORAutoBaseLinearZoneCreator {
  QORVUXDeclareMetaClass(QORAutoDraftLinearZoneCreator);

 public:
  using QORAutoBaseLinearZoneCreator::QORAutoBaseLinearZoneCreator;
  void CreateZoneConstructor(QORAutoBaseLinearZone* ioZone) override { ioZone->CreateConstructor(); }
};

class QORAutoDraftHardZoneCreator : public QORAutoBaseHardZoneCreator {
  QORVUXDeclareMetaClass(QORAutoDraftHardZoneCreator);

 public:
  /// The pulling direction, and the sine of the angle.
  QORAutoDraftHardZoneCreator(QORTopOracle* iOracle, QORAutoBaseBuildableObjectsInstanciator* iOwner,
                              const QORMathDirection& iPulling, double iSine)
      : QORAutoBaseHardZoneCreator(iOracle, iOwner), _pulling(iPulling), _sine(iSine) {}
  void CreateZone(QORAutoBaseSkeletonElement* iElement, QORListPtrQORAutoBaseZone& ioZones,
                  QORListPtrQORAutoBaseTrack& ioTracks, QORListPtrQORAutoBaseBuildableObject& ioObjects) override;

 private:
  const QORMathDirection _pulling;
  const double _sine;
};

class QORAutoDraftMultiZoneCreator : public QORAutoBaseMultiZoneCreator {
  QORVUXDeclareMetaClass(QORAutoDraftMultiZoneCreator);

 public:
  QORAutoDraftMultiZoneCreator(QORTopOracle* iOracle, QORAutoBaseBuildableObjectsInstanciator* iOwner,
                               const QORMathDirection& iPulling, double iSine);
};
