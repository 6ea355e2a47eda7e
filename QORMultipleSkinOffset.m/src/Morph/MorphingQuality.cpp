// How good a morphing is, for who studies many of them: figures on the common output and in files, bodies to look at.
// Each has a switch of its own; POLYMORPH_QUALITY turns all of them on but the points themselves.
#include <map>

#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Harness/Queries.h"
#include "MultiLayer/KQIResult.h"
#include "Operators/Utilities.h"
#include "Persistence/PersistentBodyTools.h"
#include "QORTopPolyMorphingDeformationCheckerImpl.h"
#include "QORTopPolyMorphingImpl.h"
#include "Topology/Debug.h"
#include "Topology/Places.h"
#include "Topology/ShapeUtilities.h"

using Pilot = QORMLOProjectPilot;
using Told = QORPolyMorphingInputData;

bool QORTopPolyMorphingImpl::IsAsked(Pilot::ProjectName iSwitch) const {
  const bool isForMissingFaces =
      iSwitch == Pilot::POLYMORPH_CRACKS && GetMLOProjectStatus(Pilot::CHECKLAYERS_MISSINGFACES);
  return GetMLOProjectStatus(iSwitch) || GetMLOProjectLevel(Pilot::POLYMORPH_QUALITY) || isForMissingFaces;
}

void QORTopPolyMorphingImpl::AnalyseOffsets() {
  static constexpr const char* verdicts[] = {"",
                                             " is nochange !",
                                             " is offset ready !",
                                             " is varoffset ready !",
                                             " is quasioffset ready !",
                                             " is nooffset ready !"};
  for (QORMorphingArea& area : _areas) {
    area.quality.offsetKind = area.AnalyseOffset();
    if (area.quality.offsetKind == QORMLODebugAreaData::Offset && GetMLOProjectStatus(Pilot::POLYMORPH_OFFSET))
      area.type = Told::Offset;
    for (const QORCell* face : area.faces)
      QORVUXOutput::GetOut() << "\n##RQE | Face : " << face->GetPersistentTag() << verdicts[area.quality.offsetKind]
                             << "\n";
  }
}

// ------------------------------------------------------------------ bodies

namespace {

/// The ways of some points in one body, those that stay as vertices. Null: there are none.
QORBody* CreateVectorFieldBody(QORGeoFactory* iFactory, const QORMorphingArea& iArea, const QORRawCollint& iRanks) {
  QORListPtrQORBody ways;
  for (int i = 1; i <= iRanks.Size(); i++) {
    const QORMathPoint &from = iArea.sources[iRanks[i]], &to = iArea.targets[iRanks[i]];
    QORVertex* vertex = nullptr;
    ways.Append(from.DistanceTo(to) > iFactory->GetResolution()
                    ? iFactory->CreateWireBody(iFactory->CreateLine(from, to))
                    : QORkyvBodyUtil::CreateVertexBody(iFactory, from, vertex));
  }
  if (!ways.Size()) return nullptr;
  QORBody* const all = QORGMLumoShapeUtilities::CreateNewBodyByMergingBodyList(nullptr, ways);
  for (QORBody* way : ways) iFactory->Remove(way);
  return all;
}

QORListPtrQOREdge GetEdgesOf(QORFace* iFace) {
  QORListPtrQORCell cells;
  QORListPtrQOREdge edges;
  iFace->GetCells(1, cells);
  for (QORCell* cell : cells) edges.Append(cell->CastToEdge());
  return edges;
}

QORBody* CreatePointsBody(QORGeoFactory* iFactory, const std::vector<QORMathPoint>& iPoints) {
  QORListPtrQORBody bodies;
  QORVertex* vertex = nullptr;
  for (const QORMathPoint& point : iPoints) bodies.Append(QORkyvBodyUtil::CreateVertexBody(iFactory, point, vertex));
  if (!bodies.Size()) return nullptr;
  QORBody* const all = QORGMLumoShapeUtilities::CreateNewBodyByMergingBodyList(nullptr, bodies);
  for (QORBody* body : bodies) iFactory->Remove(body);
  return all;
}

/// Each source shows its place in the list.
void AnnotateVectorFieldPoints(QORBody* ioField, const QORMorphingArea& iArea) {
  QORListPtrQORCell vertices;
  ioField->GetCells(0, vertices);
  for (QORCell* vertex : vertices) {
    QORMathPoint place;
    vertex->CastToVertex()->GetMathPoint(place);
    for (int i = 1; i <= iArea.sources.Size(); i++)
      if (iArea.sources[i].DistanceTo(place) <= ioField->GetFactory()->GetResolution())
        QORkyvUtilDebug::PutAnnotationOnCell(vertex, ("Pt#" + std::to_string(i)).c_str(), "nvux");
  }
}

}  // namespace

void QORTopPolyMorphingImpl::CreateDebugBodies() const {
  if (!GetMLOProjectStatus(Pilot::POLYMORPH_SHOW_FIELD) || QORVUXIsUnderQWT::IsUnderQWT()) return;
  ShowInputs();
  for (const QORMorphingArea& area : _areas) {
    QORRawCollint all;
    for (int i = 1; i <= area.sources.Size(); i++) all.Append(i);
    QORBody* const field = CreateVectorFieldBody(GetFactory(), area, all);
    if (!field) continue;
    const std::string suffix = "_InputVectorField#" + std::to_string(area.quality.number);
    QORkyvUtilDebug::PutNameAndColorOnBody(field, layerName + suffix.c_str(), 15, 0, 0);
    if (GetMLOProjectStatus(Pilot::POLYMORPH_DISPLAYPOINTORDER)) AnnotateVectorFieldPoints(field, area);
  }
}

/// Faces and edges as they were told and as they are morphed, and the zones.
void QORTopPolyMorphingImpl::ShowInputs() const {
  const auto show = [&](const QORAnyCells& cells, const char* suffix) {
    QORBodyPutName(QORCreatePlace(GetFactory(), cells), layerName + suffix);
  };
  QORListPtrQORFace told, morphed;
  for (const QORPMInputFace& face : inputFaces) told.AppendUnique(face.GetFace());
  for (const QORMorphingArea& area : _areas)
    for (QORCell* face : area.faces) morphed.AppendUnique(face->CastToFace());
  QORListPtrQOREdge edges, ends;
  for (QORFace* face : morphed)
    for (QOREdge* edge : GetEdgesOf(face))
      if (_samples && _samples->Find(edge)) edges.AppendUnique(edge);
  if (told.Size()) show(told, "_PMInputFaces");
  if (morphed.Size()) show(morphed, "_PMFaces");
  if (edges.Size()) show(edges, "_PMEdges");
  if (_samples && _samples->GetMarshVertices().Size()) show(_samples->GetMarshVertices(), "_KeepTangencyVertices");
  std::map<const char*, std::vector<QORMathPoint>> points;
  QORListPtrQORBody borders;
  for (const auto& zone : transitionZones) {
    ends.Append(zone->GetInputEdges()), zone->GetParallelWires(borders);
    for (int i = 1; i <= zone->GetNbLimitPoints(); i++)
      zone->GetLimitPoint(i)->GetPoint(points["_TrZ_LP"].emplace_back());
    for (int i = 1; i <= zone->GetNbInsideVertices(); i++)
      zone->GetInsideVertex(i)->GetVertex()->GetMathPoint(points["_TrZ_IV"].emplace_back());
    for (int i = 1; i <= zone->GetNbAdditionalPoints(); i++)
      zone->GetAdditionalPoint(i)->GetPoint(points["_TrZ_AP"].emplace_back());
  }
  if (ends.Size()) show(ends, "_TrZ_ME");
  if (borders.Size())
    QORBodyPutName(QORGMLumoShapeUtilities::CreateNewBodyByMergingBodyList(nullptr, borders),
                   layerName + "_TrZ_ParallelWire");
  for (const auto& [suffix, places] : points)
    if (QORBody* const body = CreatePointsBody(GetFactory(), places)) QORBodyPutName(body, layerName + suffix);
}

void QORTopPolyMorphingImpl::CheckDeformationVectors() {
  QORListPtrQORBody ways;
  QORListPtrQORFace bad;
  for (QORMorphingArea& area : _areas) {
    if (!area.result || area.type == Told::NoChange) continue;
    QORPersistentBody* before = QORTopLightUtil::CallExtractCells(_workingBody, area.faces, GetRunContext());
    if (!before) continue;
    QORTopPolyMorphingDeformationCheckerImpl check(before->GetBody(), area.result->GetBody(), GetFactory(), Data());
    (void)QORTry([&] {
      check.RunOperator();
      if (QORBody* const found = check.GetVectorsBody()) ways.Append(found);
    });
    area.quality.hasBumps = check.GetNbBadFaces() > 0;
    bad.Append(check.GetBadFaces());
    GetRunContext()->MyRemoveBodyWithCheck(before);
  }
  if (ways.Size()) {
    QORBody* const all = ways.Size() == 1 ? ways[1]
                                          : QORGMLumoShapeUtilities::CreateNewBodyByMergingBodyList(
                                                GetTopData().GetSoftwareConfiguration(), ways);
    QORBodyPutName(all, "DeformationCheckerVectors_" + layerName);
  }
  if (!bad.Size()) return;
  QORVUXOutput::GetOut() << "CheckAreaKPI, " << layerName << ", faces with bumps or dents: " << bad.Size() << "\n";
  QORkyvUtilDebugCheck::CreateDebugBody(GetFactory(), bad, layerName, "deformationQualityDebugBody");
}

// ------------------------------------------------------------------ figures

void QORTopPolyMorphingImpl::DumpAreaKPI() const {
  QORVUXOutput& out = QORVUXOutput::GetOut();
  out << "CheckAreaKPI, Layer, NumArea, AreaType, #Points, #FrozenPoints, CPUTime\n";
  for (const QORMorphingArea& area : _areas) {
    constexpr double kFrozen = 0.005;
    const char* const type = area.type == Told::Deform     ? "VectorField"
                             : area.type == Told::NoChange ? "NoChange"
                                                           : "Offset";
    out << "CheckAreaKPI, " << layerName << ", Area#" << area.quality.number << ", " << type << ", "
        << area.sources.Size() << ", " << area.GetNbNullVectors(kFrozen) << ", " << area.quality.milliseconds << "\n";
  }
}

void QORTopPolyMorphingImpl::CheckResult(const Checks& iChecks) {
  QORVUXOutput& out = QORVUXOutput::GetOut();
  if (iChecks.cracks && GetMLOProjectStatus(Pilot::CHECKLAYERS_CRACKS)) {
    const std::unique_ptr<QORVUXJournalList> journal(CreateResultJournal(GetPersistentResultBody()));
    const QORUnicodeString prefix(iChecks.isForReplay ? "ForQWT_" : "");
    QORMLOCheckUtilities::CheckCracks(GetTopData().GetSoftwareConfiguration(), GetInputBody(), GetResult(),
                                      journal.get(), prefix + layerName, nullptr, true);
  } else if (iChecks.cracks) {
    QORkyvUtilDebugCheck::DetectMaxGapG0G1WithTrace(GetInputBody(), GetResult(), layerName, out, 100, 5);
  }
  if (iChecks.slopes)
    for (const QORMorphingArea& area : _areas)
      if (const int steep = area.GetNbBigSlopeVectors())
        out << layerName << ", Area#" << area.quality.number << ", big slopes: " << steep << "\n";
  if (!iChecks.crossedVectors || QORVUXIsUnderQWT::IsUnderQWT()) return;
  QORListPtrQORBody fields;
  for (const QORMorphingArea& area : _areas) {
    QORRawCollint ranks;
    area.GetCrossedVectors(ranks);
    if (QORBody* const field = CreateVectorFieldBody(GetFactory(), area, ranks)) fields.Append(field);
  }
  if (!fields.Size()) return;
  QORBody* const all = QORGMLumoShapeUtilities::CreateNewBodyByMergingBodyList(nullptr, fields);
  for (QORBody* field : fields) GetFactory()->Remove(field);
  QORkyvUtilDebug::PutNameAndColorOnBody(all, layerName + "_CrossedVectorField", 15, 5, 0);
}

// A single run writes a file of its own. While a campaign is traced, who checks its layers does.
void QORTopPolyMorphingImpl::TellCampaign() {
  std::vector<QORMLODebugAreaData> told;
  for (QORMorphingArea& area : _areas) {
    QORMLODebugAreaData& data = told.emplace_back(area.quality);
    data.faces = area.faces.Size(), data.vectors = area.sources.Size();
    data.crossedVectors = area.GetNbCrossedVectors(), data.bigSlopeVectors = area.GetNbBigSlopeVectors();
    data.isMissing = !area.result, data.isFrozen = area.type == Told::NoChange;
  }
  if (GetMLOProjectStatus(Pilot::RQE_INTERACTIVEDEBUGTRACE))
    return QORMLODebugAddPolyMorphData(layerName, layerThickness, _cracks, told);
  QORMLOInteractiveDebugData own;
  QORMLOInteractiveDebugLayerDatum& layer = own.FindOrCreateLayerDatum(layerName, layerThickness);
  layer.areas = std::move(told), layer.cracks = _cracks;
  QORMLODebugDumpPolyMorphSummaryOf(own, "");
}

int QORTopPolyMorphingImpl::CheckOutput(QORVUXOutput& ioOut) {
  if (GetResult()) (void)QORTry([&] { CheckResult({true, true, true, false}); });
  return QORPersistentExtTopOperator::CheckOutput(ioOut);
}

void QORTopPolyMorphingImpl::JustAfterRunPersistentOperator() {
  if (!mayUseWorker) return;  // who has sent this run to a worker tells
  const bool isQualityAsked = GetMLOProjectLevel(Pilot::POLYMORPH_QUALITY) != 0;
  // What is told of a result never takes it away.
  const bool isForReplay =
      GetMLOProjectStatus(Pilot::CHECKLAYERS_CRACKS) && (QORVUXIsUnderQWT::IsUnderQWT() || isCheckedForReplay);
  const Checks checks{isForReplay || IsAsked(Pilot::POLYMORPH_CRACKS), IsAsked(Pilot::POLYMORPH_BIG_SLOPES),
                      IsAsked(Pilot::POLYMORPH_CROSSEDVECTORS), isForReplay};
  if (GetResult()) (void)QORTry([&] { CheckResult(checks); });
  if (GetResult() && IsAsked(Pilot::CHECKLAYERS_OFFSETABILITY)) (void)QORTry([&] { CheckDeformedOffsetability(); });
  if (_areas.size() && (isQualityAsked || (GetMLOProjectStatus(Pilot::RQE_INTERACTIVEDEBUGTRACE) &&
                                           GetMLOProjectLevel(Pilot::RQE_AUGMENTEDDUMPFORASSESSMENT))))
    (void)QORTry([&] { TellCampaign(); });
}
