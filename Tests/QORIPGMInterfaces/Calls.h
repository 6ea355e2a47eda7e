/*
 * Tests list calls with the number that each must give. ExpectAll makes them in the order of the
 * list, so a call may build on what an earlier one changed. An answer that is not a number is
 * packed into one first, as Place does with a point. The Adapters fixture finds the builders and
 * builds the shapes, and Kept holds what a builder makes for as long as the handle lives.
 */
#pragma once
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "Base/Error.h"
#include "QORIPGMBuilders.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"
#include "Topology/Body.h"

/// A call and the number that it must give.
struct Call {
  const char* name;
  double told;
  std::function<double()> make;
};

inline void ExpectAll(const std::vector<Call>& iCalls) {
  for (const auto& [name, told, make] : iCalls) {
    // NAN is near no number, so a call that throws fails the second expectation too, and the loop
    // goes on.
    double found = NAN;
    const auto error = QORTry([&] { found = make(); });
    EXPECT_EQ(error, nullptr) << name << ": " << error->GetKey();
    // Up to 1000 the slack is a fixed 1e-4, beyond that 1e-7 of the told number: 0.0032 for 32000.
    EXPECT_NEAR(found, told, 1e-7 * std::max(1e3, std::abs(told))) << name;
  }
}

/// One number for a place with whole coordinates below 1000.
inline double Place(const QORMathPoint& iPoint) { return iPoint[0] + 1e3 * iPoint[1] + 1e6 * iPoint[2]; }
inline double Place(QORBody* iPoint) { return iPoint ? Place(Measures::Middle(iPoint)) : -1; }

/// In a handle that alone counts it.
template <class Interface>
QORVar<Interface> Kept(Interface* iMade) {
  const QORVar<Interface> handle(iMade);
  if (iMade) iMade->Release();
  return handle;
}

/// All builders, and some shapes.
struct Adapters : testing::Test, OneRun {
  QORVar<QORIPGMHalvexItfBldr> main = QORFindBuilder<QORIPGMHalvexItfBldr>();
  QORVar<QORIPGMHalvexBasicItfBldr> basic = QORFindBuilder<QORIPGMHalvexBasicItfBldr>();
  QORVar<QORIPGMBrantGMAdvItfBldr> advanced = QORFindBuilder<QORIPGMBrantGMAdvItfBldr>();
  QORVar<QORIPGMTopologicalOpeGMAdvItfBldr> topological = QORFindBuilder<QORIPGMTopologicalOpeGMAdvItfBldr>();
  QORGeoFactory* const f = &factory;
  const QORTopData& d = data;
  QORBody* const box = Shapes::Box(f, 20, 10, 30);
  QORBody* const skin = Shapes::Sheet(f, {0, 0, 0}, {50, 0, 0}, {0, 40, 0});
  QORBody* const wall = Shapes::Sheet(f, {0, 0, 0}, {50, 0, 0}, {0, 0, 40});

  QORListPtrQORFace Faces(int iCount) {
    QORListPtrQORFace faces;
    for (int i = 1; i <= iCount; i++) faces.Append(box->GetFaces()[i]);
    return faces;
  }
};
