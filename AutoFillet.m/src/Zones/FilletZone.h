#pragma once
#include "AutoBase/HardZone.h"
#include "Ground/FilletPlan.h"

/// A group of fillets as one zone of the engine: it is built as one skin and sewn in one go.
class QORAutoFilletGroupZone : public QORAutoBaseHardZone {
  QORVUXDeclareMetaClass(QORAutoFilletGroupZone);

 public:
  QORAutoFilletGroupZone(QORTopOracle* iOracle, QORPersistentBody* iPart, const FilletGroup& iGroup);
  const char* GetZoneTypeName() override { return "FilletGroup"; }
  double GetBuildCostEstimation() override;
  void CreateConstructor() override;

  const FilletGroup& GetGroup() const { return _group; }
  QORPersistentBody* GetPart() const { return _part; }
  const std::string& GetReason() const { return _reason; }  // why it could not be built; empty when it was
  void SetReason(const std::string& iReason) { _reason = iReason; }

 private:
  QORPersistentBody* _part;
  FilletGroup _group;
  std::string _reason;
};

class QORAutoFilletGroupConstructor : public QORAutoBaseConstructor {
  QORVUXDeclareMetaClass(QORAutoFilletGroupConstructor);

 public:
  QORAutoFilletGroupConstructor(QORTopOracle* iOracle, QORAutoFilletGroupZone* iZone)
      : QORAutoBaseConstructor(iOracle), _zone(iZone) {
    SetBuildableObject(iZone);
  }
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                QORPersistentCellsJournal* ioJournal) override;

 private:
  QORAutoFilletGroupZone* _zone;
};
