#pragma once
// Which zones of a fillet the kernel gets in one call.
#include <unordered_set>
#include <vector>

#include "AutoBase/Dressmaker.h"

/// All that hang together anywhere are laid at once, for each call reads the whole part, and a call finds its way round
/// those that fail. Where a fillet runs over a whole wall, it comes first, with those that it meets.
class QORAutoFilletDressmakerStrategist : public QORAutoBaseDressmakerStrategist {
  QORVUXDeclareMetaClass(QORAutoFilletDressmakerStrategist);

 public:
  using QORAutoBaseDressmakerStrategist::QORAutoBaseDressmakerStrategist;
  bool ComputeTrials(QORListPtrQORAutoBaseSewingTrial& ioTrials) override;

  /// Zones that hang together by their tracks.
  struct Group {
    QORListPtrQORAutoBaseZone zones;
    std::unordered_set<QORVertex*> corners = {};
    bool hasWalls = false;
  };

 private:
  std::vector<Group> FindGroups() const;
};
