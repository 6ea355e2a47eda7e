#pragma once
// Which zones of a fillet go into the part together.
#include <unordered_set>
#include <vector>

#include "AutoBase/Dressmaker.h"

/// All that hang together anywhere are laid at once, for each call reads the whole part, and a call finds its way round
/// those that fail. Where a fillet runs over a whole wall, it comes first, with those that it meets.
///
/// Blends are sewn instead, group by group; the next passes leave out the zones at which a sewing has failed.
class QORAutoFilletDressmakerStrategist : public QORAutoBaseDressmakerStrategist {
  QORVUXDeclareMetaClass(QORAutoFilletDressmakerStrategist);

 public:
  QORAutoFilletDressmakerStrategist(QORTopOracle* iOracle, bool iSews)
      : QORAutoBaseDressmakerStrategist(iOracle), _sews(iSews) {}
  void OnTrialFailed(QORAutoBaseSewingTrial* iTrial, const QORListPtrQORPersistentCell& iCells) override;
  bool ComputeTrials(QORListPtrQORAutoBaseSewingTrial& ioTrials) override;

  /// Zones that hang together by their tracks.
  struct Group {
    QORListPtrQORAutoBaseZone zones;
    std::unordered_set<QORVertex*> corners = {};
    bool hasWalls = false;
  };

 private:
  std::vector<Group> FindGroups() const;
  bool RunPassAlgorithm(QORListPtrQORAutoBaseSewingTrial& ioTrials);

  const bool _sews;
  QORListPtrQORAutoBaseZone _toReconsider;
};
