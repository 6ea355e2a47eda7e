/*
 * Swaps the top of a box for a four-sided roof and checks the outcome; the fixture runs the
 * operator in its constructor, so the tests only read what it left.
 */
#include <gtest/gtest.h>

#include "Geometry/Factory.h"
#include "Operators/Assemble.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"
#include "Topology/Journal.h"

namespace {

/// A box of 10 whose top gives way to a roof over these corners.
struct Roofed {
  explicit Roofed(double iSize) {
    const QORMathPoint tip(5, 5, 13), corners[] = {{0, 0, 10}, {iSize, 0, 10}, {iSize, iSize, 10}, {0, iSize, 10}};
    QORListPtrQORBody roof;
    // The remainder closes the ring: the last triangle runs from corner 3 back to corner 0.
    for (const int i : {0, 1, 2, 3}) roof.Append(Shapes::FlatFace(&factory, {corners[i], corners[(i + 1) % 4], tip}));
    QORListPtrQORFace top;
    top.Append(Shapes::FaceAt(box, {5, 5, 10}));
    QORReplaceFaces replacement(&factory, QORTopData(nullptr, &journal), box);
    replacement.Append(top, roof);
    error = QORTry([&] { replacement.Run(); });
    result = replacement.GetResult();
  }
  // Must stay declared before the box, whose initialiser uses it.
  QORGeoFactory factory;
  QORVUXJournalList journal;
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  QORBody* result = nullptr;
  std::unique_ptr<QORError> error;
};

}  // namespace

TEST(ReplaceFaces, ABoxGetsARoof) {
  Roofed roofed(10);
  ASSERT_TRUE(roofed.result);
  // The roof is a pyramid on 10 x 10, 13 - 10 = 3 high: 1000 + 100.
  EXPECT_NEAR(Measures::Volume(roofed.result), 1000 + 10 * 10 * 3 / 3., 1e-6);
  EXPECT_TRUE(Measures::IsValid(roofed.result));
  EXPECT_EQ(roofed.result->GetFaces().Size(), 5 + 4);
  EXPECT_TRUE(JournalIsComplete({roofed.box}, roofed.result, &roofed.journal));
}

TEST(ReplaceFaces, WhatDoesNotFitIsRefused) {
  // The roof's base ends at 9, so two of its sides miss the edges of the opening, which lie at 10.
  Roofed roofed(9);
  EXPECT_FALSE(roofed.result);
  EXPECT_TRUE(roofed.error);
}
