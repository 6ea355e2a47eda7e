#include "QORMLOSamplingPilotOpe.h"

#include <algorithm>
#include <cmath>

#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Layers/Laminate.h"
#include "Maths/Boxes.h"
#include "MultiLayer/ProjectPilot.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORMLOSamplingData, QORVUXVirtual);
QORVUXImplementMetaClass(QORMLOSamplingPilotOpe, QORTopOperator);

using Pilot = QORMLOProjectPilot;

// ------------------------------------------------------------------ the answer

unsigned char QORMLOSamplingData::IsEqual(const QORMLOSamplingData* iOther, QORGeoFactory& iFactory) const {
  auto areEqual = [&](double one, double other) { return std::abs(one - other) <= iFactory.GetResolution(); };
  return iOther && areEqual(_global, iOther->_global) && areEqual(_inZones, iOther->_inZones);
}

void QORMLOSamplingData::Dump(QORVUXOutput& ioOut) const {
  ioOut << "QORMLOSamplingData\nGlobalSamplingValue : " << _global << "\nGlobalTrZoneSamplingValue : " << _inZones
        << "\n";
}

void QORMLOSamplingData::Stream(QORVUXStream& ioStream) const {
  ioStream.WriteShort(1, "iVersion"), ioStream.WriteDouble(_global), ioStream.WriteDouble(_inZones);
}
void QORMLOSamplingData::Unstream(QORVUXStream& ioStream) {
  short version = 0;
  ioStream.ReadShort(version, "iVersion"), ioStream.ReadDouble(_global), ioStream.ReadDouble(_inZones);
}

// ------------------------------------------------------------------ the operator

long QORMLOSamplingPilotOpe::AddLayer(const QORMLOLayerInfo* iLayer) {
  if (iLayer) _layers.push_back(*iLayer);
  return S_OK;
}

QORMLOSamplingData* QORMLOSamplingPilotOpe::GetSamplingData() const {
  return _result ? new QORMLOSamplingData(*_result) : nullptr;
}

int QORMLOSamplingPilotOpe::RunOperator() {
  std::vector<QORUnicodeString> names;
  for (const QORMLOLayerInfo& layer : _layers) names.push_back(layer.GetLayerName());
  std::sort(names.begin(), names.end());
  if (names.empty() || std::adjacent_find(names.begin(), names.end()) != names.end()) return 1;
  if (!_result) _result = std::make_unique<QORMLOSamplingData>();
  _result->SetGlobalSamplingValue(GetGlobalValue());
  _result->SetGlobalTrZoneSamplingValue(0.25 * QORMLOZoneLength(GetThinnest(), layers::GetModelSize(this)));
  return 0;
}

double QORMLOSamplingPilotOpe::GetThinnest() const {
  double thinnest = QORMathInfinite;
  for (const QORMLOLayerInfo& layer : _layers) thinnest = std::min(thinnest, layer.GetMaterialThickness());
  return thinnest;
}

double QORMLOSamplingPilotOpe::GetGlobalValue() const {
  switch (GetMLOProjectLevel(Pilot::GLOBAL_ADAPTIVE_SAMPLING)) {
    case 0:
      return 5 * layers::GetModelSize(this);
    case 1:
      return GetThinnest();
    case 2: {
      QORMathOBBCloud cloud;
      for (const QORMLOLayerInfo& layer : _layers) layer.AddToOBBCloud(cloud);
      return cloud.GetBox().GetDiagonal() / 100;
    }
    case 3:
      return GetFaceBoxValue();
    default:
      return 0;
  }
}

// A tenth of the faces are smaller.
double QORMLOSamplingPilotOpe::GetFaceBoxValue() const {
  std::vector<double> sizes;
  for (const QORMLOLayerInfo& layer : _layers)
    for (QORFace* face : QORVUXCheck(layer.GetLayerBody())->GetFaces()) {
      QORMathOBB box;
      face->GetOBB(box);
      sizes.push_back(box.GetBox().GetDiagonal());
    }
  if (sizes.empty()) return 5;
  std::sort(sizes.begin(), sizes.end());
  return sizes[(sizes.size() + 9) / 10 - 1] / 5;
}

void QORMLOSamplingPilotOpe::RequireDefinitionOfInputAndOutputObjects() {
  if (IsFullyDefinedForInputAndOutputObjects()) return;
  for (const QORMLOLayerInfo& layer : _layers)
    if (layer.GetLayerBody()) AddInputBody(layer.GetLayerBody(), QORTopReference);
  SetFullyDefinedForInputAndOutputObjects(1);
}

// ------------------------------------------------------------------ record and dumps

void QORMLOSamplingPilotOpe::Dump(QORVUXOutput& ioOut) {
  constexpr const char* kRule = "*===============================================*\n";
  ioOut << kRule << "            QORMLOSamplingPilot                  \n" << kRule;
  QORTopOperator::Dump(ioOut);
  for (const QORMLOLayerInfo& layer : _layers) layer.Dump(ioOut);
}

void QORMLOSamplingPilotOpe::DumpOutput(QORVUXOutput& ioOut) {
  if (_result) _result->Dump(ioOut);
}

namespace {

std::unique_ptr<QORMLOSamplingData> ReadResult(QORVUXStream& ioStream, double iModelSize) {
  short version = 0;
  bool isThere = false;
  ioStream.ReadShort(version, "iVersion"), ioStream.ReadBoolean(isThere);
  if (version != 1) ioStream.Refuse("sampling values of this version cannot be read");
  if (!isThere) return nullptr;
  auto result = std::make_unique<QORMLOSamplingData>();
  result->Unstream(ioStream);
  result->SetGlobalSamplingValue(result->GetGlobalSamplingValue() * iModelSize);
  result->SetGlobalTrZoneSamplingValue(result->GetGlobalTrZoneSamplingValue() * iModelSize);
  return result;
}

}  // namespace

void QORMLOSamplingPilotOpe::WriteOutput(QORVUXStream& ioStream) {
  ioStream.WriteShort(1, "iVersion"), ioStream.WriteBoolean(_result != nullptr);
  if (_result) _result->Stream(ioStream);
}

void QORMLOSamplingPilotOpe::DumpOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) {
  if (const auto recorded = iVersion >= 1 ? ReadResult(ioStream, layers::GetModelSize(this)) : nullptr)
    recorded->Dump(ioOut);
}

unsigned char QORMLOSamplingPilotOpe::ValidateOutput(QORVUXStream& ioStream, QORVUXOutput&, int) {
  const std::unique_ptr<QORMLOSamplingData> recorded = ReadResult(ioStream, layers::GetModelSize(this));
  return recorded && recorded->IsEqual(_result.get(), *GetFactory());
}

void QORMLOSamplingPilotOpe::Describe(QORRecordFields& ioFields) {
  ioFields.Each("", _layers, [](QORRecordFields& ioLayer, QORMLOLayerInfo& ioOne) { ioOne.Describe(ioLayer); });
}

QORImplementRecord(QORMLOSamplingPilotOpe, QORMLOSamplingPilot, .header = "", .version = 1) {
  (void)iInputs;  // the layers hold their bodies
  return QORCreateMLOSamplingPilotOpe(iFactory, iData);
}

QORMLOSamplingPilotOpe* QORCreateMLOSamplingPilotOpe(QORGeoFactory* iFactory, const QORTopData& iData) {
  return new QORMLOSamplingPilotOpe(QORVUXCheck(iFactory), iData);
}
