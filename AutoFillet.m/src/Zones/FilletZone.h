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

  // What is to blame when it could not be built or sewn in, as far as that is known.
  const std::vector<QOREdge*>& GetGuiltyEdges() const { return _guiltyEdges; }
  const std::vector<QORVertex*>& GetOpenCorners() const { return _openCorners; }
  void SetGuilty(const std::vector<QOREdge*>& iEdges, const std::vector<QORVertex*>& iCorners) {
    _guiltyEdges = iEdges, _openCorners = iCorners;
  }
  /// The chains nearest to some of its faces.
  void Blame(const QORListPtrQORPersistentCell& iFaces);

 private:
  QORPersistentBody* _part;
  FilletGroup _group;
  std::string _reason;
  std::vector<QOREdge*> _guiltyEdges;
  std::vector<QORVertex*> _openCorners;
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
