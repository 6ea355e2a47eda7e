#include "QORTopAutoParallelImpl.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <optional>

#include "AutoParallel/AutoParallelEnv.h"
#include "Base/Configuration.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Harness/Record.h"
#include "Topology/Places.h"
#include "Topology/ShapeUtilities.h"

QORVUXImplementMetaClass(QORTopAutoParallel, QORTopMultiResult);
QORVUXImplementMetaClass(QORTopAutoParallelImpl, QORTopAutoParallel);

/// Offsets may lead to both sides of the guide.
inline constexpr short QORVUXVersionLevel_AutoParallel_Improvements_R21SP2 = 7000;
/// To ask for a parallel that a hole has cut raises an error.
inline constexpr short QORVUXVersionLevel_AutoPar_ErrMsg_CrossingHoles = 14011;

namespace {

/// Callers without a configuration get the newest behaviour.
bool IsOn(short iLevel, const QORSoftwareConfiguration* iConfiguration) {
  return !iConfiguration || QORTopCheckRibVersion(iLevel, iConfiguration);
}

QORListPtrQORCell EdgesOf(QORBody* iWire) {
  QORListPtrQORCell edges;
  iWire->GetCells(1, edges);
  return edges;
}

}  // namespace

// ---------------------------------------------------------------- records

QORExtTopAutoParallel::~QORExtTopAutoParallel() {
  if (_merged && _merged->GetFactory()) _merged->GetFactory()->Remove(_merged);
}

void QORExtTopAutoParallel::Merge() {
  if (_merged) return;
  QORBody** bodies;
  QORVUXJournalList** journals;
  int count;
  GetAllResults(bodies, journals, count);
  QORListPtrQORBody all;
  for (int i = 0; i < count; i++)
    if (bodies[i]) all.Append(bodies[i]);
  std::free(bodies);
  std::free(journals);
  _merged = QORGMLumoShapeUtilities::CreateNewBodyByMergingBodyList(GetTopData().GetSoftwareConfiguration(), all);
  SetResult(_merged);
}

void QORExtTopAutoParallel::WriteTopOutput(QORVUXStream& ioStream) {
  Merge();
  QORExtTopMultiResult::WriteTopOutput(ioStream);
}

unsigned char QORExtTopAutoParallel::ValidateTopOutput(QORTopCheckJournal* iReference, QORVUXOutput& ioOut) {
  Merge();
  return QORExtTopMultiResult::ValidateTopOutput(iReference, ioOut);
}

void ParallelRequest::Describe(QORRecordFields& ioFields) {
  short version = 2;
  ioFields("iVersion", version);
  if (version < 1 || version > 3) ioFields.Refuse("settings of this version are not known here");
  short type = short(distance ? distance->GetType() : QORDistanceTool::QORGeodesic);
  short side = short(distance ? distance->GetSide() : 1);
  ioFields("DistanceType", type);
  ioFields("Orientation", side);
  std::vector<double> steps(offsets.begin(), offsets.end());
  ioFields.Each("Number of Parallels", steps,
                [](QORRecordFields& record, double& offset) { record.Length("offset distance", offset); });
  std::vector<QORAutoParallelFallback> kinds;
  for (const QORAutoParallelFallback* spec : specs)
    if (spec) kinds.push_back(*spec);
  const auto describe = [](QORRecordFields& record, QORAutoParallelFallback& spec) {
    short kind = spec.GetType(), smoothing = spec.GetSmoothing();
    double deviation = spec.GetDeviation();
    record("Fallback type", kind);
    record("Fallback smoothing", smoothing);
    record.Length("Fallback deviation", deviation);
    spec = QORAutoParallelFallback(kind, smoothing, deviation);
  };
  if (version >= 2) ioFields.Each<short>("Number of Fallback types", kinds, describe);
  if (!ioFields.IsReading()) return;
  if (type != QORDistanceTool::QOREuclidian && type != QORDistanceTool::QORGeodesic)
    ioFields.Refuse("no such kind of distance");
  if (side != 1 && side != -1) ioFields.Refuse("no such side");
  ownDistance = std::make_unique<QORDistanceTool>(QORDistanceTool::Type(type), side, nullptr);
  distance = ownDistance.get();
  offsets.RemoveAll();
  for (double step : steps) offsets.Append(step);
  SetSpecs(short(kinds.size()), kinds.data());
}

void ParallelRequest::SetSpecs(short iCount, const QORAutoParallelFallback* iSpecs) {
  specs.RemoveAll();
  if (iCount < 1 || !iSpecs || !ownSpecs.empty()) return;
  ownSpecs.assign(iSpecs, iSpecs + iCount);
  for (QORAutoParallelFallback& spec : ownSpecs) specs.Append(&spec);
}

void QORTopAutoParallelImpl::Describe(QORRecordFields& ioFields) { _request.Describe(ioFields); }

QORImplementRecord(QORTopAutoParallelImpl, QORTopAutoParallel, .version = 1) {
  return new QORTopAutoParallelImpl(iFactory, iData, iInputs.Other(1), iInputs.Body(1), nullptr);
}

// ---------------------------------------------------------------- settings

QORTopAutoParallel* QORCreateTopAutoParallel(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSupport,
                                             QORBody* iGuide, QORDistanceTool* iDistance) {
  if (!iFactory || !iSupport || !iGuide || !iDistance) QORFail(QORParallelNullInput, iFactory);
  return new QORTopAutoParallelImpl(iFactory, iData, iSupport, iGuide, iDistance);
}

QORTopAutoParallel* QORCreateTopAutoParallel(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSupport,
                                             QORBody* iGuide, QORIVUXDistanceTool* iDistance) {
  QORDistanceTool* const tool = iDistance ? iDistance->GetDistanceTool() : nullptr;
  if (!iFactory || !iSupport || !iGuide || !tool) QORFail(QORParallelNullInput, iFactory);
  return new QORTopAutoParallelImpl(iFactory, iData, iSupport, iGuide, tool, iDistance);
}

QORTopAutoParallelImpl::QORTopAutoParallelImpl(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSupport,
                                               QORBody* iGuide, QORDistanceTool* iDistance,
                                               const QORVar<QORIVUXDistanceTool>& iShared)
    : QORTopAutoParallel(1, iFactory, iData, QORBodyFreezeOn, new QORExtTopAutoParallel(iFactory, iData)),
      _support(iSupport),
      _guide(iGuide),
      _shared(iShared),
      _request{iDistance} {
  AddInputBody(iGuide, QORTopMainInput);
  AddInputBody(iSupport, QORTopOtherInput);
}

QORTopAutoParallelImpl::~QORTopAutoParallelImpl() {
  if (_ownsLaw && _request.distance && _request.distance->GetLaw()) GetFactory()->Remove(_request.distance->GetLaw());
}

void QORTopAutoParallelImpl::SetConstantOffset(double iOffset, int iCount) {
  if (iCount < 0) QORVUXnull("a negative number of parallels");
  if (iCount == 0) _request.offsets.Append(0.0);
  for (int i = 0; i < iCount; i++) _request.offsets.Append(iOffset);
}

void QORTopAutoParallelImpl::SetListOfOffsets(const QORRawColldouble& iOffsets) {
  if (!iOffsets.Size()) return _request.offsets.Append(0.0);
  CheckSigns(iOffsets);
  _request.offsets = iOffsets;
}

void QORTopAutoParallelImpl::CheckSigns(const QORRawColldouble& iOffsets) {
  if (IsOn(QORVUXVersionLevel_AutoParallel_Improvements_R21SP2, GetSoftwareConfiguration())) return;
  const auto isSign = [&](double sign) {
    return std::all_of(iOffsets.begin(), iOffsets.end(), [&](double offset) { return offset * sign >= 0; });
  };
  if (!iOffsets.Size() || !(isSign(1) || isSign(-1))) QORVUXnull("offsets to both sides");
}

void QORTopAutoParallelImpl::GetListOfDistances(QORRawColldouble& oDistances) const {
  oDistances.RemoveAll();
  double sum = 0;
  for (double offset : _request.offsets) oDistances.Append(sum += offset);
}

// ---------------------------------------------------------------- the run

ParallelPlace QORTopAutoParallelImpl::Place() {
  return {GetFactory(), QORTopData(GetSoftwareConfiguration(), nullptr), _support, _guide, _request.distance};
}

ParallelForm QORTopAutoParallelImpl::GetForm() const {
  switch (AutoParallelEnv::GetResultMode()) {
    case AutoParallelEnv::PointsOnly:
      return ParallelForm::Points;
    case AutoParallelEnv::InSpace:
      return ParallelForm::InSpace;
    case AutoParallelEnv::OnFacesOrNone:
      return ParallelForm::OnFacesOrNone;
    case AutoParallelEnv::AlwaysProjected:
      return ParallelForm::Projected;
    default:
      return ParallelForm::OnFaces;
  }
}

int QORTopAutoParallelImpl::RunOperator() {
  if (!GetFactory() || !_support || !_guide || !_request.distance) QORFail(QORParallelNullInput, GetFactory());
  if (!_request.offsets.Size()) QORVUXnull("no offsets");
  if (!_support->GetFaces().Size()) QORVUXnull("a support without faces");
  RemoveAllWarning();
  CheckSigns(_request.offsets);
  if (_guide->GetNbDomains() > 1) Warn(QORParallelSeveralGuides, EdgesOf(_guide));
  const ParallelPlace place = Place();
  const ParallelPlan plan = SplitOffsetsBySide(_request.offsets, GetFactory()->GetResolution());
  const ParallelForm form = GetForm();
  _request.distance->SetNumberOfAutoParallels(_request.offsets.Size());
  _projected.RemoveAll();
  _hole.RemoveAll();

  std::optional<LaidGuide> guide(place);
  if (!guide->Get()) Fail(QORParallelGuideOffSupport, EdgesOf(_guide));
  if (!guide->IsWhole()) Warn(QORParallelPartOfGuide, EdgesOf(_guide));
  std::vector<ParallelResult> results(plan.distances.size());
  if (_makesCurves || form != ParallelForm::OnFaces) {
    GenerateResultBodies(place, *guide, plan, form, results, *this);
    for (size_t i = 0; i < results.size(); i++)
      if (plan.isGuide[i]) results[i] = MakeGuideResult(place, *guide);
  }
  for (size_t i = 0; i < results.size(); i++) {
    if (results[i].isProjected) _projected.Append(int(i) + 1);
    for (QOREdge* edge : results[i].hole) _hole.AppendUnique(edge);
  }
  if (form == ParallelForm::Points) MakePoints(place, results);
  if (form == ParallelForm::Points || !_makesCurves) return 0;
  if (!AutoParallelEnv::GetNoFallback()) FillGaps(place, plan, results);
  WarnOfMissing(results);
  guide.reset();  // histories lead past what has gone
  for (ParallelResult& result : results)
    if (result.body) result.journal->Tass();

  if (AutoParallelEnv::GetSingleResultBody()) results = MergeResults(place, std::move(results));
  std::vector<QORBody*> bodies;
  std::vector<QORVUXJournalList*> journals;
  for (ParallelResult& result : results) {
    if (GetJournal() && result.body) result.journal->Duplicate(GetJournal());
    bodies.push_back(result.body);
    journals.push_back(result.body ? result.journal.release() : nullptr);
  }
  Results().AddResults(bodies.data(), journals.data(), int(bodies.size()));
  if (AutoParallelEnv::GetSingleResultBody() && _isRecorded && !bodies.empty()) Record(bodies[0], journals[0]);
  return 0;
}

/// Where runs are recorded, one that holds all parallels in one body with its journal, too: it can be compared as a
/// whole.
void QORTopAutoParallelImpl::Record(QORBody* iAll, QORVUXJournalList* iJournal) {
  QORVUXReplayRecord::Init();
  if (!iAll || !QORVUXReplayRecord::IsRecording()) return;
  QORVUXJournalList journal(GetSoftwareConfiguration());
  const QORTopData data(GetSoftwareConfiguration(), &journal);
  const QORDistanceTool& own = *_request.distance;
  QORTopAutoParallelVUXReplay replay(
      GetFactory(), data, QORCreateTopGeodesicDistanceTool(GetFactory(), data, own.GetSide(), own.GetCompositeLaw()),
      _support, _guide, _request.offsets, iAll, iJournal);
  if (_request.specs.Size()) replay.SetListOfSpecs(_request.specs);
  replay.Run();
}

void QORTopAutoParallelImpl::FillGaps(const ParallelPlace& iPlace, const ParallelPlan& iPlan,
                                      std::vector<ParallelResult>& ioResults) {
  if (!_request.specs.Size() && AutoParallelEnv::GetForceFallbackCreation()) {
    const QORAutoParallelFallback usual[] = {QORAutoParallelFallback(0, 2, 0.01), QORAutoParallelFallback(1, 1, 0.005),
                                             QORAutoParallelFallback(0, 0)};
    _request.SetSpecs(3, usual);
  }
  QORAutoParFallbackBuilder(iPlace, _request.specs).Run(iPlan, ioResults);
}

void QORTopAutoParallelImpl::WarnOfMissing(const std::vector<ParallelResult>& iResults) {
  QORListPtrQOREdge holes;
  bool isMissing = false;
  for (const ParallelResult& result : iResults) {
    if (result.body) continue;
    isMissing |= !result.hole.Size();
    for (QOREdge* edge : result.hole) holes.AppendUnique(edge);
  }
  if (holes.Size()) Warn(QORParallelCutByHole, holes);
  if (isMissing) Warn(QORParallelMissing, EdgesOf(_guide));
}

QORBody* QORTopAutoParallelImpl::GetResult(QORVUXJournalList* ioJournal) {
  QORBody* const result = QORTopAutoParallel::GetResult(ioJournal);
  const bool tells = IsOn(QORVUXVersionLevel_AutoPar_ErrMsg_CrossingHoles, GetSoftwareConfiguration()) ||
                     GetWeekVersioning("KWQ", 27, "AutoPar_ErrMsg_CrossingHoles", 0);
  if (!result && ioJournal && _hole.Size() && tells) Fail(QORParallelCutByHole, _hole);
  return result;
}

// ---------------------------------------------------------------- traces

unsigned char QORTopAutoParallelImpl::ValidateTopOutput(QORTopCheckJournal* iReference, QORVUXOutput& ioOut) {
  QORVUXCheck(iReference);
  DumpParallelCounts(ioOut, *_request.distance, _projected);
  return QORTopAutoParallel::ValidateTopOutput(iReference, ioOut);
}

void QORTopAutoParallelImpl::Dump(QORVUXOutput& ioOut) {
  ioOut << "Operator QORTopAutoParallel\n";
  QORTopAutoParallel::Dump(ioOut);
  DumpParallelRequest(ioOut, _request, _support, _guide, "Geodesic ");
}

void QORTopAutoParallelImpl::DumpOutput(QORVUXOutput& ioOut) {
  QORBody** bodies;
  QORVUXJournalList** journals;
  int count;
  Results().GetAllResults(bodies, journals, count);
  DumpParallels(ioOut, {bodies, size_t(count)}, {journals, size_t(count)});
  std::free(bodies), std::free(journals);
}
