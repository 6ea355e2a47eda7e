#include "QORTopAutoFillet.h"

#include "AutoBase/CheckData.h"
#include "Base/Configuration.h"
#include "Base/Replay.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "QORTopSwitchAutoFilletImpl.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORAutoFilletScan, QORAutoBaseScan);
QORVUXImplementMetaClass(QORTopAutoFillet, QORTopOperator);

namespace {

class QORTopAutoFilletParting : public QORPGMTopAutoFilletParting {
 public:
  explicit QORTopAutoFilletParting(QORBody* iBody)
      : _parting(std::make_shared<QORAutoFilletParting>(QORVUXCheck(iBody))) {}
  std::shared_ptr<QORAutoFilletParting> StealAutoFilletPartingImpl() override {
    QORVUXCheck(_parting.get());
    return std::exchange(_parting, nullptr);
  }

 private:
  std::shared_ptr<QORAutoFilletParting> _parting;
};

/// Data of older versions keep the first generation of the algorithm.
constexpr short QORVUXVersionLevel_Fillet_R18SP1 = 4000;

QORTopQWTAutoFillet* Create(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, double iConvexRadius,
                            double iConcaveRadius) {
  auto* const implementation =
      QORTopAutoFilletImpl::Create<QORTopSwitchAutoFilletImpl>(iFactory, iData, iBody, iConvexRadius, iConcaveRadius);
  const QORSoftwareConfiguration* const configuration = iData.GetSoftwareConfiguration();
  const bool isOld = configuration && !QORTopCheckRibVersion(QORVUXVersionLevel_Fillet_R18SP1, configuration);
  if (isOld || QORMathDebug::integerGetEnv("QORForceAutoFilletV1")) implementation->options.firstGeneration = true;
  return new QORTopQWTAutoFillet(iFactory, iData, implementation);
}

}  // namespace

QORTopSingleAutoFillet* QORCreateTopSingleAutoFillet(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                     double iConvexRadius, double iConcaveRadius,
                                                     const QORTopAutoFilletImpl* iOptions) {
  return new QORTopSingleAutoFillet(iFactory, iData,
                                    QORTopAutoFilletImpl::Create<QORTopSingleAutoFilletImpl>(
                                        iFactory, iData, iBody, iConvexRadius, iConcaveRadius, iOptions));
}

QORTopSingleAutoFillet* QORCreateTopSingleAutoFilletOnPersistentBody(
    QORGeoFactory* iFactory, const QORTopData& iData, QORPersistentBody* iBody, QORPersistentCellFactory* iNames,
    double iConvexRadius, double iConcaveRadius, const QORListPtrQORPersistentFace& iKeepFaces,
    const QORListPtrQORPersistentFace& iRemoveFaces, const QORListPtrQORPersistentFace& iOnlyFaces,
    QORAutoBaseThreadContext* iThread, const QORTopAutoFilletImpl* iOptions) {
  auto* const made = QORTopAutoFilletImpl::Create<QORTopSingleAutoFilletImpl>(iFactory, iData, iBody->GetBody(),
                                                                              iConvexRadius, iConcaveRadius, iOptions);
  made->SetPersistentBody(iBody, iNames, iThread);
  const auto show = [&](const QORListPtrQORPersistentFace& names, QORListPtrQORFace& oFaces) {
    oFaces.RemoveAll();
    QORPersistentFace::GetListPOfPersistentFacesRepresentation(iThread, names, iBody, oFaces);
  };
  show(iKeepFaces, made->options.keepFaces);
  show(iRemoveFaces, made->options.removeFaces);
  show(iOnlyFaces, made->options.onlyFaces);
  return new QORTopSingleAutoFillet(iFactory, iData, made);
}

QORPGMTopAutoFilletParting* QORCreateTopAutoFilletCrossParting(QORBody* iParting) {
  return new QORTopAutoFilletParting(iParting);
}

QORTopAutoFillet* QORCreateTopAutoFillet(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                         double iConvexRadius, double iConcaveRadius,
                                         const QORListValQORAutoFilletRadiusData& iRadii) {
  QORTopAutoFillet* const made = Create(iFactory, iData, iBody, iConvexRadius, iConcaveRadius);
  made->SetRadData(iRadii);
  return made;
}

QORTopAutoFillet* QORCreateTopAutoFillet(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                         double iConvexRadius, double iConcaveRadius,
                                         const QORListPtrQORAutoFilletRadiusData* iRadii) {
  QORTopAutoFillet* const made = Create(iFactory, iData, iBody, iConvexRadius, iConcaveRadius);
  if (iRadii) made->SetRadData(*iRadii);
  return made;
}

QORTopQWTAutoFillet* QORCreateTopQWTAutoFillet(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                               double iConvexRadius, double iConcaveRadius,
                                               const QORListValQORAutoFilletRadiusData& iRadii) {
  QORTopQWTAutoFillet* const made = Create(iFactory, iData, iBody, iConvexRadius, iConcaveRadius);
  made->SetRadData(iRadii);
  made->SetAttachCheckDataOnResult(1);
  return made;
}

QORTopQWTAutoFillet* QORCreateTopQWTAutoFillet(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                               double iConvexRadius, double iConcaveRadius,
                                               const QORListPtrQORAutoFilletRadiusData* iRadii) {
  QORTopQWTAutoFillet* const made = Create(iFactory, iData, iBody, iConvexRadius, iConcaveRadius);
  if (iRadii) made->SetRadData(*iRadii);
  made->SetAttachCheckDataOnResult(1);
  return made;
}

long QORAutoFilletRadiusManager::ReadRadiusData() { return E_FAIL; }

QORTopAutoFillet::QORTopAutoFillet(QORGeoFactory* iFactory, const QORTopData& iData,
                                   QORTopAutoFilletImpl* iImplementation)
    : QORTopOperator(iFactory, iData, QORBodyFreezeOn, iImplementation) {}

QORTopAutoFilletImpl& QORTopAutoFillet::GetAutoFilletImpl() const {
  return static_cast<QORTopAutoFilletImpl&>(Extension());
}

const QORString* QORTopAutoFillet::GetDefaultOperatorId() {
  static const QORString id("TopAutoFillet");
  return &id;
}

// ------------------------------------------------------------------ options

// With each cell that is named here what was declared for recording changes.
void QORTopAutoFillet::AddKeepFace(QORFace* iFace) {
  GetAutoFilletImpl().options.keepFaces.Append(QORVUXCheck(iFace));
  SetFullyDefinedForInputAndOutputObjects(0);
}
void QORTopAutoFillet::AddRemoveFace(QORFace* iFace) {
  GetAutoFilletImpl().options.removeFaces.Append(QORVUXCheck(iFace));
  SetFullyDefinedForInputAndOutputObjects(0);
}
void QORTopAutoFillet::AddOnlyFace(QORFace* iFace) {
  GetAutoFilletImpl().options.onlyFaces.Append(QORVUXCheck(iFace));
  SetFullyDefinedForInputAndOutputObjects(0);
}

void QORTopAutoFillet::SetMinRadiusForCheck(double iRadius, int) {
  AutoFilletOptions& options = GetAutoFilletImpl().options;
  options.checksCurvature = true;
  options.curvatureRadius = iRadius;
}

void QORTopAutoFillet::SetFatalMinRadiusForCheck(double iRadius, int) {
  AutoFilletOptions& options = GetAutoFilletImpl().options;
  options.refusesCurvature = true;
  options.fatalCurvatureRadius = iRadius;
}

void QORTopAutoFillet::AddPartingElement(QORPGMTopAutoFilletParting* iParting) {
  GetAutoFilletImpl().options.partings.push_back(QORVUXCheck(iParting)->StealAutoFilletPartingImpl());
  SetFullyDefinedForInputAndOutputObjects(0);
}

void QORTopAutoFillet::ForceAutoFilletV1() { GetAutoFilletImpl().options.firstGeneration = true; }
void QORTopAutoFillet::SetPreviewOnly(unsigned char iOn) { GetAutoFilletImpl().options.preview = iOn; }
void QORTopAutoFillet::SetRadData(const QORListValQORAutoFilletRadiusData& iRadii) {
  GetAutoFilletImpl().options.radii = iRadii;
}
void QORTopAutoFillet::SetRadData(const QORListPtrQORAutoFilletRadiusData& iRadii) {
  for (const QORAutoFilletRadiusData* own : iRadii)
    if (own) GetAutoFilletImpl().options.radii.Append(*own);
}

void QORTopQWTAutoFillet::UseBlendForLinearZones(unsigned char iOn) {
  GetAutoFilletImpl().options.blendsLinearZones = iOn;
}
void QORTopQWTAutoFillet::FitTrimRibbon(unsigned char iOn) { GetAutoFilletImpl().options.fitsTrimRibbon = iOn; }
void QORTopQWTAutoFillet::UseEnhancedHardZonesManagement(unsigned char iOn) {
  GetAutoFilletImpl().options.enhancesHardZones = iOn;
}
void QORTopQWTAutoFillet::SewOnlyOneByOne(unsigned char iOn) { GetAutoFilletImpl().options.sewsOneByOne = iOn; }
void QORTopQWTAutoFillet::ForceParanoidMode() { GetAutoFilletImpl().options.forcesParanoidMode = true; }
void QORTopQWTAutoFillet::SetAttachCheckDataOnResult(unsigned char iOn) {
  GetAutoFilletImpl().options.attachesCheckData = iOn;
}
void QORTopQWTAutoFillet::SetDoNotForceParanoidMode() { GetAutoFilletImpl().options.neverForcesParanoidMode = true; }
void QORTopQWTAutoFillet::SetFirstFilletThrow() { GetAutoFilletImpl().options.firstThrows = true; }

QORTopSingleAutoFilletImpl& QORTopSingleAutoFillet::GetSingleAutoFilletImpl() const {
  return static_cast<QORTopSingleAutoFilletImpl&>(GetAutoFilletImpl());
}
void QORTopSingleAutoFillet::SetFullSuccessOnly(unsigned char iOn) {
  GetSingleAutoFilletImpl().SetFullSuccessOnly(iOn);
}
void QORTopSingleAutoFillet::SetMute(int iLevel) { GetSingleAutoFilletImpl().SetMute(iLevel); }
QORPersistentBody* QORTopSingleAutoFillet::GetResultPersistentBody() const {
  return GetSingleAutoFilletImpl().GetResultPersistentBody();
}

// ------------------------------------------------------------------ previews

QORAutoFilletScan* QORTopAutoFillet::GetFilletTracksPolyLines() {
  return GetAutoFilletImpl().TakeScan(QORAutoFilletScan::Tracks);
}
QORAutoFilletScan* QORTopAutoFillet::GetNonFilletBordersPolyLines() {
  return GetAutoFilletImpl().TakeScan(QORAutoFilletScan::NonFilletBorders);
}
void QORTopAutoFillet::GetPreviewScans(QORListPtrQORAutoBaseScan& oScans) {
  oScans = std::exchange(GetAutoFilletImpl().previewScans, {});
}
void QORTopAutoFillet::GetPotentiallyMissingSliversAndCracks(QORListPtrQORFace& oFaces) {
  oFaces = GetAutoFilletImpl().missingSlivers;
}

// ------------------------------------------------------------------ recording

void QORTopAutoFillet::Describe(QORRecordFields& ioFields) { GetAutoFilletImpl().Describe(ioFields); }

QORImplementRecord(QORTopAutoFillet, TopAutoFillet, .header = "") {
  QORTopQWTAutoFillet* const made = Create(iFactory, iData, iInputs.Other(1), 0, 0);
  made->SetAttachCheckDataOnResult(1);
  return made;
}

extern "C" QORExport QORVUXOperator* QORLoadTopSwitchAutoFillet(QORVUXStream& ioStream, short, short iVersion) {
  return QORTopAutoFillet::recordFrame.Load(ioStream, iVersion);
}
static const QORReplayLoader switchLoader("TopSwitchAutoFillet", &QORLoadTopSwitchAutoFillet);

void QORTopSingleAutoFillet::Describe(QORRecordFields& ioFields) { GetAutoFilletImpl().Describe(ioFields); }

QORImplementRecord(QORTopSingleAutoFillet, TopSingleAutoFillet, .header = "") {
  QORTopSingleAutoFillet* const made = QORCreateTopSingleAutoFillet(iFactory, iData, iInputs.Other(1), 0, 0);
  made->SetAttachCheckDataOnResult(1);
  return made;
}
