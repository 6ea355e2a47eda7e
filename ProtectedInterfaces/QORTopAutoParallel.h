#pragma once
#include "Base/MessageTable.h"
#include "Operators/Parallel.h"
#include "Topology/RecordFields.h"

inline const QORMessageKey QORParallelNullInput("TopOpInNull", "A body or the data of the operation is missing.");
inline const QORMessageKey QORParallelGuideOffSupport("TopOpInNotLyingOn", "The guide does not lie on the support.");
inline const QORMessageKey QORParallelCutByHole("TopOpInAutoParallelOperatorResult_ERR_9185",
                                                "A hole of the support cuts this parallel in its middle.");
inline const QORMessageKey QORParallelSeveralGuides("TopOpInAutoParallelSeveralGuides",
                                                    "Only the first of these guides has parallels.");
inline const QORMessageKey QORParallelPartOfGuide("TopOpInAutoParallelPartOfGuide",
                                                  "Only the part of the guide that lies on the support has parallels.");
inline const QORMessageKey QORParallelMissing("TopOpInAutoParallelMissing",
                                              "No place of the support lies at this distance from the guide.");

/// Parallels of a wire on a shell, at many distances at once.
///
///   const std::unique_ptr<QORDistanceTool> side(QORCreateTopGeodesicDistanceTool(factory, data, 1, nullptr));
///   const std::unique_ptr<QORTopAutoParallel> parallels(
///       QORCreateTopAutoParallel(factory, data, skin, guide, side.get()));
///   parallels->SetConstantOffset(5, 10);
///   parallels->Run();
///   for (parallels->BeginningResult(); parallels->NextResult();) use(parallels->GetResult(&journal));
///
/// Each offset is measured from the parallel before it, the first one from the guide: positive ones on the side of the
/// distance tool. A parallel lies on the faces, one edge on each, and ends where it leaves the support. It never runs
/// back on itself. The results come in the order of the offsets; where there is no parallel the body is null, and a
/// warning tells why. A hole that cuts the parallel of an open guide ends the row on that side: to ask for such a
/// result with a journal raises an error that shows the hole.
class QORExport QORTopAutoParallel : public QORTopMultiResult {
  QORVUXDeclareMetaClass(QORTopAutoParallel);

 public:
  using QORTopMultiResult::QORTopMultiResult;

  // Before the run.
  virtual void SetConstantOffset(double iOffset, int iCount) = 0;  // 0 times: one at the guide itself
  virtual void SetReserved(int) = 0;                               // without effect
  virtual void SetListOfOffsets(const QORRawColldouble& iOffsets) = 0;
  /// What to try, in this order, where there is no parallel. Copies are kept; a second call only empties the list.
  virtual void SetListOfSpecs(short iCount, const QORAutoParallelFallback* iSpecs) = 0;
  virtual void SetListOfSpecs(const QORListPtrQORAutoParallelFallback& iSpecs) = 0;  // they stay the caller's
  virtual void SetSpareOption(const short&) = 0;                                     // without effect
  virtual void SetCurveResultOff() = 0;                                              // no curves are made
  /// Where runs are recorded and all parallels come in one body, a record of that body is made besides: not any more.
  virtual void SetNoReplayRecording() = 0;

  /// Ranks of those that could not be laid on the faces and were thrown onto them instead.
  virtual void GetListOfProjectedParallels(QORRawCollint& oRanks) const = 0;
  virtual void SetLawOwnership() = 0;  // the law of the distance tool goes with the operator
  virtual void GetListOfDistances(QORRawColldouble& oDistances) const = 0;  // of each parallel from the guide
};

/// A null raises "TopOpInNull". The tool stays the caller's and must outlive the operator.
QORExport QORTopAutoParallel* QORCreateTopAutoParallel(QORGeoFactory* iFactory, const QORTopData& iData,
                                                       QORBody* iSupport, QORBody* iGuide, QORDistanceTool* iDistance);
/// The operator keeps a reference to the tool.
QORExport QORTopAutoParallel* QORCreateTopAutoParallel(QORGeoFactory* iFactory, const QORTopData& iData,
                                                       QORBody* iSupport, QORBody* iGuide,
                                                       QORIVUXDistanceTool* iDistance);

/// A run of parallels with all of them in one body: for those who keep or compare results.
class QORExport QORTopAutoParallelVUXReplay : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopAutoParallelVUXReplay);
  QORDeclareRecord();

 public:
  /// Owns the tool. With a result its run only hands that on, with its journal.
  QORTopAutoParallelVUXReplay(QORGeoFactory* iFactory, const QORTopData& iData, QORDistanceTool* iDistance,
                              QORBody* iSupport, QORBody* iGuide, const QORRawColldouble& iOffsets,
                              QORBody* iResult = 0, QORVUXJournalList* iJournal = 0);
  ~QORTopAutoParallelVUXReplay() override;
  void SetListOfSpecs(short iCount, const QORAutoParallelFallback* iSpecs);
  void SetListOfSpecs(const QORListPtrQORAutoParallelFallback& iSpecs);
  int RunOperator() override;
  unsigned char ValidateTopOutput(QORTopCheckJournal* iReference, QORVUXOutput& ioOut) override;
  void Dump(QORVUXOutput& ioOut) override;
  using QORTopOperator::DumpOutput;
  void DumpOutput(QORVUXOutput& ioOut) override;

 private:
  QORBody *_support, *_guide, *_known;
  QORVUXJournalList* _journal;
  QORRawCollint _projected;
  std::unique_ptr<struct ParallelRequest> _request;
};
