// A replayed fillet beside the recorded one: its cells, or how many edges are sharp, and what was built on the way.
#include <cmath>

#include "AutoBase/CheckData.h"
#include "AutoBase/Utilities.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "QORTopAutoFilletImpl.h"

/// False, and told, when one of the two is missing.
static bool AreBothThere(QORBody* iResult, QORBody* iReference, QORVUXOutput& ioOut) {
  if (!iResult) ioOut << "<** No computed result\n";
  if (!iReference) ioOut << "<** No expected result to compared with result\n";
  return iResult && iReference;
}

bool QORTopAutoFilletImpl::ValidateSharpEdgesCount(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) {
  QORBody *const result = GetResult(), *const reference = QORTopOperator::GetOutputBody(QORVUXCheck(iRecorded));
  if (!AreBothThere(result, reference, ioOut)) {
    QORVUXOutput::GetStatus() << "   BodyMapping : KO\n";
    return false;
  }
  QORVUXOutput::GetStatus() << "   Reference Body Tag : " << reference->GetPersistentTag() << "\n";
  static const int tolerance = QORMathDebug::integerGetEnv("QORAutoFilletRestrictedMappingTolerance");
  const int count = QORAutoBaseUtilities::CountAllSharpEdges(result);
  const int expected = QORAutoBaseUtilities::CountAllSharpEdges(reference);
  ioOut << "Number of sharp edges in result = " << count << "\nNumber of sharp edges in reference = " << expected
        << "\n";
  return std::abs(count - expected) <= tolerance;
}

bool QORTopAutoFilletImpl::ValidateCheckData(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) {
  QORBody *const result = GetResult(), *const reference = QORTopOperator::GetOutputBody(QORVUXCheck(iRecorded));
  if (!AreBothThere(result, reference, ioOut)) {
    QORVUXOutput::GetStatus() << "   QWTCheckData : KO\n";
    return false;
  }
  const auto dataOf = [](QORBody* body) {
    return dynamic_cast<const QORQWTAutoBaseCheckData*>(body->GetAttribute(&QORQWTAutoBaseCheckData::_UAID));
  };
  const QORQWTAutoBaseCheckData nothingExpected;
  const QORQWTAutoBaseCheckData *const found = dataOf(result), *const recorded = dataOf(reference);
  const QORQWTAutoBaseCheckData& expected = recorded ? *recorded : nothingExpected;
  if (!found || !expected.CheckResultCheckData(*found, result->GetFactory())) return false;
  QORVUXOutput::GetStatus() << "   QWTCheckData : OK\n";
  return true;
}

unsigned char QORTopAutoFillet::ValidateTopOutput(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) {
  static const bool comparesCounts = QORMathDebug::integerGetEnv("QORAutoFilletRestrictedMapping");
  const bool sameCounts = GetAutoFilletImpl().ValidateSharpEdgesCount(iRecorded, ioOut);
  const bool sameCells = QORTopOperator::ValidateTopOutput(iRecorded, ioOut);
  const bool sameWork = GetAutoFilletImpl().ValidateCheckData(iRecorded, ioOut);
  return (comparesCounts ? sameCounts : sameCells) && sameWork;
}
