#include "QORMSOUtilities.h"

#include <memory>
#include <string>

#include "Base/AtEnd.h"
#include "Base/Configuration.h"
#include "Base/Json.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Harness/Queries.h"
#include "MultiLayer/DebugData.h"
#include "MultiLayer/KQIDocument.h"
#include "MultiLayer/KQIResult.h"
#include "MultiLayer/ProjectPilot.h"
#include "QORCheckLayersOpe.h"
#include "QORIPGMLayerRecords.h"
#include "Topology/Debug.h"
#include "Topology/Objects.h"

using Pilot = QORMLOProjectPilot;

QORMSOUtilities* QORCreateMSOUtilities(QORSoftwareConfiguration* iConfiguration) {
  return new QORMSOUtilities(QORVUXCheck(iConfiguration));
}

QORMSOUtilities::QORMSOUtilities(QORSoftwareConfiguration* iConfiguration) : _configuration(iConfiguration) {
  [[maybe_unused]] static const bool isTold = [] {
    if (GetMLOProjectStatus(Pilot::DISTRIBUTE_CPU))
      QORVUXOutput::GetOut() << "Distribute_CPU_Approx - LayerName - CPUTime (ms) - Status(OK/KO)\n";
    return true;
  }();
}

// ------------------------------------------------------------------ the document

namespace {

int CountCracks(QORBody* iBody, const QORUnicodeString& iName) {
  return QORkyvUtilDebugCheck::GetNumberOfCrackEdgesForDebug(iBody, iName);
}

void WriteAssessment(const QORKQILayerCheckJsonData& iDocument) {
  const QORMLODebugAssessment files = QORMLODebugDumpForAssessment();
  QORMLODumpCracksForAssessment(iDocument, *files.cracks);
  QORMLODumpIntersectionsForAssessment(iDocument, *files.intersections);
  QORMLODumpTopologyForAssessment(iDocument, *files.topology);
  QORMLODumpAllMetricsForAssessment(iDocument, *files.allMetrics);
}

void TellCracks(const QORKQITopologyCheckJsonData& iLayer, double iThickness) {
  if (GetMLOProjectLevel(Pilot::RQE_INTERACTIVEDEBUGTRACE) && QORVUXIsUnderQWT::IsUnderQWT() &&
      !GetMLOProjectLevel(Pilot::RQE_AUGMENTEDDUMPFORASSESSMENT))
    QORMLODebugAddCrackData(iLayer.LayerName, iThickness, int(iLayer.NbCracks));
}

// While a test campaign runs, its figures go on to its files.
void TellCampaign(const QORKQILayerCheckJsonData& iDocument, const QORCheckLayersOpe& iCheck, QORBody* iFirst) {
  const bool isWhole = GetMLOProjectLevel(Pilot::RQE_AUGMENTEDDUMPFORASSESSMENT) != 0;
  const int level = GetMLOProjectLevel(Pilot::RQE_INTERACTIVEDEBUGTRACE);
  if (!level || !QORVUXIsUnderQWT::IsUnderQWT()) return isWhole ? WriteAssessment(iDocument) : void();
  QORMLODebugAddIntersectionData(iDocument.Intersections.NbIntersection);
  for (const QORCheckLayersIntersectionsResult* pair : iCheck.GetIntersectionsResults())
    for (const QORLayerIntersectionResultData* place : pair->_IntersectionData) {
      int type = 0;
      place->GetIntersectionType(type);
      QORMLODebugAddIntersectionTypeData(pair->_Layer1._LayerName, pair->_Layer2._LayerName,
                                         place->_Face1->GetPersistentTag(), place->_Face2->GetPersistentTag(), type);
    }
  for (const QORCheckLayersOffsetabilityResult* result : iCheck.GetOffsetabilityResults())
    QORMLODebugAddOffsetabilityData(result->_Layer._LayerName, result->_Layer._MaterialThickness,
                                    result->_NonOffsetableFaces.Size());
  QORGeoFactory* const factory = iFirst ? iFirst->GetFactory() : nullptr;
  constexpr int kAll = 10;
  auto isAsked = [level](int one) { return level == one || level == kAll; };
  if (level == kAll) QORMLODebugDumpIntersectionsStudyInACSVFile(factory);
  if (isAsked(4)) QORMLODebugDumpOffsetStudyInACSVFile(factory);
  if (isAsked(3)) QORMLODebugDumpKPIsInACSVFile(factory);
  if (isAsked(2)) QORMLODebugDumpSummaryInACSVFile(factory, "");
  if (isAsked(1)) QORMLODebugDumpSummaryInAFile(factory, "");
  if (GetMLOProjectStatus(Pilot::POLYMORPH_QUALITY)) QORMLODebugDumpPolyMorphSummaryInAFile(factory, "");
  if (isWhole) WriteAssessment(iDocument);
  QORMLODebugDelete();
}

}  // namespace

long QORMSOUtilities::CreateKQIJsonString(const std::vector<const QORMLOLayerInfo*>& iLayers, QORUnicodeString& oText) {
  for (const QORMLOLayerInfo* layer : iLayers)
    if (!layer) return E_FAIL;
  QORKQILayerCheckJsonData document;
  std::unique_ptr<QORCheckLayersOpe> check;
  QORMLOCheckUtilities::Cracks cracks;  // that the run has left as bodies
  const bool areKnown = GetMLOProjectStatus(Pilot::CHECKLAYERS_CRACKS);
  for (const QORMLOLayerInfo* layer : iLayers) {
    QORBody* const body = layer->GetLayerBody();
    if (!body) continue;
    if (!check) {
      check.reset(QORCreateCheckLayersOpe(body->GetFactory(), QORTopData(_configuration)));
      if (areKnown) QORMLOCheckUtilities::GetCracksFromDebugBodies(body->GetFactory(), cracks);
    }
    check->AddLayerIntersections(body, layer->GetLayerName());
    check->AddLayerOffsetability(body, layer->GetLayerName(), layer->GetMaterialThickness());
    QORKQITopologyCheckJsonData counts;
    counts.LayerName = layer->GetLayerName();
    if (!counts.Count(body)) continue;
    counts.NbCracks = areKnown ? int64_t(std::count_if(cracks[counts.LayerName].begin(), cracks[counts.LayerName].end(),
                                                       [](const auto& crack) { return crack._CrackType != 3; }))
                               : CountCracks(body, counts.LayerName);
    TellCracks(counts, layer->GetMaterialThickness());
    document.Layers.push_back(counts);
  }
  if (check) {
    // An analysis that has failed must not read as "no crossings".
    if (check->Run() && check->GetIntersectionsResults().empty()) return E_FAIL;
    for (const QORCheckLayersIntersectionsResult* pair : check->GetIntersectionsResults()) {
      document.Intersections.FirstLayers.push_back(pair->_Layer1._LayerName);
      document.Intersections.SecondLayers.push_back(pair->_Layer2._LayerName);
    }
    document.Intersections.NbIntersection = int64_t(document.Intersections.FirstLayers.size());
    for (const QORCheckLayersOffsetabilityResult* result : check->GetOffsetabilityResults())
      if (const int faces = result->_NonOffsetableFaces.Size())
        document.Offsetability.Layers.push_back({result->_Layer._LayerName, faces});
  }
  if (check) TellCampaign(document, *check, iLayers[0]->GetLayerBody());
  const long status = document.ToJsonString(oText);
  if (status >= 0) oText += "\n";
  return status;
}

long QORMSOUtilities::MapKQIWithJsonString(const QORUnicodeString& iReference, const QORUnicodeString& iResult,
                                           QORPGMMapKQIDiagnosis*& ioDiagnosis, const QORKQICheckOption* iOption) {
  return QORMapKQIWithJsonString(iReference, iResult, ioDiagnosis, iOption);
}

long QORMSOUtilities::CreateKQIJsonString(const std::vector<QORIPGMMLOLayerInfo*>& iLayers, QORUnicodeString& oText) {
  std::vector<QORMLOLayerInfo> layers;
  for (const QORIPGMMLOLayerInfo* layer : iLayers) {
    if (!layer) return E_FAIL;
    layers.emplace_back(*layer);
  }
  std::vector<const QORMLOLayerInfo*> records;
  for (const QORMLOLayerInfo& layer : layers) records.push_back(&layer);
  return CreateKQIJsonString(records, oText);
}

long QORMSOUtilities::MapKQIWithJsonString(const QORUnicodeString& iReference, const QORUnicodeString& iResult,
                                           QORPGMMapKQIDiagnosis*& ioDiagnosis, const QORIPGMKQICheckOption& iOption) {
  const QORKQICheckOption option(iOption);
  return QORMapKQIWithJsonString(iReference, iResult, ioDiagnosis, &option);
}

// ------------------------------------------------------------------ for tests

long QORMSOUtilities::CreateKQIndicatorForTestOnly(const QORListPtrQORBody& iBodies,
                                                   const std::vector<QORUnicodeString>& iNames, QORUnicodeString& oText,
                                                   unsigned short iVersion) const {
  if (iVersion != 1 || int(iNames.size()) != iBodies.Size()) return E_FAIL;
  WOXSysJSONObject root;
  root.Set("Desc", "CreateKQIndicatorForTestOnly");
  root.Push(WOXSysJSONPair("Version", 1));
  root.Push(WOXSysJSONPair("NbBodies", iBodies.Size()));
  WOXSysJSONArray indicators;
  for (int i = 1; i <= iBodies.Size(); i++) {
    QORKQITopologyCheckJsonData counts;
    if (!counts.Count(iBodies[i])) return E_FAIL;
    WOXSysJSONObject one;
    one.Push(WOXSysJSONPair("LayerName", iNames[i - 1]));
    const std::pair<const char*, int64_t> members[] = {
        {"BodyTag", counts.BodyTag},     {"NbFaces", counts.NbFaces},
        {"NbShells", counts.NbShells},   {"NbLoops", counts.NbLoops},
        {"NbBorders", counts.NbBorders}, {"NbCracks", CountCracks(iBodies[i], iNames[i - 1])}};
    for (const auto& [key, value] : members) one.Push(WOXSysJSONPair(key, value));
    indicators.Push(one);
  }
  root.Push(WOXSysJSONPair("KQIndicators", indicators));
  return root.Stringify(oText);
}

long QORMSOUtilities::MapKQIndicatorForTestOnly(const QORListPtrQORBody& iBodies,
                                                const std::vector<QORUnicodeString>& iNames,
                                                const QORUnicodeString& iReference, QORVUXOutput& ioReport) const {
  const QORAtEnd write([&] {  // what a campaign has told until now
    if (!GetMLOProjectStatus(Pilot::RQE_INTERACTIVEDEBUGTRACE) || !QORVUXIsUnderQWT::IsUnderQWT()) return;
    if (QORGeoFactory* const factory = iBodies.Size() && iBodies[1] ? iBodies[1]->GetFactory() : nullptr) {
      QORMLODebugDumpSummaryInAFile(factory, "");
      if (GetMLOProjectStatus(Pilot::POLYMORPH_QUALITY)) QORMLODebugDumpPolyMorphSummaryInAFile(factory, "");
    }
    QORMLODebugDelete();
  });
  if (int(iNames.size()) != iBodies.Size()) return E_FAIL;
  WOXSysJSONValue root;
  if (const long status = WOXSysJSON::Load(iReference, root); status < 0) return status;
  long status =
      root["Version"].GetKind() == WOXSysJSONBase::Integer && root["Version"].GetInteger() == 1 ? S_OK : E_FAIL;
  if (status != S_OK || root["KQIndicators"].GetKind() != WOXSysJSONBase::Array) return status;
  for (int i = 1; i <= iBodies.Size(); i++) {
    if (!iBodies[i]) continue;
    const QORUnicodeString& name = iNames[i - 1];
    for (const WOXSysJSONValue& recorded : root["KQIndicators"]) {
      if (!(recorded["LayerName"].GetText() == name)) continue;
      QORKQITopologyCheckJsonData counts;
      if (!counts.Count(iBodies[i])) return E_FAIL;
      counts.LayerName = name, counts.NbCracks = CountCracks(iBodies[i], name);
      constexpr double kUntold = -1;
      TellCracks(counts, kUntold);
      const std::pair<const char*, int64_t> members[] = {{"NbFaces", counts.NbFaces},
                                                         {"NbShells", counts.NbShells},
                                                         {"NbLoops", counts.NbLoops},
                                                         {"NbBorders", counts.NbBorders},
                                                         {"NbCracks", counts.NbCracks}};
      for (const auto& [key, value] : members) {
        const int64_t before = recorded[key].GetInteger();
        if (before == value) continue;
        ioReport << "# MapKQIndicatorForTestOnly::Mapping_" << key << " KO - Layer '" << name
                 << "':\n  - Result BodyTag_" << counts.BodyTag << "/Reference BodyTag_"
                 << recorded["BodyTag"].GetInteger() << " : " << value << "/" << before << "\n";
        status = E_FAIL;
      }
    }
  }
  return status;
}

long QORMSOUtilities::ReadFileForTestOnly(const QORUnicodeString& iPath, QORUnicodeString& oText) const {
  if (!oText.IsEmpty()) return E_FAIL;
  QORFile* file = nullptr;
  if (const long status = QORFOpen(iPath, "r", file); status < 0) return status;
  size_t size = 0, got = 0;
  QORFSize(file, size);
  std::string text(size, '\0');
  long status = S_OK;
  while (status >= 0 && got < size && QORFEof(file) == 1) {
    size_t count = 0;
    status = QORFRead(file, text.data() + got, size - got, count);
    got += count;
  }
  QORFClose(file);
  return status < 0 ? status : oText.BuildFromUTF8(text.data(), got);
}

// ------------------------------------------------------------------ services of the layers' operators

unsigned char QORMSOUtilities::PolyMorphIsAllFastRun(QORUnicodeString& ioMessage) const {
  return QORMLODebugPolyMorphIsAllFastRun(ioMessage);
}
void QORMSOUtilities::ResetAllPolyMorphRunStatus() { QORMLODebugResetAllPolyMorphRunStatus(); }

double QORMSOUtilities::ComputeTransitionZoneSizeFromStepHeight(double iStepHeight) {
  return QORMLOZoneLength(iStepHeight);
}

void QORMSOUtilities::SetVUXReplayPrefixForQWTCreation(const QORUnicodeString& iLayerName, const char* iPart,
                                                       const int* iLargest) {
  constexpr int kNamesRecords = 26, kAsked = 2;
  if (GetKYVProjectLevel(kNamesRecords) != kAsked) return;
  static int number = 0;  // of the whole process
  if (++number; iLargest && number > *iLargest) number = 1;
  QORUnicodeString part(iPart), layer(iLayerName);
  part.ReplaceAll(" ", ""), layer.ReplaceAll("*", "_"), layer.ReplaceAll(" ", "");
  QORUnicodeString name = QORUnicodeString::BuildFromNum(number, number < 10 ? "0%d" : "%d") + "_";
  if (iPart) name += part + "_";
  name += layer;
  QORVUXOutput::GetOut() << "VUXReplay Name : " << name << "\n";
  QORkyvUtilDebug::SwithableSetPrefixeName(name);
}
