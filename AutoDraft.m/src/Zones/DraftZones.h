#pragma once
// Walls between the line that they hang from and the one that they stand on are linear zones; where these meet sharply
// lies a hard zone (HardZones.h). The kernel inclines the walls: zones tell which of them it gets in one call, and how.
#include <memory>
#include <optional>

#include "AutoBase/CutEngine.h"
#include "AutoBase/ExtractCouple.h"
#include "AutoBase/LinearZone.h"
#include "AutoBase/ZoneCreators.h"
#include "Walls/WallLedger.h"
#include "Zones/SubSubSector.h"
#include "Zones/WallLines.h"

// ------------------------------------------------------------------ between two lines

class QORAutoDraftPolyLineExtractCouple : public QORAutoBasePolyLineExtractCouple {
  QORVUXDeclareMetaClass(QORAutoDraftPolyLineExtractCouple);

 public:
  /// Of the walls some end at several heights: each of their borders stays.
  QORAutoDraftPolyLineExtractCouple(QORTopOracle* iOracle, int iType, const WallSlope& iSlope,
                                    const QORListPtrQORFace& iUneven)
      : QORAutoBasePolyLineExtractCouple(iOracle, iType), _slope(iSlope), _uneven(iUneven) {}
  QORAutoDraftPolyLineExtractCouple* GetAsAutoDraftExtractCouple() override { return this; }
  void OnExtractsSet() override;
  int GetNeutralSide() const { return _neutralSide; }  // that of the line from which the walls hang
  const WallSlope& GetSlope() const { return _slope; }
  QORListPtrQORFace ComputeFaceLists() const;  // its walls
  bool IsUneven(QORFace* iWall) const { return _uneven.Locate(iWall) > 0; }

 private:
  const WallSlope& _slope;
  const QORListPtrQORFace& _uneven;
  int _neutralSide = 0;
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
  const QORListPtrQORFace& GetBorderFaces() const { return _walls; }
  virtual const class QORAutoDraftReflectRibbon* GetAsReflectRibbon() const { return nullptr; }
  virtual const class QORAutoDraftSlaveNeutralRibbon* GetAsSlaveNeutralRibbon() const { return nullptr; }
  virtual const char* GetLineName() const = 0;  // of the one that it hangs from
  /// Its walls turn, unless their line lies at several heights: then new surfaces hang from each piece of it.
  WallLedger::Maker GetMaker() const;

 protected:
  const QORAutoDraftPolyLineExtractCouple& GetCouple() const;

 private:
  QORAutoDraftLinearZone* _zone;
  QORListPtrQORFace _walls;
};

/// Its walls turn about their edge.
class QORAutoDraftNeutralRibbon : public QORAutoDraftRibbon {
 public:
  using QORAutoDraftRibbon::QORAutoDraftRibbon;
  const char* GetLineName() const override { return "a sharp line"; }
};

/// The round goes with its walls when they turn.
class QORAutoDraftReflectRibbon : public QORAutoDraftRibbon {
 public:
  using QORAutoDraftRibbon::QORAutoDraftRibbon;
  const QORAutoDraftReflectRibbon* GetAsReflectRibbon() const override { return this; }
  /// Where such a line ends on a side of a piece: on the border of the wall, or above it, on the edge to the next
  /// ground.
  static std::optional<QORAutoDraftCutRibbon::Place> GetBorderVertexAndTangent(
      const QORAutoDraftHardZoneSubSubSector& iPiece, int iSide, const WallSlope& iSlope,
      const class QORAutoDraftHardZoneConstructor& iCorner);
  const char* GetLineName() const override { return "a round"; }
};

/// Where its walls cannot turn with the others, or would lose a border, they wait for the other half of the mold.
class QORAutoDraftSlaveNeutralRibbon : public QORAutoDraftRibbon {
 public:
  using QORAutoDraftRibbon::QORAutoDraftRibbon;
  const QORAutoDraftSlaveNeutralRibbon* GetAsSlaveNeutralRibbon() const override { return this; }
  /// Whether a round runs out between the two. The wall beside it would take its curved border along if it turned; the
  /// other half can let it hang from that.
  bool WaitsBeside(const QORAutoDraftRibbon& iOther) const;
  const char* GetLineName() const override { return "its lower border, as the lower half of the mold shapes it"; }

 private:
  bool HangsFromRound() const;
};

class QORAutoDraftLinearZone : public QORAutoBaseLinearZone {
  QORVUXDeclareMetaClass(QORAutoDraftLinearZone);

 public:
  QORAutoDraftLinearZone(QORTopOracle* iOracle, const WallSlope& iSlope)
      : QORAutoBaseLinearZone(iOracle), _slope(iSlope) {
    SetSewWithoutShell(true);
  }
  const WallSlope& GetSlope() const { return _slope; }
  const char* GetZoneTypeName() override { return "DraftLinearZone"; }
  QORAutoDraftLinearZone* GetAsDraftLinearZone() override { return this; }
  void CreateConstructor() override;
  QORAutoBaseLinearZoneInit* CreateInit(int iSide) override;
  void SetRibbon(std::unique_ptr<QORAutoDraftRibbon> iRibbon) { _ribbon = std::move(iRibbon); }
  QORAutoDraftRibbon& GetRibbon() const { return *QORVUXCheck(_ribbon.get()); }

 private:
  const WallSlope& _slope;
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

  // On the line from which the zone hangs. Null until it is built.
  QORAutoBasePolyPoint* GetNeutralEnd() const { return _end; }
  const WallPlace* GetPlace() const { return _end ? &QORAutoDraftPolyPointData::PlaceOf(_end) : nullptr; }
  /// From here on the zone's own surface is sound; what lies before it belongs to the corner.
  QORAutoBasePolyPoint* GetLimitingPoint() const { return _limit; }
  int GetInward() const { return _inward; }  // the side of the end on which the zone lies
  void SetLimit(QORAutoBasePolyPoint* iEnd, int iInward, QORAutoBasePolyPoint* iLimit) {
    _end = iEnd, _inward = iInward, _limit = iLimit;
  }

 private:
  QORAutoBasePolyPoint *_end = nullptr, *_limit = nullptr;
  int _inward = 0;
};

/// Finds that limit: it walks from the end towards the middle while the line is too steep.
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
  QORAutoDraftHardZoneCreator(QORTopOracle* iOracle, QORAutoBaseBuildableObjectsInstanciator* iOwner,
                              const WallSlope& iSlope)
      : QORAutoBaseHardZoneCreator(iOracle, iOwner), _slope(iSlope) {}
  void CreateZone(QORAutoBaseSkeletonElement* iElement, QORListPtrQORAutoBaseZone& ioZones,
                  QORListPtrQORAutoBaseTrack& ioTracks, QORListPtrQORAutoBaseBuildableObject& ioObjects) override;

 private:
  const WallSlope& _slope;
};

class QORAutoDraftMultiZoneCreator : public QORAutoBaseMultiZoneCreator {
  QORVUXDeclareMetaClass(QORAutoDraftMultiZoneCreator);

 public:
  QORAutoDraftMultiZoneCreator(QORTopOracle* iOracle, QORAutoBaseBuildableObjectsInstanciator* iOwner,
                               const WallSlope& iSlope);
};
