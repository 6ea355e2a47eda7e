#pragma once
#include <vector>

#include "Persistence/PersistentOperator.h"
#include "QORMultipleSkinOffsetOpe.h"

class QORHybridVariableOffsetOpe;

/// Cells where the offset of a skin has one value; all of one dimension.
struct QORkyvMultipleSkinOffsetVarArea {
  QORListPtrQORCell cells;
  double value = 0;
  void Describe(QORRecordFields& ioFields, QORBody* iSkin);
};

/// What became of cells of a skin whose offset was given.
struct QORkyvApproxReport {
  int type = 0;  // as in journals
  QORListPtrQORGeometry first, last;
  void Describe(QORRecordFields& ioFields);
};

/// One skin and all that was told about it.
struct QORkyvMultipleSkinOffsetInputData {
  enum TrimStatus { Untrimmed = -1, Trimmed = 0, Failed = 1 };
  QORBody *skin = nullptr, *approx = nullptr;
  double value = 0;
  QORListPtrQORFace variableFaces;
  QORListPtrQORBody borders, disconnectWires;  // where its offset ends; where the faces are parted
  std::vector<QORListPtrQOREdge> borderEdges;  // of the skin, that go to each border; all when there are none
  bool hasTrimWire = false;                    // as its only border: it gives way to others
  std::vector<QORkyvMultipleSkinOffsetVarArea> varAreas;
  std::vector<QORkyvApproxReport> approxJournal;  // from the skin to its given offset
  TrimStatus status = Untrimmed;
  bool isAtFault = false;  // some of its faces kept the last offset from coming out

  bool HasVariableOffset() const { return variableFaces.Size() || !varAreas.empty(); }
  bool HasValue() const;  // somewhere; else it follows the skins beside it
  /// A boundary of a value that is known joins those cells.
  void AddVariableAreaBoundary(const QORListPtrQORCell& iCells, double iValue, double iSame);
  void Dump(QORVUXOutput& ioOut, int iNumber) const;
  void Describe(QORRecordFields& ioFields);
};

/// All that a run is told.
struct QORkyvMultipleSkinOffsetContext {
  using Area = QORkyvMultipleSkinOffsetInputData;
  std::vector<Area> areas;
  QORBody* base = nullptr;
  double tolerance;
  short deformationMode = 0;
  bool singleShell = false, allowsPartialResult = false, approxMode = false;
  QORUnicodeString layerName;

  explicit QORkyvMultipleSkinOffsetContext(double iTolerance) : tolerance(iTolerance) {}
  Area* Find(QORBody* iSkin);
  // What cannot be used gives null or E_FAIL. A skin that is there already raises.
  Area* AddArea(QORBody* iSkin, double iValue, QORBody* iTrimWire, const QORListPtrQORFace* iVariableFaces);
  Area* AddApproxSkin(QORBody* iSkin, QORBody* iOffset, const QORVUXJournalList* iJournal);
  long AddTrimmingBorder(QORBody* iSkin, QORBody* iBorder, const QORListPtrQOREdge& iEdges);
  long AddDisconnectWire(QORBody* iSkin, QORBody* iWire);
  void Describe(QORRecordFields& ioFields);

 private:
  Area& AddRecord(QORBody* iSkin);
};

/// The run: all skins at once, and where that fails one after the other.
class QORMultipleSkinOffsetImpl : public QORPersistentExtTopOperator, public QORkyvMultipleSkinOffsetContext {
  QORVUXDeclarePool(QORMultipleSkinOffsetImpl);

 public:
  QORMultipleSkinOffsetImpl(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                            QORPersistentCellInfra* iInfra = 0);
  ~QORMultipleSkinOffsetImpl() override;
  int RunPersistentOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void Dump(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXOutput& ioOut) override;
  void WriteOutput(QORVUXStream& ioStream) override;
  unsigned char ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;

  /// For tests of the harness: how many corners the border of a variable skin has.
  void TellSharpVertices(const Area& iArea) const;

  QORBody* failedTrims = nullptr;

 private:
  using Group = std::vector<Area*>;
  QORPersistentBody* Join(const QORListPtrQORPersistentBody& iParts, double iTolerance);
  QORPersistentBody* JoinSkins(const Group& iGroup);
  QORPersistentBody* FindBase();
  // The progress of the run, in percent, goes as far as told.
  QORPersistentBody* OffsetTogether();
  QORPersistentBody* RunHVOOnGroup(QORPersistentBody* iShell, const Group& iGroup, double iReached);
  QORPersistentBody* RunGroups(Group& oApart);
  QORPersistentBody* HealAndCheckGaps(QORPersistentBody* iWhole);
  void OffsetOneByOne(const Group& iGroup, QORListPtrQORPersistentBody& ioParts);
  QORPersistentBody* RunHybridVariableOffset(QORPersistentBody* iShell, const Group& iGroup, double iReached);
  /// The bodies as which the offset knows it.
  QORListPtrQORBody AddAreaToHVO(QORHybridVariableOffsetOpe& ioOffset, QORBody* iShell, const Area& iArea);
  short GetOffsetOrientation(QORBody* iShell, const Area& iArea);  // -1: the skin looks the other way there
  QORBody* Disconnect(const Area& iArea) const;
  void SplitVariableArea(const Area& iArea, QORListPtrQORCell& oVariable, QORListPtrQORCell& oConstant) const;
  QORPersistentBody* RunApproxSkinOnGroup(const Area& iArea);
  struct Border {
    QORBody* wire;
    QORListPtrQORPersistentEdge edges;
  };
  using Borders = std::vector<Border>;
  QORPersistentBody* RelimitGroupResult(QORPersistentBody* iOffset, const Group& iGroup);
  Borders ComputeExternalTrim(const Group& iGroup);
  QORPersistentBody* GetTrimmedBody(QORPersistentBody* iOffset, const Borders& iBorders);
  QORListPtrQORBody CutSteps(QORPersistentBody* iOffset, const Borders& iBorders);
  QORBody* DrawOn(const QORListPtrQORCell& iCells, const QORMathPoint& iFrom, const QORMathPoint& iTo);
  QORListPtrQORFace FindSteps(QORPersistentBody* iOffset);
  QORPersistentBody* Grow(QORPersistentBody* iOffset, const Borders& iBorders, double iLength);
  QORPersistentBody* RunStep(QORTopOperator& iStep, QORPersistentBody* iInput);
  double GetFarthest(QORPersistentBody* iOffset, const Borders& iBorders) const;
  void CheckSelfIntersectingTrimBodies(const Area& iArea, int iNumber) const;
  void ComputeFailedAreasTrimWires();
  QORBody* FillFailedAreas();  // null: not all of them can be filled
  int RunMultipleSkinOffset();
  // For studies of many runs, when the debug switches ask for them.
  static void TellColumns();
  bool IsPartialResult() const;  // some skins are left out
  void TellStatistics(int iStatus, double iMilliseconds);
  void DumpQualityStatistics(QORVUXOutput& ioOut);
  void ComputeMaxGaps(double& oEdge, double& oVertex);
  /// Whether edges between skins can be rounded. False: the fillet fails.
  bool FilletSharpEdges();
  void AppendRunReport(int iStatus) const;
  QORPersistentBody* Named(QORBody* iSkin);
  int _runs = 0;                                     // of the hybrid offset
  const char* _filletStatus = "-";                   // of the check of sharp edges
  int _filletQuality = 0;                            // percent of them that got fillets
  std::vector<std::unique_ptr<QORError>> _failures;  // of skins that are left out
  QORTopData Data() const { return QORTopData(GetTopData().GetSoftwareConfiguration()); }
};
