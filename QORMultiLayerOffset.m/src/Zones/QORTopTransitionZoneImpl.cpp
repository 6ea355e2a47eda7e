/*
 * Turns groups of edges and faces of a layer into transition zones, and compares, dumps and shows
 * the result. Groups come in through Append, or through Describe when a record is read, and wait
 * in _groups. A run takes them in order through the steps of their data; Compute keeps a zone for
 * those that get through and collects the failures in one error. Writing, checks, dumps and debug
 * bodies then work on _transitionZones, while zones read from a record go to _referenceZones,
 * against which ValidateOutput matches them. _useLegacyData, set in the constructor, chooses the
 * kind of data and how strictly a failure is taken.
 */
#include "QORTopTransitionZoneImpl.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "Base/Configuration.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Harness/Queries.h"
#include "Layers/Laminate.h"
#include "MultiLayer/DebugData.h"
#include "MultiLayer/ProjectPilot.h"
#include "MultiLayer/TrZoneDebugAttr.h"
#include "Persistence/PersistentBodyTools.h"
#include "QORMultiLayerOffsetMessages.h"
#include "QORTopTransitionZoneOpe.h"
#include "Topology/Debug.h"
#include "Topology/Places.h"
#include "Topology/RecordFields.h"
#include "Topology/ShapeUtilities.h"
#include "Zones/QORMultiLayerTransitionZoneDataLegacy.h"

using Pilot = QORMLOProjectPilot;

namespace {

/// A group that fails no longer ends the run.
constexpr short QORVUXVersionLevel_TransitionZoneOpe_Level009 = 19006;

// Without a configuration the current data is used. With one the level decides: 19005 still gives
// legacy data, 19006 does not. POLYMORPH_DIVIDEFACES switches legacy data off whatever the level.
bool UsesLegacyData(QORSoftwareConfiguration* iConfiguration) {
  return iConfiguration &&
         GetVUXLevel(iConfiguration, "TransitionZone") < QORVUXVersionLevel_TransitionZoneOpe_Level009 &&
         !GetMLOProjectStatus(Pilot::POLYMORPH_DIVIDEFACES);
}

// The numbers count, not just the names: DumpStatistics takes what is above Good as partial and
// what is from TooLong on as too long, HangState compares with 1, and DumpSummary uses the status
// as an index into its texts. A new value must keep this order.
enum ZoneStatus { Good = 1, StepFailed, TooLong, Both };

// Lengths are compared as GetOffsetValue gives them, so only the first one of a group counts. The
// type of the zone and the kind of input value do not make two groups different.
bool IsSame(const QORMultiLayerTransitionZoneData& iOne, const QORMultiLayerTransitionZoneData& iOther) {
  return AreSameLists(iOne.inputEdges, iOther.inputEdges) && AreSameLists(iOne.inputFaces, iOther.inputFaces) &&
         std::abs(iOne.GetOffsetValue() - iOther.GetOffsetValue()) <= QORResolution &&
         std::abs(iOne.stepHeight - iOther.stepHeight) <= QORResolution;
}

// The list holds bare pointers to zones that iZones goes on owning, so it must not outlive them.
QORListPtrQORMultiLayerTransitionZone ListOf(const QORTopTransitionZoneImpl::Zones& iZones) {
  QORListPtrQORMultiLayerTransitionZone list;
  for (auto& zone : iZones) list.Append(zone.get());
  return list;
}

/// Whether records that are read show how far their zones reach.
bool IsCoverageShown() { return QORGetEnv("QORMLOTrZoneCoverage") != nullptr; }

// Adds to what the vectors hold already. Zones count their points from 1; emplace_back gives a
// reference to the new point, which the getter then fills in place.
void GetPlaces(const QORMultiLayerTransitionZone& iZone, std::vector<QORMathPoint>& ioLimits,
               std::vector<QORMathPoint>& ioInside) {
  for (int i = 1; i <= iZone.GetNbLimitPoints(); i++) iZone.GetLimitPoint(i)->GetPoint(ioLimits.emplace_back());
  for (int i = 1; i <= iZone.GetNbInsideVertices(); i++)
    iZone.GetInsideVertex(i)->GetVertex()->GetMathPoint(ioInside.emplace_back());
}

}  // namespace

// The choice of data is made once, here, so that groups read later by Describe and the strictness
// of the run agree with each other.
QORTopTransitionZoneImpl::QORTopTransitionZoneImpl(QORGeoFactory* iFactory, QORBody* iLayer,
                                                   QORSoftwareConfiguration* iConfiguration)
    : QORPersistentExtTopOperator(iFactory, iLayer, iConfiguration), _useLegacyData(UsesLegacyData(iConfiguration)) {}
QORTopTransitionZoneImpl::~QORTopTransitionZoneImpl() = default;

// Legacy data gets the level itself, since it switches its steps on one by one. At 18008, for
// example, each shell has its own wire and lengths are shortened, but zones stop at concept
// fillets only if the project status asks for it.
std::unique_ptr<QORMultiLayerTransitionZoneData> QORTopTransitionZoneImpl::CreateInputData() const {
  if (!_useLegacyData) return std::make_unique<QORMultiLayerTransitionZoneData>();
  return std::make_unique<QORMultiLayerTransitionZoneDataLegacy>(
      GetVUXLevel(GetTopData().GetSoftwareConfiguration(), "TransitionZone"));
}

// Takes over the group, which must not be null. One that is refused as a duplicate is destroyed on
// return. Null edges or faces are only reported; they stay in the lists, so later code that walks
// through these must expect them.
long QORTopTransitionZoneImpl::Append(std::unique_ptr<QORMultiLayerTransitionZoneData> iGroup) {
  // The number told is the one the group would get: with two groups in place, the messages for the
  // next speak of Data#3.
  auto tell = [&](const auto& cells, const char* what) {
    for (int i = 1; i <= cells.Size(); i++)
      if (!cells[i])
        QORVUXOutput::GetOut() << "Data#" << int(_groups.size()) + 1 << ": NULL " << what << " Pointer at " << i
                               << "th element\n";
  };
  tell(iGroup->inputEdges, "Edge"), tell(iGroup->inputFaces, "Face");
  // Duplicates are refused only where the versioning switch is on; otherwise the same group may
  // stand in the list twice and is computed twice.
  if (GetWeekVersioning("J8W", 22, "TrZone_Append", 1) &&
      std::any_of(_groups.begin(), _groups.end(), [&](auto& group) { return IsSame(*group, *iGroup); }))
    return E_FAIL;
  _groups.push_back(std::move(iGroup));
  return S_OK;
}

// At a scale of 1, a tolerance of 0.05 is still taken and 0.06 throws. The check comes before the
// assignment, so a refused value leaves the former one in place. Small, zero or negative values
// pass here, and GetZoneTolerance raises them to the resolution.
void QORTopTransitionZoneImpl::SetTolerance(double iTolerance) {
  if (iTolerance > 0.05 * GetFactory()->GetTolerance()->GetScale())
    QORError::Throw(QORkyvCreateInternalOperatorError(__FILE__, __LINE__));
  _tolerance = iTolerance;
}

// What the steps work with. _tolerance itself stays as it was given, and that is what Describe
// records and Dump prints.
double QORTopTransitionZoneImpl::GetZoneTolerance() const {
  const double resolution = GetFactory()->GetResolution();
  return _tolerance > resolution ? _tolerance : resolution;
}

// ------------------------------------------------------------------ the run

int QORTopTransitionZoneImpl::RunPersistentOperator() {
  // A second run starts anew: zones would otherwise pile up, and so would the counts of missing
  // points, which are handed on from group to group.
  _transitionZones.clear(), _missing = {};
  // Only legacy data without partial results stops at the first failing group; zones made before
  // it stay in the list. In the other cases the run goes on and returns 0 even if groups failed,
  // so callers learn of failures from the last error and from the zones that are absent.
  for (size_t i = 0; i < _groups.size(); i++)
    if (!Compute(*_groups[i], unsigned(i) + 1) && _useLegacyData && !allowPartialResult) return int(E_FAIL);
  return 0;
}

// Of all groups that fail one error tells.
void QORTopTransitionZoneImpl::FailGroup(const QORMultiLayerTransitionZoneData& iGroup, const char* iKey) {
  // The cells of the group go into its diagnosis, so that the user can be shown where it failed.
  QORListPtrQORCell cells;
  cells.Append(iGroup.inputEdges), cells.Append(iGroup.inputFaces);
  // Append lets null cells through, so they are taken out here until none is left.
  while (cells.RemoveValue(nullptr)) {
  }
  QORListPtrQORVUXDiagnosis failures;
  // Taking the last error makes this method its owner, and it is deleted on return. Its diagnoses
  // are carried over first; an error of another class has none to give.
  const std::unique_ptr<QORError> former(GetPersistentCellInfra().TakeLastError());
  if (auto* const others = dynamic_cast<QORTopOpInError*>(former.get())) others->GetDiagnosisList(failures);
  failures.Append(QORCreateDiagnosis(iKey, GetFactory(), cells));
  // The error bears the key of the first diagnosis, not of the latest. If groups 2 and 5 fail and
  // no error was there before, the key is that of group 2 and the list holds both.
  auto* const error = new QORTopOpInError(failures[1]->GetKey(), "QORTopologicalOperators");
  error->SetDiagnosisList(failures);
  GetPersistentCellInfra().SetLastError(error);
}

// Returns false if the group leaves no zone. A partial zone still counts as true; its status, and
// maybe an error, tell what is wrong with it.
bool QORTopTransitionZoneImpl::Compute(QORMultiLayerTransitionZoneData& ioGroup, unsigned iNumber) {
  const bool isSound = ioGroup.CheckInput() == S_OK;
  // The order matters: the wires are made from the smooth area, and the chain stops at the first
  // step that fails, so none runs on results that are not there.
  if (!isSound || ioGroup.ComputeSmoothArea(GetInputBodyWithCheck(), GetZoneTolerance()) != S_OK ||
      ioGroup.ComputeMovingWires() != S_OK) {
    // Input that was unfit from the start gets a key of its own, apart from that of steps that
    // failed on sound input.
    FailGroup(ioGroup, isSound ? QORTrZoneFailure : QORTrZoneInvalidInput);
    HangState(ioGroup, nullptr);
    return false;
  }
  // From here on a failure need not cost the zone: its status keeps it, unless legacy data has to
  // be complete.
  const int status = FindBorder(ioGroup);
  if (_useLegacyData && !allowPartialResult && status != Good) {
    FailGroup(ioGroup, QORTrZoneFailure);
    HangState(ioGroup, nullptr);
    return false;
  }
  // A zone has two numbers: its place among the zones made and that of its group. If group 1 fails
  // and group 2 succeeds, the zone of group 2 is zone 1 with input number 2.
  auto zone = std::make_unique<QORMultiLayerTransitionZone>(
      unsigned(_transitionZones.size()) + 1, iNumber, ioGroup.inputEdges, ioGroup.GetOffsetValue(), ioGroup.trZoneType);
  // Missing points give an error but do not remove the zone, so an error and a zone may come from
  // the same group.
  if (const char* const missing = ioGroup.FillTransitionZone(*zone, _missing)) FailGroup(ioGroup, missing);
  // Must come before Clean, which takes away the results that are to be named.
  if (AreStepsShown()) ioGroup.NameDebugBodies();
  ioGroup.Clean();
  zone->SetStatus(status);
  // A legacy zone with neither inside vertices nor limit points counts as a failure, even with
  // partial results allowed. Other data keeps such a zone.
  if (_useLegacyData && !zone->GetNbInsideVertices() && !zone->GetNbLimitPoints()) {
    FailGroup(ioGroup, QORTrZoneEmptyZone);
    return false;
  }
  HangState(ioGroup, zone.get());
  _transitionZones.push_back(std::move(zone));
  return true;
}

// Legacy data tries the parallel wires even when the length does not fit. If they succeed the zone
// is Good, so it never gets TooLong, only StepFailed or Both. Other data stops at a length that
// does not fit and never gets Both; where the smooth area has no border, no wires are needed and
// the zone is Good without them.
int QORTopTransitionZoneImpl::FindBorder(QORMultiLayerTransitionZoneData& ioGroup) const {
  if (_useLegacyData) {
    const bool fits = ioGroup.AdaptOffsetValue() == S_OK;
    return ioGroup.ComputeParallelWires() == S_OK ? Good : fits ? StepFailed : Both;
  }
  if (ioGroup.AdaptOffsetValue() != S_OK) return TooLong;
  return !ioGroup.HasBorder() || ioGroup.ComputeParallelWires() == S_OK ? Good : StepFailed;
}

// Marks the input cells with what became of their group. No zone means that it failed; a status
// above 1 means a partial zone.
void QORTopTransitionZoneImpl::HangState(const QORMultiLayerTransitionZoneData& iGroup,
                                         const QORMultiLayerTransitionZone* iZone) {
  if (!GetMLOProjectStatus(Pilot::TRZONE_DEBUGATTR)) return;
  auto* const state = new QORTrZoneDebugAttr(!iZone                    ? QORTrZoneKO
                                             : iZone->GetStatus() <= 1 ? QORTrZoneOK
                                                                       : QORTrZonePartial);
  state->SetLayerName(layerName), state->SetOffsetValue(iGroup.GetOffsetValue());
  if (iZone) state->SetTrZoneId(iZone->GetNumber());
  // One state is shared by all cells of the group. This reference keeps it alive while it goes
  // from cell to cell, and Release at the end gives it up.
  state->AddRef();
  for (QOREdge* edge : iGroup.inputEdges)
    if (edge) edge->PutAttribute(state);
  for (QORFace* face : iGroup.inputFaces)
    if (face) face->PutAttribute(state);
  state->Release();
}

void QORTopTransitionZoneImpl::RequireDefinitionOfInputAndOutputObjects() {
  AddInputBody(GetInputBodyWithCheck(), QORTopOtherInput);
}

// ------------------------------------------------------------------ for who looks how zones are made

// Tests of the harness have no one who looks, unless they ask for it.
bool QORTopTransitionZoneImpl::AreStepsShown() const {
  return IsDebugOutputOn() && (IsCoverageShown() || !QORVUXIsUnderQWT::IsUnderQWT());
}

void QORTopTransitionZoneImpl::JustAfterRunPersistentOperator() {
  if (AreStepsShown()) ShowZones();
  if (GetMLOProjectStatus(Pilot::TRZONE_QUALITY)) DumpStatistics(QORVUXOutput::GetOut());
  if (GetMLOProjectStatus(Pilot::TRZONE_DEBUGOUTPUT)) CreateDebugBodies();
  if (GetMLOProjectStatus(Pilot::RQE_INTERACTIVEDEBUGTRACE))
    QORMLODebugAddTrZData(layerName, layerThickness, dynamic_cast<QORTopTransitionZoneOpe*>(GetTopOperator()));
}

// Writes one line of comma-separated values for this operator, in the order of the head line. A
// column added to one must be added to the other.
void QORTopTransitionZoneImpl::DumpStatistics(QORVUXOutput& ioOut) const {
  if (!allowPartialResult) return void(ioOut << "CheckTrZone,Partial mode is not set\n");
  // A static initialiser runs once in a process, so the head comes before the first line only,
  // however many operators follow.
  [[maybe_unused]] static const bool isHeadWritten = [&] {
    ioOut << "CheckTrZone,LayerName,NbTrZone OK,NbTrZone Partial,NbTrZone KO,NbTrZone Total,NbInput KO,"
             "NbOffsetTooBig KO ,NbParallel KO,NbImpact KO,NbSplit KO,NbLimitPoints OK,NbLimitPoints KO,NbLimitPoints "
             "Total,NbInsideVertex OK,NbInsideVertex KO,NbInsideVertex Total,NbAdditionalPoints OK,NbAdditionalPoints "
             "KO,NbAdditionalPoints Total\n";
    return true;
  }();
  auto count = [&](auto is) { return int(std::count_if(_transitionZones.begin(), _transitionZones.end(), is)); };
  // A zone with status Both counts as too long and as without border. Four groups with zones of
  // status 1, 2 and 4 give 1 OK, 2 partial, 1 KO, 1 too long and 2 without border. CheckInput is
  // asked again for the groups, as no zone records why a group has none.
  const int partial = count([](auto&zone) { return zone->GetStatus() > Good; }), made = int(_transitionZones.size()),
            all = int(_groups.size()), tooLong = count([](auto&zone) { return zone->GetStatus() >= TooLong; }),
            noBorder = count([](auto&zone) { return zone->GetStatus() == StepFailed || zone->GetStatus() == Both; }),
            unfit =
                int(std::count_if(_groups.begin(), _groups.end(), [](auto&one) { return one->CheckInput() != S_OK; }));
  // Missing limit points are part of the total, missing vertices come on top of it: 10 limit
  // points with 2 missing give 8,2,10, while 5 inside vertices with 1 missing give 5,1,6.
  int limits = 0, inside = 0, additional = 0;
  QORMultiLayerTransitionZone::GetNbPoints(ListOf(_transitionZones), limits, inside, &additional);
  ioOut << "CheckTrZone," << layerName << "," << made - partial << "," << partial << "," << all - made << "," << all
        << "," << unfit << "," << tooLong << "," << noBorder << ",0,0";  // impacts and splits are not needed here
  // A limit point without a face is there all the same, as an additional one with nothing opposite; a vertex is not.
  for (const auto& [good, bad] :
       {std::pair(limits - _missing.limitPoints, _missing.limitPoints), std::pair(inside, _missing.insideVertices),
        std::pair(additional - _missing.additionalPoints, _missing.additionalPoints)})
    ioOut << "," << good << "," << bad << "," << good + bad;
  ioOut << "\n";
}

// A body for all edges, one for the points of each kind, named after the layer and its first edge.
void QORTopTransitionZoneImpl::CreateDebugBodies() const {
  QORListPtrQORCell edges;
  // The map compares the addresses of its keys, not their text. This works because each literal is
  // written at one place only; the same text written elsewhere could become a second entry.
  std::map<const char*, std::vector<QORMathPoint>> points;
  for (auto& zone : _transitionZones) {
    edges.Append(zone->GetInputEdges());
    for (int i = 1; i <= zone->GetNbLimitPoints(); i++)
      zone->GetLimitPoint(i)->GetPoint(points["_TrZ_LP_"].emplace_back());
    for (int i = 1; i <= zone->GetNbInsideVertices(); i++)
      zone->GetInsideVertex(i)->GetVertex()->GetMathPoint(points["_TrZ_IV_"].emplace_back());
    for (int i = 1; i <= zone->GetNbAdditionalPoints(); i++)
      zone->GetAdditionalPoint(i)->GetPoint(points["_TrZ_AP_"].emplace_back());
  }
  // Without edges there is no first one to take the tag from, and nothing to show.
  if (!edges.Size()) return;
  const QORUnicodeString tag = QORUnicodeString::BuildFromNum(int(edges[1]->GetPersistentTag()));
  QORPGMBodyPutName(QORCreatePlace(GetFactory(), edges), layerName + "_TrZ_ME_" + tag);
  for (const auto& [kind, places] : points) CreatePointsBody(places, layerName + kind + tag);
}

void QORTopTransitionZoneImpl::CreatePointsBody(const std::vector<QORMathPoint>& iPoints, const QORUnicodeString& iName,
                                                const std::array<int, 3>& iColour) const {
  if (iPoints.empty()) return;
  QORListPtrQORBody bodies;
  QORVertex* vertex = nullptr;
  // Each point first becomes a body of its own. These are merged into a new body and only then
  // removed from the factory, so that just the named one remains.
  for (const QORMathPoint& place : iPoints)
    bodies.Append(QORkyvBodyUtil::CreateVertexBody(GetFactory(), place, vertex));
  QORkyvUtilDebug::PutNameAndColorOnBody(
      QORGMLumoShapeUtilities::CreateNewBodyByMergingBodyList(GetTopData().GetSoftwareConfiguration(), bodies), iName,
      iColour[0], iColour[1], iColour[2]);
  for (QORBody* body : bodies) GetFactory()->Remove(body);
}

// Each kind of points of each zone has a body and a colour of its own.
void QORTopTransitionZoneImpl::ShowZones() const {
  QORBodyPutName(QORCreatePlace(GetFactory(), GetInputBody()->GetFaces()), "Assembled Input Body");
  for (auto& zone : _transitionZones) {
    // Bodies are numbered after the input group, not the zone, so they still point to the right
    // group when an earlier one failed.
    const QORUnicodeString prefix =
        QORUnicodeString("TrZone#") + QORUnicodeString::BuildFromNum(int(zone->GetInputDataNumber()));
    std::vector<QORMathPoint> limits, inside, opposite, additional;
    GetPlaces(*zone, limits, inside);
    // Goes through the vertices in the same order as GetPlaces, so the nth projected point belongs
    // to the nth inside vertex.
    for (int i = 1; i <= zone->GetNbInsideVertices(); i++)
      opposite.push_back(zone->GetInsideVertex(i)->GetTargetEdge().point);
    for (int i = 1; i <= zone->GetNbAdditionalPoints(); i++)
      zone->GetAdditionalPoint(i)->GetPoint(additional.emplace_back());
    CreatePointsBody(limits, prefix + "_LimitPoints", {10, 0, 15});
    CreatePointsBody(inside, prefix + "_InsideVertices", {0, 10, 0});
    CreatePointsBody(opposite, prefix + "_ProjectedVertices", {0, 0, 10});
    CreatePointsBody(additional, prefix + "_AdditionalPoints", {15, 5, 5});
  }
}

// Numbered like the bodies of ShowZones, but with another prefix and other colours, so that result
// and reference can be told apart side by side.
void QORTopTransitionZoneImpl::ShowReferenceZones() const {
  for (auto& zone : _referenceZones) {
    const QORUnicodeString prefix =
        QORUnicodeString("Ref_TrZone#") + QORUnicodeString::BuildFromNum(int(zone->GetInputDataNumber()));
    std::vector<QORMathPoint> limits, inside;
    GetPlaces(*zone, limits, inside);
    CreatePointsBody(limits, prefix + "_LimitPoints", {11, 9, 15});
    CreatePointsBody(inside, prefix + "_InsideVertices", {9, 12, 0});
  }
}

// ------------------------------------------------------------------ record

void QORTopTransitionZoneImpl::Describe(QORRecordFields& ioFields) {
  // The same calls read and write, so their order is the format of the record. New fields need a
  // higher version and a test of it, as LayerThickness has.
  ioFields.Version("iVersion", 3);
  ioFields("PartialResult", allowPartialResult), ioFields.Length("", _tolerance);
  if (ioFields.GetVersion() < 2) allowPartialResult = true;  // it had no effect then
  ioFields("LayerName", layerName);
  if (ioFields.GetVersion() >= 3) ioFields.Length("LayerThickness", layerThickness);
  ioFields.Each("", _groups, [this](QORRecordFields& ioGroup, auto& ioOne) {
    // A group that does not exist yet is made before its fields are read. Its class follows from
    // _useLegacyData, not from anything in the record.
    if (!ioOne) ioOne = CreateInputData();
    ioOne->Describe(ioGroup);
  });
  // Who looks for a fault may replay one group alone.
  const int only = ioFields.IsReading() ? GetMLOProjectLevel(Pilot::TRZONE_KEEPDATA) : 0;
  // With 5 groups, a level of 3 keeps only the third, which then counts as group 1 in numbers and
  // names. A level of 0 or beyond the last group keeps them all. The braces copy the pointer
  // before the old list is dropped, so the group survives the assignment.
  if (only >= 1 && only <= int(_groups.size())) _groups = {_groups[size_t(only) - 1]};
  for (auto& group : _groups)
    if (ioFields.IsReading() && IsCoverageShown()) group->ShowInputCoverage();
}

// ReadOutput expects just this order within the block: version, count, zones.
void QORTopTransitionZoneImpl::WriteOutput(QORVUXStream& ioStream) {
  QORRecordFields fields(ioStream);
  fields.Block([&] {
    fields.Version("iVersion", 3);
    ioStream.WriteLong(int(_transitionZones.size()), "nbResult");
    for (auto& zone : _transitionZones) zone->Stream(ioStream);
  });
}

void QORTopTransitionZoneImpl::ReadOutput(QORVUXStream& ioStream) {
  // Once there is a reference, further calls leave it and the stream untouched, so a dump of the
  // stored output and a validation can follow each other.
  if (!_referenceZones.empty()) return;
  decltype(_referenceZones) recorded;  // all or none: what is refused half-way is no reference
  QORRecordFields fields(ioStream);
  fields.Block([&] {
    int count = 0;
    fields.Version("iVersion", 3);
    ioStream.ReadCount(count, "nbResult");
    for (int i = 0; i < count; i++) {
      recorded.push_back(std::make_unique<QORMultiLayerTransitionZone>());
      recorded.back()->Unstream(ioStream, layers::GetModelSize(GetTopOperator()));
    }
  });
  _referenceZones = std::move(recorded);
  if (IsCoverageShown()) ShowReferenceZones();
}

// Returns 1 if the zones match the recorded ones and 0 if not. A different number of zones is a
// failure by itself, and then no pairs are sought.
unsigned char QORTopTransitionZoneImpl::ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int) {
  ReadOutput(ioStream);
  // Makes the dumps that follow list each zone in detail, until DumpStoredOutput turns it off
  // again.
  _showZoneDetails = true;
  if (_transitionZones.size() != _referenceZones.size()) {
    ioOut << "  TrZoneMapping Sizes does not match ! (ResultSize =" << int(_transitionZones.size())
          << "ReferenceSize =" << int(_referenceZones.size()) << ")\n";
    return 0;
  }
  // Grows with the size of the model, as places far from the origin are computed less exactly.
  const double tolerance = GetFactory()->GetResolution() * layers::GetModelSize(GetTopOperator());
  std::vector<bool> isMatched(_referenceZones.size());
  std::vector<unsigned> failed;
  // Zones may come in another order than the recorded ones. Each takes the first reference that is
  // still free and fits, and keeps it, so two zones cannot share one. As both lists have the same
  // length, no failure means that no reference is left over either.
  for (auto& zone : _transitionZones) {
    size_t i = 0;
    while (i < isMatched.size() && (isMatched[i] || !zone->IsMappedOn(*_referenceZones[i], tolerance, ioOut))) i++;
    if (i < isMatched.size())
      isMatched[i] = true;
    else
      failed.push_back(zone->GetNumber());
  }
  ioOut << " TrZone Mapping : " << (failed.empty() ? "Succeeded \n" : "FAILED \n");
  if (failed.empty()) return 1;
  constexpr const char* kRule = "===================================================\n";
  QORVUXOutput& out = QORVUXOutput::GetOut();
  // The verdict goes to the caller's output, the numbers of the zones that found no partner to the
  // general one.
  out << kRule << "TrZone Mapping Result : failure on " << int(failed.size())
      << (failed.size() < 2 ? " Zone (" : " Zones (");
  for (size_t i = 0; i < failed.size(); i++) out << (i ? "," : "") << failed[i];
  out << ")\n" << kRule;
  return 0;
}

int QORTopTransitionZoneImpl::CheckOutput(QORVUXOutput& ioOut) {
  bool isSound = true;
  // The check stands before the &=, which does not cut short: after a bad zone the others are
  // still checked and can report too.
  for (auto& zone : _transitionZones) isSound &= zone->CheckPoints(ioOut, GetFactory()->GetResolution()) == S_OK;
  return isSound ? 0 : 2;
}

// ------------------------------------------------------------------ dumps

namespace {
constexpr const char* kRule = "*--------------------------------------------*\n";
constexpr const char* kShortRule = "*----------------*\n";
}  // namespace

// Tells the settings and the input groups only. What a run made of them is told by DumpOutput.
void QORTopTransitionZoneImpl::Dump(QORVUXOutput& ioOut) {
  constexpr const char* kLongRule = "*===============================================*\n";
  auto text = [](bool yes) { return yes ? "TRUE\n" : "FALSE\n"; };
  ioOut << kLongRule << "            QORTopTransitionZone \n" << kLongRule;
  ioOut << "_Tolerance:" << _tolerance << "\n_LayerName:" << layerName
        << "\n_AllowPartialResult: " << text(allowPartialResult) << "_UseLegacyData: " << text(_useLegacyData);
  if (!GetMLOProjectStatus(Pilot::TRZONE_QUALITY)) ioOut << "set QORTrZone_Quality=1 to dump TrZoneDebugStatus.\n";
  ioOut << "\n\n"
        << kRule << "   Dump of TransitionZoneInputData \n    Number of InputData : " << int(_groups.size()) << "\n"
        << kRule;
  for (auto& group : _groups) group->DumpObj(ioOut);
}

// Serves the zones of the run and those of the record alike. Both are set against the groups of
// this operator, and a group without a zone is listed as not computed.
void QORTopTransitionZoneImpl::DumpSummary(const Zones& iZones, QORVUXOutput& ioOut) const {
  // The index is the status, whose values are those of ZoneStatus; 0 prints nothing. The clamp
  // below keeps a status outside 0 to 4 from reading past the ends of the array.
  static const char* const states[] = {"", " STATUS : OK\n", " STATUS : PARTIAL_1 : sub-operator failure\n",
                                       " STATUS : PARTIAL_2 : the offset value is too big\n",
                                       " STATUS : PARTIAL_3 : the offset value is too big and a sub-operator fails\n"};
  int inside = 0, limits = 0, additional = 0;
  QORMultiLayerTransitionZone::GetNbPoints(ListOf(iZones), limits, inside, &additional);
  // A group has at most one zone, so the difference is the number that failed: 5 groups and 3
  // zones give 2.
  ioOut << kRule << "Number of KO InputData                  : " << int(_groups.size() - iZones.size())
        << "\nNumber of Transition Zone (OK, PARTIAL) : " << int(iZones.size())
        << "\nTotal Number of Inside Vertices         : " << inside
        << "\nTotal Number of Limit Points            : " << limits
        << "\nTotal Number of Additional Points       : " << additional << "\n"
        << kRule;
  for (size_t i = 1; i <= _groups.size(); i++) {
    ioOut << kShortRule << "Transition Zone#" << int(i) << "\n";
    // Sought by input number, since the place in iZones shifts once a group has failed. The
    // detailed part below prints the zone's own number instead, so the same zone may appear there
    // under a smaller one.
    const auto zone =
        std::find_if(iZones.begin(), iZones.end(), [i](auto& one) { return one->GetInputDataNumber() == unsigned(i); });
    if (zone == iZones.end())
      ioOut << "Not Computed : KO\n";
    else
      ioOut << states[std::clamp((*zone)->GetStatus(), 0, 4)] << " Nb IV  : " << (*zone)->GetNbInsideVertices()
            << "\n Nb LP  : " << (*zone)->GetNbLimitPoints() << "\n Nb AP  : " << (*zone)->GetNbAdditionalPoints()
            << "\n";
  }
  ioOut << kShortRule << "\n";
  if (!_showZoneDetails) return;
  for (auto& zone : iZones) {
    ioOut << kShortRule << "Transition Zone#" << zone->GetNumber() << "\n" << kShortRule;
    zone->Dump(ioOut);
  }
}

void QORTopTransitionZoneImpl::DumpOutput(QORVUXOutput& ioOut) { DumpSummary(_transitionZones, ioOut); }

void QORTopTransitionZoneImpl::DumpStoredOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut) {
  ReadOutput(ioStream);
  if (!_referenceZones.empty()) DumpSummary(_referenceZones, ioOut);
  // The details asked for by ValidateOutput end with this dump; later ones are short again until
  // the next validation.
  _showZoneDetails = false;
}
