#pragma once
#include "Operators/Split.h"
#include "QORhvoContext.h"

class QORhvoSplitImp;

/// A skin cut by another one that may not reach through it everywhere. What goes is told by cells that it holds or by
/// the side of the cutter.
class QORExport QORhvoSplitOpe : public QORTopOperator {
  QORVUXDeclareMetaClass(QORhvoSplitOpe);
  QORDeclareRecord();

 public:
  QORhvoSplitOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBodyToSplit, QORBody* iCuttingBody);
  ~QORhvoSplitOpe() override;
  void SetCellsToRemove(const QORListPtrQORCell& iCells);
  void SetSideSelect(int iSide);         // of a QORHybSelectionMode: 1 before the normals of the cutter, 4 behind
  void SetNoExtrapolationCase(int iOn);  // 1: the skins meet already, the exact cut is made at once
  int RunOperator() override;            // 0 done, 1 nothing was cut
  void RequireDefinitionOfInputAndOutputObjects() override;
  void Dump(QORVUXOutput& ioOut) override;

 private:
  std::unique_ptr<QORhvoSplitImp> _implementation;
};

QORExport QORhvoSplitOpe* QORCreateHVOSplit(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBodyToSplit,
                                            QORBody* iCuttingBody);
