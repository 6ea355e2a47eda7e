#pragma once
#include <array>
#include <memory>
#include <vector>

#include "MultiLayer/TransitionZone.h"
#include "Persistence/PersistentOperator.h"
#include "Zones/QORMultiLayerTransitionZoneData.h"

class QORRecordFields;

/// The run of a transition-zone operator, group by group.
class QORTopTransitionZoneImpl : public QORPersistentExtTopOperator {
  QORVUXDeclarePool(QORTopTransitionZoneImpl);

 public:
  QORTopTransitionZoneImpl(QORGeoFactory* iFactory, QORBody* iLayer, QORSoftwareConfiguration* iConfiguration);
  ~QORTopTransitionZoneImpl() override;

  /// An empty group, of the kind that the level of the caller's configuration asks for.
  std::unique_ptr<QORMultiLayerTransitionZoneData> CreateInputData() const;
  long Append(std::unique_ptr<QORMultiLayerTransitionZoneData> iGroup);
  void SetTolerance(double iTolerance);

  int RunPersistentOperator() override;
  void JustAfterRunPersistentOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void Describe(QORRecordFields& ioFields);
  void Dump(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXOutput& ioOut) override;
  void DumpStoredOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut);
  int CheckOutput(QORVUXOutput& ioOut) override;
  void WriteOutput(QORVUXStream& ioStream) override;
  unsigned char ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;

  using Zones = std::vector<std::unique_ptr<QORMultiLayerTransitionZone>>;
  const Zones& GetZones() const { return _transitionZones; }

  bool allowPartialResult = true;
  QORUnicodeString layerName = "No Name";
  double layerThickness = -1;

 protected:
  bool HasAnyResult() const override { return !_transitionZones.empty(); }

 private:
  bool Compute(QORMultiLayerTransitionZoneData& ioGroup, unsigned iNumber);
  int FindBorder(QORMultiLayerTransitionZoneData& ioGroup) const;  // status of its zone
  void DumpStatistics(QORVUXOutput& ioOut) const;
  void CreateDebugBodies() const;
  bool AreStepsShown() const;
  void ShowZones() const;
  void ShowReferenceZones() const;
  void CreatePointsBody(const std::vector<QORMathPoint>& iPoints, const QORUnicodeString& iName,
                        const std::array<int, 3>& iColour = {-1, -1, -1}) const;
  void FailGroup(const QORMultiLayerTransitionZoneData& iGroup, const char* iKey);
  void HangState(const QORMultiLayerTransitionZoneData& iGroup, const QORMultiLayerTransitionZone* iZone);
  double GetZoneTolerance() const;
  void ReadOutput(QORVUXStream& ioStream);
  void DumpSummary(const Zones& iZones, QORVUXOutput& ioOut) const;

  const bool _useLegacyData;  // of levels at which one group that fails was the end of the run
  double _tolerance = 0;
  std::vector<std::shared_ptr<QORMultiLayerTransitionZoneData>> _groups;
  Zones _transitionZones, _referenceZones;
  QORMultiLayerTransitionZoneData::Missing _missing;  // of all zones
  bool _showZoneDetails = false;
};
