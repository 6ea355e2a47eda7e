#pragma once
#include "Zones/QORMultiLayerTransitionZoneData.h"

/// The same steps as models of older version levels were made with.
class QORMultiLayerTransitionZoneDataLegacy : public QORMultiLayerTransitionZoneData {
 public:
  explicit QORMultiLayerTransitionZoneDataLegacy(short iLevel) : _level(iLevel) {}
  double GetOffsetValue() const override;  // one that does not fit is shortened
  long ComputeParallelWires() override;

 protected:
  bool StopsAtEnds() const override;
  bool StopsAtConceptFillets() const override;
  bool HasWireForEachShell() const override;
  bool ShortensZones() const override;
  bool HasRoundEnds() const override;
  bool DropsRoundLines() const override;

 private:
  const short _level;
};
