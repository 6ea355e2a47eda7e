/*
 * Wraps the split implementation as a topological operator that can be run, dumped and recorded.
 * The setters write straight into the implementation, so they must come before the run;
 * RunOperator then passes it the operator's journal and takes over its result. For recording, the
 * two bodies are declared as inputs and Describe carries the options, while the record entry at
 * the end builds the operator again through the same creation function.
 */
#include "QORhvoSplitOpe.h"

#include "QORhvoSplitImp.h"

QORVUXImplementMetaClass(QORhvoSplitOpe, QORTopOperator);

// The base is constructed first, so the implementation can be given this operator as the owner of
// its context.
QORhvoSplitOpe::QORhvoSplitOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBodyToSplit,
                               QORBody* iCuttingBody)
    : QORTopOperator(iFactory, iData),
      _implementation(std::make_unique<QORhvoSplitImp>(this, iBodyToSplit, iCuttingBody)) {}

// Defined where QORhvoSplitImp is a complete type, as the unique_ptr needs for deleting it.
QORhvoSplitOpe::~QORhvoSplitOpe() = default;

// Cells add up over several calls; an earlier list is not replaced.
void QORhvoSplitOpe::SetCellsToRemove(const QORListPtrQORCell& iCells) {
  _implementation->cellsToRemove.Append(iCells);
}
void QORhvoSplitOpe::SetSideSelect(int iSide) { _implementation->sideSelect = short(iSide); }
void QORhvoSplitOpe::SetNoExtrapolationCase(int iOn) { _implementation->noExtrapolationCase = iOn != 0; }

int QORhvoSplitOpe::RunOperator() {
  const int answer = _implementation->Run(GetJournal());
  // Set also when the answer is 1, and the result is then null. If the implementation throws, this
  // line is not reached.
  SetResult(_implementation->GetResult());
  return answer;
}

void QORhvoSplitOpe::RequireDefinitionOfInputAndOutputObjects() {
  // The order matters: the record entry below takes input 1 as the body to split and input 2 as
  // the cutting body.
  AddInputBody(_implementation->bodyToSplit, QORTopOtherInput);
  AddInputBody(_implementation->cuttingBody, QORTopOtherInput);
  QORTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

void QORhvoSplitOpe::Dump(QORVUXOutput& ioOut) {
  QORTopOperator::Dump(ioOut);
  _implementation->Dump(ioOut);
}

void QORhvoSplitOpe::Describe(QORRecordFields& ioFields) {
  QORhvoSplitImp& split = *_implementation;
  const short version = ioFields.Version("iVersion", 2);
  // The fields pass through locals that start with the present options and are stored back, so
  // that one sequence can serve both directions. The order of the calls is the format of the
  // record.
  short side = split.sideSelect.value_or(0);
  bool hasSide = split.sideSelect.has_value(), hasCells = split.cellsToRemove.Size() > 0;
  int noExtrapolation = split.noExtrapolationCase;
  ioFields("", hasSide);
  if (hasSide) ioFields("", side), split.sideSelect = side;
  // Present from version 2 on. For version 1 the local keeps the present option, which the next
  // line writes back unchanged.
  if (version >= 2) ioFields("", noExtrapolation);
  split.noExtrapolationCase = noExtrapolation != 0;
  ioFields("", hasCells);
  if (hasCells) ioFields("", split.cellsToRemove);
}

QORImplementRecord(QORhvoSplitOpe, HVOSplit, .header = "") {
  return QORCreateHVOSplit(iFactory, iData, iInputs.Other(1), iInputs.Other(2));
}

QORhvoSplitOpe* QORCreateHVOSplit(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBodyToSplit,
                                  QORBody* iCuttingBody) {
  return new QORhvoSplitOpe(QORhvoNeeded(iFactory), iData, iBodyToSplit, iCuttingBody);
}
