#pragma once
#include <gtest/gtest.h>

#include "Geometry/Factory.h"
#include "Operators/Primitives.h"
#include "QORTopFrFShellUnfold.h"
#include "Support/Measures.h"

/// A point inside a face goes over to the flat shape and comes back.
inline void ExpectThereAndBack(QORTopShellUnfold& ioUnfold, QORFace* iFace) {
  QORMathPoint place;
  iFace->GetReferencePoint(place);
  QORBody *over = nullptr, *back = nullptr;
  ioUnfold.RunTransfer(QORCreateVertex(iFace->GetFactory(), {}, place), over, nullptr, 0);
  ASSERT_TRUE(over);
  ioUnfold.RunTransfer(over, back, nullptr, 1);
  ASSERT_TRUE(back);
  EXPECT_LT(Measures::Distance(back, place), 0.01);
}
