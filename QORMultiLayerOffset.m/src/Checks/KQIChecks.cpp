#include <memory>
#include <string>

#include "Base/Error.h"
#include "Geometry/Factory.h"
#include "MultiLayer/KQIDocument.h"
#include "MultiLayer/KQIResult.h"
#include "MultiLayer/ProjectPilot.h"
#include "QORCheckLayersOpe.h"
#include "Topology/Debug.h"
#include "Topology/Objects.h"

// Checks of whole runs, told as key quality indicators.

namespace {

constexpr unsigned kBodyType = 0x8000004;
constexpr const char* kPrefix = "ForQWT_";

/// What the name of a body says of a crack: "ForQWT_Outer ply_DebugCrackEdgeType1_1".
bool ReadName(const QORUnicodeString& iName, QORUnicodeString& oLayer, int& oType) {
  static constexpr const char* kMarks[] = {"_DebugCrackEdgeType1", "_DebugCrackEdgeType2", "_DebugMissingFace"};
  const std::string name = iName.CastToCharPtr(), prefix = kPrefix;
  if (!name.starts_with(prefix)) return false;
  for (int type = 1; type <= 3; type++)
    if (const size_t end = name.rfind(kMarks[type - 1]); end != std::string::npos && end >= prefix.size())
      return oLayer = name.substr(prefix.size(), end - prefix.size()).c_str(), oType = type, true;
  return false;
}

/// Layers meet, but nobody knows where: that must not read as "no crossings".
bool HasFailed(int iAnswer, const QORCheckLayersOpe& iCheck) {
  return iAnswer != 0 && iCheck.GetIntersectionsResults().empty();
}

QORMLOKQILayerData TopologyOf(QORBody* iBody) {
  QORKQITopologyCheckJsonData counts;
  counts.Count(iBody);
  QORMLOKQILayerData layer;
  layer._BodyTag = int(counts.BodyTag);
  layer._NumberOfFaces = int(counts.NbFaces), layer._NumberOfShells = int(counts.NbShells);
  layer._NumberOfLoops = int(counts.NbLoops), layer._NumberOfBorders = int(counts.NbBorders);
  return layer;
}

}  // namespace

void QORMLOCheckUtilities::GetCracksFromDebugBodies(QORGeoFactory* iFactory, Cracks& ioCracks) {
  if (!iFactory) return;
  for (QORGeometry* next = nullptr; (next = iFactory->Next(next, kBodyType));) {
    QORBody* const body = static_cast<QORBody*>(next);
    QORUnicodeString layer;
    QORMLOKQICrack crack;
    if (!ReadName(QORPGMBodyGetName(body), layer, crack._CrackType)) continue;
    for (QOREdge* edge : body->GetEdges()) crack._EdgeTags.push_back(int(edge->GetPersistentTag()));
    ioCracks[layer].push_back(std::move(crack));
  }
}

int QORMLOCheckUtilities::CheckCracks(QORSoftwareConfiguration* iConfiguration, QORBody* iInput, QORBody* iResult,
                                      QORVUXJournalList* iJournal, const QORUnicodeString& iName,
                                      QORListPtrQORCell* ioEdges, bool iCreateBodies) {
  if (!iInput || !iResult || !iJournal) return -1;
  QORGeoFactory* const factory = iResult->GetFactory();
  const std::unique_ptr<QORCheckLayersOpe> check(QORCreateCheckLayersOpe(factory, QORTopData(iConfiguration)));
  check->AddLayerCracks(iInput, iResult, iJournal, iName);
  check->Run();
  int cracks = 0;
  for (const QORCheckLayersCracksResult* result : check->GetCracksResults()) {
    const bool isMissingFace = result->_CrackType == QORCheckLayersCracksResult::MissingFace;
    if (!isMissingFace) cracks++;
    if (ioEdges && !isMissingFace) ioEdges->Append(result->_CrackEdges);
    if (!iCreateBodies) continue;
    const std::string suffix =
        isMissingFace ? "DebugMissingFace_" + std::to_string(result->_MissingFace->GetPersistentTag())
                      : "DebugCrackEdgeType" + std::to_string(result->_CrackType) + "_" + std::to_string(cracks);
    QORkyvUtilDebugCheck::CreateDebugBody(factory, result->_CrackEdges, iName, suffix.c_str());
  }
  const bool countsFaces = GetMLOProjectLevel(QORMLOProjectPilot::RQE_AUGMENTEDDUMPFORASSESSMENT) == 0;
  return countsFaces ? int(check->GetCracksResults().size()) : cracks;
}

long QORMLOCheckUtilities::CheckLayersForKQIResult(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                                   const Layers& iLayers, QORMLOKQIResult& ioResult) {
  if (!iFactory || !iConfiguration) return E_FAIL;
  using Result = QORMLOKQIResult;
  const int filter = ioResult._Filter;
  const bool meet = filter & (Result::Crossings | Result::Penetrations), move = filter & Result::Offsetability;
  const std::unique_ptr<QORCheckLayersOpe> check(QORCreateCheckLayersOpe(iFactory, QORTopData(iConfiguration)));
  auto nameOf = [](const QORMLOLayerInfoForMLR& layer) {
    QORUnicodeString name;
    layer.GetLayerName(name);
    return name;
  };
  for (const auto& [layer, body] : iLayers) {
    if (!layer || !body) continue;
    if (meet) check->AddLayerIntersections(body, nameOf(*layer), layer->GetLayerID());
    if (move) check->AddLayerOffsetability(body, nameOf(*layer), layer->GetLayerThickness());
  }
  if (HasFailed(check->Run(), *check)) return E_FAIL;
  std::map<const QORBody*, const QORCheckLayersOffsetabilityResult*> moves;
  for (const auto* result : check->GetOffsetabilityResults()) moves.emplace(result->_Layer._LayerBody, result);
  Cracks cracks;
  if (filter & (Result::Cracks | Result::MissingFaces)) GetCracksFromDebugBodies(iFactory, cracks);

  for (const auto& [layer, body] : iLayers) {
    if (!layer || !body) continue;
    QORMLOKQILayerData data = filter & Result::Topology ? TopologyOf(body) : QORMLOKQILayerData();
    data._LayerName = nameOf(*layer);
    if (const auto found = moves.find(body); found != moves.end()) {
      const QORCheckLayersOffsetabilityResult& result = *found->second;
      for (QORFace* face : result._NonOffsetableFaces)
        data._NonOffsetableFaces.push_back(int(face->GetPersistentTag()));
      const bool wasTried = QORGetEnv("QORCheckLayers_ThickPlus") != nullptr;
      data._IsOffsetable = data._NonOffsetableFaces.empty() && (!wasTried || result._ThickPlusOffsetable);
    }
    for (const QORMLOKQICrack& crack : cracks[data._LayerName])
      if (filter & (crack._CrackType == 3 ? Result::MissingFaces : Result::Cracks)) data._Cracks.push_back(crack);
    ioResult.AddLayer(layer->GetLayerID(), data);
  }
  for (const QORCheckLayersIntersectionsResult* pair : check->GetIntersectionsResults())
    for (const QORLayerIntersectionResultData* place : pair->_IntersectionData) {
      QORMLOKQIIntersection one{pair->_Layer1._LayerID, pair->_Layer2._LayerID};
      place->GetIntersectionType(one._IntersectionType);
      one._Face1Tag = place->_Face1->GetPersistentTag(), one._Face2Tag = place->_Face2->GetPersistentTag();
      ioResult.AddIntersection(one._Layer1ID, one._Layer2ID, one);
    }
  return S_OK;
}
