#pragma once
// The run drafts the side of the part that the pulling direction points to: all of it, or what lies above the parting.
// Each wall turns in its place; chains of walls for which that fails are drafted as zones, which may change how faces
// meet. Both sides are joined again at the end. Why a wall stayed upright stands in the ledger, see Walls/WallLedger.h.
#include <memory>
#include <string>
#include <vector>

#include "DraftSettings.h"
#include "QORTopAutoDraft.h"

class Bodies;
class QORAutoDraftShell;
struct DraftedPart;
struct DraftedSide;
struct MoldHalves;

class QORTopAutoDraftImpl : public QORExtTopOperator {
  QORVUXDeclarePool(QORTopAutoDraftImpl);

 public:
  QORTopAutoDraftImpl(QORGeoFactory* iFactory, const QORTopData& iData, const DraftSettings& iSettings);
  ~QORTopAutoDraftImpl() override;

  DraftSettings settings;
  QORListPtrQORAutoBaseScan previewScans;  // owned
  bool attachesCheckData = false;          // for the test harness

  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void Describe(QORRecordFields& ioFields);
  void Dump(QORVUXOutput& ioOut) override;
  int CheckOutput(QORVUXOutput& ioOut) override;
  // Beside a recorded run.
  bool CompareSharpEdgeCounts(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut);
  bool CompareCheckData(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut);

 private:
  void CheckInputs() const;
  void CheckKeepFaces(const QORListPtrQORFace& iKept, const QORAutoDraftShell& iFaces,
                      const QORVUXJournalList& iJournal) const;
  bool ShowsBothSides() const { return settings.bothSides && settings.parting; }
  std::unique_ptr<DraftedPart> Prepare();
  DraftedSide DraftSide(const DraftSettings& iSettings, const MoldHalves& iHalves, const QORTopData& iData,
                        Bodies& ioBodies, QORVUXProgressBar& ioProgress);
  void Preview(DraftedPart& ioPart);
  void Finish(DraftedPart& ioPart);
  QORBody* CloseResult(const std::vector<QORBody*>& iPieces, const QORTopData& iData, Bodies& ioBodies);
  void WarnConicalFacesRemain(const QORListPtrQORFace& iCorners);
  /// What has come out where it was drafted, and what was asked for there.
  struct Outcome {
    const DraftSettings& settings;
    QORBody* body;
  };
  int ReportUncreatedDrafts(const DraftedSide& iSide, const Outcome& iMade, QORBody* iResult,
                            QORVUXJournalList& ioJournal);
  void ReportUndraftedFaces(const QORListPtrQORFace& iLeft, const std::string& iWhy,
                            const QORListPtrQORFace& iInTheWay);
  void ForgetParting(QORVUXJournalList& ioJournal, const MoldHalves& iHalves) const;
  void WarnOfMovedLines(const QORListPtrQORFace& iFromBelow, const Outcome& iMade, QORVUXJournalList& ioJournal);
  struct FaceCounts {
    int inclined = 0, left = 0, corners = 0;
  };
  void TellCheckData(const FaceCounts& iCounts);

  std::unique_ptr<DraftedPart> _previewed;  // for the run after a preview
};
