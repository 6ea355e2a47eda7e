#pragma once
#include <memory>
#include <span>
#include <vector>

#include "ParallelSteps.h"
#include "QORTopAutoParallel.h"
#include "Topology/RecordFields.h"

/// A record holds one result: all parallels in one body.
class QORExtTopAutoParallel : public QORExtTopMultiResult {
 public:
  using QORExtTopMultiResult::QORExtTopMultiResult;
  ~QORExtTopAutoParallel() override;
  void WriteTopOutput(QORVUXStream& ioStream) override;
  unsigned char ValidateTopOutput(QORTopCheckJournal* iReference, QORVUXOutput& ioOut) override;

 private:
  void Merge();
  QORWatched<QORBody> _merged;
};

/// What a record tells of a run besides its bodies.
struct ParallelRequest {
  QORDistanceTool* distance = nullptr;
  QORRawColldouble offsets = {};
  QORListPtrQORAutoParallelFallback specs = {};
  std::unique_ptr<QORDistanceTool> ownDistance = {};  // of a record
  std::vector<QORAutoParallelFallback> ownSpecs = {};

  void SetSpecs(short iCount, const QORAutoParallelFallback* iSpecs);  // copies; a second call only empties the list
  void Describe(QORRecordFields& ioFields);
};

/// What a run of parallels is asked for, in words. `iOtherKind`: what is said of kinds of replacements that are neither
/// 0 nor 1.
void DumpParallelRequest(QORVUXOutput& ioOut, const ParallelRequest& iRequest, QORBody* iSupport, QORBody* iGuide,
                         const char* iOtherKind);
/// What has come of it: the tag and the journal of each body.
void DumpParallels(QORVUXOutput& ioOut, std::span<QORBody* const> iBodies,
                   std::span<QORVUXJournalList* const> iJournals);
void DumpParallelCounts(QORVUXOutput& ioOut, const QORDistanceTool& iDistance, const QORRawCollint& iProjected);

class QORTopAutoParallelImpl : public QORTopAutoParallel {
  QORVUXDeclareMetaClass(QORTopAutoParallelImpl);
  QORDeclareRecord();

 public:
  QORTopAutoParallelImpl(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSupport, QORBody* iGuide,
                         QORDistanceTool* iDistance, const QORVar<QORIVUXDistanceTool>& iShared = nullptr);
  ~QORTopAutoParallelImpl() override;

  void SetConstantOffset(double iOffset, int iCount) override;
  void SetReserved(int) override {}
  void SetListOfOffsets(const QORRawColldouble& iOffsets) override;
  void SetListOfSpecs(short iCount, const QORAutoParallelFallback* iSpecs) override {
    _request.SetSpecs(iCount, iSpecs);
  }
  void SetListOfSpecs(const QORListPtrQORAutoParallelFallback& iSpecs) override { _request.specs = iSpecs; }
  void SetSpareOption(const short&) override {}
  void SetCurveResultOff() override { _makesCurves = false; }
  void SetNoReplayRecording() override { _isRecorded = false; }
  void GetListOfProjectedParallels(QORRawCollint& oRanks) const override { oRanks = _projected; }
  void SetLawOwnership() override { _ownsLaw = true; }
  void GetListOfDistances(QORRawColldouble& oDistances) const override;

  int RunOperator() override;
  using QORTopAutoParallel::GetResult;
  QORBody* GetResult(QORVUXJournalList* ioJournal) override;
  void Dump(QORVUXOutput& ioOut) override;
  using QORTopAutoParallel::DumpOutput;
  void DumpOutput(QORVUXOutput& ioOut) override;
  unsigned char ValidateTopOutput(QORTopCheckJournal* iReference, QORVUXOutput& ioOut) override;

 private:
  ParallelPlace Place();
  ParallelForm GetForm() const;
  void FillGaps(const ParallelPlace& iPlace, const ParallelPlan& iPlan, std::vector<ParallelResult>& ioResults);
  void WarnOfMissing(const std::vector<ParallelResult>& iResults);
  void CheckSigns(const QORRawColldouble& iOffsets);
  void Record(QORBody* iAll, QORVUXJournalList* iJournal);

  QORBody *_support, *_guide;
  QORVar<QORIVUXDistanceTool> _shared;  // keeps the tool, null when that is the caller's
  ParallelRequest _request;
  bool _makesCurves = true, _ownsLaw = false, _isRecorded = true;

  QORRawCollint _projected;
  QORListPtrQOREdge _hole;  // that cut a parallel
};
