#include "QORTopTransitionZoneImpl.h"

#include <algorithm>
#include <cmath>

#include "Base/Configuration.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Layers/Laminate.h"
#include "MultiLayer/ProjectPilot.h"
#include "MultiLayer/TrZoneDebugAttr.h"
#include "QORMultiLayerOffsetMessages.h"
#include "Topology/RecordFields.h"
#include "Zones/QORMultiLayerTransitionZoneData.h"

using Pilot = QORMLOProjectPilot;

namespace {

/// A group that fails no longer ends the run.
constexpr short QORVUXVersionLevel_TransitionZoneOpe_Level009 = 19006;

bool UsesLegacyData(QORSoftwareConfiguration* iConfiguration) {
  return iConfiguration &&
         GetVUXLevel(iConfiguration, "TransitionZone") < QORVUXVersionLevel_TransitionZoneOpe_Level009 &&
         !GetMLOProjectStatus(Pilot::POLYMORPH_DIVIDEFACES);
}

bool IsSame(const QORMultiLayerTransitionZoneData& iOne, const QORMultiLayerTransitionZoneData& iOther) {
  return AreSameLists(iOne.inputEdges, iOther.inputEdges) && AreSameLists(iOne.inputFaces, iOther.inputFaces) &&
         std::abs(iOne.GetOffsetValue() - iOther.GetOffsetValue()) <= QORResolution &&
         std::abs(iOne.stepHeight - iOther.stepHeight) <= QORResolution;
}

}  // namespace

QORTopTransitionZoneImpl::QORTopTransitionZoneImpl(QORGeoFactory* iFactory, QORBody* iLayer,
                                                   QORSoftwareConfiguration* iConfiguration)
    : QORPersistentExtTopOperator(iFactory, iLayer, iConfiguration), _useLegacyData(UsesLegacyData(iConfiguration)) {}
QORTopTransitionZoneImpl::~QORTopTransitionZoneImpl() = default;

long QORTopTransitionZoneImpl::Append(std::unique_ptr<QORMultiLayerTransitionZoneData> iGroup) {
  if (std::any_of(_groups.begin(), _groups.end(), [&](auto& group) { return IsSame(*group, *iGroup); })) return E_FAIL;
  _groups.push_back(std::move(iGroup));
  return S_OK;
}

void QORTopTransitionZoneImpl::SetTolerance(double iTolerance) {
  if (iTolerance > 0.05 * GetFactory()->GetTolerance()->GetScale())
    QORError::Throw(QORkyvCreateInternalOperatorError(__FILE__, __LINE__));
  _tolerance = iTolerance;
}

double QORTopTransitionZoneImpl::GetZoneTolerance() const {
  const double resolution = GetFactory()->GetResolution();
  return _tolerance > resolution ? _tolerance : resolution;
}

// ------------------------------------------------------------------ the run

int QORTopTransitionZoneImpl::RunPersistentOperator() {
  _transitionZones.clear();
  for (size_t i = 0; i < _groups.size(); i++)
    if (!Compute(*_groups[i], unsigned(i) + 1) && _useLegacyData && !allowPartialResult) return int(E_FAIL);
  return 0;
}

void QORTopTransitionZoneImpl::FailGroup(const QORMultiLayerTransitionZoneData& iGroup, const char* iKey) {
  QORListPtrQORCell cells;
  cells.Append(iGroup.inputEdges), cells.Append(iGroup.inputFaces);
  while (cells.RemoveValue(nullptr)) {
  }
  GetPersistentCellInfra().SetLastError(iKey, cells, "QORTopologicalOperators");
}

bool QORTopTransitionZoneImpl::Compute(QORMultiLayerTransitionZoneData& ioGroup, unsigned iNumber) {
  const bool isSound = ioGroup.CheckInput() == S_OK;
  if (!isSound || ioGroup.ComputeSmoothArea(GetInputBodyWithCheck(), GetZoneTolerance()) != S_OK ||
      ioGroup.ComputeMovingWires() != S_OK) {
    FailGroup(ioGroup, isSound ? QORTrZoneFailure : QORTrZoneInvalidInput);
    HangState(ioGroup, nullptr);
    return false;
  }
  int status = 1;
  if (GetMLOProjectStatus(Pilot::MLO_BORDERWAVES) || GetMLOProjectStatus(Pilot::POLYMORPH_DIVIDEFACES))
    status = ioGroup.AdaptOffsetValue() != S_OK ? 3 : ioGroup.ComputeParallelWires() != S_OK ? 2 : 1;
  auto zone = std::make_unique<QORMultiLayerTransitionZone>(
      unsigned(_transitionZones.size()) + 1, iNumber, ioGroup.inputEdges, ioGroup.GetOffsetValue(), ioGroup.trZoneType);
  ioGroup.FillTransitionZone(*zone);
  ioGroup.Clean();
  if (GetMLOProjectStatus(Pilot::TRZONE_QUALITY)) zone->SetStatus(status);
  if (_useLegacyData && !zone->GetNbInsideVertices() && !zone->GetNbLimitPoints()) {
    FailGroup(ioGroup, QORTrZoneEmptyZone);
    return false;
  }
  HangState(ioGroup, zone.get());
  _transitionZones.push_back(std::move(zone));
  return true;
}

void QORTopTransitionZoneImpl::HangState(const QORMultiLayerTransitionZoneData& iGroup,
                                         const QORMultiLayerTransitionZone* iZone) {
  if (!GetMLOProjectStatus(Pilot::TRZONE_DEBUGATTR)) return;
  auto* const state = new QORTrZoneDebugAttr(!iZone                    ? QORTrZoneKO
                                             : iZone->GetStatus() <= 1 ? QORTrZoneOK
                                                                       : QORTrZonePartial);
  state->SetLayerName(layerName), state->SetOffsetValue(iGroup.GetOffsetValue());
  if (iZone) state->SetTrZoneId(iZone->GetNumber());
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

// ------------------------------------------------------------------ record

void QORTopTransitionZoneImpl::Describe(QORRecordFields& ioFields) {
  ioFields("PartialResult", allowPartialResult), ioFields.Length("", _tolerance);
  ioFields("LayerName", layerName), ioFields.Length("LayerThickness", layerThickness);
  ioFields.Each("", _groups, [](QORRecordFields& ioGroup, auto& ioOne) {
    if (!ioOne) ioOne = std::make_shared<QORMultiLayerTransitionZoneData>();
    ioOne->Describe(ioGroup);
  });
}

void QORTopTransitionZoneImpl::WriteOutput(QORVUXStream& ioStream) {
  ioStream.WriteShort(3, "iVersion");
  ioStream.WriteLong(int(_transitionZones.size()), "nbResult");
  for (auto& zone : _transitionZones) zone->Stream(ioStream);
}

void QORTopTransitionZoneImpl::ReadOutput(QORVUXStream& ioStream) {
  if (!_referenceZones.empty()) return;
  short version = 0;
  int count = 0;
  ioStream.ReadShort(version, "iVersion");
  if (version != 3) ioStream.Refuse("zones of this version cannot be read");
  ioStream.ReadCount(count, "nbResult");
  for (int i = 0; i < count; i++) {
    _referenceZones.push_back(std::make_unique<QORMultiLayerTransitionZone>());
    _referenceZones.back()->Unstream(ioStream, layers::GetModelSize(GetTopOperator()));
  }
}

unsigned char QORTopTransitionZoneImpl::ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int) {
  ReadOutput(ioStream);
  _showZoneDetails = true;
  if (_transitionZones.size() != _referenceZones.size()) {
    ioOut << "  TrZoneMapping Sizes does not match ! (ResultSize =" << int(_transitionZones.size())
          << "ReferenceSize =" << int(_referenceZones.size()) << ")\n";
    return 0;
  }
  const double tolerance = GetFactory()->GetResolution() * layers::GetModelSize(GetTopOperator());
  std::vector<bool> isMatched(_referenceZones.size());
  bool isMapped = true;
  for (auto& zone : _transitionZones) {
    size_t i = 0;
    while (i < isMatched.size() && (isMatched[i] || !zone->IsMappedOn(*_referenceZones[i], tolerance, ioOut))) i++;
    if (i < isMatched.size())
      isMatched[i] = true;
    else
      isMapped = false;
  }
  ioOut << " TrZone Mapping : " << (isMapped ? "Succeeded \n" : "FAILED \n");
  return isMapped;
}

int QORTopTransitionZoneImpl::CheckOutput(QORVUXOutput& ioOut) {
  bool isSound = true;
  for (auto& zone : _transitionZones) isSound &= zone->CheckPoints(ioOut, GetFactory()->GetResolution()) == S_OK;
  return isSound ? 0 : 2;
}

// ------------------------------------------------------------------ dumps

namespace {
constexpr const char* kRule = "*--------------------------------------------*\n";
constexpr const char* kShortRule = "*----------------*\n";
}  // namespace

void QORTopTransitionZoneImpl::Dump(QORVUXOutput& ioOut) {
  constexpr const char* kLongRule = "*===============================================*\n";
  auto text = [](bool yes) { return yes ? "TRUE\n" : "FALSE\n"; };
  ioOut << kLongRule << "            QORTopTransitionZone \n" << kLongRule;
  ioOut << "_Tolerance:" << _tolerance << "\n_LayerName:" << layerName
        << "\n_AllowPartialResult: " << text(allowPartialResult) << "_UseLegacyData: " << text(_useLegacyData);
  if (!GetMLOProjectStatus(Pilot::TRZONE_QUALITY)) ioOut << "set QORTrZone_Quality=1 to dump TrZoneDebugStatus.\n";
  ioOut << "\n\n" << kRule << "    Number of InputData : " << int(_groups.size()) << "\n" << kRule;
  for (auto& group : _groups) group->DumpObj(ioOut);
}

void QORTopTransitionZoneImpl::DumpSummary(const Zones& iZones, QORVUXOutput& ioOut) const {
  static const char* const states[] = {"", " STATUS : OK\n", " STATUS : PARTIAL_1 : sub-operator failure\n",
                                       " STATUS : PARTIAL_2 : the offset value is too big\n",
                                       " STATUS : PARTIAL_3 : the offset value is too big and a sub-operator fails\n"};
  int inside = 0, limits = 0, additional = 0;
  for (auto& zone : iZones)
    inside += zone->GetNbInsideVertices(), limits += zone->GetNbLimitPoints(),
        additional += zone->GetNbAdditionalPoints();
  ioOut << kRule << "Number of KO InputData                  : " << int(_groups.size() - iZones.size())
        << "\nNumber of Transition Zone (OK, PARTIAL) : " << int(iZones.size())
        << "\nTotal Number of Inside Vertices         : " << inside
        << "\nTotal Number of Limit Points            : " << limits
        << "\nTotal Number of Additional Points       : " << additional << "\n"
        << kRule;
  for (size_t i = 1; i <= _groups.size(); i++) {
    ioOut << kShortRule << "Transition Zone#" << int(i) << "\n";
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
  _showZoneDetails = false;
}
