#pragma once
#include <vector>

#include "QORMorphingArea.h"
#include "QORTopPolyMorphingOpe.h"

/// The run of a morphing: areas from what was told, each deformed by itself, then all joined.
class QORTopPolyMorphingImpl : public QORPersistentExtTopOperator {
  QORVUXDeclarePool(QORTopPolyMorphingImpl);

 public:
  using QORPersistentExtTopOperator::QORPersistentExtTopOperator;
  int RunPersistentOperator() override;
  void JustAfterRunPersistentOperator() override;  // tells whether the result can be offset, when that is asked for
  QORContextForFastRun* GetOrCreateContextForFastRun() override;
  void Describe(QORRecordFields& ioFields);
  void Dump(QORVUXOutput& ioOut) override;

  QORPolyMorphingInputData* FindWithSameFaces(const QORListPtrQORFace& iFaces);  // or null

  std::vector<QORPolyMorphingInputData> inputs;
  std::vector<QORPMInputFace> inputFaces;  // when there are some, they and the edges count instead
  std::vector<QORPMInputEdge> inputEdges;
  bool allowsPartialResult = false;
  QORUnicodeString layerName;
  double layerThickness = -1;
  bool mayUseWorker = true;  // not in one

 private:
  std::vector<QORPMEdge> BuildSampledCells() const;
  std::vector<QORMorphingArea> CreateMorphingAreas() const;
  bool MorphAreas(std::vector<QORMorphingArea>& ioAreas);  // false when the run ends without a result
  bool MorphArea(QORMorphingArea& ioArea);
  QORPersistentBody* DeformArea(const QORMorphingArea& iArea, QORPersistentBody* iPart, int iSteps);
  QORPersistentBody* Offset(const QORMorphingArea& iArea, QORPersistentBody* iPart);
  bool CheckSurfaces(const QORMorphingArea& iArea, QORBody* iResult) const;  // false: it folds
  int AssembleResult(const std::vector<QORMorphingArea>& iAreas);
  int CountResultCracks();  // how many edges they have
  void TellCampaign(const std::vector<QORMorphingArea>& iAreas, int iCracks) const;
  // How good it is, as a table and as bodies, when somebody asks.
  void DumpAreaKPI(const std::vector<QORMorphingArea>& iAreas) const;
  void CheckDeformationVectors(const std::vector<QORMorphingArea>& iAreas);
  void CheckDeformedOffsetability();
  int TakeOldResult(const QORContextForFastRun& iOld);
  int TakeResult(QORBody* iBody, QORVUXJournalList* iJournal, short iIsShared);  // made elsewhere
  int RunInWorker();
  QORTopData Data() const { return QORTopData(GetTopData().GetSoftwareConfiguration()); }
};
