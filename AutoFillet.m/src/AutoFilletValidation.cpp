// A replayed fillet beside the recorded one: its cells, or how many edges are sharp, and what was built on the way.
#include "AutoBase/Validation.h"
#include "QORIPGMFillets.h"
#include "QORTopAutoFilletImpl.h"

bool QORTopAutoFilletImpl::ValidateSharpEdgesCount(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) {
  return QORHaveAsManySharpEdges(GetResult(), QORTopOperator::GetOutputBody(QORVUXCheck(iRecorded)), ioOut);
}

bool QORTopAutoFilletImpl::ValidateCheckData(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) {
  return QORHaveSameCheckData(GetResult(), QORTopOperator::GetOutputBody(QORVUXCheck(iRecorded)), ioOut);
}

unsigned char QORTopAutoFillet::ValidateTopOutput(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) {
  const bool sameCounts = GetAutoFilletImpl().ValidateSharpEdgesCount(iRecorded, ioOut);
  // The body of a preview is empty and has no history: its lines tell.
  const bool sameCells = GetAutoFilletImpl().options.preview || QORTopOperator::ValidateTopOutput(iRecorded, ioOut);
  const bool sameWork = GetAutoFilletImpl().ValidateCheckData(iRecorded, ioOut);
  return (QORComparesSharpEdges() ? sameCounts : sameCells) && sameWork;
}

unsigned char QORTopAutoFillet::ValidateTopOutput(QORIPGMTopCheckJournal* iRecorded, QORVUXOutput& ioOut) {
  auto* const recorded = dynamic_cast<QORTopCheckJournal*>(QORVUXItfProtectedServices::GetHandledObject(iRecorded));
  return ValidateTopOutput(QORVUXCheck(recorded), ioOut);
}
