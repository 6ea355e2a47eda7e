/*
 * Gives two neighbouring sheets a thickness each, joins them once by assembling and once by
 * merging, and reads the thickness back from the face found at the same place in the result.
 */
#include <gtest/gtest.h>

#include "Operators/Assemble.h"
#include "Operators/GeneralFuse.h"
#include "Support/Shapes.h"
#include "Topology/Attributes.h"

// Two middle surfaces side by side, 1 and 2 thick: joined along their common border both are new faces.
TEST(Thickness, StaysOnFacesThatAreAssembledOrMerged) {
  for (bool merged : {false, true}) {
    QORGeoFactory factory;
    QORListPtrQORBody sheets;
    for (double x : {0., 10.}) {
      QORBody* sheet = Shapes::Sheet(&factory, {x, 0, 0}, {10, 0, 0}, {0, 10, 0});
      QORMidSurfaceAttr::AttachThicknessAttribute(Shapes::FaceAt(sheet, {x + 5, 5, 0}), x ? 2 : 1, 3, 2.5, -1);
      sheets.Append(sheet);
    }
    QORVUXJournalList journal;
    const QORTopData data(nullptr, &journal);
    // Both branches of the choice need one pointer type, hence the cast to the base class.
    std::unique_ptr<QORTopOperator> join(
        merged ? static_cast<QORTopOperator*>(QORCreateGMMultiBodyMergerOpe(&factory, data, sheets))
               : QORCreateTopAssemble(&factory, data, sheets));
    join->Run();
    QORBody* result = join->GetResult();
    ASSERT_TRUE(result);
    for (double x : {0., 10.}) {
      QORFace* face = Shapes::FaceAt(result, {x + 5, 5, 0});
      auto* mark = static_cast<QORMidSurfaceAttr*>(face->GetAttribute(&QORMidSurfaceAttr::_UAID));
      ASSERT_TRUE(mark);
      double low, high, average;
      mark->GetThicknesses(low, high, average);
      // The face from x = 0 must still say 1 and the one from x = 10 must say 2, so values that
      // were swapped or lost show up.
      EXPECT_EQ(low, x ? 2 : 1);
    }
  }
}
