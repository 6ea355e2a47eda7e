/*
 * Compares a computed body with a recorded one, either by the number of sharp edges or by the
 * check data attached to them. Both comparisons need both bodies and report KO to the status
 * stream when one is missing. Environment settings are read once and kept in static variables, so
 * a later change has no effect on the running process.
 */
#include "AutoBase/Validation.h"

#include <cmath>

#include "AutoBase/CheckData.h"
#include "AutoBase/Utilities.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Topology/Body.h"

/// False, and told, when one of the two is missing.
static bool AreBothThere(QORBody* iResult, QORBody* iRecorded, QORVUXOutput& ioOut) {
  if (!iResult) ioOut << "<** No computed result\n";
  if (!iRecorded) ioOut << "<** No expected result to compared with result\n";
  return iResult && iRecorded;
}

bool QORHaveAsManySharpEdges(QORBody* iResult, QORBody* iRecorded, QORVUXOutput& ioOut) {
  if (!AreBothThere(iResult, iRecorded, ioOut)) {
    QORVUXOutput::GetStatus() << "   BodyMapping : KO\n";
    return false;
  }
  QORVUXOutput::GetStatus() << "   Reference Body Tag : " << iRecorded->GetPersistentTag() << "\n";
  static const int tolerance = QORMathDebug::integerGetEnv("QORAutoFilletRestrictedMappingTolerance");
  const int count = QORAutoBaseUtilities::CountAllSharpEdges(iResult);
  const int expected = QORAutoBaseUtilities::CountAllSharpEdges(iRecorded);
  ioOut << "Number of sharp edges in result = " << count << "\nNumber of sharp edges in reference = " << expected
        << "\n";
  // The difference counts both ways: with a tolerance of 2, 10 edges against 12 pass and 13
  // against 10 do not.
  return std::abs(count - expected) <= tolerance;
}

bool QORHaveSameCheckData(QORBody* iResult, QORBody* iRecorded, QORVUXOutput& ioOut) {
  if (!AreBothThere(iResult, iRecorded, ioOut)) {
    QORVUXOutput::GetStatus() << "   QWTCheckData : KO\n";
    return false;
  }
  const auto dataOf = [](QORBody* body) {
    return dynamic_cast<const QORQWTAutoBaseCheckData*>(body->GetAttribute(&QORQWTAutoBaseCheckData::_UAID));
  };
  const QORQWTAutoBaseCheckData nothingExpected;
  const QORQWTAutoBaseCheckData *const found = dataOf(iResult), *const recorded = dataOf(iRecorded);
  // A reference without check data is judged as if it held default data, while a result without
  // check data fails at once.
  const QORQWTAutoBaseCheckData& expected = recorded ? *recorded : nothingExpected;
  if (!found || !expected.CheckResultCheckData(*found, iResult->GetFactory())) return false;
  QORVUXOutput::GetStatus() << "   QWTCheckData : OK\n";
  return true;
}

bool QORComparesSharpEdges() {
  static const bool compares = QORMathDebug::integerGetEnv("QORAutoFilletRestrictedMapping");
  return compares;
}
