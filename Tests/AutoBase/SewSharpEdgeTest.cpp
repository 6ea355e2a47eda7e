// Edges that were to be smooth.
#include <gtest/gtest.h>

#include "AutoBase/SharpEdges.h"
#include "Engine.h"
#include "Support/JournalChecker.h"
#include "Topology/Journal.h"

TEST(SharpEdges, GiveWayToLenses) {
  Engine engine;
  QORBody* const box = Shapes::Box(&engine.factory, 10, 10, 10);
  QORListPtrQORFace pairs;
  for (const QORMathPoint& at : {QORMathPoint(5, 5, 10), QORMathPoint(5, 0, 5), QORMathPoint(5, 5, 0),
                                 QORMathPoint(5, 10, 5), QORMathPoint(0, 5, 5)})
    pairs.Append(Shapes::FaceAt(box, at));
  QORVUXJournalList journal(&engine.configuration);
  QORAutoBaseSharpEdgeTreatment treatment(&engine.oracle, &journal, box, pairs);
  treatment.Run();
  QORBody* const result = treatment.GetResultBody();
  ASSERT_TRUE(result);
  EXPECT_EQ(result->GetFaces().Size(), 6 + 2) << "the last face has no partner";
  // A lens along each edge: between the cube and what a flat cut 2 wide in the middle would leave.
  const double volume = Measures::Volume(result);
  EXPECT_LT(volume, 1000);
  EXPECT_GT(volume, 1000 - 2 * 10 * 1);
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_TRUE(JournalIsComplete({box}, result, &journal));
}
