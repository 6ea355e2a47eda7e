#include <gtest/gtest.h>

#include <cmath>
#include <memory>

#include "Operators/Fillet.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"

// What lies at the end of an edge cuts its fillet off.
namespace {

const double spandrel = 1 - std::acos(-1.) / 4;  // what a ball of radius 1 takes from a square edge, by length

// The fillet runs on to the far sides of the post, and the edges below these grow by its radius. They have other points
// where their places on the top are.
TEST(FilletEnds, EdgesMayRunUnevenlyOnTheirFaces) {
  QORGeoFactory factory;
  QORBody* const box = Shapes::BoxWithUnevenTop(&factory);
  QORVUXJournalList journal(0);
  QORListPtrQOREdge edges;
  edges.Append(Shapes::EdgeAt(box, {5, 4, 10}));
  QORDynFilletRadius radius(1);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(edges, radii, 0, {});
  const std::unique_ptr<QORDynAdvancedFillet> fillet(
      QORCreateDynAdvancedFillet(&factory, QORTopData(nullptr, &journal), box));
  fillet->Append(&ribbon);
  fillet->Run();
  ASSERT_TRUE(fillet->GetResult());
  EXPECT_TRUE(Measures::IsValid(fillet->GetResult()));
  EXPECT_NEAR(Measures::Volume(fillet->GetResult()), 1008 + 2 * spandrel, 1e-5);
  EXPECT_TRUE(JournalIsComplete({box}, fillet->GetResult(), &journal));
}

}  // namespace
