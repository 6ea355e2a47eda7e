#pragma once
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "Base/Error.h"
#include "Support/Measures.h"
#include "Topology/Body.h"

/// A call and the number that it must give.
struct Call {
  const char* name;
  double told;
  std::function<double()> make;
};

inline void ExpectAll(const std::vector<Call>& iCalls) {
  for (const auto& [name, told, make] : iCalls) {
    double found = NAN;
    const auto error = QORTry([&] { found = make(); });
    EXPECT_EQ(error, nullptr) << name << ": " << error->GetKey();
    EXPECT_NEAR(found, told, 1e-7 * std::max(1e3, std::abs(told))) << name;
  }
}

/// One number for a place with whole coordinates below 1000.
inline double Place(const QORMathPoint& iPoint) { return iPoint[0] + 1e3 * iPoint[1] + 1e6 * iPoint[2]; }
inline double Place(QORBody* iPoint) { return iPoint ? Place(Measures::Middle(iPoint)) : -1; }
