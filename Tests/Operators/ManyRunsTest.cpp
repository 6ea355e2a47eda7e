/*
 * Rounds the same upright edge of one box four times in one factory, removing each result, and
 * compares the number of living objects from run to run to show that repeated runs don't pile up
 * leftovers.
 */
#include <gtest/gtest.h>

#include <memory>

#include "Geometry/Factory.h"
#include "Operators/Fillet.h"
#include "Support/Shapes.h"
#include "Topology/Objects.h"

TEST(ManyRuns, LeaveNothingOnEdgesThatStay) {
  QORGeoFactory factory;
  QORBody* const box = Shapes::Box(&factory, 20, 20, 20);
  QOREdge* const beside = Shapes::EdgeAt(box, {10, 0, 20});  // its upper face loses a corner
  QORListPtrQOREdge corner;
  corner.Append(Shapes::EdgeAt(box, {20, 20, 10}));
  const auto countObjects = [&] {
    int count = 0;
    // Tags whose object is gone give null and add nothing, so gaps in the numbering don't matter.
    for (unsigned tag = 1; tag <= factory.GetNewestTag(); tag++) count += factory.FindObjectFromTag(tag) != nullptr;
    return count;
  };
  int before = 0;
  for (int run = 0; run < 4; run++) {
    QORDynFilletRadius radius(2);
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&radius);
    QORDynEdgeFilletRibbon ribbon(corner, radii, 0, QORListPtrQOREdge());
    const std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(&factory, QORTopData(), box));
    fillet->Append(&ribbon);
    fillet->Run();
    QORBody* const rounded = fillet->GetResult();
    // The result shares this very edge with the box, so anything a run attached to it could
    // outlive the result.
    ASSERT_TRUE(rounded->Contains(beside));
    EXPECT_TRUE(beside->GetPCurve(Shapes::FaceAt(rounded, {5, 5, 20})));
    factory.Remove(rounded, 1);
    const int now = countObjects();
    // The first run only sets the baseline: what it leaves once is accepted, further growth is
    // not.
    if (run > 0) {
      EXPECT_EQ(now, before);
    }
    before = now;
  }
}
