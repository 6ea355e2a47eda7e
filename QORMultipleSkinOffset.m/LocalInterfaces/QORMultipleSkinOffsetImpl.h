#pragma once
#include <vector>

#include "Persistence/PersistentOperator.h"
#include "QORMultipleSkinOffsetOpe.h"

class QORHybridVariableOffsetOpe;

/// Cells where the offset of a skin has one value; all of one dimension.
struct QORkyvMultipleSkinOffsetVarArea {
  QORListPtrQORCell cells;
  double value = 0;
  void Describe(QORRecordFields& ioFields);
};

/// One skin and all that was told about it.
struct QORkyvMultipleSkinOffsetInputData {
  enum TrimStatus { Untrimmed = -1, Trimmed = 0, Failed = 1 };
  QORBody *skin = nullptr, *approx = nullptr;
  double value = 0;
  QORListPtrQORFace variableFaces;
  QORListPtrQORBody borders, disconnectWires;  // where its offset ends; where the faces are parted
  std::vector<QORkyvMultipleSkinOffsetVarArea> varAreas;
  TrimStatus status = Untrimmed;

  bool HasVariableOffset() const { return variableFaces.Size() || !varAreas.empty(); }
  /// A boundary of a value that is known joins those cells.
  void AddVariableAreaBoundary(const QORListPtrQORCell& iCells, double iValue, double iSame);
  void Describe(QORRecordFields& ioFields);
};

/// The run: all skins at once, and where that fails one after the other.
class QORMultipleSkinOffsetImpl : public QORPersistentExtTopOperator {
  QORVUXDeclarePool(QORMultipleSkinOffsetImpl);

 public:
  using Area = QORkyvMultipleSkinOffsetInputData;

  QORMultipleSkinOffsetImpl(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                            QORPersistentCellInfra* iInfra = 0);
  ~QORMultipleSkinOffsetImpl() override;
  int RunPersistentOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void Describe(QORRecordFields& ioFields);
  void Dump(QORVUXOutput& ioOut) override;
  Area* Find(QORBody* iSkin);
  Area& Add(QORBody* iSkin);  // raises when it is there

  std::vector<Area> areas;
  QORBody *base = nullptr, *failedTrims = nullptr;
  double tolerance;
  short deformationMode = 0;
  bool singleShell = false, allowsPartialResult = false, approxMode = false;
  QORUnicodeString layerName;

 private:
  using Group = std::vector<Area*>;
  QORPersistentBody* Join(const QORListPtrQORPersistentBody& iParts, double iTolerance);
  QORPersistentBody* FindBase();
  QORPersistentBody* OffsetTogether();
  QORPersistentBody* OffsetOneByOne();
  QORPersistentBody* Offset(QORPersistentBody* iShell, const Group& iGroup);
  void AddArea(QORHybridVariableOffsetOpe& ioOffset, QORBody* iShell, const Area& iArea);
  QORBody* Disconnected(const Area& iArea) const;
  QORPersistentBody* TakeApprox(const Area& iArea);
  QORPersistentBody* Trim(QORPersistentBody* iOffset, const QORListPtrQORBody& iBorders);
  void TellFailedAreas();
  QORPersistentBody* Named(QORBody* iSkin);
  QORTopData Data() const { return QORTopData(GetTopData().GetSoftwareConfiguration()); }
};
