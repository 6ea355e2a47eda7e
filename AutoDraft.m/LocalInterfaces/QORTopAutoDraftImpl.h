#pragma once
// The run drafts the side of the part that the pulling direction points to: all of it, or what lies above the parting.
// Each wall turns in its place; chains of walls for which that fails are drafted as zones, which may change how faces
// meet. Both sides are joined again at the end. Why a wall stayed upright stands in the ledger, see Walls/WallLedger.h.
#include "DraftTool.h"
#include "QORTopAutoDraft.h"

class Bodies;
class QORAutoDraftShell;
struct DraftedSide;
struct MoldHalves;

class QORTopAutoDraftImpl : public QORExtTopOperator {
  QORVUXDeclarePool(QORTopAutoDraftImpl);

 public:
  QORTopAutoDraftImpl(QORGeoFactory* iFactory, const QORTopData& iData, const QORAutoDraftTool& iSettings)
      : QORExtTopOperator(iFactory, iData), settings(iSettings) {}
  ~QORTopAutoDraftImpl() override;

  QORAutoDraftTool settings;
  QORListPtrQORAutoBaseScan previewScans;  // owned
  bool attachesCheckData = false;          // for the test harness

  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void Describe(QORRecordFields& ioFields);
  void Dump(QORVUXOutput& ioOut) override;
  int CheckOutput(QORVUXOutput& ioOut) override;

 private:
  void CheckInputs() const;
  void CheckKeepFaces(const QORListPtrQORFace& iKept, const QORAutoDraftShell& iFaces) const;
  DraftedSide DraftSide(const QORAutoDraftTool& iSettings, QORBody* iHalf, const QORTopData& iData, Bodies& ioBodies,
                        QORVUXProgressBar& ioProgress);
  bool ShowsBothSides() const { return settings.bothSides && settings.parting; }
  void Preview(const MoldHalves& iHalves, const QORTopData& iData, Bodies& ioBodies);
  void ForgetParting(QORVUXJournalList& ioJournal, const MoldHalves& iHalves) const;
  struct FaceCounts {
    int inclined = 0, left = 0, corners = 0;
  };
  void TellCheckData(const FaceCounts& iCounts);
};
