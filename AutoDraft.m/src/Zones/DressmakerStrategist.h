#pragma once
// Which zones of a draft the kernel gets in one call.
#include "AutoBase/Dressmaker.h"

class QORAutoDraftContext;

/// At first all walls at once, since each call reads the whole part. Those that stay come again, with all that they
/// meet in corners: the largest groups first, while the budget lasts.
class QORAutoDraftDressmakerStrategist : public QORAutoBaseDressmakerStrategist {
  QORVUXDeclareMetaClass(QORAutoDraftDressmakerStrategist);

 public:
  QORAutoDraftDressmakerStrategist(QORTopOracle* iOracle, const QORAutoDraftContext& iContext)
      : QORAutoBaseDressmakerStrategist(iOracle), _context(iContext) {}
  bool ComputeTrials(QORListPtrQORAutoBaseSewingTrial& ioTrials) override;

 private:
  const QORAutoDraftContext& _context;
};
