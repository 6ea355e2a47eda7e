#pragma once
// Over the top of a wall without room for two fillets there is one: its ball touches the top and both sides of the
// wall, and its radius follows from that.
#include "Zones/LinearZones.h"

class QORAutoFilletTritangentFilletLinearZoneConstructor : public QORAutoBaseLinearZoneConstructor2 {
  QORVUXDeclareMetaClass(QORAutoFilletTritangentFilletLinearZoneConstructor);

 public:
  QORAutoFilletTritangentFilletLinearZoneConstructor(QORTopOracle* iOracle, QORPersistentBody* iPart)
      : QORAutoBaseLinearZoneConstructor2(iOracle), _part(iPart) {}
  /// By which the tops are known: they are linked with both sides.
  void SetSupportConnexion(QORAutoBasePolyLineSupportConnexion* iLinks) { _links = iLinks; }
  bool PrepareRibbon(QORAutoBaseThreadContext* iContext, QORPersistentCellsJournal* ioJournal) override;
  /// Two fillets side by side.
  QORAutoBaseConstructor* CreateUnleashedConstructor(QORListPtrQORAutoBaseConstructor& ioFurther) override;
  const char* GetClassDesc() override { return "Tritangent fillet"; }
  int GetShellDisplayIndex() override { return 3; }
  void GetShellColour(QORAutoBaseColor& oColour) override { oColour = QORAutoBaseColor(15, 15, 15); }

 protected:
  /// Whether the ball may lie against these tops.
  virtual bool IsTop(QORAutoBasePolyLineSupport* iSupport) const;
  QORAutoFilletLinearZone& GetFilletZone() const { return static_cast<QORAutoFilletLinearZone&>(*GetLinearZone()); }

 private:
  QORPersistentBody* _part;
  QORAutoBasePolyLineSupportConnexion* _links = nullptr;
};

/// The newer one: the top is the only support across both frontiers, and corners at its ends are left to it.
class QORAutoFilletTritangentFilletLinearZoneConstructor3 : public QORAutoFilletTritangentFilletLinearZoneConstructor {
  QORVUXDeclareMetaClass(QORAutoFilletTritangentFilletLinearZoneConstructor3);

 public:
  using QORAutoFilletTritangentFilletLinearZoneConstructor::QORAutoFilletTritangentFilletLinearZoneConstructor;
  void DeclareExpectations() override;
  void GetShellColour(QORAutoBaseColor& oColour) override { oColour = QORAutoBaseColor(10, 15, 10); }

 protected:
  bool IsTop(QORAutoBasePolyLineSupport* iSupport) const override;

 private:
  QORListPtrQORAutoBaseZone GetOtherFilletsAtEnd(int iEnd) const;
};
