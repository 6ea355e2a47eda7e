#pragma once
// Layers over a skin: the place to begin reading.
//
// Each layer is the part of the skin that carries it, moved by the height of the plies beneath. Layers are made one by
// one, each from the skin, and compared at the end: so one that has no room costs none of the others. The steps of a
// run, in their order:
//
//   Laminate            Layers/Laminate.h           what the records say: which plies lie where, how high a layer is
//   FindNeighbours      Layers/Laminate.h           where it ends at bends: what is in its way there, or goes on in it
//   ZoneBorders         Layers/Steps.h              where it stops running down beside the end of a ply
//   Making              Layers/LayerMaker.cpp       one layer: cut where zones end, moved, checked for tears and room.
//                                                   Ways to move it are tried from the quickest to the last one
//   QORMultiProcRunner  Layers/MultiProcRunner.h    several layers at a time
//   Clearance           Layers/Clearance.h          of layers that run through each other the one at fault goes
//   FindFaults          QORMultiLayerOffsetImpl.cpp cracks, and faces that have vanished
//
// Beside slight bends layers run down over a zone. Where some are refused so, all are made once more with a crease
// there, and the attempt with more layers counts.
//
// Two more operators answer for the same laminate, for those who deform layers themselves: the topology builder tells
// where the borders of faces lie in each layer (Topo/OffsetPositions.cpp, steps in QORMultiLayerTopoBuilderImpl.cpp),
// the transition zones what lies in the strip beside the end of a ply (Zones/QORMultiLayerTransitionZoneData.h). How
// good layers are is the matter of Checks; Records holds what callers hand in and get. QORMultipleSkinOffset.m morphs
// layers face by face (QORTopPolyMorphingImpl.h) and offsets many skins in one shell.
#include <memory>
#include <string>
#include <vector>

#include "MultiLayer/KQIResult.h"
#include "Persistence/PersistentOperator.h"
#include "QORMLORecords.h"

class QORMLOInteractiveDebugData;
class QORMLOPolyMorphingInput;
class QORMultiLayerOffsetOpe;
class QORRecordFields;

namespace layers {
struct Layer;
class Laminate;
}  // namespace layers

/// The run of a multi-layer offset: what its records say, then layer by layer.
class QORMultiLayerOffsetImpl : public QORPersistentExtTopMultiResult {
  QORVUXDeclarePool(QORMultiLayerOffsetImpl);

 public:
  using QORPersistentExtTopMultiResult::QORPersistentExtTopMultiResult;
  ~QORMultiLayerOffsetImpl() override;

  bool BeforeRun(int iFirst, int iSecond) override;
  bool JustBeforeRunPersistentOperator() override;
  int RunPersistentOperator() override;
  long GetResultByLayerID(int iLayerID, QORBody*& oBody, QORVUXJournalList*& oJournal, QORError*& oError,
                          QORTopOpInError*& oWarning);

  void Describe(QORRecordFields& ioFields);
  void PrepareReplay(QORMultiLayerOffsetOpe* iOperator);  // once the record is read
  void Dump(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXOutput& ioOut) override;
  void DumpReferenceOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut);
  void WriteOutput(QORVUXStream& ioStream) override;
  unsigned char ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;
  unsigned char ValidateTopOutput(QORTopCheckJournal* iReference, QORVUXOutput& ioOut) override;

  std::vector<QORMLOFaceLayeringInfo> faces;
  std::vector<QORMLOLayerInfoForMLR> layers;
  std::vector<QORMLOLayerConnection> connections;
  double zoneLength = -1;  // below 0: the preset

 protected:
  void ForgetResults() override;

 private:
  struct Result {
    int id;
    QORBody* body;
    QORVUXJournalList* journal;  // counted
    std::unique_ptr<QORError> error;
    std::unique_ptr<QORTopOpInError> warning;
    std::vector<QORMLOKQICrack> cracks;
  };

  void WarnOfIdleRecords();
  void WarnOfLayersJoinedOverThird(const layers::Laminate& iLaminate);
  std::vector<QORMLOLayerInfoForMLR> GetLayersToMove() const;
  bool StepProgress(int iCheckpoint, const char* iMessage = nullptr, double iIncrement = 1);
  struct Attempt;
  bool MorphLayers(Attempt& ioAttempt, const Attempt* iBefore = nullptr);  // false: the caller has interrupted
  void AddLayerResults(Attempt& ioAttempt);
  /// Figures for a campaign go to the store of the run, or without one to that of the process.
  void AddLayerResult(const QORMLOLayerInfoForMLR& iLayer, const QORMLOPolyMorphingInput& iInput, layers::Layer iMade,
                      QORMLOInteractiveDebugData* ioOwn);
  void FindFaults(const QORMLOPolyMorphingInput& iInput, Result& ioResult) const;
  QORListPtrQORCell FindCracks(const QORMLOPolyMorphingInput& iInput, Result& ioResult) const;
  void LeaveCracks(const QORMLOPolyMorphingInput& iInput, const Result& iResult, const QORUnicodeString& iName) const;
  QORListPtrQORCell FindVanished(const QORMLOPolyMorphingInput& iInput, const Result& iResult) const;
  void ClearLayerResults();
  void JoinResults();
  const Result* FindResult(int iLayerID) const;

  // Layers of an earlier run, marked with what they were made of.
  bool TakeEarlierLayer(int iLayerID, const std::string& iSignature, layers::Layer& oLayer) const;
  void PutFastRunAttribute(const Result& iResult, const std::string& iSignature) const;
  void TellCampaign(const QORMLOLayerInfoForMLR& iLayer, const layers::Layer& iMade, int iCracks,
                    QORMLOInteractiveDebugData* ioOwn) const;

  // How good the layers are. Null when they could not be checked.
  const QORMLOKQIResult* GetQualityResult();
  void LeaveOutCommonBorders(QORMLOKQIResult& ioQuality) const;
  QORUnicodeString BuildQualityText() const;  // as older records hold it
  void MeasureDeviationFrom(QORBody* iRecorded);
  void ReadReferenceOutput(QORVUXStream& ioStream);

  // A run on some faces only, to look for a fault.
  void IsolateIssue();
  void ReadIsolationFaces(QORFaceHashTable& ioFaces) const;
  void WriteIssueIsolationFiles(const QORMLOKQIResult& iQuality) const;

  std::vector<Result> _results;
  double _progress = 0;
  bool _isOutputRead = false;
  std::unique_ptr<QORMLOKQIResult> _quality, _referenceQuality;
  QORUnicodeString _referenceQualityText;
};
