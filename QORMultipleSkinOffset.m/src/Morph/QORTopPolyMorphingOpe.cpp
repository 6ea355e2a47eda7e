#include "QORTopPolyMorphingOpe.h"

#include <algorithm>
#include <cmath>

#include "Base/System.h"
#include "Geometry/Factory.h"
#include "MultiLayer/ProjectPilot.h"
#include "QORMSOUtilities.h"
#include "QORTopPolyMorphingImpl.h"

QORVUXImplementMetaClass(QORTopPolyMorphingOpe, QORPersistentOperator);

QORTopPolyMorphingOpe::QORTopPolyMorphingOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                             QORTopPolyMorphingImpl* iImplementation)
    : QORPersistentOperator(iFactory, iData, iImplementation), _implementation(iImplementation) {}

// What is no number lies nowhere.
static void CheckPoints(QORGeoFactory* iFactory, const QORListValQORMathPoint& iSources,
                        const QORListValQORMathPoint& iTargets) {
  const double farthest = iFactory->GetModelSize();
  auto liesInModel = [&](const QORMathPoint& place) {
    return std::abs(place[0]) <= farthest && std::abs(place[1]) <= farthest && std::abs(place[2]) <= farthest;
  };
  if (iSources.Size() != iTargets.Size() || !std::all_of(iSources.begin(), iSources.end(), liesInModel) ||
      !std::all_of(iTargets.begin(), iTargets.end(), liesInModel))
    QORError::Throw(new QORTopOpIntError(QORPolyMorphingPoints, "QORTopologicalOperators"));
}

long QORTopPolyMorphingOpe::AppendDeform(const QORListPtrQORFace& iFaces, const QORListValQORMathPoint& iSources,
                                         const QORListValQORMathPoint& iTargets) {
  CheckPoints(GetFactory(), iSources, iTargets);
  if (!iFaces.Size() || iFaces.Locate(nullptr)) return E_FAIL;
  QORPolyMorphingInputData* known = _implementation->FindWithSameFaces(iFaces);
  for (const QORPolyMorphingInputData& other : _implementation->inputs)  // no face may come out twice
    if (!known && std::any_of(iFaces.begin(), iFaces.end(), [&](QORFace* face) { return other.faces.Locate(face); }))
      return E_FAIL;
  if (!known) known = &_implementation->inputs.emplace_back(QORPolyMorphingInputData{iFaces, {}, {}});
  known->sources = iSources, known->targets = iTargets;
  return S_OK;
}

long QORTopPolyMorphingOpe::AppendFreeDeform(const QORListPtrQORFace& iFaces) {
  const QORPolyMorphingInputData* const known = _implementation->FindWithSameFaces(iFaces);
  if (known && known->GetType() != QORPolyMorphingInputData::NoChange)
    QORError::Throw(QORkyvCreateInvalidInternalDataError(__FILE__, __LINE__));
  return AppendDeform(iFaces, {}, {});
}

long QORTopPolyMorphingOpe::AppendInputFaces(const std::vector<const QORPMInputFace*>& iFaces) {
  for (const QORPMInputFace* face : iFaces)
    if (face && face->GetFace()) _implementation->inputFaces.push_back(*face);
  return S_OK;
}
long QORTopPolyMorphingOpe::AppendInputEdges(const std::vector<const QORPMInputEdge*>& iEdges) {
  for (const QORPMInputEdge* edge : iEdges) {
    if (!edge) continue;
    QORListValQORMathPoint sources, targets;
    if (edge->GetEdge()) edge->GetPointCouples(sources, targets);
    CheckPoints(GetFactory(), sources, targets);
    _implementation->inputEdges.push_back(*edge);
  }
  return S_OK;
}

long QORTopPolyMorphingOpe::AppendTransitionZones(const std::vector<const QORMultiLayerTransitionZone*>& iZones) {
  for (const QORMultiLayerTransitionZone* zone : iZones)
    if (zone) _implementation->transitionZones.push_back(std::make_shared<QORMultiLayerTransitionZone>(*zone));
  return S_OK;
}

void QORTopPolyMorphingOpe::SetCheckForReplay(unsigned char iOn) { _implementation->isCheckedForReplay = iOn; }
void QORTopPolyMorphingOpe::SetAllowPartialResult(unsigned char iOn) { _implementation->allowsPartialResult = iOn; }
void QORTopPolyMorphingOpe::SetLayerThickness(const double& iThickness) {
  _implementation->layerThickness = iThickness;
}
void QORTopPolyMorphingOpe::SetLayerName(const QORUnicodeString& iName) {
  _implementation->layerName = iName;
  const int largest = GetMLOProjectLevel(QORMLOProjectPilot::POLYMORPH_VUXREPLAYMAXNUMBERNAME);
  QORMSOUtilities::SetVUXReplayPrefixForQWTCreation(iName, QORGetEnv("QORTopPolyMorphing_AddtionalPrefix"),
                                                    largest >= 1 ? &largest : nullptr);
}

QORTopPolyMorphingContextFastRun* QORTopPolyMorphingOpe::GetPolyMorphingContextForFastRun(unsigned char iCreate) {
  return static_cast<QORTopPolyMorphingContextFastRun*>(GetContextForFastRun(iCreate));
}

void QORTopPolyMorphingOpe::Dump(QORVUXOutput& ioOut) { _implementation->Dump(ioOut); }
int QORTopPolyMorphingOpe::CheckOutput(QORVUXOutput& ioOut) { return _implementation->CheckOutput(ioOut); }
void QORTopPolyMorphingOpe::WriteContextData(QORVUXStream& ioStream) { _implementation->WriteContextData(ioStream); }
void QORTopPolyMorphingContextFastRunExt::WriteOperatorData(QORMathStream& ioStream) {
  auto* const morph = HasOperator() ? dynamic_cast<QORTopPolyMorphingOpe*>(GetInterface()->GetOperator()) : nullptr;
  if (auto* const stream = dynamic_cast<QORVUXStream*>(&ioStream); morph && stream) morph->WriteContextData(*stream);
}
void QORTopPolyMorphingOpe::Describe(QORRecordFields& ioFields) { _implementation->Describe(ioFields); }
void QORTopPolyMorphingOpe::ReadInput(QORVUXStream& ioStream, short, short iVersion) {
  long long position = 0;
  short mark = 0;
  if (!ioStream.OpenReadStreamHeader(iVersion, "", position, mark)) ioStream.Refuse("the operator's block is missing");
  QORRecordFields fields(ioStream);
  Describe(fields);
  ioStream.CloseReadStreamHeader(position, mark);
  _implementation->mayUseWorker = false;
}

QORImplementRecord(QORTopPolyMorphingOpe, QORTopPolyMorphing, .header = "") {
  return QORCreateTopPolyMorphingOpe(iFactory, iData, iInputs.Body(1));
}

QORTopPolyMorphingOpe* QORCreateTopPolyMorphingOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSkin) {
  return new QORTopPolyMorphingOpe(
      QORVUXCheck(iFactory), iData,
      new QORTopPolyMorphingImpl(iFactory, QORVUXCheck(iSkin), iData.GetSoftwareConfiguration()));
}
QORTopPolyMorphingOpe* QORCreateTopPolyMorphingOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                   QORPersistentCellInfra& iInfra, QORPersistentBody* iSkin) {
  return new QORTopPolyMorphingOpe(
      QORVUXCheck(iFactory), iData,
      new QORTopPolyMorphingImpl(iFactory, QORVUXCheck(iSkin), iData.GetSoftwareConfiguration(), iInfra));
}

QORVertex* QORMloCornerVertex::GetVertex(QORListPtrQORFace* ioFaces, QORListPtrQOREdge* ioEdges) const {
  if (ioEdges) ioEdges->Append(_edges);
  if (ioFaces) ioFaces->Append(_faces);
  return _vertex;
}
QORMloCornerVertex* QORCreateMloCornerVertex(QORVertex* iVertex, const QORMathVector& iVector) {
  return iVertex ? new QORMloCornerVertex(iVertex, iVector) : nullptr;
}
