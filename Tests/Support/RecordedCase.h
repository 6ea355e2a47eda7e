#pragma once
#include <vector>

#include "Topology/Operator.h"

/// A run that halvo-record-cases records in Cases/. Each folder of tests keeps its own in RecordedCases.cpp:
///
///   static const RecordedCase cases[] = {{"OffsetBracket", [](QORGeoFactory* factory, const QORTopData& data) … }};
class RecordedCase {
 public:
  using Make = QORTopOperator* (*)(QORGeoFactory*, const QORTopData&);
  RecordedCase(const char* iName, Make iMake) : name(iName), make(iMake) { All().push_back(this); }
  RecordedCase(const RecordedCase&) = delete;
  static std::vector<const RecordedCase*>& All() {
    static std::vector<const RecordedCase*> all;
    return all;
  }

  const char* const name;
  const Make make;
};
