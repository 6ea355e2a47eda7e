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

// A lens leaves a third of a face alone, also where another one comes from the other side, and neighbours at a corner
// do not touch.
TEST(SharpEdges, LensesLeaveRoomForEachOther) {
  Engine engine;
  QORBody* const plate = Shapes::Box(&engine.factory, 10, 10, 0.9);
  QORFace *const top = Shapes::FaceAt(plate, {5, 5, 0.9}), *const front = Shapes::FaceAt(plate, {5, 0, 0.45});
  QORFace *const bottom = Shapes::FaceAt(plate, {5, 5, 0}), *const left = Shapes::FaceAt(plate, {0, 5, 0.45});
  QORListPtrQORFace pairs;
  for (QORFace* face : {top, front, bottom, front, top, left, front, left}) pairs.Append(face);
  QORVUXJournalList journal(&engine.configuration);
  QORAutoBaseSharpEdgeTreatment treatment(&engine.oracle, &journal, plate, pairs);
  treatment.Run();
  QORBody* const result = treatment.GetResultBody();
  ASSERT_TRUE(result);
  EXPECT_EQ(result->GetFaces().Size(), 6 + 4);
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_TRUE(JournalIsComplete({plate}, result, &journal));
  // Parabolas that reach a third into the front from above and below, and a smaller one beside.
  const double area = Measures::Area(Shapes::FaceAt(result, {5, 0, 0.45}));
  EXPECT_LT(area, 9);
  EXPECT_GT(area, 9 - 2 * (10 * 0.3 * 2 / 3) - 0.9 * 0.9 / 3);
}
