#include "QORTopAutoFilletImpl.h"

#include <algorithm>
#include <cmath>

#include "BallRoom.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Ground/NarrowFaces.h"
#include "QORAutoFilletBoxSizeTool.h"
#include "QORAutoFilletMessages.h"
#include "SharpEdgeRounding.h"
#include "Topology/FilletRecognition.h"
#include "Topology/JournalTools.h"
#include "Topology/Objects.h"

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

void QORTopAutoFilletImpl::CheckRadii() const {
  const double smallest = QORAutoFilletBoxSizeTool(*GetFactory()->GetTolerance()).GetToleranceStep();
  std::vector<double> radii{wish.convexRadius, wish.concaveRadius};
  for (const QORAutoFilletRadiusData& own : wish.radii) radii.push_back(own.GetRadius());
  for (const double radius : radii) {
    if (!(radius > smallest)) Fail(QORFilletRadiusTooSmall);
    if (!std::isfinite(radius)) Fail(QORFilletRadiusTooLarge);
  }
}

/// Neither has an edge room, nor does a thin plate get round as a whole.
bool QORTopAutoFilletImpl::FitsNowhere(const std::vector<SharpEdge>& iEdges, const BallRoom& iRoom) const {
  return std::ranges::none_of(iEdges, [&](const SharpEdge& edge) { return iRoom.HasRoom(edge); }) &&
         std::ranges::none_of(FindNarrowFaces(_body, iEdges, {}), &NarrowFace::face);
}

// ------------------------------------------------------------------ after the run

void QORTopAutoFilletImpl::AddDeclarativeManifoldAgents(QORCellManifoldsManager* ioManager) {
  if (std::abs(wish.convexRadius - wish.concaveRadius) > GetFactory()->GetResolution()) return;
  auto* const agent = new QORFilletManifoldCreator(wish.convexRadius);
  QORSoftwareConfiguration* const configuration = GetTopData().GetSoftwareConfiguration();
  agent->SetCellFollower(
      new QORVUXJournalCellFollower(configuration, GetFactory(), new QORTopJournalSpy(configuration)));
  ioManager->AddAgent(agent);
}

int QORTopAutoFilletImpl::CheckOutput(QORVUXOutput& ioOut) {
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
  for (const auto& parting : wish.partings) AddInputBody(parting->GetBody(), QORTopOtherInput);
  for (const QORListPtrQORFace* faces : {&wish.keepFaces, &wish.removeFaces, &wish.onlyFaces})
    for (QORFace* face : *faces) AddInputObject(face, QORTopOtherInput);
  SetFullyDefinedForInputAndOutputObjects(1);
}

void QORTopAutoFilletImpl::Describe(QORRecordFields& ioFields) {
  short version = 7;
  ioFields("iVersion", version);
  if (version < 1 || version > 7) ioFields.Refuse("this version of its block is not known here");
  int keep = wish.keepFaces.Size(), remove = wish.removeFaces.Size(), only = wish.onlyFaces.Size();
  int partings = int(wish.partings.size());
  ioFields("NbKeepFaces", keep);
  ioFields("NbRemoveFaces", remove);
  if (version >= 3) ioFields("NbOnlyFaces", only);
  if (version >= 4) ioFields("NbPartingElements", partings);
  if (ioFields.IsReading()) {
    QORListPtrQORBody bodies;
    ioFields.TakeCells(partings, bodies);
    for (QORBody* body : bodies) wish.partings.push_back(std::make_shared<QORAutoFilletParting>(body));
    ioFields.TakeCells(keep, wish.keepFaces);
    ioFields.TakeCells(remove, wish.removeFaces);
    ioFields.TakeCells(only, wish.onlyFaces);
  }
  ioFields.Length("ConvexRadius", wish.convexRadius);
  ioFields.Length("ConcaveRadius", wish.concaveRadius);

  // Settings of earlier generations keep their places.
  double unused = 0;
  bool unusedFlag = false;
  for (const char* label : {"MaxLength", "Accuracy", "SmoothAccuracy", "IterationsMax", "Sag"}) ioFields(label, unused);
  for (const char* label : {"LinkRadii", "SmoothBorders", "DivideMovables", "RunSmoothing"})
    ioFields(label, unusedFlag);
  ioFields("UseBlendForLinearZones", wish.blendsLinearZones);
  ioFields("UseEnhancedHardZonesManagement", wish.enhancesHardZones);
  ioFields("PreviewOnly", wish.preview);
  ioFields("SewOnlyOneByOne", wish.sewsOneByOne);
  if (version >= 2) ioFields("FitTrimRibbon", wish.fitsTrimRibbon);
  if (version >= 5) {
    ioFields("DoNotForceParanoidMode", wish.neverForcesParanoidMode);
    ioFields("FirstFilletThrow", wish.firstThrows);
  }
  if (ioFields.IsReading()) wish.forcesParanoidMode = !wish.neverForcesParanoidMode;
  if (version >= 6) {
    ioFields("CurvatureCheck", wish.checksCurvature);
    ioFields.Length("CurvatureCheckRadius", wish.curvatureRadius);
    ioFields("FatalCurvatureCheck", wish.refusesCurvature);
    ioFields.Length("FatalCurvatureCheckRadius", wish.fatalCurvatureRadius);
  }
  if (version < 7) return;
  std::vector<QORAutoFilletRadiusData> radii(wish.radii.begin(), wish.radii.end());
  ioFields.Each("RadiusData", radii, [](QORRecordFields& ioRecord, QORAutoFilletRadiusData& ioOwn) {
    QOREdge* edge = ioOwn.GetEdge();
    double radius = ioOwn.GetRadius();
    ioRecord("", edge);
    ioRecord.Length("", radius);
    ioOwn = QORAutoFilletRadiusData(edge, radius);
  });
  if (ioFields.IsReading()) wish.radii = QORListValQORAutoFilletRadiusData(radii.data(), int(radii.size()));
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
  tags("Keep Faces : ", wish.keepFaces);
  tags("Remove Faces : ", wish.removeFaces);
  tags("Only Faces : ", wish.onlyFaces);
  ioOut << "PartingElements : ";
  for (const auto& parting : wish.partings) ioOut << parting->GetBody()->GetPersistentTag() << " ";
  ioOut << "\nConvex Radius : " << wish.convexRadius << "\nConcave Radius : " << wish.concaveRadius << "\n";
  if (wish.radii.Size()) ioOut << "Radius Data:";
  for (const QORAutoFilletRadiusData& own : wish.radii)
    ioOut << " (Edge" << own.GetEdgeTag() << ",R=" << own.GetRadius() << ")";
  if (wish.radii.Size()) ioOut << "\n";
  ioOut << "Use Blend For Linear Zones : " << word(wish.blendsLinearZones)
        << "\nFit Trim Ribbon : " << word(wish.fitsTrimRibbon)
        << "\nUse Enhanced Hard Zones Management : " << word(wish.enhancesHardZones)
        << "\nPreview Only : " << word(wish.preview)
        << "\nDoNotForceParanoidMode : " << word(wish.neverForcesParanoidMode)
        << "\nFirstFilletThrow : " << word(wish.firstThrows) << "\n";
  const auto check = [&](const char* iTitle, bool iIsOn, double iRadius) {
    ioOut << iTitle << word(iIsOn);
    if (iIsOn) ioOut << ", " << iRadius;
    ioOut << "\n";
  };
  check("CurvatureCheck : ", wish.checksCurvature, wish.curvatureRadius);
  check("FatalCurvatureCheck : ", wish.refusesCurvature, wish.fatalCurvatureRadius);
}
