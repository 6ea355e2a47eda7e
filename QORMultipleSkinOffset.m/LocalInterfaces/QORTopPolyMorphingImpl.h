#pragma once
#include <memory>
#include <vector>

#include "MultiLayer/ProjectPilot.h"
#include "QORMorphingArea.h"
#include "QORMorphingSamples.h"
#include "QORTopPolyMorphingOpe.h"

class QORSpaceDeformationMapDefine;
class QORTopDeformation;

/// The run of a morphing: areas from what was told, each deformed by itself, then all joined.
class QORTopPolyMorphingImpl : public QORPersistentExtTopOperator {
  QORVUXDeclarePool(QORTopPolyMorphingImpl);

 public:
  using QORPersistentExtTopOperator::QORPersistentExtTopOperator;
  int RunPersistentOperator() override;
  void JustAfterRunPersistentOperator() override;  // tells how good the result is, when that is asked for
  QORContextForFastRun* GetOrCreateContextForFastRun() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void Describe(QORRecordFields& ioFields);
  void WriteContextData(QORVUXStream& ioStream);
  int CheckOutput(QORVUXOutput& ioOut) override;
  void Dump(QORVUXOutput& ioOut) override;

  QORPolyMorphingInputData* FindWithSameFaces(const QORListPtrQORFace& iFaces);  // or null

  std::vector<QORPolyMorphingInputData> inputs;
  std::vector<QORPMInputFace> inputFaces;  // when there are some, they and the edges count instead
  std::vector<QORPMInputEdge> inputEdges;
  std::vector<std::shared_ptr<QORMultiLayerTransitionZone>> transitionZones;
  bool allowsPartialResult = false, isCheckedForReplay = false;
  QORUnicodeString layerName;
  double layerThickness = -1;
  bool mayUseWorker = true;  // not in one

 private:
  void DescribeSampledInputs(QORRecordFields& ioFields, short iVersion);
  void DescribeEarlierRun(QORRecordFields& ioFields);
  void CreateMorphingAreas();
  void CreateAreasOfSampledFaces();
  /// The skin, cut where zones end.
  QORPersistentBody* DivideInputFaces();
  void CheckFaces();
  bool MorphAreas();  // false when the run ends without a result
  bool MorphArea(QORMorphingArea& ioArea);
  QORPersistentBody* DeformArea(const QORMorphingArea& iArea, QORPersistentBody* iPart, int iSteps,
                                std::unique_ptr<QORTopDeformation>& oBend);
  std::unique_ptr<QORSpaceDeformationMapDefine> CreateMarshDefine(const QORMorphingArea& iArea, QORBody* iPart) const;
  QORPersistentBody* RunTopDeformation(QORSpaceDeformationMapDefine& ioMap, QORPersistentBody* iPart,
                                       std::unique_ptr<QORTopDeformation>& oBend);
  QORPersistentBody* Offset(const QORMorphingArea& iArea, QORPersistentBody* iPart);
  bool CheckSurfaces(const QORMorphingArea& iArea, QORBody* iResult) const;  // false: it folds
  QORPersistentBody* JoinAreas(std::vector<QORPersistentBody*>& ioSteps);    // these are in passing
  int AssembleResult();
  QORVUXJournalList* CreateResultJournal(QORPersistentBody* iResult);
  int CountResultCracks();  // how many edges they have
  // How good it is, as figures and as bodies, when somebody asks.
  bool IsAsked(QORMLOProjectPilot::ProjectName iSwitch) const;
  void AnalyseOffsets();
  void CreateDebugBodies() const;
  void ShowInputs() const;
  void DumpAreaKPI() const;
  void CheckDeformationVectors();
  struct Checks {
    bool cracks, slopes, crossedVectors, isForReplay;
  };
  void CheckResult(const Checks& iChecks);
  void CheckDeformedOffsetability();
  void TellCampaign();
  int TakeOldResult(const QORContextForFastRun& iOld);
  int TakeResult(QORBody* iBody, std::unique_ptr<QORVUXJournalList> iJournal);  // made elsewhere
  int RunInWorker();
  QORTopData Data() const { return QORTopData(GetTopData().GetSoftwareConfiguration()); }
  std::vector<QORMorphingArea> _areas;  // of the run
  std::unique_ptr<QORMorphingSamples> _samples;
  QORPersistentBody* _workingBody = nullptr;  // the areas are parts of it
  int _cracks = 0;
};
