#pragma once
#include <memory>

#include "QORMLORecords.h"
#include "Topology/RecordFields.h"

/// How finely to sample a model of layers.
class QORExport QORMLOSamplingData : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORMLOSamplingData);
  QORVUXDeclarePool(QORMLOSamplingData);

 public:
  double GetGlobalSamplingValue() const { return _global; }
  double GetGlobalTrZoneSamplingValue() const { return _inZones; }
  void SetGlobalSamplingValue(double iValue) { _global = iValue; }
  void SetGlobalTrZoneSamplingValue(double iValue) { _inZones = iValue; }
  unsigned char IsEqual(const QORMLOSamplingData* iOther, QORGeoFactory& iFactory) const;
  void Dump(QORVUXOutput& ioOut) const;
  void Stream(QORVUXStream& ioStream) const;
  void Unstream(QORVUXStream& ioStream);

 private:
  double _global = 0, _inZones = 0;
};
using QORIPGMMLOSamplingData = QORMLOSamplingData;

/// Proposes how finely to sample finished layers: by 5 mm, or as the pilot's switch GLOBAL_ADAPTIVE_SAMPLING says by
/// the thinnest layer (1), by the size of the model (2) or by that of its smaller faces (3).
class QORExport QORMLOSamplingPilotOpe : public QORTopOperator {
  QORVUXDeclareMetaClass(QORMLOSamplingPilotOpe);
  QORDeclareRecord();

 public:
  using QORTopOperator::QORTopOperator;
  long AddLayer(const QORMLOLayerInfo* iLayer);  // copied; null adds nothing
  QORMLOSamplingData* GetSamplingData() const;   // a new one, the caller's; null before the first run

  int RunOperator() override;  // 1 when there is no layer or two have one name
  void RequireDefinitionOfInputAndOutputObjects() override;
  void Dump(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;
  void WriteOutput(QORVUXStream& ioStream) override;
  unsigned char ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;

 private:
  double GetThinnest() const;
  double GetGlobalValue() const;
  double GetFaceBoxValue() const;
  std::vector<QORMLOLayerInfo> _layers;
  std::unique_ptr<QORMLOSamplingData> _result;
};

QORExport QORMLOSamplingPilotOpe* QORCreateMLOSamplingPilotOpe(QORGeoFactory* iFactory, const QORTopData& iData);
