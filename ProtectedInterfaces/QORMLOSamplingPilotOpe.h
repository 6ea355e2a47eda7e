#pragma once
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

class QORMLOSamplingPilotImpl;

/// Proposes how finely to sample finished layers: by 5 mm, or as the pilot's switch GLOBAL_ADAPTIVE_SAMPLING says by
/// the thinnest layer (1), by the size of the model (2) or by that of its smaller faces (3). Run answers 1 when there
/// is no layer or two have one name.
class QORExport QORMLOSamplingPilotOpe : public QORTopOperator {
  QORVUXDeclareMetaClass(QORMLOSamplingPilotOpe);
  QORDeclareRecord();

 public:
  QORMLOSamplingPilotOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORMLOSamplingPilotImpl* iImplementation);
  long AddLayer(const QORMLOLayerInfo* iLayer);  // copied; null adds nothing
  QORMLOSamplingData* GetSamplingData() const;   // a new one, the caller's; null before the first run

 private:
  QORMLOSamplingPilotImpl* _implementation;
};

QORExport QORMLOSamplingPilotOpe* QORCreateMLOSamplingPilotOpe(QORGeoFactory* iFactory, const QORTopData& iData);
