#include "QORTopAutoFilletImpl.h"

#include <algorithm>
#include <cmath>

#include "AutoBase/Debug.h"
#include "BallRoom.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Ground/NarrowFaces.h"
#include "Lines/ConfrontableFaces.h"
#include "Operators/FilletResolution.h"
#include "QORAutoFilletBoxSizeTool.h"
#include "QORAutoFilletMessages.h"
#include "QORTopFilletAssistantImpl.h"
#include "SharpEdgeRounding.h"
#include "Topology/FilletRecognition.h"
#include "Topology/JournalTools.h"
#include "Topology/Objects.h"

double AutoFilletOptions::GetFatalRadius() const {
  const double own = refusesCurvature ? fatalCurvatureRadius : 0;
  return checksCurvature && QORAUTOOPDEBUG::ForceHighCurvatureFailure() ? std::max(own, curvatureRadius) : own;
}

QORTopAutoFilletImpl::QORTopAutoFilletImpl(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody)
    : QORExtTopOperator(iFactory, iData), _body(iBody) {
  options.firstGeneration = QORMathDebug::integerGetEnv("QORAutoFilletForceV1") != 0;
}

QORTopAutoFilletImpl::~QORTopAutoFilletImpl() {
  for (QORAutoBaseScan* scan : previewScans) delete scan;
}

QORAutoFilletScan* QORTopAutoFilletImpl::TakeScan(QORAutoBaseScan::ScanType iType) {
  for (int i = previewScans.Size(); i > 0; i--) {
    QORAutoBaseScan* const scan = previewScans[i];
    if (!scan || scan->GetType() != iType || !scan->GetAsAutoFilletScan()) continue;
    previewScans.RemovePosition(i);
    return scan->GetAsAutoFilletScan();
  }
  return nullptr;
}

// ------------------------------------------------------------------ what every run asks first

void QORTopAutoFilletImpl::StartRun() {
  RemoveAllWarning();
  for (QORAutoBaseScan* scan : previewScans) delete scan;
  previewScans.RemoveAll();
  missingSlivers.RemoveAll();
  QORVUXCheck(_body);
  QORVUXCheck(GetFactory());
  if (GetFreezeMode() != QORBodyFreezeOff) return;
  QORVUXOutput::GetOut() << "AutoFillet : QORBodyFreezeOff mode is UNSUPPORTED\n";
  Fail(QORFilletNeedsFrozenResult);
}

void QORTopAutoFilletImpl::CheckTooSmallInputRadius() const {
  const double smallest = QORAutoFilletBoxSizeTool(*GetFactory()->GetTolerance()).GetToleranceStep();
  std::vector<double> radii{options.convexRadius, options.concaveRadius};
  for (const QORAutoFilletRadiusData& own : options.radii) radii.push_back(own.GetRadius());
  for (const double radius : radii) {
    if (!(radius > smallest)) Fail(QORFilletRadiusTooSmall);
    if (!std::isfinite(radius)) Fail(QORFilletRadiusTooLarge);
  }
}

void QORTopAutoFilletImpl::CheckExistingSameRadiusFillets() {
  const double resolution = QORFilletResolution();
  QORListPtrQORCell fillets;
  for (QORFace* face : _body->GetFaces()) {
    const double radius = QORAutoFilletConfrontableFaces::GetRadiusOf(face);
    const double off = std::min(std::abs(radius - options.convexRadius), std::abs(radius - options.concaveRadius));
    QORFilletForm form;
    if (off <= resolution && QORRecogniseFillet(face, _body, form)) fillets.Append(face);
  }
  if (fillets.Size()) Warn(QORFilletsOfSameRadius, fillets);
}

std::unique_ptr<QORTopFilletAssistant> QORTopAutoFilletImpl::CreateFilletAssistantOperator() const {
  const QORTopData data(GetTopData().GetSoftwareConfiguration());
  auto* const assistant = new QORTopFilletAssistantImpl(GetFactory(), data, _body);
  assistant->options = options;
  return std::make_unique<QORTopFilletAssistant>(GetFactory(), data, assistant);
}

/// Neither has an edge room, nor does a thin plate get round as a whole.
bool QORTopAutoFilletImpl::FitsNowhere(const std::vector<SharpEdge>& iEdges, const BallRoom& iRoom) const {
  if (std::ranges::any_of(iEdges, [&](const SharpEdge& edge) { return iRoom.IsOpen(edge); })) return false;
  // One that has room is enough, and mostly there is one among a few: these take a mesh of what is near them only.
  constexpr size_t kFew = 8;
  std::vector<SharpEdge> few;
  for (size_t i = 0; i < iEdges.size(); i += 1 + iEdges.size() / kFew) few.push_back(iEdges[i]);
  const auto hasRoomIn = [](const std::vector<SharpEdge>& edges, const BallRoom& room) {
    return std::ranges::any_of(edges, [&](const SharpEdge& edge) { return room.HasRoom(edge); });
  };
  const double smallest = std::ranges::min_element(iEdges, {}, &SharpEdge::radius)->radius;
  return !hasRoomIn(few, BallRoom(_body, smallest, few)) && !hasRoomIn(iEdges, iRoom) &&
         std::ranges::none_of(FindNarrowFaces(_body, iEdges), &NarrowFace::face);
}

// ------------------------------------------------------------------ after the run

void QORTopAutoFilletImpl::AddDeclarativeManifoldAgents(QORCellManifoldsManager* ioManager) {
  if (std::abs(options.convexRadius - options.concaveRadius) > QORFilletResolution()) return;
  auto* const agent = new QORFilletManifoldCreator(options.convexRadius);
  QORSoftwareConfiguration* const configuration = GetTopData().GetSoftwareConfiguration();
  agent->SetCellFollower(
      new QORVUXJournalCellFollower(configuration, GetFactory(), new QORTopJournalSpy(configuration)));
  ioManager->AddAgent(agent);
}

int QORTopAutoFilletImpl::CheckOutput(QORVUXOutput& ioOut) {
  RequireDefinitionOfInputAndOutputObjects();
  const bool hasResult = GetResult();
  if (!hasResult) ioOut << "<** No Result\n";
  QORVUXOutput::GetStatus() << "   BodyResult existence : " << (hasResult ? "OK\n" : "KO\n");
  return hasResult ? 0 : 2;
}

// ------------------------------------------------------------------ recording

void QORTopAutoFilletImpl::RequireDefinitionOfInputAndOutputObjects() {
  if (IsFullyDefinedForInputAndOutputObjects()) return;
  RemoveInputObjects();
  AddInputBody(_body, QORTopOtherInput);
  for (const auto& parting : options.partings) AddInputBody(parting->GetBody(), QORTopOtherInput);
  for (const QORListPtrQORFace* faces : {&options.keepFaces, &options.removeFaces, &options.onlyFaces})
    for (QORFace* face : *faces) AddInputObject(face, QORTopOtherInput);
  SetFullyDefinedForInputAndOutputObjects(1);
}

void QORTopAutoFilletImpl::Describe(QORRecordFields& ioFields) {
  short version = ioFields.IsReading() ? -1 : 7;
  ioFields("iVersion", version);
  if (version < 1 || version > 7) ioFields.Refuse("this version of its block is not known here");
  int keep = options.keepFaces.Size(), remove = options.removeFaces.Size(), only = options.onlyFaces.Size();
  int partings = int(options.partings.size());
  ioFields("NbKeepFaces", keep);
  ioFields("NbRemoveFaces", remove);
  if (version >= 3) ioFields("NbOnlyFaces", only);
  if (version >= 4) ioFields("NbPartingElements", partings);
  if (std::min({keep, remove, only, partings}) < 0) ioFields.Refuse("it counts less than no cells");
  if (ioFields.IsReading()) {
    QORListPtrQORBody bodies;
    ioFields.TakeCells(partings, bodies);
    for (QORBody* body : bodies) options.partings.push_back(std::make_shared<QORAutoFilletParting>(body));
    ioFields.TakeCells(keep, options.keepFaces);
    ioFields.TakeCells(remove, options.removeFaces);
    ioFields.TakeCells(only, options.onlyFaces);
    for (const QORFace* face : options.keepFaces) QORVUXDebug::PutColor(face, 9, 7, 15);
    for (const QORFace* face : options.onlyFaces) QORVUXDebug::PutColor(face, 7, 15, 9);
    for (const QORFace* face : options.removeFaces) QORVUXDebug::PutColor(face, 15, 0, 0);
  }
  ioFields.Length("ConvexRadius", options.convexRadius);
  ioFields.Length("ConcaveRadius", options.concaveRadius);

  // Settings of earlier generations keep their places.
  double unused = 0;
  bool unusedFlag = false;
  for (const char* label : {"MaxLength", "Accuracy", "SmoothAccuracy", "IterationsMax", "Sag"}) ioFields(label, unused);
  for (const char* label : {"LinkRadii", "SmoothBorders", "DivideMovables", "RunSmoothing"})
    ioFields(label, unusedFlag);
  ioFields("UseBlendForLinearZones", options.blendsLinearZones);
  ioFields("UseEnhancedHardZonesManagement", options.enhancesHardZones);
  ioFields("PreviewOnly", options.preview);
  ioFields("SewOnlyOneByOne", options.sewsOneByOne);
  if (version >= 2) ioFields("FitTrimRibbon", options.fitsTrimRibbon);
  if (version >= 5) {
    ioFields("DoNotForceParanoidMode", options.neverForcesParanoidMode);
    ioFields("FirstFilletThrow", options.firstThrows);
  }
  if (ioFields.IsReading()) options.forcesParanoidMode = !options.neverForcesParanoidMode;
  if (version >= 6) {
    ioFields("CurvatureCheck", options.checksCurvature);
    ioFields.Length("CurvatureCheckRadius", options.curvatureRadius);
    ioFields("FatalCurvatureCheck", options.refusesCurvature);
    ioFields.Length("FatalCurvatureCheckRadius", options.fatalCurvatureRadius);
  }
  if (version < 7) return;
  std::vector<QORAutoFilletRadiusData> radii(options.radii.begin(), options.radii.end());
  ioFields.Each("RadiusData", radii, [](QORRecordFields& ioRecord, QORAutoFilletRadiusData& ioOwn) {
    QOREdge* edge = ioOwn.GetEdge();
    double radius = ioOwn.GetRadius();
    ioRecord("", edge);
    ioRecord.Length("", radius);
    ioOwn = QORAutoFilletRadiusData(edge, radius);
  });
  if (ioFields.IsReading()) options.radii = QORListValQORAutoFilletRadiusData(radii.data(), int(radii.size()));
}

void QORTopAutoFilletImpl::Dump(QORVUXOutput& ioOut) {
  QORExtTopOperator::Dump(ioOut);
  const auto word = [](bool iYes) { return iYes ? "TRUE" : "FALSE"; };
  const auto tags = [&](const char* iTitle, const QORListPtrQORFace& iFaces) {
    ioOut << iTitle;
    for (QORFace* face : iFaces) ioOut << face->GetPersistentTag() << " ";
    ioOut << "\n";
  };
  ioOut << "**** AutoFillet operation ****\nInputBody : " << (_body ? _body->GetPersistentTag() : 0) << "\n";
  tags("Keep Faces : ", options.keepFaces);
  tags("Remove Faces : ", options.removeFaces);
  tags("Only Faces : ", options.onlyFaces);
  ioOut << "PartingElements : ";
  for (const auto& parting : options.partings) ioOut << parting->GetBody()->GetPersistentTag() << " ";
  ioOut << "\nConvex Radius : " << options.convexRadius << "\nConcave Radius : " << options.concaveRadius << "\n";
  if (options.radii.Size()) ioOut << "Radius Data:";
  for (const QORAutoFilletRadiusData& own : options.radii)
    ioOut << " (Edge" << own.GetEdgeTag() << ",R=" << own.GetRadius() << ")";
  if (options.radii.Size()) ioOut << "\n";
  ioOut << "Use Blend For Linear Zones : " << word(options.blendsLinearZones)
        << "\nFit Trim Ribbon : " << word(options.fitsTrimRibbon)
        << "\nUse Enhanced Hard Zones Management : " << word(options.enhancesHardZones)
        << "\nPreview Only : " << word(options.preview)
        << "\nDoNotForceParanoidMode : " << word(options.neverForcesParanoidMode)
        << "\nFirstFilletThrow : " << word(options.firstThrows) << "\n";
  const auto check = [&](const char* iTitle, bool iIsOn, double iRadius) {
    ioOut << iTitle << word(iIsOn);
    if (iIsOn) ioOut << ", " << iRadius;
    ioOut << "\n";
  };
  check("CurvatureCheck : ", options.checksCurvature, options.curvatureRadius);
  check("FatalCurvatureCheck : ", options.refusesCurvature, options.fatalCurvatureRadius);
}
