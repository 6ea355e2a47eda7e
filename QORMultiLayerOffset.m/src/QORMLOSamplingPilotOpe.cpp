#include "QORMLOSamplingPilotOpe.h"

#include <algorithm>
#include <cmath>
#include <memory>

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

// ------------------------------------------------------------------ the run

class QORMLOSamplingPilotImpl : public QORExtTopOperator {
 public:
  using QORExtTopOperator::QORExtTopOperator;
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void Dump(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;
  void WriteOutput(QORVUXStream& ioStream) override;
  unsigned char ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;

  std::vector<QORMLOLayerInfo> layers;
  std::unique_ptr<QORMLOSamplingData> result;

 private:
  double GetModelSize() const { return layers::GetModelSize(GetTopOperator()); }
  double GetThinnest() const;
  double GetGlobalValue() const;
  double GetFaceBoxValue() const;
};

int QORMLOSamplingPilotImpl::RunOperator() {
  std::vector<QORUnicodeString> names;
  for (const QORMLOLayerInfo& layer : layers) names.push_back(layer.GetLayerName());
  std::sort(names.begin(), names.end());
  if (names.empty() || std::adjacent_find(names.begin(), names.end()) != names.end()) return 1;
  if (!result) result = std::make_unique<QORMLOSamplingData>();
  result->SetGlobalSamplingValue(GetGlobalValue());
  result->SetGlobalTrZoneSamplingValue(0.25 * QORMLOZoneLength(GetThinnest(), GetModelSize()));
  return 0;
}

double QORMLOSamplingPilotImpl::GetThinnest() const {
  double thinnest = QORMathInfinite;
  for (const QORMLOLayerInfo& layer : layers) thinnest = std::min(thinnest, layer.GetMaterialThickness());
  return thinnest;
}

double QORMLOSamplingPilotImpl::GetGlobalValue() const {
  switch (GetMLOProjectLevel(Pilot::GLOBAL_ADAPTIVE_SAMPLING)) {
    case 0:
      return 5 * GetModelSize();
    case 1:
      return GetThinnest();
    case 2: {
      QORMathOBBCloud cloud;
      for (const QORMLOLayerInfo& layer : layers) layer.AddToOBBCloud(cloud);
      return cloud.GetBox().GetDiagonal() / 100;
    }
    case 3:
      return GetFaceBoxValue();
    default:
      return 0;
  }
}

// A tenth of the faces are smaller.
double QORMLOSamplingPilotImpl::GetFaceBoxValue() const {
  std::vector<double> sizes;
  for (const QORMLOLayerInfo& layer : layers)
    for (QORFace* face : QORVUXCheck(layer.GetLayerBody())->GetFaces()) {
      QORMathOBB box;
      face->GetOBB(box);
      sizes.push_back(box.GetBox().GetDiagonal());
    }
  if (sizes.empty()) return 5 * GetModelSize();
  std::sort(sizes.begin(), sizes.end());
  return sizes[(sizes.size() + 9) / 10 - 1] / 5;
}

void QORMLOSamplingPilotImpl::RequireDefinitionOfInputAndOutputObjects() {
  if (IsFullyDefinedForInputAndOutputObjects()) return;
  for (const QORMLOLayerInfo& layer : layers)
    if (layer.GetLayerBody()) AddInputBody(layer.GetLayerBody(), QORTopReference);
  SetFullyDefinedForInputAndOutputObjects(1);
}

// ------------------------------------------------------------------ record and dumps

void QORMLOSamplingPilotImpl::Dump(QORVUXOutput& ioOut) {
  constexpr const char* kRule = "*===============================================*\n";
  ioOut << kRule << "            QORMLOSamplingPilot                  \n" << kRule;
  QORExtTopOperator::Dump(ioOut);
  for (const QORMLOLayerInfo& layer : layers) layer.Dump(ioOut);
}

void QORMLOSamplingPilotImpl::DumpOutput(QORVUXOutput& ioOut) {
  if (result) result->Dump(ioOut);
}

namespace {

std::unique_ptr<QORMLOSamplingData> ReadResult(QORVUXStream& ioStream, double iModelSize) {
  std::unique_ptr<QORMLOSamplingData> result;
  QORRecordFields fields(ioStream);
  fields.Block([&] {
    bool isThere = false;
    fields.Version("iVersion", 1), fields("", isThere);
    if (isThere) result = std::make_unique<QORMLOSamplingData>(), result->Unstream(ioStream);
  });
  if (!result) return nullptr;
  result->SetGlobalSamplingValue(result->GetGlobalSamplingValue() * iModelSize);
  result->SetGlobalTrZoneSamplingValue(result->GetGlobalTrZoneSamplingValue() * iModelSize);
  return result;
}

}  // namespace

void QORMLOSamplingPilotImpl::WriteOutput(QORVUXStream& ioStream) {
  QORRecordFields fields(ioStream);
  fields.Block([&] {
    bool isThere = result != nullptr;
    fields.Version("iVersion", 1), fields("", isThere);
    if (isThere) result->Stream(ioStream);
  });
}

void QORMLOSamplingPilotImpl::DumpOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) {
  if (const auto recorded = iVersion >= 1 ? ReadResult(ioStream, GetModelSize()) : nullptr) recorded->Dump(ioOut);
}

unsigned char QORMLOSamplingPilotImpl::ValidateOutput(QORVUXStream& ioStream, QORVUXOutput&, int) {
  const std::unique_ptr<QORMLOSamplingData> recorded = ReadResult(ioStream, GetModelSize());
  return recorded && recorded->IsEqual(result.get(), *GetFactory());
}

// ------------------------------------------------------------------ the operator

QORMLOSamplingPilotOpe::QORMLOSamplingPilotOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                               QORMLOSamplingPilotImpl* iImplementation)
    : QORTopOperator(iFactory, iData, QORBodyFreezeOn, iImplementation), _implementation(iImplementation) {}

long QORMLOSamplingPilotOpe::AddLayer(const QORMLOLayerInfo* iLayer) {
  if (iLayer) _implementation->layers.push_back(*iLayer);
  return S_OK;
}

QORMLOSamplingData* QORMLOSamplingPilotOpe::GetSamplingData() const {
  return _implementation->result ? new QORMLOSamplingData(*_implementation->result) : nullptr;
}

void QORMLOSamplingPilotOpe::Describe(QORRecordFields& ioFields) {
  ioFields.Version("iVersion", 1);
  ioFields.Each("", _implementation->layers,
                [](QORRecordFields& ioLayer, QORMLOLayerInfo& ioOne) { ioOne.Describe(ioLayer); });
}

QORImplementRecord(QORMLOSamplingPilotOpe, QORMLOSamplingPilot, .header = "") {
  (void)iInputs;  // the layers hold their bodies
  return QORCreateMLOSamplingPilotOpe(iFactory, iData);
}

QORMLOSamplingPilotOpe* QORCreateMLOSamplingPilotOpe(QORGeoFactory* iFactory, const QORTopData& iData) {
  return new QORMLOSamplingPilotOpe(QORVUXCheck(iFactory), iData, new QORMLOSamplingPilotImpl(iFactory, iData));
}
