// Edges that zones have left sharp.
#include <gtest/gtest.h>

#include "AutoBase/SharpEdges.h"
#include "Engine.h"

TEST(SharpEdges, AreRoundedOffOnePairAfterTheOther) {
  Engine engine;
  QORBody* const box = Shapes::Box(&engine.factory, 10, 10, 10);
  QORPersistentBody* const named = engine.Named(box);
  QORListPtrQORPersistentFace pairs;
  for (const QORMathPoint& at : {QORMathPoint(5, 5, 10), QORMathPoint(5, 0, 5), QORMathPoint(5, 5, 0),
                                 QORMathPoint(5, 10, 5), QORMathPoint(0, 5, 5)})
    pairs.Append(QORPersistentFace::GetUniquePersistentFaceFromQORFace(&engine.names, Shapes::FaceAt(box, at)));
  QORPersistentCellsJournal journal(&engine.names, &engine.configuration, &engine.thread);
  QORAutoBaseSharpEdgeTreatment treatment(&engine.oracle, &journal, named, pairs);
  treatment.Run();
  QORPersistentBody* const result = treatment.GetResultBody();
  ASSERT_TRUE(result);
  QORListPtrQORCell faces;
  result->GetBody()->GetCells(2, faces);
  EXPECT_EQ(faces.Size(), 6 + 2) << "the last face has no partner";
  // A lens along each edge: between the cube and what a flat cut 2 wide in the middle would leave.
  const double volume = Measures::Volume(result->GetBody());
  EXPECT_LT(volume, 1000);
  EXPECT_GT(volume, 1000 - 2 * 10 * 1);
  EXPECT_TRUE(Measures::IsValid(result->GetBody()));
  QORListPtrQORPersistentCell created;
  journal.GetAllCreatedCells(created);
  EXPECT_EQ(created.Size(), 2);
}
