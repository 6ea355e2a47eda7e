#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "QORTopAutoParallelImpl.h"
#include "Topology/Places.h"

QORVUXImplementMetaClass(QORTopAutoParallelVUXReplay, QORTopOperator);

QORTopAutoParallelVUXReplay::QORTopAutoParallelVUXReplay(QORGeoFactory* iFactory, const QORTopData& iData,
                                                         QORDistanceTool* iDistance, QORBody* iSupport, QORBody* iGuide,
                                                         const QORRawColldouble& iOffsets, QORBody* iResult,
                                                         QORVUXJournalList* iJournal)
    : QORTopOperator(iFactory, iData),
      _support(iSupport),
      _guide(iGuide),
      _known(iResult),
      _journal(iJournal),
      _request(new ParallelRequest{iDistance, iOffsets}) {
  _request->ownDistance.reset(iDistance);
  AddInputBody(iGuide, QORTopMainInput);
  AddInputBody(iSupport, QORTopOtherInput);
}

QORTopAutoParallelVUXReplay::~QORTopAutoParallelVUXReplay() = default;

void QORTopAutoParallelVUXReplay::SetListOfSpecs(short iCount, const QORAutoParallelFallback* iSpecs) {
  _request->SetSpecs(iCount, iSpecs);
}

void QORTopAutoParallelVUXReplay::SetListOfSpecs(const QORListPtrQORAutoParallelFallback& iSpecs) {
  _request->specs = iSpecs;
}

void QORTopAutoParallelVUXReplay::Describe(QORRecordFields& ioFields) { _request->Describe(ioFields); }

QORImplementRecord(QORTopAutoParallelVUXReplay, QORTopAutoParallelVUXReplay, .version = 1) {
  return new QORTopAutoParallelVUXReplay(iFactory, iData, nullptr, iInputs.Other(1), iInputs.Body(1), {});
}

int QORTopAutoParallelVUXReplay::RunOperator() {
  if (_known) {
    SetResult(_known);
    if (_journal && GetJournal()) _journal->Duplicate(GetJournal());
    return 0;
  }
  const QORTopData data(GetSoftwareConfiguration(), nullptr);
  const std::unique_ptr<QORTopAutoParallel> parallels(
      QORCreateTopAutoParallel(GetFactory(), data, _support, _guide, _request->distance));
  parallels->SetListOfOffsets(_request->offsets);
  parallels->SetListOfSpecs(_request->specs);
  parallels->SetNoReplayRecording();
  parallels->Run();
  parallels->GetListOfProjectedParallels(_projected);
  QORPassOnWarnings(*parallels, *this);
  std::vector<ParallelResult> results;
  for (parallels->BeginningResult(); parallels->NextResult();) {
    ParallelResult& result = results.emplace_back();
    result.journal = std::make_unique<QORVUXJournalList>(GetSoftwareConfiguration());
    result.body = static_cast<QORTopMultiResult&>(*parallels).QORTopMultiResult::GetResult(result.journal.get());
  }
  results = MergeResults({GetFactory(), data, _support, _guide, _request->distance}, std::move(results));
  SetResult(results[0].body);
  if (GetJournal()) results[0].journal->Duplicate(GetJournal());
  return 0;
}

unsigned char QORTopAutoParallelVUXReplay::ValidateTopOutput(QORTopCheckJournal* iReference, QORVUXOutput& ioOut) {
  QORVUXCheck(iReference);
  if (_request->distance) DumpParallelCounts(ioOut, *_request->distance, _projected);
  return QORTopOperator::ValidateTopOutput(iReference, ioOut);
}

void QORTopAutoParallelVUXReplay::Dump(QORVUXOutput& ioOut) {
  ioOut << "Operator QORTopAutoParallelVUXReplay\n";
  QORTopOperator::Dump(ioOut);
  DumpParallelRequest(ioOut, *_request, _support, _guide, "Unknown Type ");
}

void QORTopAutoParallelVUXReplay::DumpOutput(QORVUXOutput& ioOut) {
  QORBody* const result = GetResult();
  QORVUXJournalList* const journal = _journal ? _journal : GetJournal();
  DumpParallels(ioOut, {&result, 1}, {&journal, 1});
}
