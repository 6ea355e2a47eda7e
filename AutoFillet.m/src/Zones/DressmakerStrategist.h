#pragma once
// Which zones of a fillet the kernel gets in one call.
#include <unordered_set>
#include <vector>

#include "AutoBase/Dressmaker.h"

/// Zones that are laid together.
class QORAutoFilletTrial : public QORAutoBaseSewingTrial {
 public:
  QORAutoFilletTrial(QORTopOracle* iOracle, const QORListPtrQORAutoBaseZone& iZones, bool iMayCompromise);
  /// Where they cannot all be laid with their radii, the most of it counts. Else all or nothing.
  bool MayCompromise() const { return _mayCompromise; }
  bool IsSameAs(const QORAutoBaseSewingTrial& iOther) const override;

 private:
  bool _mayCompromise;
};

/// At first all that hang together anywhere are laid at once, for each call reads the whole part. Zones that fail drop
/// out with all that hang together with them, and come again once the others are laid; in the end each group comes by
/// itself.
class QORAutoFilletDressmakerStrategist : public QORAutoBaseDressmakerStrategist {
  QORVUXDeclareMetaClass(QORAutoFilletDressmakerStrategist);

 public:
  using QORAutoBaseDressmakerStrategist::QORAutoBaseDressmakerStrategist;
  void OnTrialFailed(QORAutoBaseSewingTrial* iTrial, const QORListPtrQORPersistentCell& iCells) override;
  bool ComputeTrials(QORListPtrQORAutoBaseSewingTrial& ioTrials) override;

  /// Zones that hang together by their tracks.
  struct Group {
    QORListPtrQORAutoBaseZone zones;
    std::unordered_set<QORVertex*> corners = {};
    bool hasWalls = false;
  };

 private:
  std::vector<Group> FindGroups(const QORListPtrQORAutoBaseZone* iWithout) const;

  QORListPtrQORAutoBaseZone _toReconsider;
  bool _isLast = false;  // pass
};
