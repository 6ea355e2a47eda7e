#include "QORTopAutoDraft.h"

#include <algorithm>
#include <memory>

#include "AutoBase/CheckData.h"
#include "AutoBase/Validation.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "QORTopAutoDraftImpl.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORTopAutoDraft, QORTopOperator);

QORTopAutoDraft::QORTopAutoDraft(QORGeoFactory* iFactory, const QORTopData& iData, QORTopAutoDraftImpl* iImplementation)
    : QORTopOperator(iFactory, iData, QORBodyFreezeOn, iImplementation) {}

QORTopAutoDraftImpl& QORTopAutoDraft::GetAutoDraftImpl() const {
  return static_cast<QORTopAutoDraftImpl&>(Extension());
}

void QORTopAutoDraft::SetPreviewOnly(unsigned char iOn) { GetAutoDraftImpl().settings.previewOnly = iOn; }
void QORTopAutoDraft::GetPreviewScans(QORListPtrQORAutoBaseScan& oScans) {
  oScans = std::exchange(GetAutoDraftImpl().previewScans, {});
}
void QORTopAutoDraft::ActivateBothSidesMode() { GetAutoDraftImpl().settings.bothSides = true; }
// What was declared for recording changes with these two.
void QORTopAutoDraft::AddKeepFace(QORFace* iFace) {
  GetAutoDraftImpl().settings.keepFaces.Append(QORVUXCheck(iFace));
  SetFullyDefinedForInputAndOutputObjects(0);
}
void QORTopAutoDraft::SetPartingBody(QORBody* iParting) {
  GetAutoDraftImpl().settings.parting = iParting;
  SetFullyDefinedForInputAndOutputObjects(0);
}

const QORString* QORTopAutoDraft::GetDefaultOperatorId() {
  static const QORString id("TopAutoDraft");
  return &id;
}

// ------------------------------------------------------------------ making

static QORTopQWTAutoDraft* Create(QORGeoFactory* iFactory, const QORTopData& iData, const DraftSettings& iSettings) {
  return new QORTopQWTAutoDraft(iFactory, iData, new QORTopAutoDraftImpl(iFactory, iData, iSettings));
}

static DraftSettings SettingsOf(QORBody* iBody, double iAngle, const QORMathVector& iPulling, int iMode) {
  DraftSettings settings;
  settings.body = QORVUXCheck(iBody);
  settings.angle = iAngle;
  settings.pulling = iPulling;
  settings.adds = iMode != QORTopAutoDraft::Remove;
  return settings;
}

QORTopAutoDraft* QORCreateTopAutoDraft(QORGeoFactory* iFactory, const QORTopData* iData, QORBody* iBody, double iAngle,
                                       const QORMathVector& iPulling, QORTopAutoDraft::QORAutoDraftMode iMode) {
  return Create(QORVUXCheck(iFactory), *QORVUXCheck(iData), SettingsOf(iBody, iAngle, iPulling, iMode));
}

QORTopQWTAutoDraft* QORCreateTopQWTAutoDraft(QORGeoFactory* iFactory, const QORTopData* iData, QORBody* iBody,
                                             double iAngle, const QORMathVector& iPulling,
                                             QORTopAutoDraft::QORAutoDraftMode iMode) {
  QORTopQWTAutoDraft* const made =
      Create(QORVUXCheck(iFactory), *QORVUXCheck(iData), SettingsOf(iBody, iAngle, iPulling, iMode));
  made->GetAutoDraftImpl().attachesCheckData = true;
  return made;
}

void QORTopQWTAutoDraft::CreatePreviewBodies() {
  QORTopData data;
  GetTopData(data);
  constexpr int kColours[][3] = {{0, 0, 15}, {0, 15, 0}, {15, 8, 0}, {15, 0, 0}};  // by kind
  for (const QORAutoBaseScan* scan : GetAutoDraftImpl().previewScans) {
    const auto& colour = kColours[std::clamp(int(scan->GetType()), 1, 4) - 1];
    QORVUXDebug::PutColor(scan->CreateBody(GetFactory(), data), colour[0], colour[1], colour[2]);
  }
}

// ------------------------------------------------------------------ recording

void QORTopAutoDraft::Describe(QORRecordFields& ioFields) { GetAutoDraftImpl().Describe(ioFields); }

QORImplementRecord(QORTopAutoDraft, TopAutoDraft, .header = "") {
  DraftSettings settings;
  settings.body = iInputs.Other(1);
  QORTopQWTAutoDraft* const made = Create(iFactory, iData, settings);
  made->GetAutoDraftImpl().attachesCheckData = true;
  return made;
}

void QORTopAutoDraftImpl::RequireDefinitionOfInputAndOutputObjects() {
  if (IsFullyDefinedForInputAndOutputObjects()) return;
  RemoveInputObjects();
  AddInputBody(settings.body, QORTopOtherInput);
  if (settings.parting) AddInputBody(settings.parting, QORTopOtherInput);
  for (QORFace* face : settings.keepFaces) AddInputObject(face, QORTopOtherInput);
  SetFullyDefinedForInputAndOutputObjects(1);
}

void QORTopAutoDraftImpl::Describe(QORRecordFields& ioFields) {
  short version = 1, mode = settings.adds ? QORTopAutoDraft::Add : QORTopAutoDraft::Remove;
  ioFields("iVersion", version);
  if (version != 1) ioFields.Refuse("this version of the draft's settings is not known here");
  double x = settings.pulling.GetX(), y = settings.pulling.GetY(), z = settings.pulling.GetZ();
  ioFields("", settings.angle);
  for (double* part : {&x, &y, &z}) ioFields("", *part);
  ioFields("", mode);
  ioFields("", settings.bothSides);
  ioFields("", settings.previewOnly);
  int kept = settings.keepFaces.Size();
  bool hasParting = settings.parting;
  ioFields("", kept);
  ioFields("", hasParting);
  if (!ioFields.IsReading()) return;
  if (kept < 0) ioFields.Refuse("it has no number of kept faces");
  settings.pulling = QORMathDirection(x, y, z);
  settings.adds = mode != QORTopAutoDraft::Remove;
  QORListPtrQORBody parting;
  ioFields.TakeCells(hasParting, parting);
  if (hasParting) settings.parting = parting[1];
  ioFields.TakeCells(kept, settings.keepFaces);
  QORVUXDebug::PutColor(settings.body, 15, 15, 15);
  if (settings.parting) QORVUXDebug::PutColor(settings.parting, 0, 9, 0);
  for (const QORFace* face : settings.keepFaces) QORVUXDebug::PutColor(face, 9, 7, 15);
}

bool QORTopAutoDraftImpl::CompareSharpEdgeCounts(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) {
  return QORHaveAsManySharpEdges(GetResult(), QORTopOperator::GetOutputBody(QORVUXCheck(iRecorded)), ioOut);
}

bool QORTopAutoDraftImpl::CompareCheckData(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) {
  return QORHaveSameCheckData(GetResult(), QORTopOperator::GetOutputBody(QORVUXCheck(iRecorded)), ioOut);
}

unsigned char QORTopAutoDraft::ValidateTopOutput(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) {
  const bool sameCounts = GetAutoDraftImpl().CompareSharpEdgeCounts(iRecorded, ioOut);
  // Of previews, whose body is empty, older records hold no history.
  const bool sameCells = GetAutoDraftImpl().settings.previewOnly || QORTopOperator::ValidateTopOutput(iRecorded, ioOut);
  const bool sameWork = GetAutoDraftImpl().CompareCheckData(iRecorded, ioOut);
  return (QORComparesSharpEdges() ? sameCounts : sameCells) && sameWork;
}

void QORTopAutoDraftImpl::TellCheckData(const FaceCounts& iCounts) {
  auto data = std::make_unique<QORQWTAutoBaseCheckData>();
  if (settings.previewOnly) {
    data->SetCheckPreview(previewScans);
  } else {
    data->SetNumberOfCreatedLinearZones(iCounts.inclined);
    for (int i = 0; i < iCounts.left; i++) data->AddFailedLinearZone();
    data->SetNumberOfRemainingConicalFaces(iCounts.corners);
  }
  data->Dump(QORVUXOutput::GetOut());
  if (attachesCheckData) GetResult()->PutAttribute(data.release());
}

// ------------------------------------------------------------------ telling

void QORTopAutoDraftImpl::Dump(QORVUXOutput& ioOut) {
  QORExtTopOperator::Dump(ioOut);
  const auto tagOf = [](const QORGeometry* object) { return object ? object->GetPersistentTag() : 0; };
  const auto word = [](bool iYes) { return iYes ? "YES" : "NO"; };
  const QORMathVector& pulling = settings.pulling;
  ioOut << "**** AutoDraft operation ****\nInputBody : " << tagOf(settings.body) << "\nDraft Angle : " << settings.angle
        << "deg\nPullingDirection : (" << pulling.GetX() << ", " << pulling.GetY() << ", " << pulling.GetZ()
        << ")\nAutoDraft Mode : " << (settings.adds ? "Add" : "Remove") << "\n";
  if (settings.parting)
    ioOut << "PartingBody : " << tagOf(settings.parting) << "\n";
  else
    ioOut << "No PartingBody\n";
  ioOut << "BothSides Mode : " << word(settings.bothSides) << "\nPreview Mode : " << word(settings.previewOnly) << "\n";
  if (!settings.keepFaces.Size()) {
    ioOut << "No Keep Faces\n";
    return;
  }
  ioOut << "Keep Faces : ";
  for (const QORFace* face : settings.keepFaces) ioOut << tagOf(face) << " ";
  ioOut << "\n";
}

int QORTopAutoDraftImpl::CheckOutput(QORVUXOutput& ioOut) {
  const bool hasResult = GetResult();
  if (!hasResult) ioOut << "<** No Result\n";
  QORVUXOutput::GetStatus() << "   BodyResult existence : " << (hasResult ? "OK\n" : "KO\n");
  return hasResult ? 0 : 2;
}
